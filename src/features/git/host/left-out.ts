/** What git is told to leave out: built files, logs, settings of one's own. */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { openOwnFolder } from '../../processes/host/own-folder.ts';
import { openFiles } from '../../workspace/host/open-files.ts';
import { findGitFolder } from '../../workspace/host/repository.ts';
import { isWithin, relativePath } from '../../workspace/paths.ts';
import { read } from './git.ts';
import { LOOKING } from './looking.ts';
import { runGit } from './run-git.ts';

const IGNORED = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z'];

/** In a repository, or in some of its folders: the paths of files, and of folders that are left out as a whole. */
export async function leftOutOf(root: string, folders: readonly string[] = []): Promise<readonly string[]> {
  const places = folders.map((folder) => `:(literal)${relativePath(root, folder).replaceAll('\\', '/')}`);
  return pathsIn(root, await read([...IGNORED, '--', ...places], { folder: root }));
}

function pathsIn(root: string, names: string): readonly string[] {
  // "./": the folder itself lies in such a place, but somebody works there.
  const below = names.split('\0').filter((name) => name && name !== './');
  return below.map((name) => join(root, name.replace(/\/$/, '')));
}

const ownFolder = openOwnFolder('left-out');

/**
 * The same where git cannot read the repository: after a crash, in a copy of a linked working tree, or in one whose main folder
 * has another name by now. An empty one in its place knows what the files say.
 */
export async function leftOutByFiles(root: string): Promise<readonly string[]> {
  const empty = join(ownFolder(), 'empty.git');
  const options = { folder: root, env: LOOKING };
  await runGit(['init', '--quiet', '--bare', '--template=', empty], options);
  const own = join(findGitFolder(root) ?? '', 'info/exclude');
  const more = existsSync(own) ? [`--exclude-from=${own}`] : [];
  const { stdout } = await runGit(
    [`--git-dir=${empty}`, `--work-tree=${root}`, ...IGNORED, ...more],
    options,
  );
  return pathsIn(root, stdout);
}

/** One repository says nothing of what others within it leave out. Each of many thousand folders is judged once. */
export function repositoriesIn(folder: string): (path: string) => string {
  const known = new Map([[folder, folder]]);
  const isOne = (place: string) =>
    !isWithin(folder, place) || (openFiles().mayBeRepository(place) && existsSync(join(place, '.git')));
  const rootOf = (place: string): string => {
    const before = known.get(place);
    if (before) return before;
    const root = isOne(place) ? place : rootOf(dirname(place));
    known.set(place, root);
    return root;
  };
  return (path) => rootOf(dirname(path));
}
