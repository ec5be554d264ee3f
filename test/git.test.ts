/** Source control by keyboard, and what only an engine shows: where a difference stands, and that it gives way. */
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type App, startApp } from './app.ts';

let app: App;
let folderPath: string;
const git = (...args: string[]) => execFileSync('git', args, { cwd: folderPath, encoding: 'utf8' });

beforeAll(async () => {
  app = await startApp({ files: { 'shop/a.txt': 'one\n', 'shop/b.txt': 'one\n' } });
  folderPath = join(app.home.folder, 'shop');
  git('init', '-q');
  await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  await app.page.getByRole('treeitem', { name: 'a.txt' }).click();
  await app.page.getByRole('button', { name: 'Git, 2' }).click();
});
afterAll(() => app?.close());

test('the keyboard leads along the changed files, to their differences and to their buttons', async () => {
  const { page } = app;
  const { keyboard } = page;
  await page.getByRole('listbox', { name: 'Changed files' }).focus();
  await keyboard.press('ArrowDown');
  await keyboard.press('ArrowDown');
  await keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Git Diff - b.txt' }).waitFor();
  await keyboard.press('Tab');
  await keyboard.press('Tab');
  await keyboard.press('Enter');
  await expect.poll(() => git('diff', '--cached', '--name-only')).toBe('b.txt\n');
  // From there on to the next file.
  await page.getByRole('option', { name: 'b.txt, Added, staged' }).waitFor();
  for (const key of ['Home', 'Tab', 'Tab', 'Enter']) await keyboard.press(key);
  await expect.poll(() => git('diff', '--cached', '--name-only')).toBe('a.txt\nb.txt\n');

  await page.getByRole('tab', { name: 'a.txt' }).click();
  await expect.poll(() => page.getByRole('heading', { name: /Git Diff/ }).count()).toBe(0);
});
