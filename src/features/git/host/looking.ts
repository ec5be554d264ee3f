/**
 * How git looks at a repository that a stranger may have written: it starts no program that the folder's own
 * configuration names, fetches nothing, and reads no files but those beside the `.git`. What the person has set for all
 * their repositories holds as ever.
 */
import { existsSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { realPath, stateAt } from '../../../real-path.ts';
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

export interface Ways {
  /** The repository's files are not those beside its `.git`, so it does not count. */
  readonly isElsewhere: boolean;
  /** The folder that holds the `.git`, as git finds it, and where the repository's own files are. */
  readonly top: string;
  readonly place: string;
  /** The same for what its working trees share. */
  readonly shared: string;
  readonly settings: readonly Setting[];
}

const known = new Map<string, { readonly state: string; readonly ways: Promise<Ways> }>();

/** What git says of a folder's repository. It is asked once for each state of the configuration. */
export function waysIn(folder: string): Promise<Ways> {
  // Git looks for it from where the folder really lies.
  const tree = existsSync(folder) ? findWorkingTree(realpathSync.native(folder)) : undefined;
  const state = stateOf(tree?.place);
  const last = known.get(folder);
  if (last?.state === state) return last.ways;
  const ways = find(folder, tree?.root);
  known.set(folder, { state, ways });
  const forget = () => void known.delete(folder);
  ways.then(({ isElsewhere, place, settings }) => {
    // The folder's configuration may go on in files that change, or git may read another one than is seen here.
    const goesOn = settings.some(({ isOfFolder, key }) => isOfFolder && /^include(?:if)?\./.test(key));
    if (isElsewhere || goesOn || !tree || place !== realPath(tree.place)) forget();
  }, forget);
  return ways;
}

function stateOf(place = ''): string {
  const own = ['.gitconfig', '.config/git/config'].map((name) => join(homedir(), name));
  const theirs = place ? ['config', 'config.worktree'].map((name) => join(place, name)) : [];
  const shared = place ? [join(sharedFolder(place), 'config')] : [];
  return [place, ...[...theirs, ...shared, ...own].map(stateAt)].join('\n');
}

const FINDS_NONE = /^(?:fatal: |Git is not available)/m;

/** For a failure: where git itself finds no repository, or none that it reads, it starts nothing. */
export function orNone(error: unknown): undefined {
  if (!(error instanceof Refusal && FINDS_NONE.test(error.message))) throw error;
}

/** The same for its data alone: the files, of a submodule for example, may not be there yet. */
export async function waysOfData(place: string): Promise<Ways> {
  const env = { GIT_DIR: place, GIT_WORK_TREE: place };
  const settings = readSettings(await look(LIST_SETTINGS, { folder: place, env }));
  return { isElsewhere: false, top: place, place, shared: realPath(sharedFolder(place)), settings };
}

/** As git finds it outside of the workbench, also where that takes what lies among the files of a clone for a repository. */
async function find(folder: string, root: string | undefined): Promise<Ways> {
  const ask = (args: readonly string[]) => look(args, { folder }, ['-c', 'safe.bareRepository=all']);
  const placeOf = async (name: string) =>
    realpathSync.native(resolve(folder, (await ask(['rev-parse', name])).replace(/\r?\n$/, '')));
  const [list, place, shared, top] = await Promise.all([
    ask(LIST_SETTINGS),
    placeOf('--absolute-git-dir'),
    placeOf('--git-common-dir'),
    placeOf('--show-toplevel').catch(() => undefined),
  ]);
  // Another repository's `.git` has files of its own; only a linked working tree shares the commits of one.
  const isInPlace =
    top !== undefined &&
    root === top &&
    (place === join(top, '.git') || basename(place) !== '.git') &&
    (shared === place || isWorkingTree(place, top));
  return { isElsewhere: !isInPlace, top: top ?? place, place, shared, settings: readSettings(list) };
}

/** A linked working tree is known to its repository, which keeps its data: any folder could name one. */
function isWorkingTree(place: string, top: string): boolean {
  const path = textAt(join(place, 'gitdir'))?.trim();
  const isKept = sharedFolder(place) === dirname(dirname(place));
  return isKept && path !== undefined && destinationOf(resolve(place, path)) === join(top, '.git');
}
