/** `npm run dev`: like `npm start`, and rebuilds while one works; the page reloads, the host starts anew. */
import { spawn, spawnSync } from 'node:child_process';
import { watch } from 'node:fs';
import { join } from 'node:path';
import { startHost } from './app.js';
import { binary, installBrowser, installPackages, root, run, say } from './setup.js';

// Both write only what comes out differently from the last time.
const HOST = ['-p', 'tsconfig.host.json'];
const PAGE = ['build', '--mode', 'development', '--logLevel', 'warn'];

installPackages();
installBrowser();
say('building …');
run('tsc', HOST);
run('vite', PAGE);

const options = { cwd: root, stdio: 'inherit' };
const page = spawn(process.execPath, [binary('vite'), ...PAGE, '--watch'], options);
const compile = () => spawnSync(process.execPath, [binary('tsc'), ...HOST], options);

const args = process.argv.slice(2);
let host = await startHost(args);
let isRestarting = false;
const end = (code) => {
  page.kill();
  host.kill();
  process.exit(code);
};
const endWithHost = (code) => isRestarting || end(code ?? 0);
host.on('exit', endWithHost);

for (const folder of ['src', 'dev']) {
  whenChanged(join(root, folder), /(?<!\.test)\.ts$/, compile);
  whenChanged(join(root, 'dist', folder), /\.js$/, restart);
}

/** Runs once a folder has come to rest. */
function whenChanged(folder, files, run) {
  let rest;
  watch(folder, { recursive: true }, (_, file) => {
    if (!files.test(file ?? '')) return;
    clearTimeout(rest);
    rest = setTimeout(run, 200);
  });
}

async function restart() {
  if (isRestarting) return;
  isRestarting = true;
  host.kill();
  if (host.exitCode === null && host.signalCode === null) await new Promise((end) => host.once('exit', end));
  host = await startHost(args);
  host.on('exit', endWithHost);
  isRestarting = false;
}

process.on('SIGINT', () => end(130));
process.on('SIGTERM', () => end(143));
