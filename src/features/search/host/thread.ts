/** Looks through many files beside the host, which answers everybody else meanwhile. */
import { Worker } from 'node:worker_threads';
import type { ProjectSearchHit } from '../channels.ts';
import type { Found, Job } from './jobs.ts';

/**
 * `kind` chooses the job in the worker, and with it whether the last message carries a result.
 */
export type Work =
  | (Job & { readonly kind: 'search' })
  | (Job & { readonly kind: 'replace'; readonly unsaved: readonly string[] });

/** Hits as they come; `found`, the last word, for a replacement. */
export type ToHost = { readonly hits: readonly ProjectSearchHit[] } | { readonly found: Found | undefined };

/** The work ends at once when `signal` fires. */
function run(
  work: Work,
  signal: AbortSignal,
  hear: (hits: readonly ProjectSearchHit[]) => void = () => {},
): Promise<Found | undefined> {
  return new Promise((resolve, reject) => {
    // A signal that has already fired sends no further event, so the listener below would never
    // stop this thread.
    signal.throwIfAborted();
    const thread = new Worker(new URL('./worker.js', import.meta.url), { workerData: work });
    const end = () => {
      void thread.terminate();
      reject(signal.reason);
    };
    signal.addEventListener('abort', end, { once: true });
    thread.on('message', (message: ToHost) => {
      // Messages already on their way can arrive after the end was asked for; their hits are
      // dropped.
      if ('hits' in message) return signal.aborted || hear(message.hits);
      resolve(message.found);
    });
    thread.on('error', reject);
    // Comes after every ending. A promise settles once, so this rejection counts only if neither a
    // result, an error nor the signal came first. Removing the listener keeps a long-lived signal
    // from holding on to finished threads.
    thread.on('exit', () => {
      signal.removeEventListener('abort', end);
      reject(new Error('The search has ended early.'));
    });
  });
}

export const searchBeside = async (
  job: Job,
  signal: AbortSignal,
  hear: (hits: readonly ProjectSearchHit[]) => void,
): Promise<void> => void (await run({ kind: 'search', ...job }, signal, hear));

/**
 * The worker sends `undefined` for a search only, so a replacement that resolves has its result.
 */
export const findReplacementsBeside = async (
  job: Job & { readonly unsaved: readonly string[] },
  signal: AbortSignal,
): Promise<Found> => (await run({ kind: 'replace', ...job }, signal))!;
