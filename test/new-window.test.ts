import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from './app.ts';
import { eventually } from './eventually.ts';

test('a new window shows the open folder, and both follow when another is opened', async () => {
  const app = await startApp({ window: true, files: { 'one/1.txt': '', 'two/2.txt': '' } });
  const first = app.page;
  await first.getByRole('button', { name: 'Open project' }).click();
  await first.getByRole('combobox', { name: 'Path' }).fill(join(app.home.folder, 'one'));
  await first.keyboard.press('Enter');
  await first.getByRole('treeitem', { name: '1.txt' }).waitFor();

  await first.keyboard.press('Control+Shift+N');
  const second = await eventually(
    () =>
      first
        .context()
        .pages()
        .find((page) => page !== first && page.url().includes('?window=')),
    'another window',
  );
  await second.getByRole('treeitem', { name: '1.txt' }).waitFor();

  await second.keyboard.press('Control+Alt+O');
  await second.getByRole('combobox', { name: 'Path' }).fill(join(app.home.folder, 'two'));
  await second.keyboard.press('Enter');
  for (const page of [first, second]) await page.getByRole('treeitem', { name: '2.txt' }).waitFor();
  await expect.poll(() => first.getByRole('treeitem').count()).toBe(1);
  await app.close();
});
