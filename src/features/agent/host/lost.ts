/**
 * The files that a command of the agent's deletes or replaces: "draft*" says less than what it means here, and "cp page.html ." or
 * "git checkout ." nothing of what is there.
 */
import { dirname, join, relative } from 'node:path';
import { isFolder } from '../../../real-path.ts';
import { escapePattern } from '../../../text.ts';
import { pathsIn } from '../../git/host/consent.ts';
import { repository } from '../../git/host/repository.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { openFiles } from '../../workspace/host/open-files.ts';
import { isWithin, relativePath } from '../../workspace/paths.ts';

const LOSING = /^\s*(rm|cp|mv|git|sed(?=.*\s-\w*i)|find(?=.*\s(?:-delete|rm)\b))\s/;

/** By path; rather one too many than one too few. */
export async function lostBy(command: string): Promise<readonly string[]> {
  const [, program] = LOSING.exec(command) ?? [];
  if (!program) return [];
  const { paths } = await openFiles().files(activeWorkspace(), () => true);
  // "pages/." stands for all that is in there, and what "find" looks for may lie in any folder.
  const inFull = command.replace(/\/\.(?=\s|$)/g, '/*').replace(/(?<=\s-i?name\s+)["']?/g, '$&**/');
  const named = pathsIn(inFull).filter((name) => program !== 'find' || !isFolder(name));
  const into = /cp|mv/.test(program) ? named.findLast(isFolder) : undefined;
  const taken = named.filter((name) => name !== into).map((name) => ({ name, pattern: patternOf(name) }));
  if (program === 'git') {
    const changed = await droppedByGit(command, paths);
    const meant = changed.filter((path) => taken.some(({ pattern }) => pattern.test(path)));
    // What is no path may be a branch: git goes there with all that has been changed.
    return meant.length || /\s(?:checkout|restore)\s/.test(command) ? meant : changed;
  }
  const there = new Set(paths);
  return paths.flatMap((path) => {
    const { name } = taken.find(({ pattern }) => pattern.test(path)) ?? {};
    const target = name && into ? join(into, relative(dirname(name), path)) : path;
    return name && there.has(target) && (target !== path || !into) ? target : [];
  });
}

/** What nobody has committed, and such a command throws away: changes, or files that are new to git. */
async function droppedByGit(command: string, paths: readonly string[]): Promise<string[]> {
  const isClean = /\sclean\s.*-\w*f/.test(command);
  const drops =
    /\s(?:reset\s.*--hard|checkout|restore(?!.*--staged)|stash(?!\s+(?:list|show|pop|apply|drop|clear|branch)))\b/;
  if (!isClean && !drops.test(command)) return [];
  const { root, files } = await repository().catch(() => ({ root: '', files: [] }));
  const rows = files.flatMap(({ filePath, status }) =>
    (status === '??') === isClean ? join(root, filePath) : [],
  );
  // A new folder is one of them.
  return paths.filter((path) => rows.some((row) => path === row || isWithin(row, path)));
}

/** Also of what lies in a folder of that name. */
const patternOf = (path: string): RegExp =>
  new RegExp(
    `^${escapePattern(path)
      .replace(/\\\{(.*?)\\\}/g, (_, names: string) => `(?:${names.replaceAll(',', '|')})`)
      .replace(/\\\[.*?\\\]|\\\?/g, '[^/]')
      .replaceAll('\\*\\*/', '(?:.+/)?')
      .replace(/(?<=\/)\\\*/g, '(?!\\.)[^/]*')
      .replaceAll('\\*', '[^/]*')}(?:/|$)`,
  );

/** As seen from the open folder; none where the line names them all. */
export async function unnamedIn(command: string): Promise<string[]> {
  const [lost, named] = [await lostBy(command), pathsIn(command)];
  const isNamed = lost.every((path) => named.includes(path));
  return isNamed ? [] : [...new Set(lost)].map((path) => relativePath(activeWorkspace(), path)).sort();
}
