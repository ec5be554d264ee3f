/** Which files of the open folder are looked through for text: by search and replace, and for the agent. */
import { leftOutOf, repositoriesIn } from '../../git/host/left-out.ts';
import { activePlace } from '../../workspace/host/active.ts';
import { type FilePaths, UNLISTED } from '../../workspace/host/folder-files.ts';
import { openFiles } from '../../workspace/host/open-files.ts';
import { NO_TEXT } from '../../workspace/language.ts';
import { BUILT } from '../../workspace/tree.ts';

/** Of the folders that programs fill, code has packages of these names as well. Git knows which is which: it leaves out what is built. */
const IN_DOUBT: ReadonlySet<string> = new Set(['build', 'tmp', 'temp', 'cache', 'out', 'target']);
export const IDE_WORKSPACE_SKIP_DIRS: ReadonlySet<string> = new Set([
  ...UNLISTED,
  ...BUILT,
  '.git',
  '.kuv_ide',
]);

/** By its name alone. */
const isOwn = (name: string, isDirectory: boolean): boolean =>
  !name.startsWith('.') && !(isDirectory && BUILT.has(name) && !IN_DOUBT.has(name));

/** The files below a folder that may hold text. */
export const collectFilesForSearch = (folder: string): Promise<FilePaths> =>
  collectOwnFiles(folder, (name) => !NO_TEXT.test(name));

/**
 * What people write and put into a folder. Hidden names, environment files among them, are left out; so are links: what they lead
 * to is there by itself.
 */
export async function collectOwnFiles(
  folder: string,
  isWanted = (_name: string): boolean => true,
): Promise<FilePaths> {
  activePlace();
  const { files } = openFiles();
  const isMeant = (name: string, isDirectory: boolean) =>
    isOwn(name, isDirectory) && (isDirectory || isWanted(name));
  const inDoubt: string[] = [];
  const found = await files(folder, (name, isDirectory, path) => {
    const isInDoubt = isDirectory && IN_DOUBT.has(name);
    if (isInDoubt) inDoubt.push(path);
    return !isInDoubt && isMeant(name, isDirectory);
  });
  if (!inDoubt.length) return found;
  const leftOut = new Set(await leftOutBelow(folder, inDoubt));
  return files(folder, (name, isDirectory, path) => isMeant(name, isDirectory) && !leftOut.has(path));
}

/** Where git cannot tell, all of them. */
async function leftOutBelow(folder: string, inDoubt: readonly string[]): Promise<readonly string[]> {
  const repositoryOf = repositoriesIn(folder);
  const answers = [...new Set(inDoubt.map(repositoryOf))].map((root) => {
    const folders = inDoubt.filter((path) => repositoryOf(path) === root);
    return leftOutOf(root, folders).catch(() => folders);
  });
  return (await Promise.all(answers)).flat();
}
