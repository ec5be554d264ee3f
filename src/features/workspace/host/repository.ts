/** Hears when commits, branches or staged files change in the repository that a folder belongs to. */
import { type FSWatcher, watch } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { isFolder, readText } from '../../../real-path.ts';
import { followFolder } from './folder-files.ts';

export interface Repository {
  /** Its git directory; undefined for a folder without a repository. */
  readonly place: string | undefined;
  /** False where the system tells no changes. */
  readonly isHeard: boolean;
  close(): void;
}

/** Branches, and where other copies of the repository are. */
const SHARED = ['packed-refs', 'config'];
/** There until that is done. */
const UNDERWAY = ['MERGE_HEAD', 'CHERRY_PICK_HEAD', 'REVERT_HEAD', 'rebase-merge', 'rebase-apply'];

/** `tell` gets true when the git directory itself has gone. */
export function followRepository(folder: string, tell: (isGone: boolean) => void): Repository {
  const place = findGitFolder(folder);
  if (!place) return { place, isHeard: true, close() {} };
  const shared = sharedFolder(place);
  const watches: FSWatcher[] = [];
  const listen = (path: string, names: readonly string[]) => {
    const take = (_: string, name: string | null) => {
      if (name === basename(path)) tell(true);
      else if (!name || names.includes(name)) tell(false);
    };
    watches.push(watch(path, { persistent: false }, take).on('error', () => tell(true)));
  };
  let isHeard = true;
  try {
    listen(place, [...SHARED, 'HEAD', 'index', ...UNDERWAY]);
    if (shared !== place) listen(shared, SHARED);
  } catch {
    isHeard = false;
  }
  const refs = followFolder(join(shared, 'refs'), () => tell(false));
  return {
    place,
    isHeard,
    close() {
      refs.close();
      for (const watcher of watches) watcher.close();
    },
  };
}

/** All working trees of a repository share their branches and their configuration. */
export const sharedFolder = (place: string): string =>
  resolve(place, readText(join(place, 'commondir')).trim());

export const findGitFolder = (folder: string): string | undefined => findWorkingTree(folder)?.place;

/** The branch that is checked out, or the commit where it is none; empty without a repository. */
export function branchIn(folder: string): string {
  const place = findGitFolder(folder);
  return place
    ? readText(join(place, 'HEAD'))
        .trim()
        .replace(/^ref: /, '')
    : '';
}

/** The nearest folder with a `.git`, from this one up; `place` is that folder, or where a `.git` file leads. */
export function findWorkingTree(folder: string): { root: string; place: string } | undefined {
  const path = join(folder, '.git');
  if (isFolder(path)) return { root: folder, place: path };
  const place = /^gitdir: (.+)/.exec(readText(path).trim())?.[1];
  if (place) return { root: folder, place: resolve(folder, place) };
  return dirname(folder) === folder ? undefined : findWorkingTree(dirname(folder));
}
