/** Builds what is stale: the host with Rolldown, the page with Vite. */
import { existsSync, readdirSync, rmSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { root, run, say } from './setup.js';

const HOST = join(root, 'dist', 'src', 'host.js');
/** Of a build that failed on its way there may be a page, but not this. */
const PAGE = join(root, 'dist', 'page', '.whole');

export function build() {
  const changed = newest(['src', 'dev', 'package-lock.json', 'rolldown.config.js', 'vite.config.ts']);
  const isBuilt = existsSync(HOST) && existsSync(PAGE);
  if (isBuilt && Math.min(builtAt(HOST), builtAt(PAGE)) > changed) return;
  say('building …');
  buildAnew();
}

export function buildAnew() {
  rmSync(dirname(HOST), { recursive: true, force: true });
  run('rolldown', ['-c'], { stdio: ['ignore', 'ignore', 'inherit'] });
  // Tests and many a shell name another one, for which the page would be larger and slower.
  run('vite', ['build', '--logLevel', 'warn'], { env: { ...process.env, NODE_ENV: 'production' } });
}

const builtAt = (file) => statSync(file).mtimeMs;

function newest(paths) {
  const timeOf = (path) => {
    const found = statSync(path);
    if (!found.isDirectory()) return found.mtimeMs;
    return Math.max(found.mtimeMs, ...readdirSync(path).map((name) => timeOf(join(path, name))));
  };
  return Math.max(...paths.map((path) => timeOf(join(root, path))));
}
