/** What runs in the thread. */
import { parentPort, workerData } from 'node:worker_threads';
import { findReplacements, search } from './jobs.ts';
import type { ToHost, Work } from './thread.ts';

const work = workerData as Work;
const say = (message: ToHost) => parentPort!.postMessage(message);

if (work.kind === 'search') {
  search(work, (hits) => say({ hits }));
  // Messages arrive in the order they were posted, so this follows the hits. Without it `run`
  // would reject at the exit.
  say({ found: undefined });
} else say({ found: findReplacements(work) });
