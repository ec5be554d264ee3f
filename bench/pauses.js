/** Loaded into the host by a bench: notes how long it was busy at a stretch, every tenth of a second. */
import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { isMainThread } from 'node:worker_threads';

if (isMainThread && process.argv[1]?.endsWith('host.js')) {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  setInterval(() => {
    appendFileSync(join(process.env.HOME, 'pauses.txt'), `${Date.now()} ${delay.max / 1e6}\n`);
    delay.reset();
  }, 100).unref();
}
