/** `npm run dev`: like `npm start`, and rebuilds while one works; the page reloads, the host starts anew. */
import { spawn } from 'node:child_process';
import { watch } from 'node:fs';
import { join } from 'node:path';
import { startHost } from './app.js';
import { build } from './build.js';
import { binary, installBrowser, installPackages, root } from './setup.js';

installPackages();
installBrowser();
build();

const watcher = (command, args) =>
  spawn(process.execPath, [binary(command), ...args], { cwd: root, stdio: 'inherit' });
const watchers = [
  watcher('tsc', ['-p', 'tsconfig.host.json', '--watch', '--preserveWatchOutput']),
  watcher('vite', ['build', '--watch', '--mode', 'development', '--logLevel', 'warn']),
];

const args = process.argv.slice(2);
let host = await startHost(args);
let restarting;
const end = (code) => {
  for (const child of watchers) child.kill();
  host.kill();
  process.exit(code);
};
const endWithHost = (code) => restarting || end(code ?? 0);
host.on('exit', endWithHost);

for (const folder of ['src', 'dev']) {
  watch(join(root, 'dist', folder), { recursive: true }, (_, file) => {
    if (!file?.endsWith('.js')) return;
    clearTimeout(restarting);
    restarting = setTimeout(restart, 300);
  });
}

async function restart() {
  if (host.exitCode === null && host.signalCode === null) {
    host.kill();
    await new Promise((resolve) => host.once('exit', resolve));
  }
  host = await startHost(args);
  host.on('exit', endWithHost);
  restarting = undefined;
}

process.on('SIGINT', () => end(130));
process.on('SIGTERM', () => end(143));
