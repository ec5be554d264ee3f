/*
 * Drives the preview through `desktopIDE`, as a page does, with real files and real HTTP servers.
 * `open` starts a host on a home folder and opens its folder `w`; `listen` brings up a small
 * server for the probes to ask. For folders served as websites, a page server is started first and
 * handed to the host, and `loadFrom` then asks that server directly, naming the site in the Host
 * header. Whatever is put into `ends` stays up until the last test is over.
 */
import { readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer, get, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, expect, test, vi } from 'vitest';
import { type Home, makeHome } from '../../../../test/home.ts';
import { type HostOptions, openHost } from '../../../../test/in-process.ts';
import { startPageServer } from '../../../bridge/host/server.ts';

const ends: (() => unknown)[] = [];
afterAll(() => {
  for (const end of ends) end();
});

/**
 * The host is told that this is the platform. No test here starts a server at it: its address
 * alone decides.
 */
const PLATFORM = 'http://127.0.0.1:8765';

/**
 * Paths in `files` start at the home folder, so the project's own begin with `w/` and others lie
 * outside it. `options` is spread last: a test can bring its own home and server, but an `env` of
 * its own would replace the platform's address as well.
 */
async function open(files: Record<string, string>, options: Partial<HostOptions> = {}) {
  const host = await openHost({ files, env: { KUV_IDE_APP_URL: PLATFORM }, ...options });
  const { desktopIDE } = await host.openWindow(async () => ({}));
  const folder = join(host.home.folder, 'w');
  await desktopIDE.openWorkspace({ folderPath: folder });
  return { host, desktopIDE, folder };
}

/**
 * Port 0 lets the system pick a free one. The port can be read only once the server listens, hence
 * the wait before `address()`.
 */
async function listen(answer: RequestListener, host = '127.0.0.1'): Promise<number> {
  const server = createServer(answer);
  await new Promise<void>((resolve) => server.listen(0, host, resolve));
  ends.push(() => server.close());
  return (server.address() as AddressInfo).port;
}

test('the platform is never a preview, and each other server may be', async () => {
  const { desktopIDE } = await open({ 'w/a.txt': '' });
  const isBlocked = async (url: string) => (await desktopIDE.isIdeBackendPreviewUrl({ url })).blocked;
  expect(await isBlocked(`${PLATFORM}/x`)).toBe(true);
  expect(await isBlocked(`${PLATFORM.replace('127.0.0.1', 'LOCALHOST')}/x`)).toBe(true);
  for (const url of ['http://127.0.0.1:8766', 'http://localhost:8000/', 'file:///x']) {
    expect(await isBlocked(url)).toBe(false);
  }

  const hears = vi.fn();
  desktopIDE.onServerNamed(hears);
  // One line of output names two servers. `hearServers` tells once for a piece of output that
  // brings something new, not once for each address, so a single call is expected.
  await desktopIDE.taskStart({ command: `echo at http://127.0.0.1:8000/ and ${PLATFORM}/` });
  await expect.poll(() => hears.mock.calls.length).toBe(1);
});

test("the folder's site has one name for all days, and another one for each further window", async () => {
  const home = makeHome({ 'w/index.html': '' });
  // Both runs share one home with its user data, while the server, the host and the windows are
  // new each time.
  const start = async () => {
    const server = await startPageServer(home.folder, home.userData);
    const { host, desktopIDE } = await open({}, { home, server });
    const other = await host.openWindow(async () => ({}));
    const sites = [await desktopIDE.serveFolder({}), await other.desktopIDE.serveFolder({})];
    host.kill();
    server.close();
    // Host names alone are compared, so that the port of a run plays no part.
    return sites.map(({ origin = '' }) => new URL(origin).hostname);
  };
  const [first, second] = await start();
  expect(second).not.toBe(first);
  expect((await start())[0]).toBe(first);
});

