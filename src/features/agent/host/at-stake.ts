/** What a command of the agent's may take away or replace: "draft*" and "git checkout ." name no file of it. */
import { join } from 'node:path';
import { targetAt } from '../../../real-path.ts';
import { escapePattern } from '../../../text.ts';
import type { Stakes } from '../../changes/host/of-commands.ts';
import { pathsIn } from '../../git/host/consent.ts';
import { leftOutOf } from '../../git/host/left-out.ts';
import { repository } from '../../git/host/repository.ts';
import { collectFilesForSearch } from '../../search/host/text-files.ts';
import { asFolder, isInFolderOf } from '../../workspace/asked.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { openFiles } from '../../workspace/host/open-files.ts';
import { followerIn } from '../command-rules.ts';

/**
 * Agents look around with "sed -n" and "find", which is not to wait for all files. While git talks to a server, tells or adds
 * something, it throws nothing away.
 */
const MAY_LOSE =
  /^\s*(?:git\s+(?=[mr]))?(rm|mv|cp|sed(?=.*\s-(?:\w*i|-in))|find(?=.*\s-(?:delete|exec|ok|f))|git(?!\s+(?:add|clone|commit|diff|fetch|log|pull|push|show|status)\b))\s/;

/** Starts a program that may format or rewrite any text of the project. */
const runsProgram = (command: string): boolean =>
  followerIn(command) !== '' || /^\s*(?:node|deno|php|python3?|go)\s/.test(command);

/** Files by path: those that a command names or may mean, and afterwards also those that it has `made`. */
export function stakesOf(command: string): Stakes {
  const named = pathsIn(command);
  const [, program] = MAY_LOSE.exec(command) ?? [];
  if (!program && !runsProgram(command)) return { before: async () => named, made: async () => named };
  const folder = activeWorkspace();
  const all = () => openFiles().files(folder, () => true);
  const texts = async () => (await collectFilesForSearch(folder)).paths;
  let known: ReadonlySet<string> | undefined;
  return {
    async before() {
      const { paths, isCut } = await all();
      if (!isCut) known = new Set(paths);
      if (!program) return [...named, ...nearest(await texts())];
      if (program === 'git')
        return [...named, ...nearest(await notCommitted(paths, /\sclean\s/.test(command)))];
      const patterns = placesIn(command).map(patternOf);
      return [...named, ...nearest(paths.filter((path) => patterns.some((pattern) => pattern.test(path))))];
    },
    async made() {
      const { paths, isCut } = await all();
      // What git brings is no work of the agent's.
      if (!known || isCut || program === 'git') return named;
      const names = known;
      return [...named, ...(program ? paths : await texts()).filter((path) => !names.has(path))];
    },
  };
}

/** Those first that lie the least deep: "cp drafts/index.html ." replaces one of them, and not all can be kept. */
function nearest(paths: readonly string[]): readonly string[] {
  const depths = new Map(paths.map((path) => [path, path.split(/[\\/]/).length]));
  return paths.toSorted((one, other) => depths.get(one)! - depths.get(other)!);
}

/** What a line works on: what is there, and what a shell may put in place of its signs. Else it is all in the open folder. */
export function placesIn(command: string): readonly string[] {
  // In quotes they are signs of "grep" or "find".
  const bare = pathsIn(command.replace(/(?<=\s)(?:-\S*|'[^']*'|"[^"]*")(?=\s|$)/g, ''));
  const places = [...pathsIn(command).filter(targetAt), ...bare.filter((path) => /[*?[{]/.test(path))];
  return places.length ? places : [activeWorkspace()];
}

/** All that a place may stand for, with what lies in it. */
export const patternOf = (path: string): RegExp =>
  new RegExp(
    `^${escapePattern(path.replace(/[\\/]$/, ''))
      .replace(/\\[[{].*/, '.*')
      .replace(/\\[*?]/g, '[^/]*')}(?:[\\\\/]|$)`,
  );

/** What is committed as it stands, git itself brings back. What it ignores, only "git clean" takes away: notes and data, too. */
async function notCommitted(paths: readonly string[], isClean: boolean): Promise<readonly string[]> {
  const { root, files } = await repository().catch(() => ({ root: '', files: [] }));
  const ignored = root && isClean ? await leftOutOf(root).catch(() => []) : [];
  const places = files.map(({ filePath }) => join(root, filePath));
  const open = new Set([...places, ...ignored, ...ignored.map(asFolder)]);
  return paths.filter((path) => open.has(path) || isInFolderOf(open, path));
}
