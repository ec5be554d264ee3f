/*
 * Runs two windows against one host and checks what each of them tells after a folder was opened
 * in the other. Each opening is awaited in both windows, so that "two" finds "one" already open
 * there; a window without a folder before would show no notice.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';

test('where another window has opened a folder, one reads why the files are closed, and how they come back', async () => {
  const host = await openHost({ files: { 'one/1.txt': '', 'two/2.txt': '' } });
  const open = () =>
    host.openWindow(async () => ({
      ...(await import('./opening.ts')),
      ...(await import('./folder.ts')),
      ...(await import('../../status/page/status.ts')),
    }));
  const [left, other] = [await open(), await open()];
  const openIn = async ({ desktopIDE }: typeof left, name: string) => {
    await desktopIDE.openWorkspace({ folderPath: join(host.home.folder, name) });
    for (const { folder } of [left, other]) await expect.poll(() => folder.value).toMatch(name);
  };
  await openIn(left, 'one');
  await openIn(other, 'two');
  await expect.poll(() => left.statusText.value).toContain('"Open Recent" leads back to one.');
  // The window that asked for the folder gets no such notice, though its own "one" was replaced as
  // well.
  expect(other.statusText.value).not.toContain('Open Recent');
  // Nobody means the folder that is open.
  await expect.poll(() => other.recentFolders.value).toEqual([expect.stringMatching(/one$/)]);
});
