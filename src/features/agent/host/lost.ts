/**
 * The files that a command of the agent's deletes or replaces: "draft*" says less than what it means here, and "cp page.html ." nothing
 * of the page that is there.
 */
import { dirname, join, relative } from 'node:path';
import { isFolder } from '../../../real-path.ts';
import { escapePattern } from '../../../text.ts';
import { pathsIn } from '../../git/host/consent.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { openFiles } from '../../workspace/host/open-files.ts';
import { relativePath } from '../../workspace/paths.ts';

/** By path; rather one too many than one too few. */
export async function lostBy(command: string): Promise<readonly string[]> {
  const [, program] = /^\s*(rm|cp|mv)\s/.exec(command) ?? [];
  if (!program) return [];
  const { paths } = await openFiles().files(activeWorkspace(), () => true);
  // "pages/." stands for all that is in there.
  const named = pathsIn(command.replace(/\/\.(?=\s|$)/g, '/*'));
  const into = program === 'rm' ? undefined : named.findLast(isFolder);
  const taken = named.filter((name) => name !== into).map((name) => ({ name, pattern: patternOf(name) }));
  const there = new Set(paths);
  return paths.flatMap((path) => {
    const { name } = taken.find(({ pattern }) => pattern.test(path)) ?? {};
    if (!name || program === 'rm') return name ? path : [];
    const target = into && join(into, relative(dirname(name), path));
    return target && target !== path && there.has(target) ? target : [];
  });
}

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
  const [lost, named] = [await lostBy(command), pathsIn(command)];
  const isNamed = lost.every((path) => named.includes(path));
  return isNamed ? [] : [...new Set(lost)].map((path) => relativePath(activeWorkspace(), path)).sort();
}
