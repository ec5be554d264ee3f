/** Long work in threads beside the host, which answers everybody else meanwhile: the functions of one module. */
import { parentPort, Worker } from 'node:worker_threads';
import { openCalls } from '../../../calls.ts';

type Jobs = Record<string, (...given: never[]) => unknown>;
interface Question {
  readonly id: number;
  readonly job: string;
  readonly given: readonly unknown[];
}
type Answer = { readonly id: number } & ({ readonly result: unknown } | { readonly error: unknown });

/** Asks for one of the functions by its name. */
export type Thread<J extends Jobs> = <Name extends keyof J & string>(
  job: Name,
  ...given: Parameters<J[Name]>
) => Promise<Awaited<ReturnType<J[Name]>>>;

/** The last line of what runs in the thread. */
export function answerWith(jobs: Jobs): void {
  const say = (answer: Answer) => parentPort!.postMessage(answer);
  parentPort!.on('message', async ({ id, job, given }: Question) => {
    try {
      say({ id, result: await jobs[job]!(...(given as never[])) });
    } catch (error) {
      say({ id, error });
    }
  });
}

/** The thread starts with the first job. It lives as long as the host, or until nobody has asked for `idleMs`. */
export function openThread<J extends Jobs>(module: URL, { idleMs }: { idleMs?: number } = {}): Thread<J> {
  const calls = openCalls();
  let thread: Worker | undefined;
  let idle: NodeJS.Timeout | undefined;

  function start(): Worker {
    const worker = new Worker(module);
    const end = (error: unknown) => {
      if (thread !== worker) return;
      thread = undefined;
      calls.failAll(error);
    };
    worker.on('message', (answer: Answer) => {
      if ('error' in answer) calls.fail(answer.id, answer.error);
      else calls.answer(answer.id, answer.result);
      if (idleMs && calls.isIdle()) idle = setTimeout(rest, idleMs).unref();
    });
    worker.on('error', end);
    worker.on('exit', () => end(new Error('The work on the project has ended early.')));
    worker.unref();
    return worker;
  }

  function rest(): void {
    void thread?.terminate();
    thread = undefined;
  }

  return (job, ...given) =>
    calls.ask((id) => {
      clearTimeout(idle);
      thread ??= start();
      thread.postMessage({ id, job, given } satisfies Question);
    });
}
