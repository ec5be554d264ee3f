import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openHost } from '../../test/in-process.ts';

const page = async () => ({
  ...(await import('./page/bridge.ts')),
  ...(await import('../features/editor/page/documents.ts')),
  ...(await import('../features/workspace/page/folder.ts')),
});

test('windows and their host work together in one process, until the host goes', async () => {
  const host = await openHost({ files: { 'w/a.txt': 'one' } });
  const folder = join(host.home.folder, 'w');
  const [first, second] = [await host.openWindow(page), await host.openWindow(page)];
  expect(await first.desktopIDE.setWorkspace({ folderPath: folder })).toMatchObject({ ok: true });
  const told = new Promise((resolve) => second.desktopIDE.onFolderOpened(resolve));
  expect(await first.desktopIDE.openWorkspace({ folderPath: folder })).toEqual({ ok: true });
  expect(await told).toMatchObject({ folderPath: folder });

  const [one, two] = [first, second].map((window) => window.openFileByPath(join(folder, 'a.txt')));
  (await one)!.replace('two');
  expect(await first.saveDocument((await one)!)).toBe(true);
  expect([readFileSync((await one)!.path, 'utf8'), (await two)!.read()]).toEqual(['two', 'one']);

  second.close();
  expect([first.hostIsThere.value, second.hostIsThere.value]).toEqual([true, false]);
  host.kill();
  expect(first.hostIsThere.value).toBe(false);
  await expect(first.desktopIDE.getActiveWorkspace()).rejects.toThrow('Quorvia has stopped.');

  const next = await (await openHost({ home: host.home })).openWindow(page);
  expect(await next.desktopIDE.getRecentWorkspaces()).toEqual({ ok: true, items: [folder] });
});
