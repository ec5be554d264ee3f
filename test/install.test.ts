/** An installed copy on a machine that has Node.js and nothing else, with a feed that does not always keep its word. */
import { createHash } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { create, extract } from 'tar';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { makePackage } from '../scripts/package.js';
import { startApp } from './app.ts';
import { makeHome } from './home.ts';

const SYSTEM = `${process.platform}-${process.arch}`;
const folder = mkdtempSync(join(tmpdir(), 'quorvia-packages-'));
/** What the feed does with the next archive that is asked for. */
let fault: 'cut' | 'changed' | undefined;
/**
 * Names of the archives that were requested, in order. Its length shows whether an update was
 * refused before or after a download.
 */
const asked: string[] = [];
/**
 * Serves the files of the package folder. What does not end in .gz goes out unharmed and is not
 * noted; archives are noted in asked and suffer the fault that is set at that moment.
 */
const feed = createServer((request, response) => {
  const name = request.url!.slice(1);
  const file = join(folder, name);
  if (!existsSync(file)) return void response.writeHead(404).end();
  const content = readFileSync(file);
  if (!name.endsWith('.gz')) return void response.end(content);
  asked.push(name);
  response.writeHead(200, { 'content-length': content.length });
  // The header promises the full length, but the connection breaks after half of it, so the client
  // sees a failed transfer and not just a short file.
  if (fault === 'cut') response.write(content.subarray(0, content.length / 2), () => response.destroy());
  else if (fault === 'changed') response.end(content.fill(0, 1000, 1001));
  else response.end(content);
});

const pack = (version: string) =>
  makePackage({ folder, about: { name: 'quorvia', type: 'module', version } });
let first: string;
let feedUrl: string;

beforeAll(async () => {
  first = await pack('0.9.0');
  await new Promise<void>((resolve) => feed.listen(0, '127.0.0.1', resolve));
  feedUrl = `http://127.0.0.1:${(feed.address() as AddressInfo).port}`;
});
afterAll(() => {
  feed.close();
  rmSync(folder, { recursive: true });
});

/** Unpacks the first version into a home and starts it. */
async function install({ user, readOnly = false }: { user?: number; readOnly?: boolean } = {}) {
  // The empty file brings the bin folder into being. The app gets that folder as its whole PATH,
  // and the link to Node.js is put there next.
  const home = makeHome({ 'bin/none': '' });
  symlinkSync(process.execPath, join(home.folder, 'bin', 'node'));
  await extract({ file: first, cwd: home.folder });
  const versions = join(home.folder, 'quorvia', 'versions');
  if (readOnly) {
    // The home is opened to everyone because the app may run as another user than the test. Then
    // the versions folder alone is closed for writing.
    chmodSync(home.folder, 0o777);
    chmodSync(versions, 0o555);
  }
  const app = await startApp({
    home,
    user,
    program: [join(home.folder, 'quorvia', 'quorvia')],
    env: { PATH: join(home.folder, 'bin'), KUV_IDE_AUTO_UPDATE_URL: feedUrl },
  });
  const close = async () => {
    await app.close();
    home.remove();
  };
  // The app is spread first, so this close replaces the app's own and removes the home as well.
  return { ...app, home, close, installed: () => readdirSync(versions).sort() };
}

const update = (page: Page) => page.evaluate(() => window.desktopIDE.downloadLatestUpdate());
const versionOf = (page: Page) =>
  page.evaluate(async () => (await window.desktopIDE.getBuildInfo()).info?.version);

