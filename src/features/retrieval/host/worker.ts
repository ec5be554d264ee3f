/** What runs in the thread. */
import { parentPort } from 'node:worker_threads';
import { jobs } from './jobs.ts';
import type { Answer, Question } from './thread.ts';

parentPort!.on('message', ({ id, job, given }: Question) => {
  const say = (answer: Answer) => parentPort!.postMessage(answer);
  try {
    // Posting stands inside the `try`, so that a result that cannot be cloned is answered with an
    // error, too.
    say({ id, result: (jobs[job] as (...given: readonly unknown[]) => unknown)(...given) });
  } catch (error) {
    say({ id, error });
  }
});
