/** The files that an "rm" of the agent's takes away: "draft*" says less than what it means here, and so does a folder's name. */
import { escapePattern } from '../../../text.ts';
import { pathsIn } from '../../git/host/consent.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { openFiles } from '../../workspace/host/open-files.ts';
import { basename, relativePath } from '../../workspace/paths.ts';

/** As many as can be brought back. */
const MOST = 2000;

/** By path; rather one too many than one too few. */
async function allIn(command: string): Promise<string[]> {
  if (!/^\s*rm\s/.test(command)) return [];
  const { paths } = await openFiles().files(activeWorkspace(), () => true);
  const named = pathsIn(command).map(patternOf);
  return paths.filter((path) => named.some((pattern) => pattern.test(path)));
}

/** What is to be kept of them. */
export const removedBy = async (command: string): Promise<string[]> => {
  const all = await allIn(command);
  return all.length > MOST ? [] : all;
};

/** Also of what lies in a folder of that name. */
const patternOf = (path: string): RegExp =>
  new RegExp(
    `^${escapePattern(path)
      .replace(/\\\{(.*?)\\\}/g, (_, names: string) => `(?:${names.replaceAll(',', '|')})`)
      .replace(/\\\[.*?\\\]|\\\?/g, '[^/]')
      .replace(/(?<=\/)\\\*/g, '(?!\\.)[^/]*')
      .replaceAll('\\*', '[^/]*')}(?:/|$)`,
  );

/** As seen from the open folder; none where the line names them all. */
export async function unnamedIn(command: string): Promise<string[]> {
  const removed = await allIn(command);
  const isNamed = removed.every((path) => command.includes(basename(path)));
  return isNamed ? [] : removed.map((path) => relativePath(activeWorkspace(), path)).sort();
}
