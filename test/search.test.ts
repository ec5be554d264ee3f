/** Search and replace as a person meets them, by keyboard and pointer. */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type App, startApp } from './app.ts';
import { share } from './share.ts';

const lines = Array.from({ length: 200 }, (_, line) =>
  line === 149 ? 'const price = 1;' : `// ${line + 1}`,
);
/**
 * The Windows line ends let the comparisons with the file on disk show that a replace and its undo
 * keep them.
 */
const CART = lines.join('\r\n');

/**
 * The tests share one app and one folder, and their order counts: the first two need "price" in
 * two files, and the second leaves shop.js without it.
 */
let app: App;
let folderPath: string;
share(async () => {
  app = await startApp({
    files: { 'shop/cart.js': CART, 'shop/shop.js': 'price;\n', 'shop/tea.js': 'kettle;\n' },
  });
  folderPath = join(app.home.folder, 'shop');
  await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  await app.page.getByRole('treeitem', { name: 'shop.js' }).click();
  await expect.poll(text).toContain('price');
  return () => app.close();
});

/**
 * What is saved on the disk, whereas text() gives what the editor shows.
 */
const read = (name: string) => readFileSync(join(folderPath, name), 'utf8');
/**
 * The editor draws only what is near the visible part, so finding a text here also means that it
 * was scrolled to.
 */
const text = () => app.page.locator('.view-lines').first().innerText();
const results = () => app.page.getByRole('listbox', { name: 'Search results' }).getByRole('option');
const press = (name: string) => app.page.getByRole('button', { name, exact: true }).click();
const confirm = () => app.page.getByRole('dialog').getByRole('button', { name: 'OK' }).click();

test('the keyboard alone leads from a word to its line, in the middle of the editor', async () => {
  const { keyboard } = app.page;
  await keyboard.press('Control+Shift+F');
  // Capitals find the lower-case word in both files, so case does not count.
  await keyboard.type('PRICE');
  await keyboard.press('Enter');
  await expect.poll(() => results().count()).toBe(2);
  await keyboard.press('ArrowDown');
  await keyboard.press('Enter');
  const shown = app.page.locator('.search-line-shown');
  await shown.waitFor();
  const [line, editor] = await Promise.all([
    shown.boundingBox(),
    app.page.locator('#editorArea').boundingBox(),
  ]);
  // The distance from the top of the line to the middle of the editor: with an editor at 100 that
  // is 600 high, the line must begin between 360 and 440.
  expect(Math.abs(line!.y - editor!.y - editor!.height / 2)).toBeLessThan(40);
  await expect
    .poll(() => app.page.evaluate(() => document.activeElement?.closest('#editorArea') !== null))
    .toBe(true);

  // The word is marked, for the next key to replace it. What is selected is looked for next.
  await keyboard.press('Control+Shift+F');
  // Lower case now, so this comes from the selection in the editor and is not left over from what
  // was typed.
  await expect.poll(() => app.page.getByLabel('Search in project').inputValue()).toBe('price');
  await keyboard.press('Escape');
  // The selection keeps its fixed end, the start of "price", and now reaches back to the start of
  // the line: "const " with its blank.
  await keyboard.press('Shift+Home');
  await keyboard.press('Control+Shift+F');
  await expect.poll(() => app.page.getByLabel('Search in project').inputValue()).toBe('const ');
  await keyboard.press('Escape');
  // Of a whole line not the end: nothing could be replaced with it.
  for (const key of ['Home', 'Shift+ArrowDown', 'Control+Shift+F']) await keyboard.press(key);
  await expect.poll(() => app.page.getByLabel('Search in project').inputValue()).toBe('const price = 1;');
  await keyboard.press('Escape');
  await expect
    .poll(() => app.page.evaluate(() => document.activeElement?.closest('#editorArea') !== null))
    .toBe(true);
});

