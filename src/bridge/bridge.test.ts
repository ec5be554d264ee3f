/*
 * Drives the bridge from both ends in one process: windows load the page's modules, and what they
 * ask is answered by a host on a folder of its own. The first test follows a folder and a file
 * through two windows, then closes one, kills the host and opens another on the same home. The
 * second puts its own handler on a channel and watches its signal.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openHost } from '../../test/in-process.ts';
import { fileChannels } from '../features/workspace/channels.ts';

/**
 * Passed on uncalled, so the modules load for a window and not with the test file: `hostIsThere`
 * below differs between two windows.
 */
const page = async () => ({
  ...(await import('./page/bridge.ts')),
  ...(await import('./page/newest.ts')),
  ...(await import('../features/editor/page/documents.ts')),
  ...(await import('../features/editor/page/saving.ts')),
  ...(await import('../features/workspace/page/folder.ts')),
});

test('windows and their host work together in one process, until the host goes', async () => {
  const host = await openHost({ files: { 'w/a.txt': 'one' } });
  const folder = join(host.home.folder, 'w');
  const [first, second] = [await host.openWindow(page), await host.openWindow(page)];
  expect(await first.desktopIDE.setWorkspace({ folderPath: folder })).toMatchObject({ ok: true });
  // Listens before the other window opens the folder, or the push could come too early.
  const told = new Promise((resolve) => second.desktopIDE.onFolderOpened(resolve));
  expect(await first.desktopIDE.openWorkspace({ folderPath: folder })).toEqual({ ok: true });
  expect(await told).toMatchObject({ folderPath: folder });

  const [one, two] = [first, second].map((window) => window.openFileByPath(join(folder, 'a.txt')));
  (await one)!.replace('two');
  expect(await first.saveDocument((await one)!)).toBe(true);
  // The save reaches the disk, while the second window's document keeps the text it was opened
  // with.
  expect([readFileSync((await one)!.path, 'utf8'), (await two)!.read()]).toEqual(['two', 'one']);

  second.close();
  expect([first.hostIsThere.value, second.hostIsThere.value]).toEqual([true, false]);
  host.kill();
  expect(first.hostIsThere.value).toBe(false);
  await expect(first.desktopIDE.getActiveWorkspace()).rejects.toThrow('Quorvia has stopped.');

  const next = await (await openHost({ home: host.home })).openWindow(page);
  expect(await next.desktopIDE.getRecentWorkspaces()).toEqual({ ok: true, items: [folder] });
});

test('a handler hears when nobody waits any more: the question was asked anew, called off, or its window went', async () => {
  const host = await openHost();
  const window = await host.openWindow(page);
  const ended: string[] = [];
  let asked = () => {};
  host.bridge.handle(fileChannels.getFileTime, (path, _, signal) => {
    asked();
    if (path === 'quick') return { mtimeMs: 1 };
    return new Promise((_, reject) => {
      signal.addEventListener('abort', () => {
        ended.push(path);
        reject(signal.reason);
      });
    });
  });
  // Swaps in a fresh `asked`, which the handler calls on arrival; it must be called before the
  // request gets there.
  const reached = () => new Promise<void>((resolve) => (asked = resolve));

  const look = window.newest((signal, path: string) => window.desktopIDE.getFileTime(path, signal));
  const [first, second] = [look('slow'), look('quick')];
  // The newer look supersedes the older, which yields undefined instead of failing.
  expect([await first, await second]).toEqual([undefined, { ok: true, mtimeMs: 1 }]);
  expect(ended).toEqual(['slow']);

  const off = new AbortController();
  const answer = window.desktopIDE.getFileTime('called off', off.signal);
  // Called off any sooner, the request might never reach the handler, and `ended` would lack it.
  await reached();
  off.abort();
  await expect(answer).rejects.toBe(off.signal.reason);

  const last = window.desktopIDE.getFileTime('window gone');
  await reached();
  window.close();
  await expect(last).rejects.toThrow('Quorvia has stopped.');
  expect(ended).toEqual(['slow', 'called off', 'window gone']);
});