test('an address that is blocked by now leaves the settings', async () => {
  const { desktopIDE, host } = await open({ 'w/a.txt': '' });
  // Saving takes the address as it comes; it is emptied when the settings are read.
  await desktopIDE.saveSettings({
    settings: { livePreview: { open: true, url: `${PLATFORM}/`, width: 500 } },
  });
  // This reading also writes the emptied address back, so it has to come before the look into the
  // file. Only `url` changes: `open` and the width of 500 stay.
  const { settings } = await desktopIDE.getSettings();
  expect(settings?.livePreview).toEqual({ open: true, url: '', width: 500 });
  expect(readFileSync(join(host.home.userData, 'ide-settings.json'), 'utf8')).not.toContain(PLATFORM);
});

// `b` is none of the known site folders, so its index does not count, while `www/index.html` goes
// before any other page at the top. Without a known candidate, an index in any case and with
// either ending comes first, then the names in alphabetical order.
test.each([
  [['b/index.html', 'www/index.html', 'a.html'], 'www/index.html'],
  [['About.html', 'index.HTM'], 'index.HTM'],
  [['b.html', 'A.htm'], 'A.htm'],
])('of %j the folder is previewed by %s', async (names, name) => {
  const { desktopIDE, folder } = await open(Object.fromEntries(names.map((each) => [`w/${each}`, ''])));
  expect((await desktopIDE.findWorkspacePreview({})).filePath).toBe(join(folder, name));
});

test('a page whose scripts have to be built first is known as such', async () => {
  // The script ends in plain `.js`; its path below `/src/` is what marks the page as unbuilt.
  // `b.js` has neither that path nor an ending that needs a build.
  const page = '<script type="module" src="/src/main.js"></script>';
  const { desktopIDE } = await open({ 'w/index.html': page, 'w/b.html': '<script src="b.js"></script>' });
  expect(await desktopIDE.findWorkspacePreview({})).toMatchObject({ ok: true, needsServer: true });
  expect(await desktopIDE.resolveLivePreviewUrl({ filePath: 'b.html' })).toMatchObject({
    needsServer: false,
  });
});

test('only HTML files of the folder can be previewed or opened', async () => {
  const { desktopIDE, folder, host } = await open({ 'w/a.txt': '', 'w/setup.bat': '', 'x.html': '' });
  // A page can take any address of its own site without being another one.
  symlinkSync('setup.bat', join(folder, 'link.html'));
  // A refusal comes back as an answer with a message and is not thrown, so all of them can be
  // gathered and compared in one go.
  const refusals = [
    await desktopIDE.resolveLivePreviewUrl({ filePath: 'a.txt' }),
    await desktopIDE.resolveLivePreviewUrl({ filePath: join(host.home.folder, 'x.html') }),
    await desktopIDE.openPreviewUrl({ url: pathToFileURL(folder).href }),
    await desktopIDE.openPreviewUrl({ url: pathToFileURL(join(host.home.folder, 'x.html')).href }),
    await desktopIDE.openPreviewUrl({ url: pathToFileURL(join(folder, 'setup.bat')).href }),
    await desktopIDE.openPreviewUrl({ url: pathToFileURL(join(folder, 'link.html')).href }),
    await desktopIDE.openPreviewUrl({ url: 'javascript:alert(1)' }),
    await desktopIDE.openPreviewUrl({ url: PLATFORM }),
  ];
  // In the order of the calls above. The text about pages stands there twice: for `setup.bat`, and
  // for `link.html`, which has the name of a page but leads to that same file.
  expect(refusals.map(({ message }) => message)).toEqual([
    'Live Preview supports .html files for local open.',
    'Path outside active workspace',
    'Operation not allowed at workspace root',
    'Path outside active workspace',
    'Only pages can be opened in the browser.',
    'Only pages can be opened in the browser.',
    'Only http(s) or file preview URLs can be opened.',
    'That preview URL cannot be opened in the browser.',
  ]);
});

