/*
 * Operates the app's own dialogs for choosing a folder, a file to open and a place to save, mostly
 * by keyboard. A test asks for a path through window.desktopIDE, works the dialog and then
 * compares the answer. That answer comes only once the dialog is done with, so its promise is kept
 * and awaited last; awaiting it at once would wait forever.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type App, startApp } from './app.ts';

let app: App;
// Each test gets an app with files of its own, so folders made in one are not there in the next.
beforeEach(async () => {
  const files = { 'projects/shop/a.ts': '', 'projects/.cache/b': '', 'Documents/notes.md': 'old' };
  app = await startApp({ files });
});
afterEach(() => app.close());

test('a folder is found by keyboard: typed in part, completed, chosen from the list', async () => {
  const { page, home } = app;
  const answer = page.evaluate(() => window.desktopIDE.pickFolderPath());
  const path = page.getByRole('combobox', { name: 'Path' });
  await path.fill('~/pro');
  await page.getByRole('option', { name: 'projects' }).waitFor();
  await path.press('Tab');
  await page.getByRole('option', { name: 'shop' }).waitFor();
  // The folder .cache lies beside shop but is not offered, as its name starts with a dot.
  await expect.poll(() => page.getByRole('option').allTextContents()).toEqual(['shop']);
  await path.press('ArrowDown');
  await path.press('Enter');
  expect(await answer).toEqual({ ok: true, folderPath: join(home.folder, 'projects', 'shop') });

  // what the list has narrowed to need not be typed to its end
  const second = page.evaluate(() => window.desktopIDE.pickFolderPath());
  // Unlike fill, this types at the caret and leaves the folder that the field already shows.
  await path.pressSequentially('pro');
  await path.press('Enter');
  expect(await second).toEqual({ ok: true, folderPath: join(home.folder, 'projects') });

  const third = page.evaluate(() => window.desktopIDE.pickFolderPath());
  await path.fill('~/projects/sh');
  await page.getByRole('option', { name: 'shop' }).waitFor();
  await path.press('Enter');
  expect(await third).toEqual({ ok: true, folderPath: join(home.folder, 'projects', 'shop') });
});

test('the arrows lead from one place to the next', async () => {
  const { page, home } = app;
  const answer = page.evaluate(() => window.desktopIDE.pickFolderPath());
  await page.getByRole('button', { name: 'Home' }).focus();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await expect
    .poll(() => page.getByRole('combobox', { name: 'Path' }).inputValue())
    .toBe(`${home.documents}/`);
  // The locator asks for an input that has the focus, so choosing a place must also lead back to
  // the field. The slash at the end of the field is not part of the answer.
  await page.locator('input:focus').press('Enter');
  expect(await answer).toEqual({ ok: true, folderPath: home.documents });
});

test('a pasted path is taken as it is, a wrong one says so, Escape takes nothing', async () => {
  const { page, home } = app;
  const first = page.evaluate(() => window.desktopIDE.pickFolderPath());
  const path = page.getByRole('combobox', { name: 'Path' });
  await path.fill(join(home.folder, 'nowhere'));
  await path.press('Enter');
  await page.getByText('There is no "nowhere" here.').waitFor();
  await path.fill(join(home.folder, 'nowhere', 'at all'));
  await page.getByText('There is no such folder.').waitFor();
  await path.press('End');
  await path.fill(`${home.folder}/`);
  // A whole path typed behind another one takes its place: after the home folder and a slash, the
  // field holds only the path to projects, not both joined.
  await path.pressSequentially(join(home.folder, 'projects'));
  await expect.poll(() => path.inputValue()).toBe(join(home.folder, 'projects'));
  // Quotes around a pasted path are dropped.
  await path.fill(`"${join(home.folder, 'projects')}"`);
  await path.press('Enter');
  expect(await first).toEqual({ ok: true, folderPath: join(home.folder, 'projects') });

  const second = page.evaluate(() => window.desktopIDE.pickFolderPath());
  await path.press('Escape');
  expect(await second).toMatchObject({ ok: false, message: 'Selection cancelled' });
});

test('a file is replaced only when asked for, and only the one that was named', async () => {
  const { page, home } = app;
  const answer = page.evaluate(() => window.desktopIDE.pickSaveFile({ defaultName: 'notes.md' }));
  const path = page.getByRole('combobox', { name: 'Path' });
  await page.getByRole('button', { name: 'Documents' }).click();
  await path.press('Enter');
  await page.getByRole('button', { name: 'Replace' }).waitFor();
  // A second Enter must not count as consent. The steps below need the dialog to be still open,
  // and only a click on Replace ends it.
  await path.press('Enter');
  await path.fill(join(home.documents, 'other.md'));
  // The question belonged to notes.md, so it has to go once another name stands in the field.
  await expect.poll(() => page.getByRole('button', { name: 'Replace' }).count()).toBe(0);

  await page.getByRole('button', { name: 'New folder' }).click();
  await page.getByRole('textbox', { name: 'Name of the new folder' }).fill('letters');
  await page.keyboard.press('Enter');
  // The field changes only after the folder has been made, and the checks below look just once, so
  // the wait comes first. The file name other.md moves along into letters.
  await page.waitForFunction(() =>
    document.querySelector<HTMLInputElement>('.picker input')?.value.includes('letters'),
  );
  expect(existsSync(join(home.documents, 'letters'))).toBe(true);
  expect(await path.inputValue()).toBe(join(home.documents, 'letters', 'other.md'));
  await path.fill(join(home.documents, 'notes.md'));
  await path.press('Enter');
  await page.getByRole('button', { name: 'Replace' }).click();
  expect(await answer).toEqual({ ok: true, filePath: join(home.documents, 'notes.md') });
});

test('a file from elsewhere takes the place of no project unasked', async () => {
  const { page, home } = app;
  const folderPath = join(home.folder, 'projects', 'shop');
  await page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  // Starts by waiting for a file of the project. On the second call this shows that Escape has
  // left the project open.
  const open = async () => {
    await page.getByRole('treeitem', { name: 'a.ts' }).waitFor();
    await page.keyboard.press('Control+o');
    await page.getByRole('combobox', { name: 'Path' }).fill(join(home.documents, 'notes.md'));
    await page.keyboard.press('Enter');
    await page.getByText('It lies outside shop.').waitFor();
  };
  await open();
  await page.keyboard.press('Escape');
  await open();
  // The same question is now answered with Enter, and only then does the file open.
  await page.keyboard.press('Enter');
  await page.getByRole('tab', { name: 'notes.md' }).waitFor();
});

test('a place outside the open folder is refused where it was chosen, and another can be named there', async () => {
  const { page, home } = app;
  const shop = join(home.folder, 'projects', 'shop');
  await page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), shop);
  const answer = page.evaluate(() => window.desktopIDE.pickSaveFile({ defaultName: 'new.txt' }));
  await page.getByRole('button', { name: 'Documents' }).click();
  // The list of Documents must be there before Enter, so that the refusal is about that folder and
  // not the one shown before.
  await page.getByRole('option', { name: 'notes.md' }).waitFor();
  await page.keyboard.press('Enter');
  await page.getByText('Path outside active workspace: save it in "shop"').waitFor();
  // The refusal leaves the dialog open, and the same request is still answered with the new path.
  await page.getByRole('combobox', { name: 'Path' }).fill(join(shop, 'new.txt'));
  await page.keyboard.press('Enter');
  expect(await answer).toEqual({ ok: true, filePath: join(shop, 'new.txt') });
});

test('a file is saved in a folder that comes with it, and none is made for one that is refused', async () => {
  const { page, home } = app;
  const shop = join(home.folder, 'projects', 'shop');
  await page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), shop);
  const answer = page.evaluate(() => window.desktopIDE.pickSaveFile({ defaultName: 'new.txt' }));
  const path = page.getByRole('combobox', { name: 'Path' });
  await path.fill(join(home.documents, 'away', 'new.txt'));
  await page.getByText('There is no such folder yet').waitFor();
  // The missing folder alone is no obstacle; the place is refused because it lies outside shop.
  await path.press('Enter');
  await page.getByText('Path outside active workspace').waitFor();
  await path.fill(join(shop, 'src', 'cart', 'new.txt'));
  await path.press('Enter');
  expect(await answer).toEqual({ ok: true, filePath: join(shop, 'src', 'cart', 'new.txt') });
  // Both folders were missing before. The one inside the project, two levels deep, exists by the
  // time the answer comes, and the refused one was never made.
  expect([existsSync(join(shop, 'src', 'cart')), existsSync(join(home.documents, 'away'))]).toEqual([
    true,
    false,
  ]);
});

test('a name typed over the suggested one keeps its ending until it gets another', async () => {
  const { page } = app;
  // The first key may come together with the dialog.
  const chosen = page.evaluate(
    () =>
      new Promise((resolve) => {
        // Reads the selection at the moment the focus arrives, so the name has to be selected by
        // then and not shortly after. The listener is added before the dialog is asked for, and
        // goes after its first event.
        const tell = ({ target }: Event) => {
          const { value, selectionStart, selectionEnd } = target as HTMLInputElement;
          resolve(value.slice(selectionStart!, selectionEnd!));
        };
        addEventListener('focusin', tell, { once: true });
      }),
  );
  const answer = page.evaluate(() => window.desktopIDE.pickSaveFile({ defaultName: 'Untitled-1.txt' }));
  expect(await chosen).toBe('Untitled-1');
  const path = page.getByRole('combobox', { name: 'Path' });
  await path.waitFor();
  // The keys go to whatever has the focus. With Untitled-1 selected, list replaces it and gives
  // list.txt, and .css then takes the place of .txt instead of being put before it.
  await page.keyboard.type('list');
  expect(await path.inputValue()).toMatch(/[\\/]list\.txt$/);
  await page.keyboard.type('.css');
  expect(await path.inputValue()).toMatch(/[\\/]list\.css$/);
  await path.press('Escape');
  expect(await answer).toMatchObject({ ok: false });

  const other = page.evaluate(() => window.desktopIDE.pickSaveFile({ defaultName: 'Untitled-1.txt' }));
  await page.getByRole('button', { name: 'Documents' }).click();
  await page.getByRole('option', { name: 'notes.md' }).waitFor();
  await page.keyboard.type('list.css');
  expect(await path.inputValue()).toMatch(/Documents\/list\.css$/);
  // It stays on the way to another folder.
  await page.getByRole('button', { name: 'Home' }).click();
  await page.getByRole('option', { name: 'projects' }).dblclick();
  await page.getByRole('option', { name: 'shop' }).dblclick();
  await page.getByRole('option', { name: 'a.ts' }).waitFor();
  expect(await path.inputValue()).toMatch(/projects\/shop\/list\.css$/);
  await page.getByRole('button', { name: 'Folder above' }).click();
  await page.getByRole('option', { name: 'shop' }).waitFor();
  // The name without its ending is selected again after the change of folder, so new replaces
  // list. The ending kept is now .css, the last one typed, and not the .txt first suggested.
  await page.keyboard.type('new');
  expect(await path.inputValue()).toMatch(/projects\/new\.css$/);
  await path.press('Escape');
  expect(await other).toMatchObject({ ok: false });

  const next = page.evaluate(() => window.desktopIDE.pickSaveFile({ defaultName: 'Untitled-1.txt' }));
  await path.waitFor();
  // The folder is looked up while one types on.
  await page.keyboard.type('projects/list.css', { delay: 100 });
  // A reply about the folder that arrives between two keys must not disturb the name being typed.
  // The slash makes projects a folder, and the rest becomes the file name.
  expect(await path.inputValue()).toMatch(/projects\/list\.css$/);
  await path.press('Escape');
  expect(await next).toMatchObject({ ok: false });
});
