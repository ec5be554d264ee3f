/**
 * `npm run never-lost`: looks for ways to lose what a person has typed, on half of the machine's cores, until one is
 * found or it is stopped.
 *
 *     npm run never-lost -- 600       ends after so many seconds
 *     npm run never-lost -- seed 47   runs the sequence of one seed again
 */
import { spawn } from 'node:child_process';
import { existsSync, statfsSync } from 'node:fs';
import { availableParallelism, tmpdir } from 'node:os';
import { binary, installPackages, root } from './setup.js';

const [first, seed] = process.argv.slice(2);
const seconds = Number(first) || Number.POSITIVE_INFINITY;
const start = Date.now();
/** In seconds. A process that has loaded the application some hundred times needs much memory. */
const ROUND = 90;

/** Each sequence writes thousands of files: in memory, where there is room, that takes half the time. */
const MEMORY = '/dev/shm';
const hasRoom = ({ bavail, bsize }) => bavail * bsize > 2 ** 30;
const TMPDIR = existsSync(MEMORY) && hasRoom(statfsSync(MEMORY)) ? MEMORY : tmpdir();

const running = new Set();

/** Runs sequences from a seed on; gives back whether nothing was lost. */
function search(from, time) {
  const child = spawn(
    process.execPath,
    [binary('vitest'), 'run', '--project', 'unit', '--retry=0', 'never-lost'],
    {
      cwd: root,
      stdio: 'inherit',
      env: { ...process.env, TMPDIR, NEVER_LOST_SEED: String(from), NEVER_LOST_SECONDS: String(time) },
    },
  );
  running.add(child);
  return new Promise((resolve) => {
    child.on('exit', (code) => {
      running.delete(child);
      resolve(code === 0);
    });
  });
}

async function searchOn(from) {
  const left = () => seconds - (Date.now() - start) / 1000;
  for (let next = from; left() > 0; next += 10_000) {
    if (await search(next, Math.min(ROUND, left()))) continue;
    for (const child of running) child.kill();
    process.exit(1);
  }
}

installPackages();
if (first === 'seed') process.exitCode = (await search(seed, 0)) ? 0 : 1;
else {
  const count = Math.max(1, availableParallelism() >> 1);
  await Promise.all(Array.from({ length: count }, (_, at) => searchOn((start % 10 ** 8) + at * 10 ** 8)));
}
