/**
 * What commands of the agent's do to files is kept like its own changes, so that it is told and can be taken back: `cp a b` says
 * nothing of what stood in "b".
 */
import { statSync } from 'node:fs';
import { dirname } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { entryAt, isFile, liesIn, stateAt } from '../../../real-path.ts';
import { activePlace, activeWorkspace, requireFolder } from '../../workspace/host/active.ts';
import { destinationOf, entryPath, requireAgentEntry } from '../../workspace/host/guard.ts';
import { onWritten } from '../../workspace/host/open-files.ts';
import { isSamePath, isWithin } from '../../workspace/paths.ts';
import type { DoneByCommand } from '../channels.ts';
import { type Entry, entryThere } from './entries.ts';
import type { ReplacedFiles } from './replaced-files.ts';

/** Which files a command may change. */
export interface Stakes {
  /** Those that are there. More than `most` cannot be kept: the first ones count. */
  readonly before: (most: number) => Promise<readonly string[]>;
  /** Which of those that have changed since are the command's work, and what it has made. */
  readonly after: (changed: readonly string[]) => Promise<readonly string[]>;
}

/** Runs a command that is written for a turn. Of many files at stake the first are kept. */
export type KeepNamed = <T>(
  stakes: Stakes,
  turn: string | undefined,
  run: () => Promise<T>,
) => Promise<DoneByCommand & { readonly result: T }>;

/** What is known of a file: `there` is null where nothing was. Both are missing where it could not be kept. */
interface Known {
  readonly path: string;
  /** The real one. */
  readonly file: string;
  readonly stamp?: string;
  readonly there?: FileEntry | null;
  /** While this is the same, nobody needs to read it again. */
  readonly state?: string;
}

type FileEntry = Extract<Entry, { readonly bytes: Uint8Array }>;

/** By real path. */
type Files = ReadonlyMap<string, Known>;

/** Who waits for a command waits for these to be read, too. */
const [MOST_FILES, MOST_BYTES] = [2000, 50_000_000];
/** For so long, in ms, what was read serves the next command as well. */
const SERVES_MS = 60_000;

export function keepForCommands(storeOf: (workspace: string) => ReplacedFiles) {
  const running = new Map<string | undefined, Promise<unknown>>();
  let read: Files = new Map();
  let forgetting: NodeJS.Timeout | undefined;

  const keepNamed: KeepNamed = async (stakes, turn, run) => {
    const store = storeOf(requireFolder());
    // What the workbench itself writes meanwhile is the person's, or has its own way back.
    const others: string[] = [];
    const stopHearing = onWritten((path) => void others.push(entryPath(path)));
    const stood = await readAll(await stakes.before(MOST_FILES), read);
    read = new Map([...read, ...stood]);
    clearTimeout(forgetting);
    forgetting = setTimeout(() => void (read = new Map()), SERVES_MS).unref();
    // What changes while these are read, a running program goes on writing.
    const still = [...stood.values()].filter(({ file, stamp }) => !stamp || stampOf(file) === stamp);
    const begunAt = Date.now();
    const result = await run().finally(stopHearing);
    const changed = still.filter(({ file, stamp }) =>
      stamp ? stampOf(file) !== stamp : (entryAt(file)?.ctimeMs ?? begunAt) >= begunAt,
    );
    const before = new Map(changed.map((known) => [known.path, known]));
    const paths = await stakes.after([...before.keys()]).catch(() => [...before.keys()]);
    const asMade = (path: string, at: number): Known | [] => {
      const file = fileInFolder(path);
      return file && !stood.has(file) ? { path, file, ...(at < MOST_FILES && { there: null }) } : [];
    };
    const work = paths
      .flatMap((path, at) => before.get(path) ?? asMade(path, at))
      .filter(({ file }) => !others.some((place) => isWithin(place, entryPath(file))));
    try {
      const kept = work.flatMap(({ file, there }) => {
        const now = fileAt(file);
        const left = now?.hash ?? '';
        if (there === undefined || left === (there?.hash ?? '') || !isOfAgent(file)) return [];
        const newFolder = there ? '' : topFolderOf(file);
        return { path: file, there: there ?? undefined, left, newFolder, ...(now && { after: now.bytes }) };
      });
      if (kept.length) store.keep('', kept, turn);
    } catch {
      // What has come of the command counts more.
    }
    const lost = work.filter(({ there }) => there === undefined).length;
    return { result, lost, copies: copiesIn(work, stood) };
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

/** Empty files are all alike. */
function copiesIn(work: readonly Known[], stood: Files): DoneByCommand['copies'] {
  const sources = new Map(
    [...stood.values()].flatMap(({ path, there }) => (there?.bytes.length ? [[there.hash, path]] : [])),
  );
  return work.flatMap(({ path, file }) => {
    const from = sources.get(fileAt(file)?.hash ?? '');
    return from && from !== path ? { from, to: path } : [];
  });
}

/** Of files beyond the limits only that they are there. */
async function readAll(paths: readonly string[], earlier: Files): Promise<Files> {
  const known = new Map<string, Known>();
  let [files, bytes] = [MOST_FILES, MOST_BYTES];
  for (const path of paths) {
    // To look at each of thousands more takes longer than most commands.
    const file = files ? fileInFolder(path) : path;
    if (!file || known.has(file)) continue;
    const [stamp, state] = files ? [stampOf(file), stateAt(file)] : ['', ''];
    const before = earlier.get(file);
    const isSame = state !== '' && before?.state === state;
    // A large one leaves room for the others.
    const there = isSame ? before.there : files ? fileAt(file, bytes / 2) : undefined;
    known.set(file, { path, file, ...(there && { stamp, there, state }) });
    if (!there) continue;
    [files, bytes] = [files - 1, bytes - there.bytes.length];
    if (!isSame) await nextTurn();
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
