/**
 * Pages whose script never ends, as of somebody who still learns to write loops. Such a page hears nothing: it would keep its
 * place when it is to load again with the error mended, and so would the next one of its site.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Pipe } from './pipe.ts';

/** So long, in ms, a page may hear nothing once it is to go. */
const PATIENCE_MS = 2_500;
const AGAIN_MS = 100;

/** They would begin the loop again. The next page, which began later, keeps its own. */
const forgetTimers = (
  before: number,
) => `for (const [begin, end] of [[setTimeout, clearTimeout], [requestAnimationFrame, cancelAnimationFrame]]) {
  for (let id = performance.timeOrigin < ${before} && begin(() => {}); id; id--) end(id);
}`;

/** For a frame whose page is to go. */
export async function endLoop(
  pipe: Pipe,
  frame: { readonly session?: string | undefined; readonly page?: string | undefined },
): Promise<void> {
  const { session, page } = frame;
  if (!session || !page) return;
  const now = Date.now();
  /** Resolves once the page has heard it, or is gone. */
  const run = (expression: string): Promise<unknown> =>
    pipe.send('Runtime.evaluate', { expression }, session).catch(() => {});
  const hears = run('').then(() => true);
  if (await Promise.race([hears, sleep(PATIENCE_MS, false)])) return;
  const stop = () => clearInterval(ending);
  const end = () => {
    if (frame.page !== page) return stop();
    pipe.send('Runtime.terminateExecution', undefined, session).catch(stop);
  };
  const ending = setInterval(end, AGAIN_MS);
  await run(forgetTimers(now));
  stop();
  // A word that came too late would end what the next page begins with.
  await run('');
}
