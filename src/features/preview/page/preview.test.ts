/*
 * Runs the preview's page modules against a host in this process, over a folder made from given
 * files, and checks the signals that the panel draws from: the order, the typed address and the
 * problem. The panel itself is not loaded, so the tests call `hear` with what a web view would
 * report. Quick answers come from servers inside this process; where the project's own server
 * matters, a script is started as a real process that leaves its process number and port in a
 * file. As processes and sockets take their time, much of the outcome is polled for. A
 * subscription such as `hearOfServer` has to be made by the test that needs it.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, expect, test, vi } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';
import { startPageServer } from '../../../bridge/host/server.ts';

/**
 * What has to be closed or killed at the end. Each helper adds its own entry as soon as the thing
 * exists, so that a test that fails later still leaves nothing running.
 */
const ends: (() => unknown)[] = [];
// Runs once after the last test, in the order of adding; promises that the entries return are not
// awaited.
afterAll(() => {
  for (const end of ends) end();
});

/**
 * Keys of `files` are paths below the host's home folder. `w` is the folder that gets opened, so
 * what belongs to the project starts with `w/`. `env` reaches the host, which is how a test sets
 * the usual server's address.
 */
async function open(files: Record<string, string>, env = {}) {
  const server = await startPageServer('', '');
  ends.push(server.close);
  const host = await openHost({ files, server, env });
  // The modules are imported inside the callback, not at the top, because they need the window
  // that the host sets up for them.
  const window = await host.openWindow(async () => ({
    preview: await import('./preview.ts'),
    documents: await import('../../editor/page/documents.ts'),
    opening: await import('../../workspace/page/opening.ts'),
    workspace: await import('../../workspace/page/folder.ts'),
  }));
  const folder = join(host.home.folder, 'w');
  await window.opening.openRecent(folder);
  // The preview depends on the open folder, so no test goes on before the signal holds it.
  await expect.poll(() => window.workspace.folder.value).toBe(folder);
  return { ...window, folder };
}

/** Answers after `delay` ms. */
async function serve(delay = 0): Promise<string> {
  const server = createServer((_, response) => setTimeout(() => response.end('ok'), delay));
  // Port 0 lets the system choose a free one, so the number can be read only after listening has
  // begun.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  ends.push(() => server.close());
  // The closing slash matters: tests compare this text with the complete address in the order, and
  // append page names to it directly.
  return `http://localhost:${(server.address() as AddressInfo).port}/`;
}

// The umlaut shows the two spellings of one page: readable in the address field, percent-encoded
// as `%C3%9Cber.html` in the order. The document is changed but not saved by the test, so a clean
// `isDirty` proves that toggling has saved it.
test('the HTML file in the editor is saved and shown, from where the host serves it', async () => {
  const { preview, documents, folder, desktopIDE } = await open({
    'w/index.html': '',
    'w/Über.html': 'old',
  });
  const document = await documents.openFileByPath(join(folder, 'Über.html'));
  document!.replace('new');
  await preview.toggle();
  // Only the folder goes through the encoding; the name is appended as it is, which is how the
  // field is expected to show it.
  const address = `${pathToFileURL(folder)}/Über.html`;
  expect(preview.typed.value).toBe(address);
  const { origin } = await desktopIDE.serveFolder({});
  expect(preview.order.value.address).toBe(`${origin}/%C3%9Cber.html`);
  expect(document!.isDirty).toBe(false);
  expect(preview.problem.value).toBeUndefined();
  // Submitting the field unchanged must lead back to the same page, although the field holds a
  // `file:` address and the order a served one.
  await preview.goToTyped();
  expect([preview.typed.value, preview.problem.value]).toEqual([address, undefined]);

  // A page that moves to an address of another scheme raises a problem naming that scheme.
  // Reloading afterwards returns to the page shown before, not to the refused address.
  preview.hear({ view: '', kind: 'moved', address: 'whatsapp://send' });
  expect(preview.problem.value).toMatchObject({ text: expect.stringContaining('(whatsapp:)') });
  preview.reloadCurrent();
  await expect.poll(() => preview.problem.value).toBeUndefined();
  expect(preview.typed.value).toBe(address);
  await preview.toggle();
  expect(preview.isOpen.value).toBe(false);
});

