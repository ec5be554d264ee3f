/**
 * How git looks at a repository that a stranger may have written: it starts no program that the folder's own
 * configuration names, fetches nothing, and reads no files but those beside the `.git`. What the person has set for all
 * their repositories holds as ever.
 */
import { existsSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { realPath, stateAt } from '../../../real-path.ts';
import { programPath } from '../../../search-path.ts';
import { destinationOf } from '../../workspace/host/guard.ts';
import { findWorkingTree, sharedFolder } from '../../workspace/host/repository.ts';
import { textAt } from '../../workspace/host/text.ts';
import { type GitOptions, runGit } from './run-git.ts';
import { asArguments, LIST_SETTINGS, QUIET, readSettings, type Setting } from './settings.ts';

/** A filter of the person's like `python -m nbstripout` would take its modules from the folder first. */
export const OWN_MODULES = { PYTHONSAFEPATH: '1' };

/** It fetches nothing either, as it would where parts of the repository are still with the server. */
export const LOOKING = { GIT_OPTIONAL_LOCKS: '0', GIT_ALLOW_PROTOCOL: 'none', ...OWN_MODULES };

/** Inside a submodule its own configuration would hold. */
const OPTIONS: Readonly<Record<string, readonly string[]>> = {
  status: ['--ignore-submodules=dirty'],
  diff: ['--no-ext-diff', '--no-textconv', '--ignore-submodules=dirty', '--submodule=short'],
  log: ['--no-show-signature'],
};

/** What git prints as data. */
export async function look(
  [command = '', ...args]: readonly string[],
  { env, ...options }: GitOptions,
  filters: readonly string[] = [],
): Promise<string> {
  const quietly = [...filters, ...asArguments(QUIET), command, ...(OPTIONS[command] ?? []), ...args];
  return (await runGit(quietly, { ...options, env: { ...LOOKING, ...env } })).stdout;
}

/** What git's configuration says in a repository. */
export const settingsIn = async (options: GitOptions): Promise<Setting[]> =>
  readSettings(await look(LIST_SETTINGS, options));

export interface Ways {
  /** The repository's files are not those beside its `.git`, so it does not count. */
  readonly isElsewhere: boolean;
  /** The folder that holds the `.git`, as git finds it, and where the repository's own files are. */
  readonly top: string;
  readonly place: string;
  /** The same for what its working trees share. */
  readonly shared: string;
  readonly settings: readonly Setting[];
  /** Arguments that put the person's own filters in the place of the folder's, or none. */
  readonly filters: readonly string[];
  /** Filters that the files here go through, and that do not run for a look. */
  readonly silenced: readonly string[];
  /** The person keeps the hooks of their repositories among the files, so that any commit may bring some. */
  readonly hasHooksInFiles: boolean;
}

/** `files`: those that had a say. */
const known = new Map<string, { state: string; files: readonly string[]; ways: Promise<Ways> }>();

/** How git may look at a folder. It is asked once for each state of the configuration, unless that would not tell when the answer changes. */
export function waysIn(folder: string): Promise<Ways> {
  const last = known.get(folder);
  const files = [...new Set([...usualFiles(folder), ...(last?.files ?? [])])];
  const state = [isGitThere(), ...files, ...files.map(stateAt)].join('\n');
  if (last?.state === state) return last.ways;
  const found = find(folder);
  const entry = { state, files, ways: found.then(({ ways }) => ways) };
  known.set(folder, entry);
  found.then(
    ({ isSure, ways }) => {
      entry.files = ways.settings.flatMap((one) => [...fileOf(one, folder), ...placeNamed(one, folder)]);
      if (!isSure || !entry.files.every((path) => files.includes(path))) entry.state = '';
    },
    () => (entry.state = ''),
  );
  return entry.ways;
}

/** Where a setting stands; nowhere if a command or the environment says it. */
const fileOf = ({ origin }: Setting, folder: string): string[] =>
  origin.startsWith('file:') ? [resolve(folder, origin.slice('file:'.length))] : [];

/** The settings that one includes, or the folder of the hooks; either may be empty or missing yet. */
export function placeNamed(setting: Setting, folder: string): string[] {
  const { key, value } = setting;
  if (!/^(?:core\.hookspath|include(?:if\..*)?\.path)$/s.test(key)) return [];
  const [file] = key === 'core.hookspath' ? [] : fileOf(setting, folder);
  return [resolve(file ? dirname(file) : folder, value.replace(/^~(?=\/)/, homedir()))];
}

/** Without it nobody follows what stands there. */
function isGitThere(): boolean {
  try {
    return programPath('git') !== '';
  } catch {
    return false;
  }
}

function usualFiles(folder: string): string[] {
  const place = workingTreeOf(folder)?.place;
  const own = [join(homedir(), '.gitconfig'), join(homedir(), '.config/git/config')];
  if (!place) return own;
  return [
    // Some set things for one branch alone.
    ...['config', 'config.worktree', 'HEAD'].map((name) => join(place, name)),
    join(sharedFolder(place), 'config'),
    ...own,
  ];
}

/** Git looks for it from where the folder really lies. */
const workingTreeOf = (folder: string) =>
  existsSync(folder) ? findWorkingTree(realpathSync.native(folder)) : undefined;

async function find(folder: string): Promise<{ ways: Ways; isSure: boolean }> {
  const [places, settings] = await Promise.all([
    look(['rev-parse', '--show-toplevel', '--absolute-git-dir', '--git-common-dir'], { folder }),
    settingsIn({ folder }),
  ]);
  const [top = '', place = '', shared = ''] = linesOf(places, 3).map((path) =>
    realpathSync.native(resolve(folder, path)),
  );
  const hooks = settings.findLast(({ key }) => key === 'core.hookspath')?.value;
  const tree = workingTreeOf(folder);
  // Another repository's `.git` has files of its own; only a linked working tree shares the commits of one.
  const isInPlace =
    tree?.root === top &&
    (place === join(top, '.git') || basename(place) !== '.git') &&
    (shared === place || isWorkingTree(place, top));
  return {
    ways: {
      isElsewhere: !isInPlace,
      top,
      place,
      shared,
      settings,
      ...readFilters(settings),
      hasHooksInFiles: Boolean(hooks) && !isAbsolute(hooks!) && !/^[~%]/.test(hooks!),
    },
    // The folder's configuration may go on in files that change, or git may read another one than is seen here.
    isSure:
      isInPlace &&
      place === realPath(tree.place) &&
      shared === realPath(sharedFolder(tree.place)) &&
      !settings.some(({ isOfFolder, key }) => isOfFolder && /^include(?:if)?\./.test(key)),
  };
}

/** Places that `git rev-parse` has named: one with a line break in its name could pass for two. */
export function linesOf(places: string, count: number): string[] {
  const lines = places.replace(/\r?\n$/, '').split(/\r?\n/);
  if (lines.length === count) return lines;
  throw new Refusal('Git cannot be used in a folder with a line break in its name.');
}

/** A linked working tree is known to its repository, which keeps its data: any folder could name one. */
export function isWorkingTree(place: string, top: string): boolean {
  const path = textAt(join(place, 'gitdir'))?.trim();
  const isKept = sharedFolder(place) === dirname(dirname(place));
  return isKept && path !== undefined && destinationOf(resolve(place, path)) === join(top, '.git');
}

const FILTER = /^filter\.(.*)\.(?:clean|smudge|process|required)$/s;

function readFilters(config: readonly Setting[]) {
  const own = new Map<string, string>();
  const theirs = new Set<string>();
  for (const { isOfFolder, key, value } of config) {
    if (isOfFolder) theirs.add(key);
    else own.set(key, value);
  }
  const keys = [...theirs];
  const names = new Set(keys.flatMap((key) => FILTER.exec(key)?.[1] ?? []));
  // The person's own Git LFS would start what the folder adds to it.
  const isExtended = keys.some((key) => key.startsWith('lfs.extension.'));
  if (isExtended) names.add('lfs');
  const settings: [string, string][] = [];
  const silenced: string[] = [];
  for (const name of names) {
    // From the command line git would read another name.
    if (/[=\uFFFD]/.test(name))
      throw new Refusal(`This folder names a git filter "${name}", so git is not used here.`);
    const [clean, process, required] = [
      `filter.${name}.clean`,
      `filter.${name}.process`,
      `filter.${name}.required`,
    ];
    // Where there is a process, even an empty one, git does not use the other command.
    const hasOwn = own.get(process) || (own.get(clean) && !theirs.has(process));
    if (!hasOwn || (isExtended && name === 'lfs')) {
      silenced.push(name);
      settings.push([clean, ''], [process, ''], [required, 'false']);
    } else {
      settings.push([clean, own.get(clean) ?? ''], [required, own.get(required) ?? 'false']);
      if (own.has(process)) settings.push([process, own.get(process)!]);
    }
  }
  return { filters: asArguments(settings), silenced };
}
