/** Which files of a folder the agent may look through by itself. */
import { read } from '../../git/host/git.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { collectFilesForSearch } from '../../workspace/host/text-files.ts';
import { relativePath } from '../../workspace/paths.ts';

const IGNORED = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z'];

/** Without what git is told to leave out, data and notes of this machine alone: that goes only where somebody names it. */
export async function collectShownFiles(folder: string): Promise<readonly string[]> {
  const { paths } = await collectFilesForSearch(folder);
  const isLeftOut = await leftOutIn(folder);
  return paths.filter((path) => !isLeftOut(path));
}

let asked: Promise<(path: string) => boolean> | undefined;

/** Tells of a file of the open folder whether git leaves it out. Whoever asks together gets one answer. */
export const leftOutOfOpenFolder = (): Promise<(path: string) => boolean> =>
  (asked ??= leftOutIn(activeWorkspace()).finally(() => (asked = undefined)));

async function leftOutIn(folder: string): Promise<(path: string) => boolean> {
  // Where there is no repository, or no git, nothing is left out.
  const names = await read(IGNORED, { folder }).catch(() => '');
  const ignored = new Set(names.split('\0').filter(Boolean));
  const isIgnored = (name: string): boolean => {
    if (ignored.has(name)) return true;
    const end = name.lastIndexOf('/', name.length - 2) + 1;
    return end > 0 && isIgnored(name.slice(0, end));
  };
  return (path) => isIgnored(relativePath(folder, path).replaceAll('\\', '/'));
}
