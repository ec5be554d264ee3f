/** Looks through many files in several threads at once. */
import { availableParallelism } from 'node:os';
import { openThread } from '../../processes/host/thread.ts';
import type { FileLeft, ProjectSearchHit } from '../channels.ts';
import { MOST_HITS } from '../matching.ts';
import { type Found, type Job, type jobs, MOST_FILES } from './jobs.ts';

/** More of them would wait for the disk, and for each other. */
const MOST_THREADS = 4;
/** One search mostly follows another: until then the threads stay. */
const IDLE_MS = 30_000;
/** So many files at a time; a search that nobody waits for any more ends with those. */
const PIECE = 100;

const threads = Array.from({ length: Math.min(availableParallelism(), MOST_THREADS) }, () =>
  openThread<typeof jobs>(new URL('./search-thread.js', import.meta.url), { idleMs: IDLE_MS }),
);

/** What `ask` finds in each piece of the list, in the order of the list. */
async function* inPieces<Answer>(
  paths: readonly string[],
  signal: AbortSignal,
  ask: (thread: (typeof threads)[number], paths: readonly string[]) => Promise<Answer>,
): AsyncGenerator<Answer> {
  const ahead: Promise<Answer>[] = [];
  for (let piece = 0; piece * PIECE < paths.length || ahead.length; piece++) {
    const next = paths.slice(piece * PIECE, (piece + 1) * PIECE);
    if (next.length) {
      const answer = ask(threads[piece % threads.length]!, next);
      answer.catch(() => {});
      ahead.push(answer);
      // Each thread finds its next piece waiting.
      if (ahead.length < 2 * threads.length) continue;
    }
    const answer = await ahead.shift()!;
    signal.throwIfAborted();
    yield answer;
  }
}

/** The first hits in the order of the files, told as they are found. */
export async function searchBeside(
  { paths, ...job }: Job,
  signal: AbortSignal,
  tell: (hits: readonly ProjectSearchHit[]) => void,
): Promise<FileLeft[]> {
  const left: FileLeft[] = [];
  let room = MOST_HITS;
  const pieces = inPieces(paths, signal, (thread, paths) => thread('search', { paths, ...job }));
  for await (const { hits, left: more } of pieces) {
    left.push(...more);
    if (hits.length) tell(hits.slice(0, room));
    room -= hits.length;
    if (room <= 0) break;
  }
  return left;
}

export async function findReplacementsBeside(
  { paths, ...job }: Parameters<typeof jobs.findReplacements>[0],
  signal: AbortSignal,
): Promise<Found> {
  const all = { files: [], totalFiles: 0, totalMatches: 0, left: [], paths: [] } as Found;
  const pieces = inPieces(paths, signal, (thread, paths) => thread('findReplacements', { paths, ...job }));
  for await (const found of pieces) {
    all.files.push(...found.files.slice(0, MOST_FILES - all.files.length));
    all.left.push(...found.left);
    all.paths.push(...found.paths);
    all.totalFiles += found.totalFiles;
    all.totalMatches += found.totalMatches;
  }
  return all;
}
