/**
 * Pages whose script never ends, as of somebody who still learns to write loops. Such a page hears nothing: it would keep its
 * place when it is to load again with the error mended, and so would the next one of its site.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Pipe } from './pipe.ts';

/** So long, in ms, a page may hear nothing once it is to go. */
const PATIENCE_MS = 1_500;
const AGAIN_MS = 100;

/** They would begin the loop again. */
const FORGET_TIMERS = `for (const [begin, end] of [[setTimeout, clearTimeout], [requestAnimationFrame, cancelAnimationFrame]]) {
  for (let id = begin(() => {}); id; id--) end(id);
}`;

/** For a page that is to go; `session` is its own. */
export async function endLoop(pipe: Pipe, session: string): Promise<void> {
  /** Resolves once the page has heard it, or is gone. */
  const run = (expression: string): Promise<unknown> =>
    pipe.send('Runtime.evaluate', { expression }, session).catch(() => {});
  const hears = run('').then(() => true);
  if (await Promise.race([hears, sleep(PATIENCE_MS, false)])) return;
  const stop = () => clearInterval(ending);
  const end = () => void pipe.send('Runtime.terminateExecution', undefined, session).catch(stop);
  const ending = setInterval(end, AGAIN_MS);
  await run(FORGET_TIMERS);
  stop();
  // A word that came too late would end what the next page begins with.
  await run('');
}