// The renames build on each other: first the file becomes `à voir/new name.html`, then its folder
// becomes `pages`. The second one names only the folder, so `followMoved` has to recognise a page
// below the path that moved.
test('a page that is renamed, or whose folder is, stays on show', async () => {
  const { preview, documents, folder, desktopIDE } = await open({ 'w/à voir/Über.html': 'x' });
  await documents.openFileByPath(join(folder, 'à voir/Über.html'));
  await preview.toggle();
  for (const [from, newName] of [
    ['à voir/Über.html', 'new name.html'],
    ['à voir', 'pages'],
  ] as const) {
    const targetPath = join(folder, from);
    const renamed = await desktopIDE.renameEntry({ targetPath, newName });
    // A rename that fails is not reported here, but the address expected at the end would then be
    // wrong.
    if (renamed.ok) await preview.followMoved({ from: targetPath, to: renamed.fullPath });
  }
  const { origin } = await desktopIDE.serveFolder({});
  expect(preview.order.value.address).toBe(`${origin}/pages/new%20name.html`);
});

// The page loads a TypeScript module, so its plain file is not enough. With a server running, the
// order goes to that server; with none, the problem is `nothing` and the order is `about:blank`.
test('a page that has to be built first waits for the development server', async () => {
  const page = '<script type="module" src="/src/main.ts"></script>';
  const running = await serve();
  const { preview } = await open({ 'w/index.html': page }, { KUV_IDE_DEV_SERVER_URL: running });
  await preview.toggle();
  expect(preview.order.value.address).toBe(running);
  // Who presses into the server's terminal in passing keeps the page on which they are.
  const basket = new URL('/basket', running).href;
  await preview.navigate(basket);
  // The second argument of `openServer` decides: with `false` the view stays on `/basket`, with
  // `true` it goes to the server's root.
  for (const [isAsked, shown] of [
    [false, basket],
    [true, running],
  ] as const) {
    await preview.openServer(running, isAsked);
    expect(preview.order.value.address).toBe(shown);
  }

  const other = await open({ 'w/index.html': page }, { KUV_IDE_DEV_SERVER_URL: 'http://localhost:9' });
  await other.preview.toggle();
  expect(other.preview.problem.value).toEqual({ kind: 'nothing', url: 'http://localhost:9' });
  expect(other.preview.order.value.address).toBe('about:blank');
});

/** As Vite does, in colours; where it listens is known only then. */
const SERVER = `const server = require('node:http').createServer((_, response) => {
  response.setHeader('content-type', 'text/html').end('own');
});
server.listen(0, 'localhost', () => {
  const { port } = server.address();
  console.log('  Local:   \\x1b[36mhttp://localhost:\\x1b[1m' + port + '\\x1b[22m/\\x1b[39m');
  // Who finds the file finds all of it.
  const { writeFileSync, renameSync } = require('node:fs');
  writeFileSync('new', process.pid + ' ' + port);
  renameSync('new', process.argv[2]);
});`;

