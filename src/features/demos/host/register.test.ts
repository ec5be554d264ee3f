/*
 * Drives the demo handlers from end to end through the window of a host that runs in the test's
 * own process. Each test gets a new host, and most begin with `prepare`, which writes the launch
 * project out and opens it. A shell script stands in for npm: `npm.txt` in the home folder tells
 * it once what to do, and `npm-runs` gets a line for each run. Servers are real processes on free
 * ports, so whether one was kept or replaced is read from its answers.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { packDemos } from '../../../../scripts/pack-demos.js';
import { freePort } from '../../../../test/demo-project.ts';
import { type Host, type OpenWindow, openHost } from '../../../../test/in-process.ts';

/**
 * Installs what is here already; as for the real one, a package whose folder is there counts as whole. What `npm.txt` says it
 * does instead, once: `hang`, or ask a registry.
 */
const NPM = `#!/bin/sh
what=$(cat "$HOME/npm.txt" 2>/dev/null); rm -f "$HOME/npm.txt"
export npm_config_cache="$HOME/npm" npm_config_registry="$what"
case "$what" in http*) echo run >> "$HOME/npm-runs"; exec "${join(dirname(process.execPath), 'npm')}" "$@";; esac
isThere=$(ls -d node_modules/express 2>/dev/null)
mkdir -p node_modules/express
echo run >> "$HOME/npm-runs"
if [ "$what" = hang ]; then sleep 60; fi
[ "$isThere" ] || echo "module.exports = require('${join(import.meta.dirname, '../../../../node_modules/express')}')" > node_modules/express/index.js
echo {} > node_modules/.package-lock.json
`;

/**
 * Both are replaced before each test, so helpers must read them when called and not keep them.
 */
let host: Host;
let window: OpenWindow;
/**
 * Each run appends one line, and the text after the last line break counts as a piece too: two
 * runs split into three pieces, less one is 2. Before the first run there is no file, and this
 * throws.
 */
const runs = () => readFileSync(join(host.home.folder, 'npm-runs'), 'utf8').split('\n').length - 1;

// The projects are written from what this packs, so it comes before any host is opened.
beforeAll(() => void packDemos());
beforeEach(async () => {
  host = await openHost({ files: { 'bin/npm': NPM } });
  // Without the right to execute it the shell would pass over the script and find the real npm
  // further along the path.
  chmodSync(join(host.home.folder, 'bin/npm'), 0o755);
  // The script's folder goes in front; the rest of the path stays, as the script itself needs
  // `cat`, `ls` and others from there.
  vi.stubEnv('PATH', `${join(host.home.folder, 'bin')}:${process.env.PATH}`);
  vi.stubEnv('TERM', 'dumb');
  window = await host.openWindow(async () => ({}));
});
// The demo server is held in a variable of its module, not in the host, so without this it would
// live on into the next test.
afterEach(() => window.desktopIDE.stopGuidedDemoServer());
afterAll(() => void vi.unstubAllEnvs());

/**
 * A refusal becomes an error here, so a test fails with its message and not later on a missing
 * folder. The assets are sorted because the order in which they were written does not matter.
 */
async function prepare(): Promise<string> {
  const answer = await window.desktopIDE.prepareGuidedDemoWorkspace({ slug: 'launch' });
  if (!answer.ok) throw new Error(answer.message);
  expect(answer.assets.toSorted()).toEqual([
    'liftoff-scene.json',
    'rocket-fire.png',
    'rocket-pad.png',
    'rocket.png',
  ]);
  return answer.folderPath;
}

test('a demo gets a new folder below Documents with all of its project, and opens it', async () => {
  const folder = await prepare();
  expect(folder).toMatch(/Documents\/QAV-Demos\/qav-launch-demo-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d$/);
  expect(await window.desktopIDE.getActiveWorkspace()).toMatchObject({ workspace: folder });
  expect(readdirSync(folder)).toContain('server.js');
  // The slug has a valid form, so it is refused for naming no demo.
  expect(await window.desktopIDE.prepareGuidedDemoWorkspace({ slug: 'shop' })).toMatchObject({
    ok: false,
    message: 'Unknown demo template: shop',
  });
});

