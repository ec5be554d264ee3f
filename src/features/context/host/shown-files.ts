/** Which files of a folder the agent may look through by itself. */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { isNoRepository, read } from '../../git/host/git.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { collectFilesForSearch } from '../../workspace/host/text-files.ts';
import { goingAlong } from '../../workspace/host/unasked.ts';
import { isWithin, relativePath } from '../../workspace/paths.ts';

const IGNORED = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z'];

/** Those that go unasked, or are named in what somebody has `said`; without what git is told to leave out. */
export async function collectShownFiles(folder: string, said = ''): Promise<readonly string[]> {
  const paths = goingAlong((await collectFilesForSearch(folder)).paths, said);
  const repositoryOf = repositoriesIn(folder);
  const all = [...new Set(paths.map(repositoryOf))];
  // Going through all names takes the host a while, and so does starting git: others have their turn between.
  await setImmediate();
  const judges = new Map(await Promise.all(all.map(async (root) => [root, await leftOutIn(root)] as const)));
  return paths.filter((path) => !judges.get(repositoryOf(path))!(path));
}

/** The same for one file, which may lie elsewhere. */
export async function isShown(path: string): Promise<boolean> {
  const folder = activeWorkspace();
  if (!isWithin(folder, path) || !goingAlong([path]).length) return false;
  return !(await leftOutIn(repositoriesIn(folder)(path)))(path);
}

/** One repository says nothing of what others within it leave out. Each of many thousand folders is looked at once. */
function repositoriesIn(folder: string): (path: string) => string {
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

const asked = new Map<string, Promise<(path: string) => boolean>>();

/** Whoever asks together gets one answer. */
function leftOutIn(root: string): Promise<(path: string) => boolean> {
  const answer = asked.get(root) ?? askIn(root).finally(() => asked.delete(root));
  asked.set(root, answer);
  return answer;
}

async function askIn(root: string): Promise<(path: string) => boolean> {
  // Where there is no repository, or no git, nothing is left out; of one that git cannot read, after a crash for example, all.
  const names = await read(IGNORED, { folder: root }).catch((error: Error) =>
    /^fatal:/m.test(error.message) && !isNoRepository(error) ? undefined : '',
  );
  if (names === undefined) return () => true;
  const ignored = new Set(names.split('\0').filter(Boolean));
  const isIgnored = (name: string): boolean => {
    if (ignored.has(name)) return true;
    const end = name.lastIndexOf('/', name.length - 2) + 1;
    return end > 0 && isIgnored(name.slice(0, end));
  };
  return (path) => isIgnored(relativePath(root, path).replaceAll('\\', '/'));
}