test('the server of this folder shows as soon as it answers, also in place of another one', async () => {
  const page = { 'w/public/index.html': '' };
  // Each row holds the usual server, extra files and what shows before the project's own server
  // runs. The first row has no third entry, so the usual server's address itself is expected.
  for (const [usual, files, first] of [
    [await serve(), {}],
    ['http://localhost:9', {}, 'about:blank'],
    ['', {}, 'about:blank'],
    // Without its server it shows, but has no data.
    ['http://localhost:9', page, '/public/index.html'],
  ] as const) {
    const all = { 'w/server.js': SERVER, ...files };
    const { preview, folder, desktopIDE } = await open(all, { KUV_IDE_DEV_SERVER_URL: usual });
    // `installPreview` makes this connection in the program; it does not run here, and without it
    // the name printed by the task would reach no one.
    desktopIDE.onServerNamed(preview.hearOfServer);
    // With no usual server set, the preview is sent to a dead address by hand, so that this row
    // too starts from a page that does not answer.
    if (usual) await preview.toggle();
    else await preview.openServer('localhost:9');
    expect(preview.order.value.address).toContain(first ?? usual);
    await desktopIDE.taskStart({ command: 'node server.js port' });
    // The script writes its process number and port with a space between, `4711 50123` for
    // example, so the second part is the port. It is a function because the file does not exist
    // yet.
    const port = () => readFileSync(join(folder, 'port'), 'utf8').split(' ')[1];
    await expect.poll(() => existsSync(join(folder, 'port'))).toBe(true);
    await expect.poll(() => preview.order.value.address).toBe(`http://localhost:${port()}/`);
    expect(preview.problem.value).toBeUndefined();
    // Whoever has started it means it, and not a page that lies there too.
    writeFileSync(join(folder, 'index.html'), 'static');
    // Puts the view on a page below the server's root while an `index.html` lies in the folder.
    // Closing and opening again must return to `/cart`, neither to the root nor to the static
    // file.
    await preview.navigate(`http://localhost:${port()}/cart`);
    preview.hide();
    await preview.toggle();
    expect(preview.typed.value).toBe(`http://localhost:${port()}/cart`);
    rmSync(join(folder, 'index.html'));
    await desktopIDE.taskStop();
    // Its place is kept.
    await expect.poll(async () => (await desktopIDE.findDevServer()).url).toBe(`http://localhost:${port()}/`);
  }
});

// Before the server runs the template is served as a plain file. Once it runs, the order is the
// server's root, since nothing tells which address belongs to `home.html`.
test("a server's template shows as it stands, and as the server fills it in once that runs", async () => {
  const template = { 'w/server.js': SERVER, 'w/pages/home.html': '{% include "head.html" %}Home' };
  const { preview, documents, folder, desktopIDE } = await open(template);
  desktopIDE.onServerNamed(preview.hearOfServer);
  await documents.openFileByPath(join(folder, 'pages/home.html'));
  await preview.toggle();
  expect(preview.order.value.address).toContain('/pages/home.html');
  await desktopIDE.taskStart({ command: 'node server.js port' });
  await expect.poll(() => existsSync(join(folder, 'port'))).toBe(true);
  const [, port] = readFileSync(join(folder, 'port'), 'utf8').split(' ');
  // The first pass checks the switch when the server comes up, then closes and opens the preview;
  // the second pass checks the result of that.
  for (const _ of ['as it comes up', 'opened again']) {
    await expect.poll(() => preview.order.value.address).toBe(`http://localhost:${port}/`);
    preview.hide();
    await preview.toggle();
  }
  await desktopIDE.taskStop();
});

test('a server is asked once before its page shows: each time it would stop at a breakpoint', async () => {
  // `replace` changes just the first `=> {`, which opens the request handler. Every request then
  // adds one `x` to the file `asked`, so its length is the number of requests.
  const noting = SERVER.replace('=> {', "=> {\n  require('node:fs').appendFileSync('asked', 'x');");
  const { preview, folder, desktopIDE } = await open({ 'w/server.js': noting });
  await desktopIDE.taskStart({ command: 'node server.js port' });
  // Waits until the server is known as the project's own. That search and the toggle together may
  // cause one request; a second would make the file read `xx`.
  await expect.poll(async () => (await desktopIDE.findDevServer()).isOwn).toBe(true);
  await preview.toggle();
  expect(preview.problem.value).toBeUndefined();
  expect(readFileSync(join(folder, 'asked'), 'utf8')).toBe('x');
  await desktopIDE.taskStop();
});