test('brings back what is missing and what an older version left, and never replaces what a person has changed', async () => {
  const folder = await prepare();
  const at = (path: string) => join(folder, path);
  // Read before anything is changed, to compare with what the sync brings back.
  const [server, page, style] = ['server.js', 'public/dashboard.html', 'public/css/dashboard.css'].map(
    (path) => readFileSync(at(path), 'utf8'),
  );
  writeFileSync(at('server.js'), '// mine');
  rmSync(at('public/dashboard.html'));
  // As if an earlier version had written it.
  const [record] = readdirSync(host.home.userData, { recursive: true, encoding: 'utf8' }).filter((path) =>
    path.endsWith('demo-files.json'),
  );
  const hashes = JSON.parse(readFileSync(join(host.home.userData, record!), 'utf8'));
  // The style sheet gets the server's text, and the record gets that text's hash for it. The file
  // then differs from the packed one but matches what was recorded, which is how `write` knows its
  // own earlier work.
  writeFileSync(at('public/css/dashboard.css'), server!);
  hashes['public/css/dashboard.css'] = hashes['server.js'];
  writeFileSync(join(host.home.userData, record!), JSON.stringify(hashes));

  const answer = await window.desktopIDE.syncGuidedDemoTemplate({ slug: 'launch', cwd: folder });
  expect(answer).toMatchObject({ ok: true, written: ['public/dashboard.html', 'public/css/dashboard.css'] });
  // The hash of this text is neither the packed one nor the recorded one, so the file counts as
  // the person's.
  expect(readFileSync(at('server.js'), 'utf8')).toBe('// mine');
  expect(readFileSync(at('public/dashboard.html'), 'utf8')).toBe(page);
  expect(readFileSync(at('public/css/dashboard.css'), 'utf8')).toBe(style);
});

test('runs its setup commands and no other, and only in the open folder', async () => {
  const folder = await prepare();
  const run = (command: string, cwd = folder) => window.desktopIDE.runGuidedDemoShell({ command, cwd });
  // Commands are compared whole: a second space, a package name or something added after a
  // semicolon is enough to be refused, and so is an empty command.
  for (const command of ['npm  install', 'npm install left-pad', 'node database/seed.js; ls', '']) {
    expect(await run(command)).toMatchObject({ message: 'Command not allowed for guided demo.' });
  }
  // The command is an allowed one here; it is the folder, outside the open one, that is refused.
  expect(await run('npm install', host.home.folder)).toMatchObject({ ok: false });
  expect(await run('npm install')).toMatchObject({ ok: true, exit_code: 0 });
});

test('without a connection packages come from an earlier installation, else it soon fails', async () => {
  host.home.write('package/package.json', '{ "name": "express", "version": "4.21.0" }');
  execFileSync('tar', ['-czf', 'express.tgz', 'package'], { cwd: host.home.folder });
  let isOnline = false;
  let asked = 0;
  // A registry with one package. Offline it still counts the request, then drops the connection,
  // so npm sees a network error and not an answer.
  const registry = createServer(({ socket, url }, response) => {
    asked++;
    if (!isOnline) return socket.destroy();
    if (url === '/express.tgz') return response.end(readFileSync(join(host.home.folder, 'express.tgz')));
    const version = { name: 'express', version: '4.21.0', dist: { tarball: `${address}/express.tgz` } };
    return response.end(JSON.stringify({ name: 'express', versions: { '4.21.0': version } }));
  });
  // Port 0 lets the system choose, so the address is known only after this. The handler above may
  // name it already, since no request comes before.
  await new Promise<void>((resolve) => registry.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void registry.close());
  const address = `http://127.0.0.1:${(registry.address() as AddressInfo).port}`;

  const folder = await prepare();
  const install = () => {
    // The script deletes the file as it reads it, so each installation has to be told anew to use
    // the real npm.
    host.home.write('npm.txt', address);
    return window.desktopIDE.runGuidedDemoShell({ command: 'npm install', cwd: folder });
  };
  // Two requests are the first try and the one retry that the host's npm settings allow.
  expect(await install()).toMatchObject({ exit_code: 1 });
  // At the third it would have waited for more than a minute.
  expect(asked).toBe(2);
  isOnline = true;
  expect(await install()).toMatchObject({ exit_code: 0 });
  isOnline = false;
  asked = 0;
  // With either left, npm might have little to look up. With both gone it must resolve and unpack
  // the package again, and can do so only from the cache that the online run filled.
  for (const name of ['node_modules', 'package-lock.json']) rmSync(join(folder, name), { recursive: true });
  expect(await install()).toMatchObject({ exit_code: 0 });
  expect(asked).toBe(0);
});

