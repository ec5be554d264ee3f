/** The thread that works on whole projects, so that the host answers everybody else meanwhile. */
import { Worker } from 'node:worker_threads';
import type { jobs } from './jobs.ts';

type Jobs = typeof jobs;

export interface Question {
  readonly id: number;
  readonly job: keyof Jobs;
  readonly given: readonly unknown[];
}

export type Answer = { readonly id: number } & ({ readonly result: unknown } | { readonly error: unknown });

export type Thread = ReturnType<typeof openThread>;

/** It starts with the first job, and lives as long as the host. */
export function openThread() {
  // Jobs that were posted and not yet answered, under the id that their answer brings back.
  const waiting = new Map<number, { resolve(result: never): void; reject(error: unknown): void }>();
  let thread: Worker | undefined;
  let last = 0;

  function start(): Worker {
    const worker = new Worker(new URL('./worker.js', import.meta.url));
    // Clears `thread`, so that the next job starts a fresh worker, and rejects the promises that
    // still wait, which would otherwise hang.
    const end = (error: unknown) => {
      if (thread === worker) thread = undefined;
      for (const { reject } of waiting.values()) reject(error);
      waiting.clear();
    };
    worker.on('message', (answer: Answer) => {
      const asked = waiting.get(answer.id);
      waiting.delete(answer.id);
      // The key decides, not its value: a job may throw `undefined`, and a result may be
      // `undefined` as well.
      if ('error' in answer) asked?.reject(answer.error);
      else asked?.resolve(answer.result as never);
    });
    worker.on('error', end);
    worker.on('exit', () => end(new Error('The work on the project has ended early.')));
    // Without this an idle worker would keep the process from ending.
    worker.unref();
    return worker;
  }

  // What is given and what comes back crosses by structured clone, so it has to be plain data: a
  // function among the arguments makes `postMessage` throw, which rejects the promise.
  return <J extends keyof Jobs>(job: J, ...given: Parameters<Jobs[J]>): Promise<ReturnType<Jobs[J]>> =>
    new Promise((resolve, reject) => {
      thread ??= start();
      waiting.set(++last, { resolve, reject });
      thread.postMessage({ id: last, job, given } satisfies Question);
    });
}
