/** `npm run dev`: like `npm start`, and rebuilds while one works; the page reloads, the host starts anew. */
import { spawn } from 'node:child_process';
import { startHost } from './app.js';
import { binary, installBrowser, installPackages, root, run, say } from './setup.js';

const PAGE = ['build', '--mode', 'development', '--logLevel', 'warn'];

installPackages();
installBrowser();
say('building …');
// Runs to its end before anything else starts, so the first host already finds a page, and a page
// that does not build ends the command here.
run('vite', PAGE);
const page = spawn(process.execPath, [binary('vite'), ...PAGE, '--watch'], { cwd: root, stdio: 'inherit' });

const { watch } = await import('rolldown');
const { default: programs } = await import('../rolldown.config.js');
/**
 * Holds for one round, from START to END: an error in any program leaves the running host as it
 * is.
 */
let isWhole;
watch(programs).on('event', ({ code, error }) => {
  if (code === 'START') isWhole = true;
  if (code === 'ERROR') {
    isWhole = false;
    console.error(error.message);
  }
  if (code === 'END' && isWhole) void restart();
});

const args = process.argv.slice(2);
let host;
let isRestarting = false;
const end = (code) => {
  page.kill();
  host?.kill();
  process.exit(code);
};

async function restart() {
  if (isRestarting) return;
  isRestarting = true;
  host?.kill();
  // Both are null only while the process still runs; waiting for the exit of one already gone
  // would never end.
  if (host?.exitCode === null && host.signalCode === null) await new Promise((end) => host.once('exit', end));
  host = await startHost(args);
  // An exit during a restart is expected; any other ends the page's watcher too.
  host.on('exit', (code) => isRestarting || end(code ?? 0));
  isRestarting = false;
}

process.on('SIGINT', () => end(130));
process.on('SIGTERM', () => end(143));