test('a page whose server has ended says so, and loads again once that is back', async () => {
  // Lets the script take a port as its second argument, so that the server can come back at the
  // same address. Without the argument it falls back to 0, a free port.
  const server = SERVER.replace('listen(0,', 'listen(process.argv[3] || 0,');
  const { preview, folder, desktopIDE } = await open({
    'w/server.js': server,
    'w/package.json': '{"scripts": {"test": "x", "start": "node server.js"}}',
  });
  // Each start needs a name of its own: with the file of an earlier run still lying there, the
  // wait would end before the new server listens.
  const start = async (name: string, port = '') => {
    await desktopIDE.taskStart({ command: `node server.js ${name} ${port}` });
    await expect.poll(() => existsSync(join(folder, name))).toBe(true);
    return readFileSync(join(folder, name), 'utf8').split(' ')[1]!;
  };
  const port = await start('first');
  await preview.openServer(`http://localhost:${port}/`);
  expect(preview.hasEnded.value).toBe(false);
  await desktopIDE.taskStop();
  // The end is noticed after a while and not at once, hence the longer wait here and the 30
  // seconds for the whole test.
  await expect.poll(() => preview.hasEnded.value, { timeout: 10_000 }).toBe(true);
  expect(preview.problem.value, 'what one has entered there stays').toBeUndefined();
  // With no server running, the command suggested comes from `package.json`: the `start` script,
  // though `test` stands before it.
  expect(await desktopIDE.findDevServer()).toMatchObject({ command: 'npm run start' });
  await start('second', port);
  // The order is marked as unasked, as nobody has pressed Refresh; the panel hands this mark on to
  // the view's reload.
  await expect.poll(() => preview.order.value.isUnasked, { timeout: 10_000 }).toBe(true);
  expect(preview.hasEnded.value).toBe(false);
}, 30_000);

// The server is started through `sh` in the background, which Windows does not offer as a matter
// of course.
test.skipIf(process.platform === 'win32')(
  "a text that names another project's server leads nobody there",
  async () => {
    const { folder, desktopIDE } = await open({ 'w/server.js': SERVER }, { KUV_IDE_DEV_SERVER_URL: '' });
    // It belongs to nobody here: the shell that has started it is gone.
    spawnSync('sh', ['-c', 'node server.js port >/dev/null 2>&1 &'], { cwd: folder });
    await expect.poll(() => existsSync(join(folder, 'port'))).toBe(true);
    const [pid, port] = readFileSync(join(folder, 'port'), 'utf8').split(' ').map(Number);
    // No task owns this process, so stopping tasks would not end it. The entry is added before the
    // checks, so it is killed even if one of them fails.
    ends.push(() => process.kill(pid!));
    const hears = vi.fn();
    desktopIDE.onServerNamed(hears);
    await desktopIDE.taskStart({ command: `echo see http://localhost:${port}/` });
    // Proves that the printed address was heard. Only then does the next check mean something: the
    // answer is still the default address and not the one just named.
    await expect.poll(() => hears.mock.calls.length).toBe(1);
    expect(await desktopIDE.findDevServer()).toMatchObject({ isOwn: false, url: 'http://localhost:5173' });
  },
);

test("a text that names an address of the project's own server sets nothing off there", async () => {
  const { preview, folder, desktopIDE } = await open(
    { 'w/server.js': SERVER },
    { KUV_IDE_DEV_SERVER_URL: '' },
  );
  await desktopIDE.taskStart({ command: 'node server.js port' });
  await expect.poll(() => existsSync(join(folder, 'port'))).toBe(true);
  const url = `http://localhost:${readFileSync(join(folder, 'port'), 'utf8').split(' ')[1]}/`;
  // The server has to be known before the terminal speaks, so that the address printed there
  // belongs to the project's own server.
  await expect.poll(async () => (await desktopIDE.findDevServer()).url).toBe(url);
  const hears = vi.fn();
  desktopIDE.onServerNamed(hears);
  desktopIDE.startTerminal({ sessionId: 'a', profile: 'bash', run: 1 });
  // `url` ends in a slash, so the text names `/reset`, and `\r` enters the line. Opening the
  // preview must lead to the root; a request to `/reset` could change something in a real project.
  desktopIDE.sendTerminalInput({ sessionId: 'a', data: `echo ${url}reset\r` });
  await expect.poll(() => hears.mock.calls.length).toBeGreaterThan(0);
  await preview.toggle();
  expect(preview.order.value.address).toBe(url);
});

