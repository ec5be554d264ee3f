/**
 * `npm run never-lost`: looks for ways to lose what a person has typed, on half of the machine's cores, until one is
 * found or it is stopped.
 *
 *     npm run never-lost -- 600       ends after so many seconds
 *     npm run never-lost -- seed 47   runs the sequence of one seed again
 */
import { spawn } from 'node:child_process';
import { availableParallelism } from 'node:os';
import { binary, installPackages, root } from './setup.js';

const [first, seed] = process.argv.slice(2);
const isOne = first === 'seed';
const seconds = isOne ? 0 : Number(first) || 10 ** 9;

installPackages();
const count = isOne ? 1 : Math.max(1, availableParallelism() >> 1);
const running = Array.from({ length: count }, (_, at) =>
  spawn(process.execPath, [binary('vitest'), 'run', '--project', 'unit', 'never-lost'], {
    cwd: root,
    stdio: 'inherit',
    env: {
      ...process.env,
      NEVER_LOST_SEED: isOne ? seed : String((Date.now() % 10 ** 8) + at * 10 ** 8),
      NEVER_LOST_SECONDS: String(seconds),
    },
  }),
);
for (const child of running) {
  child.on('exit', (code) => {
    if (!code) return;
    for (const other of running) other.kill();
    process.exitCode = 1;
  });
}