test('a server is asked as the address was typed, and completed only where that is missing', async () => {
  const { desktopIDE } = await open({ 'w/a.txt': '' });
  // Each path plays one kind of server. `/strict` fails for HEAD and answers GET, `/docs` exists
  // only with `/index.html` after it, and `/away` reaches the platform in two steps.
  const port = await listen(({ url, method }, response) => {
    if (url === '/broken') response.writeHead(500);
    else if (url === '/strict') response.writeHead(method === 'HEAD' ? 500 : 200);
    else if (url === '/away') response.writeHead(302, { location: '/further' });
    else if (url === '/further') response.writeHead(302, { location: `${PLATFORM}/secret` });
    else if (!['/', '/login', '/docs/index.html'].includes(url!)) response.writeHead(404);
    // Where no head was written, this sends status 200.
    response.end();
  });
  const at = `http://localhost:${port}`;
  const probe = async (path: string) => {
    // `ok` belongs to the bridge's answer and not to the probe; without it `toEqual` can compare
    // the result exactly.
    const { ok: _, ...result } = await desktopIDE.probePreviewUrl({ url: at + path });
    return result;
  };
  expect(await probe('/login')).toEqual({ url: `${at}/login`, reachable: true, statusCode: 200 });
  // `/docs` alone gets 404, so the completed address that answered is shown. For `/gone` the
  // address stays as typed, and its 404 still counts as reachable: a server is there.
  expect(await probe('/docs')).toEqual({ url: `${at}/docs/index.html`, reachable: true, statusCode: 200 });
  expect(await probe('/gone')).toEqual({ url: `${at}/gone`, reachable: true, statusCode: 404 });
  // The 200 can only come from a GET, since this path answers HEAD with 500. `/broken` gives 500
  // to both and is not reachable.
  expect(await probe('/strict')).toMatchObject({ reachable: true, statusCode: 200 });
  expect(await probe('/broken')).toMatchObject({ reachable: false, message: 'Server not reachable' });
  // The typed address is an ordinary one. Only the second redirect names the platform, so each
  // step has to be looked at and not just the first.
  expect(await probe('/away')).toMatchObject({ reachable: false, blocked: true });
});

test('a server that takes its time is there, and is asked once', async () => {
  const { desktopIDE } = await open({ 'w/a.txt': '' });
  const asked: string[] = [];
  // Notes the method and leaves the request without an answer.
  const port = await listen(({ method }) => void asked.push(method!));
  const url = `http://localhost:${port}/slow/`;
  expect(await desktopIDE.probePreviewUrl({ url })).toMatchObject({ ok: true, url, reachable: true });
  // A GET after the silent HEAD would make a slow server do its work twice.
  expect(asked).toEqual(['HEAD']);
});

test('a link that counts once is left to the page that it opens', async () => {
  const { desktopIDE } = await open({ 'w/a.txt': '' });
  const asked: string[] = [];
  const port = await listen(({ url = '' }, response) => {
    asked.push(url);
    response.writeHead(404).end();
  });
  const url = `http://localhost:${port}/sign-in?token=1`;
  expect(await desktopIDE.probePreviewUrl({ url })).toMatchObject({ url, reachable: true });
  // Other paths of the server may be asked for, but none with the token: a link that works once
  // would be used up before the page opens it.
  expect(asked.filter((one) => one.includes('token'))).toEqual([]);
});

test('a server that listens at the other address of this machine is found', async () => {
  const { desktopIDE } = await open({ 'w/a.txt': '' });
  const url = `http://localhost:${await listen((_, response) => response.end(), '::1')}/`;
  expect(await desktopIDE.probePreviewUrl({ url })).toMatchObject({ url, reachable: true });
  const nobody = await desktopIDE.probePreviewUrl({ url: 'http://localhost:9/' });
  expect(nobody).toMatchObject({ ok: true, reachable: false, message: 'Connection refused' });
});

const loadFrom = (port: number, host: string, path: string, headers = {}) =>
  new Promise<string>((resolve) => {
    get({ host: '127.0.0.1', port, path, headers: { host, ...headers } }, async (response) => {
      let body = '';
      for await (const part of response) body += part;
      const { 'content-type': type, location = '' } = response.headers;
      // One text to compare: the status, then the redirect's target or else the type, then the
      // body, or `false` from 300 on. A redirect thus reads '302 /a%20b/ false'.
      resolve([response.statusCode, location || type, response.statusCode! < 300 && body].join(' '));
    });
  });

