/*
 * Opens two windows of one host on the same folder, saves tasks from both, and checks that their
 * lists agree while unsaved typing stays. After a change, `tell` has to run before the other
 * window is checked.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';

test('what one window saves is there in the others, and takes no place of what is typed in them', async () => {
  const host = await openHost({ files: { 'w/a.txt': '' } });
  const folder = join(host.home.folder, 'w');
  const openTasks = async () => {
    const window = await host.openWindow(async () => ({
      ...(await import('../../workspace/page/folder.ts')),
      ...(await import('./tasks.ts')),
    }));
    await window.adoptFolder(folder);
    return window.form;
  };
  const [one, other] = [await openTasks(), await openTasks()];
  const names = (form: typeof one) => form.all.value.map(({ name }) => name);
  /** What the engine tells the other windows. */
  const tell = () => {
    for (const key of Object.keys(localStorage)) dispatchEvent(Object.assign(new Event('storage'), { key }));
  };

  one.edit({ name: 'Lint', command: 'npm run lint' });
  one.save();
  other.edit({ name: 'Publish', command: 'npm publish' });
  other.save();
  tell();
  // A new task goes before the others, so the second one saved leads.
  expect(names(one)).toEqual(['Publish', 'Lint']);
  expect(one.now.value.name).toBe('Lint');

  other.select(one.active.value!.id);
  one.edit({ command: 'npm run lint -- --fix' });
  other.edit({ command: 'eslint .' });
  other.save();
  tell();
  // The list already holds `eslint .`, but what is typed here differs from what was last shown, so
  // it stays.
  expect(one.now.value.command).toBe('npm run lint -- --fix');
  one.save();
  tell();
  // Nothing was typed here since its own save, so the newer command replaces it.
  expect(other.now.value.command).toBe('npm run lint -- --fix');
  one.remove();
  tell();
  expect(names(other)).toEqual(['Publish']);
});
