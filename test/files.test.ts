/** A person opens a folder and works in it: the explorer, its menu and keys, and what a switch leaves. */
import { existsSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type App, startApp } from './app.ts';

/**
 * Both are set anew before each test, so no test sees the files or open tabs of another.
 */
let app: App;
let shop: string;
beforeEach(async () => {
  // Each file holds its own path within the project as its text, so `src/cart.ts` reads
  // `src/cart.ts`. Several tests recognise a file by that after it was copied, moved or renamed.
  const files = ['src/cart.ts', 'src/deep/er/prices.ts', 'README.md', 'file10', 'file2'];
  app = await startApp({ files: Object.fromEntries(files.map((path) => [`shop/${path}`, path])) });
  shop = join(app.home.folder, 'shop');
  await openFolder(shop);
});
afterEach(() => app.close());

/**
 * Waits for the tree, since the rows can be asked for once it stands. A test also calls this to
 * switch folders.
 */
const openFolder = async (folderPath: string) => {
  await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  await app.page.getByRole('tree').waitFor();
};
/**
 * Two files of the same name in different folders both match. A click then needs `first` or
 * `last`, as Playwright refuses to choose.
 */
const row = (name: string) => app.page.getByRole('treeitem', { name, exact: true });
/**
 * The names on screen from top to bottom, with a blank between them. What lies in a closed folder
 * is missing, and the depth of a row does not show.
 */
const rows = async () => (await app.page.locator('[role="treeitem"] .file-name').allTextContents()).join(' ');
const choose = async (name: string, item: string) => {
  await row(name).click({ button: 'right' });
  await app.page.getByRole('menuitem', { name: item }).click();
};
/**
 * `fill` replaces whatever the dialog offers as a beginning, so the name has to be complete.
 */
const answer = async (name: string) => {
  await app.page.getByRole('dialog').getByRole('textbox').fill(name);
  await app.page.keyboard.press('Enter');
};
/**
 * The same words may stand in more than one element, so the first one is enough.
 */
const says = (text: string) => app.page.getByText(text, { exact: true }).first().waitFor();

test('creates, renames and deletes, on disk and on screen', async () => {
  // Folders come first, then files without regard to case. Digits are compared one by one, which
  // puts `file10` before `file2`.
  await expect.poll(rows).toBe('src file10 file2 README.md');
  await row('src').click();
  // The menu was opened on a file, so the new one goes into the folder of that file, `src`. The
  // name brings the folder `new` along.
  await choose('cart.ts', 'New File');
  await answer('new/order.ts');
  await expect.poll(rows).toBe('src deep new order.ts cart.ts file10 file2 README.md');
  expect(existsSync(join(shop, 'src/new/order.ts'))).toBe(true);
  await expect.poll(() => row('order.ts').getAttribute('aria-selected')).toBe('true');

  // `src` already has a `cart.ts`, and a folder may not take the name of a file beside it either.
  // Escape then leaves the dialog before the second try.
  await choose('new', 'Rename');
  await answer('cart.ts');
  await says('Destination already exists');
  await app.page.keyboard.press('Escape');
  await choose('new', 'Rename');
  await answer('orders');
  await expect.poll(rows).toBe('src deep orders order.ts cart.ts file10 file2 README.md');
  // the open document has moved with its folder
  await expect.poll(() => row('order.ts').getAttribute('aria-selected')).toBe('true');

  await choose('orders', 'Delete');
  await app.page.getByRole('button', { name: 'OK' }).click();
  await expect.poll(rows).toBe('src deep cart.ts file10 file2 README.md');
  // `order.ts` was still open when its folder went, and it must not come back to disk.
  expect(readdirSync(join(shop, 'src')).sort()).toEqual(['cart.ts', 'deep']);
});

test('a long name keeps its first letter where there is room for little more than its end', async () => {
  app.home.write('shop/a-new-file-with-a-long-name-cut-somewhere.ts', '');
  const name = app.page.locator('.file-tree .file-name-long');
  const [start, end] = await name.evaluate((element) => {
    // 80 pixels are far too few for the whole name, so its two parts have to share them.
    element.style.width = '80px';
    return [...element.children].map((part) => part.getBoundingClientRect().width);
  });
  expect(start).toBeGreaterThan(20);
  // One pixel above the width leaves room for fractions; the parts must not run out of their box.
  expect(start! + end!).toBeLessThan(81);
});

