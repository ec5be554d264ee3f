/*
 * Checks updates from the plain functions up to the strip in the page. Version order, the choice
 * of a package and the failure texts are tested directly with values. Downloads run through a host
 * opened in-process, and the feed works on version folders in a temporary home. Wherever an answer
 * from the network is needed, a stubbed global `fetch` gives it, so these tests share that one
 * global and must give it back. The last test pushes host events to a window and reads the strip's
 * state.
 */
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { makeHome } from '../../../test/home.ts';
import { openHost } from '../../../test/in-process.ts';
import { type UpdateSummary, updateChannels } from './channels.ts';
import { isSecureOrLocal } from './host/download.ts';
import { openFeed } from './host/feed.ts';
import { formatUpdateCheckFailureMessage, pickDownloadForCurrentPlatform } from './manifest.ts';
import { compareVersions } from './versions.ts';

// Without this, a later test would get the answers of an earlier one.
afterEach(() => vi.unstubAllGlobals());

test('versions rank by their numbers, and a pre-release below its release', () => {
  // Ascending, with no two equal: the expected results are computed from the positions. `beta.2`
  // before `beta.10` fails if digits are compared as plain text.
  const inOrder = ['1.2', '1.2.9', 'v1.2.10', '1.3.0-beta.2', '1.3.0-beta.10', '1.3.0-rc.1', '1.3.0', '2'];
  for (const [at, version] of inOrder.entries()) {
    // Compares each version with the whole list, itself included. For `1.2.9` at 1 against
    // `1.3.0-beta.2` at 3, the sign of -2 asks for -1.
    expect(inOrder.map((other) => compareVersions(version, other))).toEqual(
      inOrder.map((_, other) => Math.sign(at - other)),
    );
  }
  // A capital V and zeros at the end make no difference.
  expect(compareVersions('V1.2', '1.2.0')).toBe(0);
});

const entry = { url: 'https://releases.test/a', sha256: 'ab' };
// Each row holds the system, its downloads, the recommended Linux package and the expected
// artifact. The second row recommends a deb that is not there, so the AppImage steps in. In the
// third, `exe` comes from the picker, as the entry names no artifact.
test.each([
  ['linux', { linux: { appimage: entry, deb: { ...entry, artifact: 'deb' } } }, 'deb', 'deb'],
  ['linux', { linux: { appimage: entry } }, 'deb', undefined],
  ['win32', { windows: entry }, '', 'exe'],
])('%s gets its package of %j', (system, downloads, linux, artifact) => {
  const found = pickDownloadForCurrentPlatform({ downloads, recommended: { linux } }, system);
  expect(found).toMatchObject(entry);
  expect(found?.artifact).toBe(artifact);
});

test('a system that the manifest does not know gets nothing', () => {
  // An empty address counts as no installer, and the Windows entry does not step in for Linux.
  const downloads = { linux: { deb: { url: '' } }, windows: entry };
  expect(pickDownloadForCurrentPlatform({ downloads }, 'linux')).toBeUndefined();
  expect(pickDownloadForCurrentPlatform('nonsense', 'darwin')).toBeUndefined();
});

// One row for each group of words that gets its own sentence, and one that fits no pattern and
// gets the general sentence.
test.each([
  ['connect ECONNREFUSED 127.0.0.1:9', 'check your internet connection'],
  ['Manifest request failed: HTTP 503', 'the release server could not be reached'],
  ['something else', 'Update check failed. Try again later.'],
])('%s is told in words', (text, words) => {
  expect(formatUpdateCheckFailureMessage(text)).toContain(words);
});

const INSTALLER = 'an installer';
/**
 * The true digest of the bytes that the stub serves, so that a download can pass the check.
 */
const sha256 = createHash('sha256').update(INSTALLER).digest('hex');

/** From the sources, with a manifest that names this one installer for every system. */
async function openWith(installer: object) {
  const downloads = { windows: installer, macos: installer, linux: { appimage: installer } };
  // Keyed by path alone, whatever the server's name. `/moved` leads from an HTTPS address to a
  // plain one.
  const answers: Record<string, () => Response> = {
    '/manifest.json': () => Response.json({ version: '9.1', downloads }),
    '/Q.AppImage': () => new Response(INSTALLER),
    '/moved': () =>
      new Response(null, { status: 302, headers: { location: 'http://releases.test/Q.AppImage' } }),
  };
  vi.stubGlobal('fetch', async (url: string | URL) => answers[new URL(url).pathname]!());
  const host = await openHost({
    env: {
      KUV_IDE_MANIFEST_URL: 'https://releases.test/manifest.json',
      KUV_IDE_AUTO_UPDATE_URL: 'https://feed.test',
    },
  });
  // The window loads an empty module, as these tests need just its bridge to the host.
  const window = await host.openWindow(async () => ({}));
  return window.desktopIDE;
}

test('an installer is offered once it has been downloaded and checked, and no other file', async () => {
  // The digest is given in capitals, while Node.js writes it in small letters: the comparison must
  // not depend on case.
  const ide = await openWith({ url: 'https://releases.test/Q.AppImage', sha256: sha256.toUpperCase() });
  expect(await ide.checkForUpdates()).toMatchObject({ ok: true, hasUpdate: true, latestVersion: '9.1' });
  // Both calls start before either has ended, so the second meets a download under way and is
  // refused, not queued.
  const [update, second] = await Promise.all([ide.downloadLatestUpdate(), ide.downloadLatestUpdate()]);
  expect(second).toMatchObject({ ok: false, message: 'Update download already in progress' });
  expect(update).toMatchObject({ ok: true, downloaded: true });
  expect(readFileSync(update.filePath!, 'utf8')).toBe(INSTALLER);
  // A path other than the downloaded one is turned down, whatever the page asks for.
  expect(await ide.installDownloadedUpdate({ filePath: '/bin/true' })).toMatchObject({
    ok: false,
    message: 'Installer file not found',
  });
});

