/** What somebody hears who does not see the window. */
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type App, startApp } from './app.ts';

let app: App;
beforeEach(async () => {
  app = await startApp({ files: { 'shop/list.txt': 'assam\nsencha\nrooibos\n' } });
  const folderPath = join(app.home.folder, 'shop');
  // The callback runs in the page and cannot see the test's variables, so the path goes in as an
  // argument.
  await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
});
afterEach(() => app.close());

/**
 * A function, because `app` is replaced before each test.
 */
const file = () => app.page.getByRole('treeitem', { name: 'list.txt' });

test('the line at the cursor, and what a terminal says, once that is switched on', async () => {
  const { page } = app;
  const { keyboard } = page;
  await file().click();
  // Its name tells which keys switch it on.
  await page.getByRole('textbox', { name: 'list.txt, Shift+Alt+F1' }).focus();
  await keyboard.press('ArrowDown');
  await keyboard.press('Shift+Alt+F1');
  // Text from the selection's focus to the next line break: in 'assam\nsencha\nrooibos\n', offset
  // 6 gives 'sencha'. Without a focus node it is empty.
  const line = () =>
    page.evaluate(() => {
      const { focusNode, focusOffset } = getSelection()!;
      return (focusNode?.textContent ?? '').slice(focusOffset).split('\n')[0];
    });
  await expect.poll(line).toBe('sencha');
  await keyboard.press('ArrowDown');
  await expect.poll(line).toBe('rooibos');

  await keyboard.press('Control+`');
  // Typing waits for a prompt sign, so that the shell is there to take the keys.
  await page.getByRole('listitem').filter({ hasText: /[$#]/ }).first().waitFor();
  // The shell works out the 42, so the typed command's own echo cannot match '42 teas'.
  await keyboard.type('echo $((6 * 7)) teas\n');
  await page.getByRole('listitem').filter({ hasText: '42 teas' }).waitFor();
});

test('what is asked, and not only the button that says yes', async () => {
  await file().focus();
  await file().click({ button: 'right' });
  await app.page.getByRole('menuitem', { name: 'Delete' }).click();
  // Follows the dialog's `aria-describedby` to the text it points to; a broken reference gives
  // undefined and fails the comparison.
  const said = app.page
    .getByRole('dialog', { name: 'Delete item' })
    .evaluate((dialog) => document.getElementById(dialog.getAttribute('aria-describedby')!)?.textContent);
  expect(await said).toBe('Delete "list.txt"? This cannot be undone.');
});