test('a word is replaced once it was looked at, and comes back as it was', async () => {
  await app.page.keyboard.press('Control+Shift+F');
  await app.page.getByLabel('Search in project').fill('price');
  await app.page.keyboard.press('Tab');
  await app.page.keyboard.type('amount');
  await press('Preview Replace');
  await app.page.getByText('Preview: 2 replacements across 2 files').waitFor();
  await press('Apply Replace');
  await app.page.getByText('Replaced 2 matches in 2 files').first().waitFor();
  // Who presses Enter once more takes nothing back.
  await expect.poll(() => app.page.evaluate(() => document.activeElement?.tagName)).toBe('INPUT');
  // replace() with a string changes the first match only, which is enough here as there is just
  // one.
  expect(read('cart.js')).toBe(CART.replace('price', 'amount'));
  await expect.poll(text).toContain('amount');

  // Written behind the back of the app: an undo that put the old content back would destroy this.
  writeFileSync(join(folderPath, 'shop.js'), 'changed since');
  await press('Undo Replace');
  await confirm();
  await app.page.getByText('shop.js has been changed since the replace.').waitFor();
  // The file that nobody touched is already back, while the question about the other still waits.
  expect(read('cart.js')).toBe(CART);
  await press('Leave them');
  await expect
    .poll(() => app.page.locator('.status-bar').innerText())
    .toContain('Left as they are now: shop.js');
  expect(read('shop.js')).toBe('changed since');
});

test('the mouse alone starts a search as well', async () => {
  const field = app.page.getByLabel('Search in project');
  await app.page.keyboard.press('Control+Shift+F');
  await field.fill('// 200');
  // This is a button named Enter, not the key.
  await press('Enter');
  await expect.poll(() => results().allTextContents()).toEqual([expect.stringContaining('// 200')]);
  // After the click the keyboard is still in the field, with the cursor at its end.
  await app.page.keyboard.type('!');
  expect(await field.inputValue()).toBe('// 200!');
});

test('where something else stands by now, the next key replaces nothing', async () => {
  const { keyboard } = app.page;
  await keyboard.press('Control+Shift+F');
  await app.page.getByLabel('Search in project').fill('kettle');
  await keyboard.press('Enter');
  await results().first().click();
  await app.page.locator('.search-line-shown').waitFor();
  // The word is selected after the click. This drops the selection and goes to its start, so that
  // the next text is put before it instead of replacing it.
  await keyboard.press('ArrowLeft');
  await keyboard.type('teapot;');
  // The result was found at the first six characters, where "teapot" now stands, which is just as
  // long as "kettle". Selecting by place alone would let the next key wipe it out.
  await results().first().click();
  await app.page.locator('.search-line-shown').waitFor();
  await keyboard.type('a ');
  // The editor may draw blanks as no-break spaces, so they are made plain before the comparison.
  await expect.poll(async () => (await text()).replace(/\s/g, ' ')).toBe('a teapot;kettle;');
});

test('a line is found where it stands by now, below what was written above it since', async () => {
  const { keyboard } = app.page;
  await keyboard.press('Control+Shift+F');
  await app.page.getByLabel('Search in project').fill('price');
  await keyboard.press('Enter');
  // A locator looks anew at each use, so the second click below works even if the list was
  // redrawn.
  const found = results().filter({ hasText: 'const price' });
  await found.click();
  await app.page.locator('.search-line-shown').waitFor();
  await keyboard.press('Control+Home');
  await keyboard.type('// first\n// second\n');
  await found.click();
  await app.page.locator('.search-line-shown').waitFor();
  // It replaces "price" only if the word was selected in its new line; otherwise "const cost = 1;"
  // would not come about.
  await keyboard.type('cost');
  await expect.poll(async () => (await text()).replace(/\s/g, ' ')).toContain('const cost = 1;');
  await keyboard.press('Control+z');
});

test('what is found far behind in a line shows, also in the dump of a database', async () => {
  // 24 characters, 500,000 times: the word begins after 12 million characters in its line, and the
  // file has two such lines.
  const line = `${"(1,'a row of the shop'),".repeat(500_000)}kettle_4711;\n`;
  writeFileSync(join(folderPath, 'dump.sql'), line.repeat(2));
  const { keyboard } = app.page;
  await keyboard.press('Control+p');
  await keyboard.type('dump');
  await app.page.getByRole('option', { name: 'dump.sql' }).waitFor();
  await keyboard.press('Enter');
  // The start of the file must show first, or the next keys could reach the editor before the dump
  // is open.
  await expect.poll(text).toContain('shop');
  await keyboard.press('Control+f');
  await keyboard.type('kettle_4711');
  // The match has to be drawn, not just counted, so the editor must have scrolled far to the
  // right.
  await expect.poll(text).toContain('kettle_4711');
});