test('it updates itself through a cut download, a changed archive and a version that does not start', async () => {
  const { page, home, host, installed, close } = await install();
  home.write('shop/a.txt', 'one');
  // The newer version is packed while 0.9.0 is already running, so the copy has to learn of it
  // from the feed.
  await pack('0.10.0');

  fault = 'cut';
  expect(await update(page)).toMatchObject({
    ok: false,
    message: 'Update download failed — check your internet connection and try again.',
  });
  // One byte in the middle is overwritten and the length stays the same, so the checksum has to
  // catch it.
  fault = 'changed';
  expect(await update(page)).toMatchObject({ ok: false, message: 'Downloaded file checksum mismatch.' });
  // Neither failed download may leave a folder behind.
  expect(installed()).toEqual(['0.9.0']);
  fault = undefined;
  expect(await update(page)).toMatchObject({ ok: true, downloaded: true, latestVersion: '0.10.0' });
  // Sorted as text, 0.10.0 stands before 0.9.0.
  expect(installed()).toEqual(['0.10.0', '0.9.0']);

  // A window that opens now knows of it too.
  const restarted = async (page: Page) => {
    // The output may already hold an older address, so just what is printed from here on counts.
    const before = host.output().length;
    await page.reload();
    await page.getByRole('button', { name: 'Restart to apply update' }).click();
    const next = await page.context().newPage();
    // The line break at the end makes sure that the address has been printed in full before it is
    // opened.
    await expect.poll(() => host.output().slice(before)).toMatch(/\/open\/\S+\n/);
    await next.goto(/http:\S+\/open\/\S+/.exec(host.output().slice(before))![0]);
    await next.locator('.workbench').waitFor();
    return next;
  };
  const folderPath = join(home.folder, 'shop');
  await page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  const second = await restarted(page);
  await second.getByRole('treeitem', { name: 'a.txt' }).waitFor();
  expect(await versionOf(second)).toBe('0.10.0');

  await packBroken('0.11.0');
  expect(await update(second)).toMatchObject({ ok: true, downloaded: true, latestVersion: '0.11.0' });
  // The restart tries 0.11.0, fails and falls back, and still has to end in a usable window with
  // the workspace.
  const third = await restarted(second);
  expect(host.output()).toContain('version 0.11.0 did not start; starting 0.10.0');
  expect(await versionOf(third)).toBe('0.10.0');
  // The failed version is remembered: the next update is refused, and the number of archives asked
  // for stays as it was.
  const before = asked.length;
  expect(await update(third)).toMatchObject({
    ok: false,
    message: expect.stringContaining('0.11.0 did not start'),
  });
  expect(asked).toHaveLength(before);
  await close();
});

test('a copy that may not write its versions says so and downloads nothing', async () => {
  // Nothing is read-only for the administrator.
  const user = process.getuid?.() === 0 ? 65_534 : undefined;
  // Makes 0.10.0 the latest again, since the test before left the feed pointing to 0.11.0.
  await pack('0.10.0');
  const { page, installed, close } = await install({ user, readOnly: true });
  const before = asked.length;
  await page.getByText('Version 0.10.0 is out, but this copy cannot update itself').waitFor();
  expect(await update(page)).toMatchObject({
    ok: false,
    message: expect.stringContaining('cannot update itself'),
  });
  expect(asked).toHaveLength(before);
  expect(installed()).toEqual(['0.9.0']);
  await close();
});

/**
 * Packs by hand a version whose program throws as soon as it is loaded. Size and checksum in the
 * feed are correct, so download and unpacking succeed and the failure comes with the start.
 */
async function packBroken(version: string): Promise<void> {
  const own = `quorvia/versions/${version}`;
  mkdirSync(join(folder, own, 'dist', 'src'), { recursive: true });
  writeFileSync(join(folder, own, 'package.json'), JSON.stringify({ type: 'module', version }));
  writeFileSync(join(folder, own, 'dist', 'src', 'host.js'), 'throw new Error("broken");');
  const file = `broken-${version}.tar.gz`;
  await create({ file: join(folder, file), cwd: folder, gzip: true }, ['quorvia']);
  const archive = readFileSync(join(folder, file));
  const sha256 = createHash('sha256').update(archive).digest('hex');
  // Overwrites the feed's entry for this system, so the broken version is now the latest on offer.
  writeFileSync(
    join(folder, `latest-${SYSTEM}.json`),
    JSON.stringify({ version, file, size: archive.length, sha256 }),
  );
}
