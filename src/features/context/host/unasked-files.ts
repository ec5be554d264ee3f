/** Which files of a folder the agent may look through by itself. */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { leftOutByFiles, leftOutOf, repositoriesIn } from '../../git/host/left-out.ts';
import { collectFilesForSearch } from '../../search/host/text-files.ts';
import { isRuledOut } from '../../workspace/asked.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { findGitFolder } from '../../workspace/host/repository.ts';
import { goingAlong } from '../../workspace/host/unasked.ts';
import { isWithin } from '../../workspace/paths.ts';

/** What somebody has `shown` first, then what goes unasked: that is without what git is told to leave out, or somebody keeps here. */
export async function collectUnasked(
  folder: string,
  { shown = new Set(), ruledOut }: { shown?: ReadonlySet<string>; ruledOut: ReadonlySet<string> },
): Promise<readonly string[]> {
  const { paths } = await collectFilesForSearch(folder);
  const unasked = await withoutLeftOut(folder, goingAlong(paths));
  const all = new Set([...paths.filter((path) => shown.has(path)), ...unasked]);
  return [...all].filter((path) => !isRuledOut(path, ruledOut, shown));
}

export async function withoutLeftOut(folder: string, paths: readonly string[]): Promise<readonly string[]> {
  const repositoryOf = repositoriesIn(folder);
  const all = [...new Set(paths.map(repositoryOf))];
  // Going through all names takes the host a while, and so does starting git: others have their turn between.
  await setImmediate();
  const judges = new Map(await Promise.all(all.map(async (root) => [root, await leftOutIn(root)] as const)));
  return paths.filter((path) => !judges.get(repositoryOf(path))!(path));
}

/** The same for one file, which may lie elsewhere. */
export async function goesUnasked(path: string): Promise<boolean> {
  const folder = activeWorkspace();
  return isWithin(folder, path) && (await withoutLeftOut(folder, goingAlong([path]))).length > 0;
}

const asked = new Map<string, Promise<(path: string) => boolean>>();

/** Whoever asks together gets one answer. */
function leftOutIn(root: string): Promise<(path: string) => boolean> {
  const answer = asked.get(root) ?? askIn(root).finally(() => asked.delete(root));
  asked.set(root, answer);
  return answer;
}

async function askIn(root: string): Promise<(path: string) => boolean> {
  // Where there is no git, nothing is left out; where it cannot be told, all. A project begins with such a list, or comes with
  // one, before it is a repository.
  const hasList = findGitFolder(root) || existsSync(join(root, '.gitignore'));
  const paths = await leftOutOf(root)
    .catch((error: Error) =>
      !hasList || /^Git is not available/.test(error.message) ? [] : leftOutByFiles(root),
    )
    .catch(() => undefined);
  if (!paths) return () => true;
  const ignored = new Set(paths);
  const isIgnored = (path: string): boolean =>
    ignored.has(path) || (path !== root && path !== dirname(path) && isIgnored(dirname(path)));
  return isIgnored;
}