test('a picture shows in the place of the text, as its file is now', async () => {
  // The page draws the PNG on a canvas, and what comes back is the part of the data URL behind the
  // comma, in base64.
  const bitmap = (width: number) =>
    app.page.evaluate(async (width) => {
      const canvas = Object.assign(document.createElement('canvas'), { width, height: 20 });
      return canvas.toDataURL('image/png').replace(/.*,/, '');
    }, width);
  // The width is what tells the pictures apart, as the caption under test names it. The file name
  // holds an umlaut, blanks and a `#`, which a URL has to escape.
  const draw = async (width: number) =>
    writeFileSync(join(shop, 'Über uns #1.png'), Buffer.from(await bitmap(width), 'base64'));
  await draw(30);
  // Opened first, so that there is a tab to come back to when the picture is closed at the end.
  await row('README.md').click();
  await says('Opened README.md');
  await row('Über uns #1.png').click();
  await says('Über uns #1.png · 30 × 20');
  // The file changes on disk and nobody touches the page: the picture that is already open has to
  // follow by itself.
  await draw(40);
  await says('Über uns #1.png · 40 × 20');
  // The file stays but is no image any more. The tab then says so and does not keep the last
  // picture.
  writeFileSync(join(shop, 'Über uns #1.png'), 'no picture');
  await says('Über uns #1.png · It cannot be shown');
  await app.page.keyboard.press('Control+w');
  await app.page.getByRole('tab', { name: 'README.md', selected: true }).waitFor();
});

test('who deletes one file after another is at the next row, not at the file that comes to the front', async () => {
  const { keyboard } = app.page;
  await row('README.md').click();
  await says('Opened README.md');
  await row('file10').click();
  await says('Opened file10');
  await keyboard.press('Delete');
  await says('Delete "file10"? This cannot be undone.');
  await app.page.getByRole('button', { name: 'OK' }).click();
  await says('Deleted');
  // With `file10` gone, `README.md` comes to the front and its row is marked. The test waits for
  // this, because it is what could draw the keyboard away.
  await expect.poll(() => row('README.md').getAttribute('aria-selected')).toBe('true');
  await keyboard.press('Delete');
  // `file2` stood below `file10`. A question about `README.md` would mean that the next Delete
  // hits the file in front.
  await says('Delete "file2"? This cannot be undone.');
});

test('who closes one tab after another finds the next one beside it, however far away the file in front is', async () => {
  const { page } = app;
  // Fourteen tabs are more than the strip can show, and the last one opened, `notes-13.txt`, is in
  // front at its far end.
  for (let at = 0; at < 14; at++) {
    app.home.write(`shop/notes-${at}.txt`, '');
    await row(`notes-${at}.txt`).dblclick();
  }
  const tabs = page.getByRole('tablist', { name: 'Open files' });
  const first = tabs.getByRole('tab').first();
  await first.scrollIntoViewIfNeeded();
  for (const left of [13, 12]) {
    await first.getByRole('button').click();
    await expect.poll(() => tabs.getByRole('tab').count()).toBe(left);
    // A tab that goes may move the strip in the next frame. One frame and one task later such a
    // jump would have happened, so the look at `scrollLeft` means something.
    await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn))));
    expect(await tabs.evaluate((strip) => strip.scrollLeft)).toBe(0);
  }
});