/** Opens pages of a home folder as a person does; each tells which other addresses of its site it can read. */
async function openPagesOf(home: Home) {
  const server = await startPageServer(home.folder, home.userData);
  ends.push(server.close);
  // The homes that come here have no folder `w`, so each test opens a workspace of its own before
  // it opens a page.
  const { desktopIDE } = await open({}, { home, server });
  const openPage = async (path: string) => {
    const { href } = pathToFileURL(join(home.folder, path));
    const { origin = '', folderUrl = '' } = await desktopIDE.serveFolder({ page: href });
    const load = (name: string) => loadFrom(server.port, new URL(origin).host, name);
    // `folderUrl` has no slash at its end, so the rest of the address begins with one. With a site
    // at `Downloads/course`, the task's page is '/week%201/task.html'. Loading it first makes sure
    // that the site works before anything else counts as refused.
    expect(await load(href.slice(folderUrl.length))).toMatch(/^200 .*<h1>/s);
    return async (name: string) => (await load(name)).startsWith('200 ');
  };
  return { desktopIDE, openPage };
}

test("a page that lies among all of a person's files reads none of them but its own", async () => {
  const home = makeHome({
    'Documents/letter.txt': 'Dear Ann',
    'Downloads/bank.csv': 'IBAN',
    'Downloads/invoice.html': '<h1>Invoice</h1>',
    'Downloads/invoice_files/a.css': 'h1 { color: red }',
    'Downloads/course/data.csv': '1',
    'Downloads/course/week 1/task.html': '<h1>Task</h1>',
  });
  const { desktopIDE, openPage } = await openPagesOf(home);
  // The outcome must be the same whether the whole home is open or just `Downloads`: the page
  // decides what its site holds, not the open folder.
  for (const folder of [home.folder, join(home.folder, 'Downloads')]) {
    await desktopIDE.openWorkspace({ folderPath: folder });
    const invoice = await openPage('Downloads/invoice.html');
    // The folder `invoice_files` goes with `invoice.html` by its name; the bank's file merely lies
    // beside the page.
    const names = ['/invoice_files/a.css', '/bank.csv', '/Documents/letter.txt'];
    expect(await Promise.all(names.map(invoice))).toEqual([true, false, false]);
    const task = await openPage('Downloads/course/week 1/task.html');
    // This site begins at `course`, one folder above the page, so `/data.csv` is found there. The
    // bank's file is asked for under two addresses, as seen from `Downloads` and from the home.
    expect(await Promise.all(['/data.csv', '/bank.csv', '/Downloads/bank.csv'].map(task))).toEqual([
      true,
      false,
      false,
    ]);
  }
});

test('one among several projects reads nothing of the others, and nobody finds files there by trying names', async () => {
  // `.git/HEAD` makes `shop` a repository, while `template` beside it is a plain folder with a
  // page.
  const home = makeHome({
    'code/shop/.git/HEAD': 'ref: refs/heads/main\n',
    'code/shop/customers.json': '[]',
    'code/template/index.html': '<h1>Free template</h1>',
    'code/template/img/a.svg': '<svg/>',
    'Library/Application Support/App/config.json': '{}',
    'home.html': '<h1>Home</h1>',
    'Downloads/photo.jpg': 'photo',
    'Downloads/recipe.html': '<h1>Pie</h1>',
  });
  const { desktopIDE, openPage } = await openPagesOf(home);
  for (const folder of ['', 'code']) {
    await desktopIDE.openWorkspace({ folderPath: join(home.folder, folder) });
    const load = await openPage('code/template/index.html');
    // The customers' file is asked for as seen from `code` and from the home, since either could
    // be where the site begins.
    const names = ['/img/a.svg', '/shop/customers.json', '/code/shop/customers.json'];
    expect(await Promise.all(names.map(load))).toEqual([true, false, false]);
  }

  await desktopIDE.openWorkspace({ folderPath: home.folder });
  const ofHome = await openPage('home.html');
  const settings = '/Library/Application%20Support/App/config.json';
  // A page directly in the home folder reads the photo below it, but not the settings of an
  // application.
  expect([await ofHome('/Downloads/photo.jpg'), await ofHome(settings)]).toEqual([true, false]);

  await desktopIDE.openWorkspace({ folderPath: join(home.folder, 'Downloads') });
  const load = await openPage('Downloads/recipe.html');
  expect(await load('/photo.jpg')).toBe(true);
  // After 200 names that do not exist, even the photo that was served before is refused. The test
  // fixes that this many are enough, not where the limit lies.
  for (let number = 0; number < 200; number++) await load(`/IMG_${number}.jpg`);
  expect(await load('/photo.jpg')).toBe(false);
  // Opening the page anew lifts the refusal.
  expect(await (await openPage('Downloads/recipe.html'))('/photo.jpg')).toBe(true);
});