test('of two navigations the newer decides, and what is typed meanwhile stays', async () => {
  const [slow, quick] = [await serve(150), await serve()];
  const { preview } = await open({ 'w/a.txt': '' });
  const first = preview.navigate(slow);
  await preview.navigate(quick.replace('http://', ''));
  await first;
  expect(preview.order.value.address).toBe(quick);
  expect(preview.typed.value).toBe(quick);

  // Typing while a navigation is under way wins over it in the field: the result of the slow page
  // may not overwrite the text, and submitting then goes where the text says.
  const third = preview.navigate(slow);
  preview.typeAddress(quick);
  await third;
  expect(preview.typed.value).toBe(quick);
  await preview.goToTyped();
  expect(preview.order.value.address).toBe(quick);
});

// Two pages share a name. `toys.html` must find the one directly in the folder, because the
// pattern ends in `/w/toys.html` and `/w/old/toys.html` does not match it.
test('the name of a page leads to it', async () => {
  const { preview } = await open({ 'w/toys.html': '', 'w/old/toys.html': '' });
  for (const name of ['toys.html', 'old/toys.html']) {
    preview.typeAddress(name);
    await preview.goToTyped();
    expect(preview.typed.value).toMatch(new RegExp(`^file:.*/w/${name}$`));
  }
  // A host with a port is an address, even if a page of that name exists in the folder.
  preview.typeAddress('localhost:7/toys.html');
  await preview.goToTyped();
  expect(preview.typed.value).toBe('http://localhost:7/toys.html');
});

// An address where nobody listens stays in the field, as a server may start there later. One at
// the application's own host and port is blocked whatever its path, and the field is emptied. A
// file outside the folder is refused with a text.
test('what is not shown says why, and keeps an address that may come to be', async () => {
  const { preview } = await open({ 'w/a.txt': '' }, { KUV_IDE_APP_URL: 'http://127.0.0.1:9' });
  await preview.navigate('localhost:7');
  expect(preview.problem.value).toMatchObject({ kind: 'unreachable', reason: 'Connection refused' });
  expect(preview.typed.value).toBe('http://localhost:7/');
  await preview.navigate('127.0.0.1:9/x');
  expect(preview.problem.value).toEqual({ kind: 'blocked' });
  expect(preview.typed.value).toBe('');
  await preview.navigate('file:///etc/hostname');
  expect(preview.problem.value).toMatchObject({ kind: 'other' });
});

test('a project brings its own server up, and once more when that has ended', async () => {
  const { preview } = await open({ 'w/a.txt': '' });
  const running = await serve();
  // The mock stands for a project that starts its own server; the counts below add up over the
  // whole test. Toggling makes the first call.
  const start = vi.fn().mockResolvedValue(running);
  preview.knowProjects(async () => ({ starting: 'Starting it…', start }));
  await preview.toggle();
  expect(preview.order.value.address).toBe(running);

  // Refresh shows what has become of its code, too, on the page where one is.
  preview.hear({ view: '', kind: 'moved', address: `${running}courses.html` });
  // Refresh calls `start` a second time but keeps the page: the field still holds `courses.html`
  // and not the root address that `start` returns.
  preview.reloadCurrent();
  await expect.poll(() => preview.order.value.isAnew).toBe(true);
  expect(start).toHaveBeenCalledTimes(2);
  expect(preview.typed.value).toBe(`${running}courses.html`);

  // A failed load sets off the third call without anybody asking, and the problem goes away once
  // the server has answered.
  preview.hear({ view: '', kind: 'failed', code: -102, address: running });
  expect(preview.typed.value).toBe(running);
  await expect.poll(() => start.mock.calls.length).toBe(3);
  await expect.poll(() => preview.problem.value).toBeUndefined();

  // From here `start` names an address where nobody listens. Opening and then refreshing call it
  // once each, from 3 to 5: a failed attempt does not keep the next one from trying.
  start.mockResolvedValue('http://localhost:7/');
  await preview.openBestPreview();
  expect(preview.problem.value).toMatchObject({ kind: 'project' });
  preview.reloadCurrent();
  await expect.poll(() => start.mock.calls.length).toBe(5);
});
