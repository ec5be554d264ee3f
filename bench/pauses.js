/**
 * Loaded into the host by a bench: notes how long it was busy at a stretch, every tenth of a second. Where the system tells how
 * long a program has waited for a processor, that does not count: it says how busy the machine is.
 */
import { appendFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isMainThread } from 'node:worker_threads';

if (isMainThread && process.argv[1]?.endsWith('host.js')) {
  let longest = 0;
  let last = { now: performance.now(), waited: waited() };
  setInterval(() => {
    const next = { now: performance.now(), waited: waited() };
    longest = Math.max(longest, next.now - last.now - (next.waited - last.waited));
    last = next;
  }, 1).unref();
  setInterval(() => {
    appendFileSync(join(process.env.HOME, 'pauses.txt'), `${Date.now()} ${longest}\n`);
    longest = 0;
  }, 100).unref();
}

/** For a processor, in ms since it began. */
function waited() {
  try {
    return Number(readFileSync(`/proc/self/task/${process.pid}/schedstat`, 'utf8').split(' ')[1]) / 1e6;
  } catch {
    return 0;
  }
}