test('the server comes up after an installation that failed, and after one that was stopped half-way', async () => {
  const folder = await prepare();
  const port = await freePort();
  const start = (signal?: AbortSignal) =>
    window.desktopIDE.startGuidedDemoServer({ cwd: folder, port }, signal);

  // The real npm runs here against a local port where no registry listens, to get its own network
  // error.
  host.home.write('npm.txt', 'http://127.0.0.1:9');
  expect(await start()).toMatchObject({
    message: 'npm could not reach its registry. Check the connection, then try again.',
  });

  // The script makes the package's folder, then sleeps before it writes `index.js` or npm's
  // closing file, which leaves half an installation.
  host.home.write('npm.txt', 'hang');
  const ending = new AbortController();
  const stopped = start(ending.signal);
  // The failed run was the first. The script makes the folder before it adds its line, so at 2
  // `node_modules` is there for certain.
  await expect.poll(runs).toBe(2);
  ending.abort(new Error('enough'));
  await expect(stopped).rejects.toThrow('enough');
  expect(existsSync(join(folder, 'node_modules'))).toBe(true);

  // This works only if the leftover folder is removed first: the script takes an existing
  // `express` folder for whole and would not write its `index.js`, so the server could not load
  // it.
  expect(await start()).toMatchObject({ ok: true, url: `http://127.0.0.1:${port}` });
  const phase = async () =>
    (await (await fetch(`http://127.0.0.1:${port}/api/launch`)).json()).countdown.phase;
  expect(await phase()).toBe('HOLD');
  expect(await start()).toMatchObject({ ok: true });
  expect(await phase()).toBe('HOLD');
  // One failed, one was stopped and one went through; the start after that found the packages and
  // installed nothing.
  expect(runs()).toBe(3);

  await window.desktopIDE.stopGuidedDemoServer();
  // Stopping does not wait for the process to end, hence the poll.
  await expect.poll(() => fetch(`http://127.0.0.1:${port}`).catch(() => 'gone')).toBe('gone');
});

test('in a copy of a demo the packages stay that somebody has installed another way', async () => {
  const copy = join(host.home.folder, 'copy');
  // The record of written files belongs to the original folder, so the copy counts as somebody
  // else's project though its files are the same.
  cpSync(await prepare(), copy, { recursive: true });
  const { desktopIDE } = window;
  await desktopIDE.openWorkspace({ folderPath: copy });
  // As yarn leaves them.
  host.home.write('copy/node_modules/own/index.js', '');
  // For a folder not written here the host asks before it starts anything; the server would be
  // refused without this yes.
  const { asks } = await desktopIDE.guidedDemoMayStart({ cwd: copy });
  await desktopIDE.allowPrograms(asks!);
  // npm's closing file is missing, so an installation runs, but in a folder that is not its own
  // the host must not clear `node_modules` first.
  await desktopIDE.startGuidedDemoServer({ cwd: copy, port: await freePort() });
  expect(existsSync(join(copy, 'node_modules/own/index.js'))).toBe(true);
});

