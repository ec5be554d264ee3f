/**
 * Gets a fresh clone ready, with nothing but Node.js: npm packages, a browser engine for the windows and, for
 * the tests, a display. What cannot be installed here is named, with the command that does it.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync, readFileSync, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';

export const root = join(import.meta.dirname, '..');
const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm';

/** Says what takes longer than a moment. */
export const say = (text) => console.log(`quorvia: ${text}`);

/** Ends with a sentence that says what is missing. */
export function stop(text) {
  console.error(`quorvia: ${text}`);
  process.exit(1);
}

/** Runs a command of this project's packages and ends with its exit code when it fails. */
export function run(command, args, options = {}) {
  const { status, error } = spawnSync(process.execPath, [binary(command), ...args], {
    cwd: root,
    stdio: 'inherit',
    ...options,
  });
  if (error) stop(`${command} could not be started: ${error.message}`);
  if (status !== 0) process.exit(status ?? 1);
}

/** The script behind a package's command. */
export function binary(name) {
  const [owner, command = name] = { tsc: ['typescript'], biome: ['@biomejs/biome'] }[name] ?? [name];
  const folder = join(root, 'node_modules', owner);
  const { bin } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
  return join(folder, typeof bin === 'string' ? bin : bin[command]);
}

export function installPackages() {
  if (Number(process.versions.node.split('.')[0]) < 20) {
    stop(`Node.js 20 or later is needed; this is ${process.version}.`);
  }
  if (packagesAreCurrent()) return;
  say('installing npm packages …');
  const { status } = spawnSync(npm, ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: root,
    stdio: ['ignore', 'ignore', 'inherit'],
    shell: process.platform === 'win32',
  });
  if (status !== 0)
    stop('the npm packages could not be installed. Check the network and run the command again.');
}

/** npm writes its own lock file into `node_modules` at the end of an installation. */
function packagesAreCurrent() {
  const installed = join(root, 'node_modules', '.package-lock.json');
  if (!existsSync(installed)) return false;
  const wanted = Math.max(
    ...['package.json', 'package-lock.json'].map((f) => statSync(join(root, f)).mtimeMs),
  );
  if (statSync(installed).mtimeMs >= wanted) return true;
  const versions = (file) => {
    const { packages } = JSON.parse(readFileSync(file, 'utf8'));
    return new Map(Object.entries(packages).map(([path, entry]) => [path, entry]));
  };
  const there = versions(installed);
  for (const [path, { version, optional }] of versions(join(root, 'package-lock.json'))) {
    if (path && !optional && there.get(path)?.version !== version) return false;
  }
  return true;
}

const BROWSERS = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'];

/** Windows and macOS come with a browser that serves or have it in a fixed place, which the shell knows. */
export function installBrowser({ display = false } = {}) {
  if (process.platform !== 'linux') return;
  const wanted = [];
  if (!process.env.KUV_IDE_BROWSER && !BROWSERS.some(isOnPath)) wanted.push('chromium');
  if (display && !process.env.DISPLAY && !isOnPath('Xvfb')) wanted.push('xvfb');
  // Presses keys that an engine takes before its page.
  if (display && !isOnPath('xdotool')) wanted.push('xdotool');
  if (wanted.length === 0) return;
  const command = `apt-get install -y ${wanted.join(' ')}`;
  if (!isOnPath('apt-get') || process.getuid() !== 0) {
    const how = isOnPath('apt-get') ? `sudo ${command}` : `the package manager: ${wanted.join(', ')}`;
    if (display) stop(`the tests need ${wanted.join(' and ')}. Install with ${how}`);
    return say(
      `no Chromium, Chrome or Edge found: the workbench opens in your browser instead. Install with ${how}`,
    );
  }
  say(`installing ${wanted.join(' and ')} …`);
  const quiet = { stdio: 'ignore', env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } };
  try {
    execFileSync('apt-get', ['update', '-qq'], quiet);
    execFileSync('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...wanted], quiet);
  } catch {
    stop(`${wanted.join(' and ')} could not be installed. Try: ${command}`);
  }
}

function isOnPath(program) {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, program)));
}