test('the folder is a website for its window alone', async () => {
  const home = makeHome({
    'secret.txt': 'secret',
    'w/index.html': '<h1>Hi</h1>',
    'w/a b/film.mp4': '0123456789',
    'w/a b/index.html': 'below',
    'w/dist/index.html': 'built',
    'w/dist/assets/a.js': 'code',
    'w/.env': 'KEY=1',
    'w/id_rsa': 'key',
    'w/members.csv': 'name,mail\nAda,ada@example.org\n',
    'w/prod.tfvars': 'key = 1',
    'w/credentials.json': '{}',
    'w/config.json': '{ "token": "a81bc81bdead4e5dabff" }',
    'w/index.js': "const db = require('db');\ndb.open({ password: 'x7Kq92mVbn' });\n",
    'w/weather.json': '{ "apiKey": "8fa6f3b15b53ae0f2608" }',
    'w/.git/config': 'token',
    'w/.vscode/sftp.json': '{ "password": "x7Kq92mVbn" }',
    'w/.well-known/a.txt': 'known',
    'w/settings.py': 'NAME = "Größe"\nDB_PASSWORD = "x7Kq92mVbn"\n',
  });
  // One link leads out of the folder, the other to a file inside it that is not served. Both are
  // asked for by harmless names, so what they lead to has to decide.
  symlinkSync(join(home.folder, 'secret.txt'), join(home.folder, 'w', 'out.txt'));
  symlinkSync(join(home.folder, 'w', '.env'), join(home.folder, 'w', 'env.txt'));
  const server = await startPageServer(home.folder, home.userData);
  ends.push(server.close);
  const { desktopIDE, folder } = await open({}, { home, server });
  const { origin = '', folderUrl } = await desktopIDE.serveFolder({});
  expect(folderUrl).toBe(pathToFileURL(folder).href);

  // The site's own name is the default; a test passes another `host` to ask the same server under
  // a wrong one.
  const load = (path: string, headers = {}, host = new URL(origin).host) =>
    loadFrom(server.port, host, path, headers);
  expect(await load('/')).toBe('200 text/html; charset=utf-8 <h1>Hi</h1>');
  // Without the slash at the end, relative links of the page would be resolved against the folder
  // above.
  expect(await load('/a%20b')).toBe('302 /a%20b/ false');
  expect(await load('/a%20b/')).toBe('200 text/html; charset=utf-8 below');
  // Both ends of a range count: of '0123456789', bytes 2 to 4 are '234'.
  expect(await load('/a%20b/film.mp4', { range: 'bytes=2-4' })).toBe('206 video/mp4 234');
  // A leading dot alone does not hide a folder: this one is served, `.git` and `.vscode` below are
  // not.
  expect(await load('/.well-known/a.txt')).toMatch(/ known$/);
  // In Latin-1 these letters are no valid UTF-8, so the type must come without a charset.
  // `loadFrom` reads bodies as UTF-8, hence the match stops at the tag.
  writeFileSync(join(home.folder, 'w', 'old.html'), Buffer.from('<p>Größe', 'latin1'));
  expect(await load('/old.html')).toMatch(/^200 text\/html <p>/);
  expect(await load('/members.csv')).toMatch(/^200 text\/csv.* name,mail\nAda,ada@example.org\n$/);
  // Files like these are served with only the secret value replaced and the text around it kept.
  // The value in `weather.json` comes through as it is.
  expect(await load('/config.json')).toContain('{ "token": "[REDACTED]" }');
  expect(await load('/index.js')).toContain("password: '[REDACTED]'");
  expect(await load('/weather.json')).toContain('{ "apiKey": "8fa6f3b15b53ae0f2608" }');
  expect(await load('/settings.py')).toContain('NAME = "Größe"\nDB_PASSWORD = "[REDACTED]"\n');
  // UTF-16 with a byte order mark. The expected text shows that the password is found in this
  // encoding too, and that the answer is sent as UTF-8.
  const wide = Buffer.from('\ufeffNAME=Größe\r\nDB_PASSWORD=x7Kq92mVbn\r\n', 'utf16le');
  writeFileSync(join(home.folder, 'w', 'settings.txt'), wide);
  expect(await load('/settings.txt')).toContain('NAME=Größe\r\nDB_PASSWORD=[REDACTED]\r\n');
  // Files that are held back get the same 404 as `/no`, which does not exist, so the answer does
  // not tell that they are there. The two ways up are tried plain and encoded.
  for (const path of [
    '/out.txt',
    '/.env',
    '/id_rsa',
    '/prod.tfvars',
    '/credentials.json',
    '/env.txt',
    '/.git/config',
    '/.vscode/sftp.json',
    '/../secret.txt',
    '/%2e%2e%2fsecret.txt',
    '/%00',
    '/no',
  ])
    expect(await load(path), path).toMatch(/^404 /);
  // Browsers send this header when they fetch the script of a service worker, which could go on
  // answering for the site after its page is gone. The same file is served as an ordinary script
  // further down.
  expect(await load('/dist/assets/a.js', { 'service-worker': 'script' })).toMatch(/^404 /);
  expect(await load('/a%20b/', {}, `localhost:${server.port}`)).toMatch(/^404 /);
  // A name that belongs to no site gets 421, unlike plain localhost, which gets 404.
  expect(await load('/', {}, `guess.localhost:${server.port}`)).toMatch(/^421 /);

  // What a browser sends when a frame opens a page from another site; it tells an opened page from
  // a file that a page loads.
  const opening = { 'sec-fetch-dest': 'iframe', 'sec-fetch-site': 'cross-site' };
  // The order matters: `/assets/a.js` is missing until `/dist/` has been opened as a page. From
  // then on, addresses from the root are also looked for in `dist`, where a built page expects
  // them.
  expect(await load('/assets/a.js')).toMatch(/^404 /);
  expect(await load('/dist/', opening)).toMatch(/ built$/);
  expect(await load('/assets/a.js')).toMatch(/ code$/);

  const hears = vi.fn();
  desktopIDE.onServedFilesChanged(hears);
  const heard = () => hears.mock.calls.map(([change]) => change);
  // Nobody has asked for this file, so writing it must bring no news; the exact list of one below
  // would show it.
  writeFileSync(join(folder, 'unused.css'), 'a');
  await load('/', opening);
  // The miss has to come before the file is written: it is what makes the new file matter to the
  // page.
  await load('/missing.css');
  writeFileSync(join(folder, 'missing.css'), 'a');
  await expect.poll(heard).toEqual([{ isData: false }]);
  await load('/', opening);
  // A browser sends 'empty' for what a script fetches, so this file counts as data and not as a
  // part of the page.
  await load('/live.csv', { 'sec-fetch-dest': 'empty' });
  writeFileSync(join(folder, 'live.csv'), 'a');
  // Earlier news is still in the list, so it is enough that this one is among it.
  await expect.poll(heard).toContainEqual({ isData: true });
});
