/** Hooks, which git starts by itself with its steps: where a repository has them, and which there are. */
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { basename, isAbsolute, join, relative, resolve } from 'node:path';
import { isFolder, realPath } from '../../../real-path.ts';
import type { Program } from '../../consent/channels.ts';
import type { Ways } from './looking.ts';
import { LOOKS, type Setting, STEPS } from './settings.ts';

export const WITHOUT_HOOKS = ['-c', 'core.hooksPath=/dev/null'];

/** What leads git to others than those in its own folder. */
const otherPlace = (settings: readonly Setting[]): Setting | undefined =>
  settings.findLast(({ key }) => key === 'core.hookspath');

/** Where hooks lie among a repository's files, as whoever wrote these has left them; empty where they lie elsewhere. */
export function hooksAmongFiles(settings: readonly Setting[]): string {
  const place = otherPlace(settings)?.value ?? '';
  return isAbsolute(place) || /^(?:[~%]|\.git\/)/.test(place) ? '' : place;
}

export function hooksOf({ settings, shared, top }: Ways): Program[] {
  const usual = join(shared, 'hooks');
  const other = otherPlace(settings);
  const place = other && resolve(top, other.value);
  // The person's own setting may still mean a folder among the project's files.
  const isOfFolder = place && (other.isOfFolder || (hooksAmongFiles(settings) && existsSync(place)));
  if (!isOfFolder || realPath(place) === realPath(usual)) {
    // Those that somebody has for all repositories often go on to those of each.
    return hooksIn(usual).map((path) => ({ purpose: whenStarted(path), what: relative(top, path) }));
  }
  if (other.value === '/dev/null') return [];
  const purpose = hooksIn(place).map(whenStarted).includes(LOOKS) ? LOOKS : STEPS;
  return [{ purpose, what: `all hooks in ${other.value} (core.hooksPath)` }];
}

/** A look in a terminal writes the index, too. */
const whenStarted = (hook: string): string => (basename(hook) === 'post-index-change' ? LOOKS : STEPS);

/** What Git LFS, which is the person's own, writes into each repository that it comes to. It starts nothing else. */
const LFS_HOOK =
  /^#!\/bin\/sh\ncommand -v git-lfs >\/dev\/null 2>&1 \|\| \{ (?:echo|printf) >&2(?: "(?:[^"$`\\]|\\n)*")+; exit 2; \}\ngit lfs [a-z-]+ "\$@"\n*$/;

/** Git starts those that may run, and knows none with a dot in its name. */
const hooksIn = (folder: string): string[] =>
  (isFolder(folder) ? readdirSync(folder).sort() : [])
    .filter((name) => !name.replace(/\.exe$/i, '').includes('.'))
    .map((name) => join(folder, name))
    .filter((path) => {
      const file = statSync(path, { throwIfNoEntry: false });
      const mayRun = file?.isFile() && (process.platform === 'win32' || file.mode & 0o111);
      return mayRun && !LFS_HOOK.test(readFileSync(path, 'latin1'));
    });

/** Where those of a repository lie: what links in git's own folder lead to may be among a project's files, too. */
export function placesOfHooks(repository: string, settings: readonly Setting[]): string[] {
  const usual = join(repository, '.git', 'hooks');
  const links = isFolder(usual) ? readdirSync(usual).map((name) => join(usual, name)) : [];
  return [usual, ...links, resolve(repository, otherPlace(settings)?.value ?? usual)];
}