test('the server that runs stays until its code changes', async () => {
  const folder = await prepare();
  const port = await freePort();
  // It answers with its process id, so equal answers mean that the same process still runs.
  const server = `require('node:http').createServer((_, response) => response.end('' + process.pid))`;
  const write = () => writeFileSync(join(folder, 'server.js'), `${server}.listen(${port}, '127.0.0.1')`);
  const start = async () => {
    await window.desktopIDE.startGuidedDemoServer({ cwd: folder, port });
    return (await fetch(`http://127.0.0.1:${port}`)).text();
  };
  write();
  rmSync(join(folder, 'public/dashboard.html'));
  const first = await start();
  // Only a missing `server.js` sets off a restore, and here it is present.
  expect(existsSync(join(folder, 'public/dashboard.html')), 'what was deleted stays so').toBe(false);
  // Notes are not among the files whose time of change is looked at.
  writeFileSync(join(folder, 'README.md'), 'mine');
  expect(await start()).toBe(first);
  // The text is the same as before; the newer time of change alone calls for a restart.
  write();
  expect(await start()).not.toBe(first);
});

test('the server that the person has started there themselves stays', async () => {
  const folder = await prepare();
  const port = await freePort();
  const address = `http://127.0.0.1:${port}`;
  const server = `require('node:http').createServer((_, response) => response.end('' + process.pid))`;
  const say = `() => console.log('At ${address}')`;
  writeFileSync(join(folder, 'server.js'), `${server}.listen(${port}, '127.0.0.1', ${say})`);
  // When nothing answers, the error becomes the text, so a poll can wait for `fetch failed` as
  // well as for a number.
  const pid = () => fetch(address).then((response) => response.text(), String);
  await window.desktopIDE.taskStart({ command: 'node server.js' });
  await expect.poll(() => window.desktopIDE.findDevServer()).toMatchObject({ isOwn: true });
  const theirs = await pid();
  expect(theirs).toMatch(/^\d+$/);
  // The host did not start this one, yet finds it on the wanted port and leaves it running.
  expect(await window.desktopIDE.startGuidedDemoServer({ cwd: folder, port })).toMatchObject({ ok: true });
  expect(await pid()).toBe(theirs);

  await window.desktopIDE.taskStop();
  await expect.poll(pid).toMatch(/fetch failed/);
  // With the person's server gone, the host starts its own on the same port.
  expect(await window.desktopIDE.startGuidedDemoServer({ cwd: folder, port })).toMatchObject({ ok: true });
  const unseen = await pid();
  expect(unseen).toMatch(/^\d+$/);
  // Who runs it gets its port.
  const targetPath = join(folder, 'server.js');
  const started = await window.desktopIDE.runStart({ runtime: 'node', targetPath, args: '' });
  expect(started).toMatchObject({ ok: true });
  await expect.poll(pid).toMatch(/^\d+$/);
  // Another process id shows that the person's run has taken the port over from the demo server.
  expect(await pid()).not.toBe(unseen);
  await window.desktopIDE.runStop();
});

test('says so when another program has the port, and leaves it alone; and why a server does not start', async () => {
  const folder = await prepare();
  const port = await freePort();
  const listen = `require('node:net').createServer().listen(${port}, '127.0.0.1', () => console.log('up'))`;
  const taken = spawn(process.execPath, ['-e', listen]);
  onTestFinished(() => void taken.kill('SIGKILL'));
  // The child prints only once it listens, so the port is surely taken before the start is tried.
  await once(taken.stdout, 'data');
  const start = () => window.desktopIDE.startGuidedDemoServer({ cwd: folder, port });
  expect(await start()).toMatchObject({
    message: `Port ${port} is in use by another program. Close it, then try again.`,
  });
  // Both are null as long as the child runs; a signal that ended it would show in the second.
  expect(taken.exitCode ?? taken.signalCode).toBeNull();
  taken.kill('SIGKILL');
  // Waits until the port is free again, else the next start would fail for the earlier reason.
  await once(taken, 'exit');
  writeFileSync(join(folder, 'server.js'), 'console.error("No pad."); process.exit(3)');
  // What the server has said goes before the general message with its exit code.
  expect(await start()).toMatchObject({ message: 'No pad.' });
  mkdirSync(join(folder, 'empty'));
  expect(await window.desktopIDE.startGuidedDemoServer({ cwd: join(folder, 'empty') })).toMatchObject({
    message: 'server.js not found in workspace.',
  });
});
