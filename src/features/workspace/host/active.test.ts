/*
 * Starts a host in process, puts a link in the place of its open folder and checks what requests
 * and tasks can still reach. A link to a folder above it is refused, even when it is opened anew.
 * One to another folder works once somebody has opened it.
 */
import { existsSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';

test('a link that a pull puts in the place of the open folder leads nobody elsewhere', async () => {
  const host = await openHost({
    env: { KUV_IDE_USER_UUID: 'ada' },
    files: { 'shop/web/a.txt': 'one', 'diary.txt': 'Dear diary', 'other/diary.txt': 'Notes' },
  });
  const { desktopIDE: ide } = await host.openWindow(async () => ({}));
  const at = (path: string) => join(host.home.folder, path);
  const folderPath = at('shop/web');
  const all = () =>
    Promise.all([
      ide.readForAgent({ path: at('shop/web/diary.txt'), most: 99 }),
      ide.getProjectIndex(),
      ide.ragSearch({ query: 'diary' }),
      ide.listFolder(folderPath),
      ide.searchInFiles({ search: 1, folderPath, query: 'diary' }),
      ide.changeByAgent({ batch: '', path: at('shop/web/new.txt'), base: '', content: 'sly' }),
    ]);
  const runTask = async () => {
    // Listening begins before the task starts, so that even a quick exit is heard.
    const ended = new Promise((resolve) => ide.onTaskExit(resolve));
    await ide.taskStart({ command: 'touch started' });
    await ended;
  };
  await ide.openWorkspace({ folderPath });
  renameSync(folderPath, at('shop/before'));
  // The target counts from the folder that holds the link: ".." in "shop" is the home folder, so
  // "shop/web/diary.txt" would now be the diary there.
  symlinkSync('..', folderPath);
  const refused = {
    ok: false,
    message: `"web" leads to ${host.home.folder}. Open that folder to work there.`,
  };
  for (const answer of await all()) expect(answer).toMatchObject(refused);
  await runTask();
  // Written through the link, both files would land in the home folder itself.
  const made = () => ['new.txt', 'started'].filter((name) => existsSync(at(name)));
  expect(made()).toEqual([]);

  // Nor the next day, or in a fresh clone.
  expect(await ide.openWorkspace({ folderPath })).toMatchObject(refused);

  rmSync(folderPath);
  symlinkSync('../other', folderPath);
  expect(await ide.openWorkspace({ folderPath })).toEqual({ ok: true });
  for (const answer of await all()) expect(answer).not.toMatchObject(refused);
});
