/**
 * What a command of the agent's may change: "draft*" and "git checkout ." name no file of it, and what a program does no line
 * tells.
 */
import { join } from 'node:path';
import { targetAt } from '../../../real-path.ts';
import { escapePattern } from '../../../text.ts';
import type { Stakes } from '../../changes/host/of-commands.ts';
import { filesBetween } from '../../git/host/branches.ts';
import { pathsIn } from '../../git/host/consent.ts';
import { repository } from '../../git/host/repository.ts';
import { collectOwnFiles } from '../../search/host/text-files.ts';
import { asFolder, isInFolderOf } from '../../workspace/asked.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { openFiles } from '../../workspace/host/open-files.ts';
import { relativePath } from '../../workspace/paths.ts';
import { BUILT } from '../../workspace/tree.ts';

type Test = (path: string) => boolean;

/** What they write, their lines name. Any other that only looks merely takes longer. */
const LOOKS =
  /^\s*(?:cat|diff|du|echo|file|find(?!.*\s-(?:delete|exec|f|ok))|git\s+(?:blame|diff|grep|log|show|status)|grep|head|ls|pwd|sed\s+-n|stat|tail|wc|which)\b/;

/** Files by path. Caches and what is built, programs change all the time: that counts only where the line names it. */
export function stakesOf(command: string): Stakes {
  const named = pathsIn(command);
  if (LOOKS.test(command)) return { before: async () => named, after: async () => named };
  const folder = activeWorkspace();
  const all = () => openFiles().files(folder, () => true);
  let known: ReadonlySet<string> | undefined;
  let begun: Awaited<ReturnType<typeof lookAtCommits>>;
  return {
    async before(most) {
      const { paths, isCut } = await all();
      if (!isCut) known = new Set(paths);
      begun = await lookAtCommits();
      if (paths.length <= most) return [...named, ...paths];
      const isNamed = isOneOf(placesIn(command).filter((place) => place !== folder));
      // What is committed as it stands, git can bring back.
      const rankOf = (path: string) => (isNamed(path) ? 0 : isBuilt(path) ? 3 : begun.isOpen(path) ? 1 : 2);
      return [...named, ...inOrder(paths, rankOf)];
    },
    async after(changed) {
      const { paths, isCut } = await all();
      const made = known && !isCut ? paths.filter((path) => !known!.has(path)) : [];
      if (!changed.length && !made.length) return named;
      const own = new Set((await collectOwnFiles(folder)).paths);
      const isNamed = isOneOf(placesIn(command));
      const isBrought = await broughtSince(begun);
      const isMeant = (path: string) => isNamed(path) || own.has(path) || !(targetAt(path) || isBuilt(path));
      return [...new Set([...named, ...changed, ...made])].filter(
        (path) => isMeant(path) && !isBrought(path),
      );
    },
  };
}

/** Those first whose rank is low, and of these those that lie the least deep: "cp drafts/index.html ." replaces one of them. */
function inOrder(paths: readonly string[], rankOf: (path: string) => number): readonly string[] {
  const ranks = new Map(paths.map((path) => [path, rankOf(path) * 1e4 + path.split(/[\\/]/).length]));
  return paths.toSorted((one, other) => ranks.get(one)! - ranks.get(other)!);
}

const isBuilt: Test = (path) =>
  relativePath(activeWorkspace(), path)
    .split('/')
    .some((name) => BUILT.has(name));

async function lookAtCommits() {
  const { root, commit, files } = await repository().catch(() => ({ root: '', commit: '', files: [] }));
  return { commit, isOpen: isAmong(files.map(({ filePath }) => join(root, filePath))) };
}

/** What was committed as it stood, and is so again: git has brought another branch, or what others have pushed. */
async function broughtSince(begun: Awaited<ReturnType<typeof lookAtCommits>>): Promise<Test> {
  const now = await lookAtCommits();
  if (now.commit === begun.commit) return () => false;
  const others = new Set(await filesBetween(begun.commit, now.commit).catch(() => []));
  return (path) => others.has(path) && !begun.isOpen(path) && !now.isOpen(path);
}

/** Git names a folder in place of all that is in it. */
function isAmong(paths: readonly string[]): Test {
  const places = new Set([...paths, ...paths.map((path) => asFolder(path.replace(/[\\/]$/, '')))]);
  return (path) => places.has(path) || isInFolderOf(places, path);
}

/** What a line works on: what is there, and what a shell may put in place of its signs. */
export function placesIn(command: string): readonly string[] {
  // In quotes they are signs of "grep" or "find".
  const bare = pathsIn(command.replace(/(?<=\s)(?:-\S*|'[^']*'|"[^"]*")(?=\s|$)/g, ''));
  return [...pathsIn(command).filter(targetAt), ...bare.filter((path) => /[*?[{]/.test(path))];
}

/** Tells of a path whether one of the places may stand for it, or for a folder around it. */
export function isOneOf(places: readonly string[]): Test {
  const patterns = places.map(patternOf);
  return (path) => patterns.some((pattern) => pattern.test(path));
}

const patternOf = (path: string): RegExp =>
  new RegExp(
    `^${escapePattern(path.replace(/[\\/]$/, ''))
      .replace(/\\[[{].*/, '.*')
      .replace(/\\[*?]/g, '[^/]*')}(?:[\\\\/]|$)`,
  );