test('copies and moves with the keys for it, and says which files still name the old place', async () => {
  const { keyboard } = app.page;
  await app.page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  app.home.write('shop/main.ts', "import './src/cart';");
  await row('src').click();
  await row('cart.ts').dblclick();
  await app.page.locator('#editorArea .view-lines').getByText('cart').waitFor();
  // The caret is at the start of the text, so the document now reads `unsaved src/cart.ts` while
  // the disk still has the old text.
  await keyboard.type('unsaved ');
  await row('cart.ts').click();
  for (const chord of ['Control+c', 'Control+v']) await keyboard.press(chord);
  await expect.poll(rows).toBe('src deep cart copy.ts cart.ts file10 file2 main.ts README.md');
  // The copy has the text from the editor, with what was not saved yet.
  expect(readFileSync(join(shop, 'src/cart copy.ts'), 'utf8')).toBe('unsaved src/cart.ts');

  await row('cart.ts').click();
  await keyboard.press('Control+x');
  // The row chosen last decides where to paste. `README.md` lies in the project's folder, so the
  // file goes there.
  await row('README.md').click();
  await keyboard.press('Control+v');
  // The list reads the same before and after: `cart.ts` was the last row in `src` and is now the
  // first file below it. That is why the next line asks the disk.
  await expect.poll(rows).toBe('src deep cart copy.ts cart.ts file10 file2 main.ts README.md');
  await expect.poll(() => existsSync(join(shop, 'cart.ts'))).toBe(true);
  // The copy names `cart` in its own text, and `main.ts` imports `./src/cart`. Both still point to
  // where the file was.
  await expect
    .poll(() => app.page.locator('.old-name').textContent())
    .toBe('cart still stands in src/cart copy.ts, main.ts. Search for it');
  // Once it has moved, nothing is left to paste; and what would be replaced stays.
  await keyboard.press('Control+v');
  await app.page.locator('.old-name').waitFor({ state: 'detached' });
  await says('There is no file to paste');
  // Now there are two files called `cart.ts`, one in `src` and one in the project's folder.
  app.home.write('shop/src/cart.ts', 'another');
  await expect.poll(rows).toBe('src deep cart copy.ts cart.ts cart.ts file10 file2 main.ts README.md');
  // The last of the two rows is the one outside `src`, as folders and what is in them come first.
  await row('cart.ts').last().click();
  await keyboard.press('Control+x');
  await row('cart copy.ts').click();
  // The paste goes where the mark is. Without this wait it could still go to the folder of the
  // file that was cut.
  await expect.poll(() => row('cart copy.ts').getAttribute('aria-selected')).toBe('true');
  await keyboard.press('Control+v');
  await says('Destination already exists');
  // The file that was in the way keeps its text.
  expect(readFileSync(join(shop, 'src/cart.ts'), 'utf8')).toBe('another');

  // Who has copied words since, in whatever program, means no file any more.
  await keyboard.press('Control+c');
  // Other words on the clipboard take the place of the copied file, and the next paste has to
  // notice that.
  await app.page.evaluate(() => navigator.clipboard.writeText('8 points'));
  await keyboard.press('Control+v');
  await says('There is no file to paste');

  // Below the last row lies the project's folder itself.
  await choose('cart copy.ts', 'Copy');
  const { height } = (await app.page.getByRole('tree').boundingBox())!;
  // Five pixels above the lower edge of the tree there is no row, so the menu belongs to the
  // folder as a whole.
  await app.page.getByRole('tree').click({ button: 'right', position: { x: 50, y: height - 5 } });
  await app.page.getByRole('menuitem', { name: 'Paste' }).click();
  await expect.poll(() => existsSync(join(shop, 'cart copy.ts'))).toBe(true);
});

test('what one creates above the tree begins with the folder that one has chosen there', async () => {
  const { keyboard } = app.page;
  const create = async (what: string, name: string) => {
    await app.page.getByRole('button', { name: what, exact: true }).click();
    await app.page.getByRole('dialog').waitFor();
    // Typed and not filled in, so that what the dialog begins with stays in front of the name.
    // That beginning is what this test is about.
    await keyboard.type(name);
    await keyboard.press('Enter');
    await app.page.getByRole('dialog').waitFor({ state: 'detached' });
    // The row bears the last part of the path alone.
    await row(name.split('/').at(-1)!).waitFor();
  };
  await create('New Folder', 'a');
  await row('src').click();
  await create('New Folder', 'b');
  // `src` is still the chosen folder, although `b` has just been made in it: the file lands in
  // `src` and not in `src/b`.
  await create('New File', 'c.ts');
  await row('README.md').click();
  await create('New File', 'd.md');
  // So does one to which the keys have led.
  await app.page.getByRole('tree').focus();
  // A letter leads to the next entry that begins with it, here the folder `a`. It was not clicked,
  // and yet `e.md` goes into it.
  await keyboard.type('a');
  await create('New File', 'e.md');
  expect(readdirSync(join(shop, 'a'))).toEqual(['e.md']);
  expect(readdirSync(shop).sort()).toEqual(['README.md', 'a', 'd.md', 'file10', 'file2', 'src']);
  expect(readdirSync(join(shop, 'src')).sort()).toEqual(['b', 'c.ts', 'cart.ts', 'deep']);
});

