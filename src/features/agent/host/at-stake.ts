/** What a command of the agent's may take away or replace: "draft*" and "git checkout ." name no file of it. */
import { join } from 'node:path';
import { targetAt } from '../../../real-path.ts';
import { escapePattern } from '../../../text.ts';
import { pathsIn } from '../../git/host/consent.ts';
import { leftOutOf } from '../../git/host/left-out.ts';
import { repository } from '../../git/host/repository.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { openFiles } from '../../workspace/host/open-files.ts';

const MOST_FILES = 2000;
const MOST_BYTES = 50_000_000;

/**
 * Agents look around with "sed -n" and "find", which is not to wait for all files. While git talks to a server or tells something it
 * throws nothing away, and running programs write their data.
 */
const MAY_LOSE =
  /^\s*(rm|mv|cp|sed(?=.*\s-(?:\w*i|-in))|find(?=.*\s-(?:delete|exec|ok|f))|git(?!\s+(?:clone|diff|fetch|log|pull|push|show|status)\b))\s/;

/** By path, to be looked at before and after: all that it names or may mean, as far as it can be kept. */
export async function filesAtStake(command: string): Promise<readonly string[]> {
  const named = pathsIn(command);
  const [, program] = MAY_LOSE.exec(command) ?? [];
  if (!program) return named;
  const { paths: all } = await openFiles().files(activeWorkspace(), () => true);
  const paths = program === 'git' ? await notCommitted(all) : all;
  const patterns = placesIn(command).map(patternOf);
  const isMeant = (path: string) => patterns.some((pattern) => pattern.test(path));
  const meant = program === 'git' && canKeep(paths) ? paths : paths.filter(isMeant);
  return canKeep(meant) ? [...named, ...meant] : named;
}

const canKeep = (paths: readonly string[]): boolean =>
  paths.length <= MOST_FILES &&
  paths.reduce((sum, path) => sum + (targetAt(path)?.size ?? 0), 0) <= MOST_BYTES;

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

/** What is committed as it stands, git itself brings back. Whole folders that it ignores, programs fill again. */
async function notCommitted(paths: readonly string[]): Promise<readonly string[]> {
  const { root, files } = await repository().catch(() => ({ root: '', files: [] }));
  const ignored = root && (await leftOutOf(root).catch(() => []));
  const open = new Set([...files.map(({ filePath }) => join(root, filePath)), ...ignored]);
  const folders = [...open].filter((path) => /[\\/]$/.test(path));
  return paths.filter((path) => open.has(path) || folders.some((folder) => path.startsWith(folder)));
}
