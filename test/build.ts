/** Builds the application before the whole-system tests, so that they never drive an old one. */
import { execFileSync } from 'node:child_process';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'vite';

const root = join(dirname(fileURLToPath(import.meta.url)), '..');

export async function setup(): Promise<void> {
  const bundler = join(root, 'node_modules', 'rolldown', 'bin', 'cli.mjs');
  execFileSync(process.execPath, [bundler, '-c'], { cwd: root, stdio: ['ignore', 'ignore', 'inherit'] });
  await build({ configFile: join(root, 'vite.config.ts'), root: join(root, 'src'), logLevel: 'warn' });
}