test('the keyboard reaches everything', async () => {
  const { keyboard } = app.page;
  await app.page.getByRole('tree').focus();
  // Down reaches `src`, Right opens it and then goes on to `deep`, Right opens that, Down reaches
  // `er`, and the last Right opens it.
  for (const key of ['ArrowDown', 'ArrowRight', 'ArrowRight', 'ArrowRight', 'ArrowDown', 'ArrowRight']) {
    await keyboard.press(key);
  }
  await expect.poll(rows).toBe('src deep er prices.ts cart.ts file10 file2 README.md');
  // The letters find `README.md` whatever their case.
  await keyboard.type('read');
  await keyboard.press('Enter');
  await says('Opened README.md');
  await app.page.getByRole('tree').focus();
  // It would mark what the page says elsewhere.
  await keyboard.press('Control+a');
  expect(await app.page.evaluate(() => getSelection()!.type)).not.toBe('Range');
  await keyboard.press('F2');
  // The dialog marks the name without its ending, so the typed word replaces `README` and `.md`
  // stays.
  await keyboard.type('LIESMICH');
  await keyboard.press('Enter');
  await says('Renamed');
  expect(readFileSync(join(shop, 'LIESMICH.md'), 'utf8')).toBe('README.md');

  // Who has only clicked a file and types a text for it neither deletes nor opens one with that.
  await row('LIESMICH.md').click();
  await keyboard.type('li = 5');
  await keyboard.press('Delete');
  await keyboard.press('Enter');
  // Nothing is to happen here, and that cannot be waited for. Half a second gives a dialog the
  // time to show up.
  await app.page.waitForTimeout(500);
  expect(await app.page.getByRole('dialog').count()).toBe(0);
  // Ends the typing that the tree has ignored, so that the Delete below counts again.
  await keyboard.press('End');

  // the keys are the tree's again, and go on at the entry beside the one that went
  await keyboard.press('Delete');
  await app.page.getByRole('button', { name: 'OK' }).waitFor();
  await keyboard.press('Enter');
  await says('Deleted');
  await keyboard.press('F2');
  // F2 renames the neighbour `file2`, though no row was chosen after the deletion.
  await answer('file3');
  await expect.poll(rows).toBe('src deep er prices.ts cart.ts file10 file3');
});

test('one key leads to the agent, one to the files, and F6 from part to part', async () => {
  const { keyboard } = app.page;
  // Gives the accessible label of what has the keyboard, or nothing if it has none. The places
  // below are such labels.
  const focused = () => app.page.evaluate(() => document.activeElement?.getAttribute('aria-label'));
  // a folder that has just opened can be gone through at once
  await expect.poll(focused).toBe('Files');
  await row('README.md').click();
  await app.page.locator('.monaco-editor .native-edit-context').first().focus();
  // The label of the editor is read and not written down here, so the test does not depend on its
  // wording.
  const text = await focused();
  // Each way starts where the one before has ended, so their order matters. The key for the files
  // comes twice in a row, and the second press has to stay there.
  const ways = [
    ['Control+l', 'Prompt'],
    ['Shift+F6', text],
    ['Control+Shift+E', 'Files'],
    ['Control+l', 'Prompt'],
    ['Control+Shift+E', 'Files'],
    ['Control+Shift+E', 'Files'],
    ['F6', text],
  ] as const;
  for (const [key, place] of ways) {
    await keyboard.press(key);
    await expect.poll(focused).toBe(place);
  }

  // neither the settings nor a part that is hidden give the keyboard to the button that was pressed in passing
  await app.page.locator('#settingsBtn').click();
  await app.page.getByRole('dialog').getByRole('button', { name: 'Close' }).first().click();
  await expect.poll(focused).toBe(text);
  for (const chord of ['Control+`', 'Control+j']) {
    await keyboard.press(chord);
    await expect.poll(focused).toBe('Terminal input');
    await keyboard.press(chord);
    // Asked at once and without polling: someone who types on right after the chord must not lose
    // a letter.
    expect(await focused(), 'with the next key').toBe(text);
  }
  // Who hides the panel from the text writes on in it, and not in a shell.
  for (const key of ['Control+j', 'Control+1', 'Control+j']) await keyboard.press(key);
  await app.page.locator('.bottom-panel').waitFor({ state: 'hidden' });
  expect(await focused()).toBe(text);
  // What takes the text's place takes its keyboard, too, and gives it back.
  await keyboard.press('Control+Shift+M');
  await expect.poll(focused).toBe('Markdown preview');
  await keyboard.press('Control+Shift+M');
  await expect.poll(focused).toBe(text);
  await app.page.getByRole('button', { name: 'Toggle Live Preview' }).click();
  // The live preview opens beside the text and must not take the keyboard even for a moment, hence
  // no polling here.
  expect(await focused()).toBe(text);
  await app.page.getByRole('button', { name: 'Toggle Live Preview' }).click();
  // Who opens the agent's column by its button writes there, and who closes it writes on in the text.
  for (const place of [text, 'Prompt', text]) {
    await app.page.getByRole('button', { name: 'Toggle AI panel' }).click();
    await expect.poll(focused).toBe(place);
  }
  // After the last file one is at nothing that the next Enter or space would press, and who types on does so where they last did.
  await keyboard.press('Control+l');
  await expect.poll(focused).toBe('Prompt');
  await keyboard.press('Tab');
  await app.page.locator('.monaco-editor .native-edit-context').first().focus();
  await keyboard.press('Control+w');
  await expect.poll(focused).toBe('Editor shortcuts');
  // No file is open, so the letter goes to the prompt, the last place that was typed into.
  await keyboard.press('a');
  await expect.poll(focused).toBe('Prompt');
  await keyboard.press('Backspace');
});