// The last row starts at an HTTPS address and is refused for where the redirect leads, so a look
// at the manifest's address alone would not pass.
test.each([
  [
    'another digest',
    { url: 'https://releases.test/Q.AppImage', sha256: 'ab' },
    'Downloaded file checksum mismatch.',
  ],
  ['no digest', { url: 'https://releases.test/Q.AppImage' }, 'cannot be checked'],
  ['a plain address', { url: 'http://releases.test/Q.AppImage', sha256 }, 'Update URL must use HTTPS'],
  ['a way over a plain address', { url: 'https://releases.test/moved', sha256 }, 'Update URL must use HTTPS'],
])('an installer with %s is refused', async (_, installer, message) => {
  const ide = await openWith(installer);
  const answer = await ide.downloadLatestUpdate();
  expect(answer).toMatchObject({ ok: false, message: expect.stringContaining(message) });
  // A refusal may come without a path; if it names one, no file may be left there.
  expect(existsSync(answer.filePath ?? '')).toBe(false);
});

// Plain HTTP is fine for this machine alone. The fourth row merely begins with `localhost`, so the
// whole host name has to match.
test.each([
  ['https://feed.test/a', true],
  ['http://127.0.0.1:80/a', true],
  ['http://localhost/a', true],
  ['http://localhost.feed.test/a', false],
  ['file:///a', false],
])('a feed at %s: %s', (address, isFine) => {
  expect(isSecureOrLocal(new URL(address))).toBe(isFine);
});

test('old versions go, but for the last one and what still runs', async () => {
  const home = makeHome();
  const versions = join(home.folder, 'versions');
  for (const name of ['0.8.0', '0.9.0', '0.10.0-beta.1', '0.10.0', '0.11.0']) {
    home.write(`versions/${name}/package.json`, '{}');
  }
  // Runs nothing from the folder: the path among its arguments is what ties this process to
  // version 0.8.0.
  const running = spawn(process.execPath, ['-e', 'setTimeout(() => {}, 60_000)', join(versions, '0.8.0')]);
  const feed = openFeed({
    feedUrl: 'https://feed.test',
    versions,
    currentVersion: '0.11.0',
    channel: () => 'stable',
    tell() {},
    log() {},
  });
  await feed.tidy();
  // 0.11.0 is the current version, 0.10.0 the last one before it, and 0.8.0 still runs. The list
  // is in text order, hence 0.8.0 at the end.
  expect(readdirSync(versions).sort()).toEqual(['0.10.0', '0.11.0', '0.8.0']);
  running.kill();
  home.remove();
});

test('what another running copy has installed meanwhile is not fetched again', async () => {
  const home = makeHome({ 'versions/1.0.0/package.json': '{}' });
  const release = { version: '1.1.0', file: 'a.tar.gz', size: 1, sha256 };
  const asked: string[] = [];
  vi.stubGlobal('fetch', async (url: URL) => {
    asked.push(url.pathname);
    return Response.json(release);
  });
  const told: string[] = [];
  const feed = openFeed({
    feedUrl: 'https://feed.test',
    versions: join(home.folder, 'versions'),
    currentVersion: '1.0.0',
    channel: () => 'stable',
    tell: ({ kind }) => told.push(kind),
    log() {},
  });
  // Written after the feed has opened and before it checks, as another copy would do it.
  home.write('versions/1.1.0/package.json', '{}');
  await feed.check();
  expect(told).toEqual(['downloaded']);
  expect(feed.summary()).toMatchObject({ downloaded: true, latestVersion: '1.1.0' });
  // The one request is for the release itself; a second would mean that the archive was fetched,
  // too.
  expect(asked).toHaveLength(1);
  home.remove();
});

test('the strip follows what the host tells', async () => {
  const host = await openHost();
  const window = await host.openWindow(() => import('./page/strip.tsx'));
  // Called by hand, since the window loads the strip's module without `installUpdates`.
  window.followUpdates();
  const strip = () => window.ideUpdateFooterState.value;
  const summary: UpdateSummary = {
    channel: 'stable',
    currentVersion: '1',
    latestVersion: '2 ',
    hasUpdate: true,
  };
  const { pushToAll } = host.bridge;

  // Events reach the window with a delay, so each state is polled for before the next push;
  // otherwise a step could be passed over unseen.
  pushToAll(updateChannels.onUpdateAvailable, summary);
  await expect.poll(strip).toEqual({ mode: 'available', latest: '2' });
  pushToAll(updateChannels.onUpdateDownloadProgress, { received: 512, total: 1024 });
  // The version is still there although the progress event has none, and 512 of 1024 bytes make
  // 50.
  await expect.poll(strip).toEqual({ mode: 'progress', latest: '2', pct: 50 });
  pushToAll(updateChannels.onUpdateDownloaded, { ...summary, downloaded: true });
  await expect.poll(strip).toEqual({ mode: 'ready', latest: '2' });
  pushToAll(updateChannels.onUpdateNotAvailable, { ...summary, hasUpdate: false });
  await expect.poll(strip).toMatchObject({ mode: 'hidden' });
});
