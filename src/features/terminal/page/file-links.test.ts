/*
 * Opens a folder with several files of one name in a host and page within the test, then follows
 * the link in a line of a Java stack trace. It checks which file opens, first with the program's
 * path given, then with only the current document to go by.
 */
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';
import { startPageServer } from '../../../bridge/host/server.ts';

const server = await startPageServer('', '');
afterAll(server.close);

test('of files with the same name, a program means the one beside it', async () => {
  const names = ['8/friend/Account.java', '8/Account.java', '8/Main.java', '9/Account.java', '9/Main.java'];
  const host = await openHost({ files: Object.fromEntries(names.map((name) => [`w/${name}`, ''])), server });
  const folder = join(host.home.folder, 'w');
  const page = await host.openWindow(async () => ({
    ...(await import('../../workspace/page/folder.ts')),
    ...(await import('../../workspace/page/tree.ts')),
    ...(await import('../../editor/page/documents.ts')),
    ...(await import('./file-links.ts')),
  }));
  await page.desktopIDE.openWorkspace({ folderPath: folder });
  await page.adoptFolder(folder);
  // Links are made only for files that the tree knows, so it has to be read before the first line
  // is searched.
  await page.refreshTree();
  const opened = async (program?: string) => {
    const [link] = page.fileLinksIn('\tat Account.withdraw(Account.java:16)', program);
    link!.open(true);
    await expect.poll(() => page.currentDocument.value?.path).toContain('Account.java');
    return page.currentDocument.value!.path.slice(folder.length + 1);
  };
  // From 8/Main.java it is 2 steps to 8/Account.java, 3 to the one in friend and 4 to the one in
  // 9.
  expect(await opened(join(folder, '8/Main.java'))).toBe('8/Account.java');
  await page.openFileByPath(join(folder, '9/Main.java'));
  expect(await opened()).toBe('9/Account.java');
});
