/** What git is told to leave out: built files, logs, settings of one's own. */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isWithin, relativePath } from '../../workspace/paths.ts';
import { read } from './git.ts';

const IGNORED = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z'];

/** In a repository, or in some of its folders: the paths of files, and of folders that are left out as a whole. */
export async function leftOutOf(root: string, folders: readonly string[] = []): Promise<readonly string[]> {
  const places = folders.map((folder) => `:(literal)${relativePath(root, folder).replaceAll('\\', '/')}`);
  const names = await read([...IGNORED, '--', ...places], { folder: root });
  // "./": the folder itself lies in such a place, but somebody works there.
  const below = names.split('\0').filter((name) => name && name !== './');
  return below.map((name) => join(root, name.replace(/\/$/, '')));
}

/** One repository says nothing of what others within it leave out. Each of many thousand folders is looked at once. */
export function repositoriesIn(folder: string): (path: string) => string {
  const known = new Map([[folder, folder]]);
  const rootOf = (place: string): string => {
    const before = known.get(place);
    if (before) return before;
    const isOne = !isWithin(folder, place) || existsSync(join(place, '.git'));
    const root = isOne ? place : rootOf(dirname(place));
    known.set(place, root);
    return root;
  };
  return (path) => rootOf(dirname(path));
}
