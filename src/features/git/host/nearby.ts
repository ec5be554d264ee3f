/** Which other repositories git may reach from one: inside it, kept in it, and those on this machine that it pushes to. */
import { existsSync, lstatSync, readdirSync, readlinkSync, realpathSync, statSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { realPath } from '../../../real-path.ts';
import { findWorkingTree, sharedFolder } from '../../workspace/host/repository.ts';
import { textAt } from '../../workspace/host/text.ts';
import { isWithin } from '../../workspace/paths.ts';
import type { Setting } from './settings.ts';

/** Remotes that are folders of this machine: their hooks start with a push. One without an address is where its name says. */
export function remotesIn(folder: string, settings: readonly Setting[], gitFolder: string): string[] {
  const remotes = settings.flatMap(({ key, value }) => {
    const [, name, field = ''] = /^remote\.(.*)\.(\w+)$/s.exec(key) ?? [];
    return name === undefined ? [] : [name, ...(/^(?:push)?url$/.test(field) ? [value] : [])];
  });
  // An old form of them.
  const files = ['remotes', 'branches'].flatMap((kind) =>
    entriesOf(join(gitFolder, kind)).map((name) => textAt(join(gitFolder, kind, name)) ?? ''),
  );
  const addresses = files.flatMap((text) =>
    text.split('\n').map((line) => line.replace(/^URL:\s*|#.*$/g, '').trim()),
  );
  return [...new Set(['origin', ...remotes, ...addresses])]
    .map((address) => resolve(folder, known(address)))
    .filter((path) => path !== folder)
    .flatMap((path) => [path, `${path}.git`])
    .flatMap((path) => [join(path, '.git'), path])
    .filter((path) => existsSync(path));
}

/** A submodule's folder is empty until it is used: what lies in it all the same may hold repositories of its own. */
export function repositoriesAt(path: string): string[] {
  if (existsSync(join(path, '.git'))) return [path];
  if (!existsSync(path)) return [];
  const all = readdirSync(path, { recursive: true, encoding: 'utf8' });
  return all
    .filter((name) => basename(name).toLowerCase() === '.git')
    .map((name) => join(path, dirname(name)));
}

/** What git has kept of submodules in a folder, by their names, which may hold slashes. */
export function gitFoldersIn(folder: string, seen = new Set<string>()): string[] {
  const inside = entriesOf(folder).map((name) => join(folder, known(name)));
  const real = inside.filter((path) => existsSync(path)).map((path) => realpathSync.native(path));
  return real.flatMap((path) => {
    if (seen.has(path)) return [];
    seen.add(path);
    // It may be a link that leads nowhere yet.
    const isOne = existsSync(join(path, 'HEAD')) || entriesOf(path).includes('HEAD');
    return isOne ? [path] : gitFoldersIn(path, seen);
  });
}

/** Not looked through for links: what git writes there has names that nobody can foresee. */
const OTHERS = new Set(['hooks', 'lfs', 'modules', 'objects', 'worktrees']);

/** Links in git's own data that lead out of it, with where to: git would write there. */
export function linksIn(gitFolder: string): [path: string, target: string][] {
  const look = (folder: string): [string, string][] =>
    readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) return folder === gitFolder && OTHERS.has(entry.name) ? [] : look(path);
      if (!entry.isSymbolicLink()) return [];
      const target = readlinkSync(path);
      return isWithin(gitFolder, resolve(folder, target)) ? [] : [[path, target]];
    });
  return look(gitFolder);
}

export function entriesOf(folder: string): string[] {
  return statSync(folder, { throwIfNoEntry: false })?.isDirectory() ? readdirSync(folder).sort() : [];
}

/** The program "lazygit" follows this file in a repository's own data, also in what it starts to show changes. */
export const LAZYGIT = 'lazygit.yml';

/** A line that git writes there by itself, or with the name of a person or server. */
const PLAIN =
  /^\s*(?:\[(?:core|user|(?:remote|branch) "[^"]*")\]|(?:repositoryformatversion|filemode|bare|logallrefupdates|symlinks|ignorecase|precomposeunicode|url|fetch|remote|merge|name|email) = .*)?$/i;

/** A place as git writes it into a file. Written otherwise it may lead git elsewhere than it reads here. */
const PLAIN_PLACE = /^(?:gitdir: )?(?:\.\.\/)*(?:\.\.|(?!\s|.*\/\.\.)[^\r\n\uFFFD]*[^\s\uFFFD])\n?$/;
const isPlain = (file: string): boolean => PLAIN_PLACE.test(textAt(file) ?? '..');

/**
 * Whether a folder is a repository of which a look may start something: most are as git has made them, and to ask it of each of many
 * would take long.
 */
export function mayStartSomething(folder: string): boolean {
  const has = (name: string) => existsSync(join(folder, name));
  const isTree = has('.git');
  // The data of one may also lie among ordinary files, and beside another's.
  const isData = has('HEAD') && (has('objects') || has('commondir'));
  if (!isTree && !isData) return false;
  const places = [isTree && findWorkingTree(folder)?.place, isData && folder];
  // That of a copied submodule has often gone: there git does nothing.
  const mayName = (place: string) => existsSync(place) && namesSomething(realPath(place));
  return !isPlain(join(folder, '.git')) || places.some((place) => place && mayName(place));
}

function namesSomething(place: string): boolean {
  const shared = sharedFolder(place);
  const lines = (textAt(join(shared, 'config')) ?? '').split('\n');
  return (
    !isPlain(join(place, 'commondir')) ||
    !lines.every((line) => PLAIN.test(line)) ||
    existsSync(join(shared, 'hooks', 'post-index-change')) ||
    existsSync(join(place, LAZYGIT)) ||
    /[`$]/.test(textAt(join(place, 'HEAD')) ?? '') ||
    linksIn(place).length > 0
  );
}

/**
 * Archives of Windows bring names whose letters cannot be read here: nobody can look into such a folder by its name. Fails where a
 * repository lies in it.
 */
export function refuseUnreadable(folder: string): void {
  const isIt = (name: Buffer) => `${name}` === basename(folder);
  const within = readdirSync(dirname(folder), 'buffer').filter(isIt);
  if (within.some((name) => holdsRepository(Buffer.concat([Buffer.from(`${dirname(folder)}/`), name]))))
    known(folder);
}

const holdsRepository = (folder: Buffer): boolean =>
  readdirSync(folder, 'buffer').some((name) => {
    const path = Buffer.concat([folder, Buffer.from('/'), name]);
    return `${name}` === '.git' || (lstatSync(path).isDirectory() && holdsRepository(path));
  });

/** What has no name here cannot be looked into, and git could. */
export function known(path: string): string {
  if (!path.includes('\uFFFD')) return path;
  throw new Refusal(`Not done: a folder of this repository has a name that cannot be read: ${path}`);
}