test('open folders outlast a new listing and a reload of the page, and a switch closes them', async () => {
  await row('src').click();
  await row('deep').click();
  // The file is renamed behind the app's back, so the tree has to list the folder anew without
  // closing `src` and `deep`.
  renameSync(join(shop, 'file2'), join(shop, 'file3'));
  await expect.poll(rows).toBe('src deep er cart.ts file10 file3 README.md');
  await app.page.getByRole('button', { name: 'Refresh' }).click();
  await app.page.reload();
  await expect.poll(rows).toBe('src deep er cart.ts file10 file3 README.md');
  await openFolder(join(shop, 'src'));
  await expect.poll(rows).toBe('deep cart.ts');
  await openFolder(shop);
  // `src` was open when the project was left. Coming back finds it closed.
  await expect.poll(rows).toBe('src file10 file3 README.md');
});

test('without a folder the recent ones are at hand, and a new project is one question away', async () => {
  await app.page.keyboard.press('Control+Shift+W');
  await app.page.getByRole('option', { name: shop }).waitFor();
  await app.page.keyboard.type('no such project');
  await says('No matching projects');
  // With no match there is nothing to open, and Enter must not choose a project that the filter
  // has hidden.
  await app.page.keyboard.press('Enter');
  await app.page.keyboard.press('Control+a');
  await app.page.keyboard.press('Backspace');
  await app.page.getByRole('option', { name: shop }).waitFor();
  await app.page.keyboard.press('ArrowDown');
  await app.page.keyboard.press('Enter');
  await expect.poll(rows).toBe('src file10 file2 README.md');
  await app.page.keyboard.press('Control+Shift+W');
  await app.page.getByRole('button', { name: 'New project' }).click();
  // Dots alone are refused and the dialog stays, so the next answer goes into the same one.
  await answer('...');
  await says('Enter a valid project name (letters, numbers, - _ .).');
  await answer('My App!');
  // The blank becomes a hyphen and the exclamation mark is dropped.
  await says('Project created and opened: My-App');
  await expect.poll(rows).toBe('README.md');
  expect(existsSync(join(app.home.documents, 'QAV-Projects/My-App/README.md'))).toBe(true);

  // Where the agent shows, the first words are for it.
  await app.page.getByRole('button', { name: 'Toggle AI panel' }).click();
  await app.page.keyboard.press('Control+Shift+W');
  await app.page.getByRole('button', { name: 'New project' }).click();
  await answer('Another');
  await says('Project created and opened: Another');
  await app.page.locator('#aiPromptInput:focus').waitFor();
  await app.page.getByRole('button', { name: 'Close AI panel' }).click();
});
