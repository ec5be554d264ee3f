/**
 * What commands of the agent's do to files is kept like its own changes, so that it is told and can be taken back: `cp a b` says
 * nothing of what stood in "b".
 */
import { statSync } from 'node:fs';
import { dirname } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { entryAt, isFile, liesIn } from '../../../real-path.ts';
import { activePlace, activeWorkspace, requireFolder } from '../../workspace/host/active.ts';
import { destinationOf, entryPath, requireAgentEntry } from '../../workspace/host/guard.ts';
import { onWritten } from '../../workspace/host/open-files.ts';
import { isSamePath, isWithin } from '../../workspace/paths.ts';
import { type Entry, entryThere } from './entries.ts';
import type { ReplacedFiles } from './replaced-files.ts';

/** Which files a command may change, and then those that may have come; that they were there already is known here. */
export interface Stakes {
  readonly before: () => Promise<readonly string[]>;
  readonly made: () => Promise<readonly string[]>;
}

/** Runs a command that is written for a turn. Of many files at stake the first are kept; `lost` counts the others that it has changed. */
export type KeepNamed = <T>(
  stakes: Stakes,
  turn: string | undefined,
  run: () => Promise<T>,
) => Promise<{ readonly result: T; readonly lost: number }>;

/** What is known of a file: `there` is null where nothing was. Both are missing where it could not be kept. */
interface Known {
  readonly stamp?: string;
  readonly there?: Entry | null;
}

/** Who waits for a command waits for these to be read, too. */
const [MOST_FILES, MOST_BYTES] = [2000, 50_000_000];

export function keepForCommands(storeOf: (workspace: string) => ReplacedFiles) {
  const running = new Map<string | undefined, Promise<unknown>>();

  const keepNamed: KeepNamed = async (stakes, turn, run) => {
    const store = storeOf(requireFolder());
    // What the workbench itself writes meanwhile is the person's, or has its own way back.
    const others: string[] = [];
    const stopHearing = onWritten((path) => void others.push(entryPath(path)));
    const known = await readAll(await stakes.before());
    const stood = new Set(known.keys());
    // What changes while these are read, a running program goes on writing.
    for (const [file, { stamp }] of known) if (stamp && stampOf(file) !== stamp) known.delete(file);
    const begunAt = Date.now();
    const result = await run().finally(stopHearing);
    let made = 0;
    for (const path of await stakes.made().catch(() => [])) {
      const file = stood.has(path) ? '' : fileInFolder(path);
      if (file && !stood.has(file)) known.set(file, made++ < MOST_FILES ? { stamp: '', there: null } : {});
    }
    const changed = [...known].filter(
      ([path, { stamp }]) =>
        (stamp === undefined ? (entryAt(path)?.ctimeMs ?? begunAt) >= begunAt : stampOf(path) !== stamp) &&
        !others.some((place) => isWithin(place, entryPath(path))),
    );
    try {
      const kept = changed.flatMap(([path, { there }]) => {
        const now = fileAt(path);
        const left = now?.hash ?? '';
        if (there === undefined || left === (there?.hash ?? '') || !isOfAgent(path)) return [];
        const newFolder = there ? '' : topFolderOf(path);
        return { path, there: there ?? undefined, left, newFolder, ...(now && { after: now.bytes }) };
      });
      if (kept.length) store.keep('', kept, turn);
    } catch {
      // What has come of the command counts more.
    }
    return { result, lost: changed.filter(([, { there }]) => there === undefined).length };
  };

  return {
    keepNamed: ((stakes, turn, run) => {
      const command = keepNamed(stakes, turn, run).finally(() => running.delete(turn));
      running.set(turn, command);
      return command;
    }) satisfies KeepNamed as KeepNamed,
    /** A command that was stopped takes a moment to end. */
    haveEnded: async (turn: string): Promise<void> => void (await running.get(turn)?.catch(() => {})),
  };
}

/** By real path; of files beyond the limits only that they are there. */
async function readAll(paths: readonly string[]): Promise<Map<string, Known>> {
  const known = new Map<string, Known>();
  let [files, bytes] = [MOST_FILES, MOST_BYTES];
  for (const path of paths) {
    // To look at each of thousands more takes longer than most commands.
    const file = files ? fileInFolder(path) : path;
    if (!file || known.has(file)) continue;
    const stamp = files && stampOf(file);
    // A large one leaves room for the others.
    const there = files && fileAt(file, bytes / 2);
    known.set(file, stamp && there ? { stamp, there } : {});
    if (!there) continue;
    [files, bytes] = [files - 1, bytes - there.bytes.length];
    await nextTurn();
  }
  return known;
}

/** The folder next to the top in which a file lies: an undo takes away those in it that are left empty. */
function topFolderOf(path: string): string {
  const folder = dirname(path);
  const isTop = !isWithin(activeWorkspace(), folder) || isSamePath(folder, activeWorkspace());
  return isTop ? '' : topFolderOf(folder) || folder;
}

const stampOf = (path: string): string => {
  const { ctimeMs, size } = entryAt(path) ?? {};
  return `${ctimeMs} ${size}`;
};

function fileAt(path: string, mostBytes = MOST_BYTES) {
  const there = isFile(path) && statSync(path).size <= mostBytes ? entryThere(path) : undefined;
  return there && 'bytes' in there ? there : undefined;
}

/** The real path of a file in the open folder. */
function fileInFolder(path: string): string {
  const file = destinationOf(path);
  return liesIn(activePlace(), file) && isFile(file) ? file : '';
}

function isOfAgent(path: string): boolean {
  try {
    return requireAgentEntry(path) !== '';
  } catch {
    return false;
  }
}
