/** Quick open and the command palette, by keyboard alone. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type App, startApp } from './app.ts';
import { share } from './share.ts';

let app: App;
share(async () => {
  // Three files share a name, and each holds its own path as its text, so a test can tell from the
  // editor which one is open.
  const names = ['a/index.js', 'b/index.js', 'c/index.js', 'src/util.ts'];
  app = await startApp({ files: Object.fromEntries(names.map((name) => [`shop/${name}`, `// ${name}`])) });
  const folderPath = join(app.home.folder, 'shop');
  await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  await app.page.getByRole('treeitem', { name: 'src' }).waitFor();
  return () => app.close();
});

/**
 * Chains the presses, so that each key starts only when the one before is done. Nothing waits for
 * the app to react in between.
 */
const press = (...keys: string[]) =>
  keys.reduce((done, key) => done.then(() => app.page.keyboard.press(key)), Promise.resolve());
const type = (text: string) => app.page.keyboard.type(text);
/**
 * Reads the rows as they are at this moment, which is why callers poll while the list may still
 * change.
 */
const rows = () => app.page.locator('[data-picker]').getByRole('option').allInnerTexts();
/** Opens the one file whose path has that part. */
async function open(part: string): Promise<void> {
  // The part must fit exactly one file, since Enter waits for a single row: "b/ind" will do,
  // "index" would find three and fail. It returns without waiting for the text to show.
  await press('Control+p');
  await type(part);
  await expect.poll(rows).toHaveLength(1);
  await press('Enter');
}
const shown = () => app.page.locator('.monaco-editor .view-lines').first().innerText();
/** A line that came later stands last in the page, wherever it shows. */
const linesInOrder = () =>
  app.page
    .locator('.monaco-editor .view-lines')
    .first()
    .evaluate((text) => {
      const lines = [...text.querySelectorAll<HTMLElement>('.view-line')];
      lines.sort((one, other) => one.offsetTop - other.offsetTop);
      // The editor draws blanks as no-break ones. Turned back, they can be compared with plain
      // strings.
      return lines.map((line) => line.innerText.replaceAll('\u00a0', ' ')).join('\n');
    });

test('a part of a path and Enter open a file, with the keyboard in its text', async () => {
  // Capitals for a path in small letters: case plays no part in the search.
  await open('B/IND');
  await expect.poll(shown).toContain('b/index.js');
  await expect
    .poll(() => app.page.evaluate(() => document.activeElement?.closest('.monaco-editor') !== null))
    .toBe(true);
  await type('typed ');
  await expect.poll(shown).toContain('typed');
  // It is the text behind it that one saves.
  await press('Control+p', 'Control+s');
  await expect.poll(() => readFileSync(join(app.home.folder, 'shop/b/index.js'), 'utf8')).toContain('typed');
  await press('Escape');
});

test('of several files with one name, the one used last is one key away', async () => {
  await open('b/ind');
  await open('util');
  await expect.poll(shown).toContain('src/util.ts');
  await press('Control+p');
  // With nothing typed, the first row is the file used before the present one, so Enter goes back
  // and does not open util.ts again.
  await expect.poll(async () => (await rows())[0]).toContain(join('b', 'index.js'));
  await press('Enter');
  await expect.poll(shown).toContain('b/index.js');
});

test('or rather the one beside the file at hand, where one has typed the name', async () => {
  for (const folder of ['a', 'b']) app.home.write(`shop/${folder}/list.js`, `// ${folder}`);
  // Opened before b/index.js, a/list.js is the more recently used of the two lists. That b still
  // comes first shows that the folder of the file at hand counts for more.
  await open('a/list');
  await open('b/ind');
  await expect.poll(shown).toContain('b/index.js');
  await press('Control+p');
  await type('list');
  // Takes the letter before the separator, so "b/list.js" gives "b". Any sign that is no word
  // character will do as separator, a backslash too.
  const places = async () => (await rows()).map((row) => /\w(?=\Wlist\.js$)/.exec(row)?.[0]);
  await expect.poll(places).toEqual(['b', 'a']);
  await press('Escape');
});

test('the name of a file opened before leads to that very file with Enter', async () => {
  await open('b/ind');
  await open('c/ind');
  await expect.poll(shown).toContain('c/index.js');
  await press('Control+p');
  await app.page.locator(`.history-chip[data-tip$="${join('b', 'index.js')}"]`).click();
  await press('Enter');
  await expect.poll(shown).toContain('b/index.js');
});

test('what is typed right after goes into the file that was chosen, not into the one before', async () => {
  await open('b/ind');
  await expect.poll(shown).toContain('b/index.js');
  await open('c/ind');
  // Typed with no wait after opening, so the keys may come before the text of c/index.js does.
  await type('at once ');
  await expect.poll(shown).toMatch(/at.once.*c\/index.js/);
  await open('b/ind');
  await expect.poll(shown).toContain('b/index.js');
  expect(await shown()).not.toMatch(/at.once/);
});

test('what people type in other editors leads to the same file, line, command and preview', async () => {
  app.home.write('shop/README.md', '# Shop');
  app.home.write('shop/ExpenseList.test.tsx', 'a');
  app.home.write('shop/ExpenseList.tsx', 'one\ntwo');
  // The file was written a moment ago. Once the tree shows it, the app knows of it.
  await app.page.getByRole('treeitem', { name: 'ExpenseList.tsx' }).waitFor();
  // No time passes between the keys.
  await press('Control+p');
  // The letters fit ExpenseList.test.tsx as well, which holds "a". Only the shorter name gives
  // "xone" after Enter and x.
  await type('explist');
  await press('Enter');
  await type('x');
  await expect.poll(shown).toMatch(/xone/);
  await open('b/ind');
  await expect.poll(shown).toContain('b/index.js');
  await press('Control+Tab');
  await expect.poll(shown).toContain('xone');
  await press('F1');
  // Nothing is selected, so the command works on the word at the cursor, and "xone" becomes
  // "XONE".
  await type('uppercase');
  await press('Enter');
  await expect.poll(shown).toContain('XONE');
  await press('Control+p');
  // A colon with a number goes to that line of the open file: y lands before "two".
  await type(':2');
  await press('Enter');
  await type('y');
  await expect.poll(shown).toMatch(/XONE\s*ytwo/);
  await press('Control+p');
  await type('@two');
  await app.page.locator('.quick-input-widget').getByText('No matching editor symbols').waitFor();
  await press('Escape');
  await press('Control+p');
  await type('>open settings');
  await press('Enter');
  await app.page.getByRole('dialog', { name: 'Settings' }).waitFor();
  await press('Escape');
  await open('readme');
  await press('Control+Shift+v');
  await app.page.getByRole('heading', { name: 'Shop' }).waitFor();
  await press('Control+Shift+v');
  await expect.poll(shown).toContain('Shop');
  // In the half in which one works.
  await press('Control+\\', 'Control+p');
  // A name and a line together. The file must open in the second half, while the first keeps
  // showing the README.
  await type('util.ts:1');
  await press('Enter');
  await app.page.locator('#editorAreaSecondary .view-line', { hasText: 'util' }).waitFor();
  expect(await shown()).toContain('Shop');
  await press('Control+\\');
});

test('so does the key that saves, however soon it comes', async () => {
  // Five million characters take a while to load, so the keys that follow come before the file
  // does.
  app.home.write('shop/long.txt', 'long '.repeat(1_000_000));
  const text = (name: string) => readFileSync(join(app.home.folder, 'shop', name), 'utf8');
  await open('c/ind');
  await type('unsaved ');
  await press('Control+p');
  await type('long');
  await expect.poll(rows).toHaveLength(1);
  // Played in order on "long", the keys give "xlong", step over the l, and give "xlyong", of which
  // the first five letters are compared.
  await press('Enter', 'x', 'ArrowRight', 'y', 'Control+s');
  await expect.poll(() => text('long.txt').slice(0, 5)).toBe('xlyon');
  // Had the saving key gone to the file that was open before, its unsaved text would now be on
  // disk.
  expect(text('c/index.js')).not.toContain('unsaved');
});

test('the box that asks for a line is there before the next key, also where the file comes first', async () => {
  app.home.write('shop/far.txt', `one\ntwo\n${'long '.repeat(1_000_000)}`);
  await press('Control+p');
  await type('far');
  await expect.poll(rows).toHaveLength(1);
  // A key comes before all that has waited for its time, as a message does.
  await app.page.evaluate(() => {
    let isHeld = false;
    const next = new MessageChannel();
    next.port1.onmessage = () => {
      const isThere = document.activeElement?.closest('.quick-input-widget') !== null;
      document.body.dataset.next = isThere ? 'box' : 'text';
    };
    // Watches the direct children of the body for the element that stands there while keys are
    // held back. When it goes, a message is posted, and its handler notes whether the keyboard is
    // in the box by then or still in the text.
    new MutationObserver(() => {
      const wasHeld = isHeld;
      isHeld = document.querySelector('.early-keys') !== null;
      if (wasHeld && !isHeld) next.port2.postMessage('');
    }).observe(document.body, { childList: true });
  });
  await press('Enter', 'Control+g');
  await expect.poll(() => app.page.evaluate(() => document.body.dataset.next)).toBe('box');
  await press('2', 'Enter', 'x');
  await expect.poll(shown).toMatch(/xtwo/);
});

test('what one looks for in a file that is still on its way is looked for there, and written nowhere', async () => {
  // "two" stands on the second line and on the last, so the search has two matches.
  app.home.write('shop/there.txt', `one\ntwo\n${'long '.repeat(1_000_000)}\ntwo`);
  await press('Control+p');
  await type('there');
  await expect.poll(rows).toHaveLength(1);
  // The wrong letter is taken back, which leaves "two", and Enter moves from the first match to
  // the second. None of these keys may reach the text, as the check for an unsaved tab shows.
  await press('Enter', 'Control+f', 't', 'w', 'p', 'Backspace', 'o', 'Enter');
  await app.page.locator('.find-widget.visible', { hasText: '2 of 2' }).waitFor();
  await press('Escape');
  expect(await app.page.locator('.editor-tab[aria-selected="true"][data-dirty]').count()).toBe(0);

  // Closing the tab makes the file load anew. This time Escape ends the search early, so z belongs
  // to the box and "hi" to the text.
  await press('Control+w', 'Control+p');
  await type('there');
  await expect.poll(rows).toHaveLength(1);
  await press('Enter', 'Control+f', 'z', 'Escape', 'h', 'i');
  await expect.poll(shown).toContain('hi');
  await press('Control+z');
});

test('chords that come before the file act in it, each where the ones before have led', async () => {
  // Each row gives a file, the keys pressed right after Enter, and the text expected above the
  // long line. In undo.js, b goes into the second line, is undone there, and the same line is then
  // deleted, which leaves "aone two one". The order of rows matters: paste.js pastes the two lines
  // that copy.js has put on the clipboard.
  for (const [name, keys, expected] of [
    ['select.js', ['Control+Shift+ArrowRight', 'a'], 'a two one\nthree'],
    ['many.js', ['Control+d', 'Control+d', 'x', 'y'], 'xy two xy\nthree'],
    ['lines.js', ['Alt+ArrowDown', 'Control+/', 'End', 'Enter', 'z'], 'three\n// one two one\nz'],
    ['undo.js', ['a', 'ArrowDown', 'b', 'Control+z', 'Control+Shift+k'], 'aone two one'],
    ['last.js', ['a', 'Control+Tab', 'x', 'Control+Tab', 'b'], 'abone two one\nthree'],
    ['copy.js', ['Shift+ArrowDown', 'Shift+End', 'Control+c', 'End', 'z'], 'one two one\nthreez'],
    ['halves.js', ['a', 'Control+\\', 'b', 'Control+\\', 'c'], 'abcone two one\nthree'],
    ['paste.js', ['Tab', 'Control+v', 'z'], '  one two one\nthreezone two one\nthree'],
    ['new.js', ['Shift+End', 'Control+c', 'Control+n', 'Control+v', 'z'], 'one two onez'],
    // It shows the preview and hides it again.
    ['page.js', ['Control+Shift+v', 'Control+Shift+v', 'z'], 'zone two one\nthree'],
  ] as const) {
    app.home.write(`shop/${name}`, `one two one\nthree\n${'long '.repeat(1_000_000)}`);
    await press('Control+p');
    await type(name);
    await expect.poll(rows).toHaveLength(1);
    await press('Enter', ...keys);
    // Cuts off the long line, which only makes the file slow to come.
    const top = async () => (await linesInOrder()).split('\nlong')[0];
    await expect.poll(top, { message: name }).toBe(expected);
    // How Ctrl+D looks for words would stand over the text.
    const covers = () =>
      Array.from(document.querySelectorAll('.findOptionsWidget')).some((each) =>
        each.checkVisibility({ visibilityProperty: true }),
      );
    expect(await app.page.evaluate(covers), name).toBe(false);
  }
});

test('a file that comes while one looks for it is found', async () => {
  await press('Control+p');
  await type('late');
  await app.page.getByText('No files match your query').waitFor();
  app.home.write('shop/new/late.js', '');
  // Nothing is typed again: the open list must take up the new file by itself.
  await expect.poll(async () => (await rows()).join()).toContain(join('new', 'late.js'));
  await press('Escape');
});

test('one picker takes the place of the other, and Escape leads back', async () => {
  await open('util');
  await press('Control+p');
  await type('no such file');
  await app.page.getByText('No files match your query').waitFor();
  // Without a row to choose, Enter opens nothing. The palette then takes the place of quick open,
  // so one dialog is left, not two.
  await press('Enter', 'Control+Shift+P');
  await expect.poll(() => app.page.getByRole('dialog').count()).toBe(1);
  await type('settings');
  await expect.poll(async () => (await rows())[0]).toContain('Open Settings');
  await press('Enter');
  await app.page.getByRole('dialog', { name: 'Settings' }).waitFor();
  await press('Escape');
  await press('Control+Shift+P', 'Escape');
  await expect.poll(() => app.page.getByRole('dialog').count()).toBe(0);
  // Shows that Escape has given the keyboard back to the text.
  await type('back ');
  await expect.poll(shown).toContain('back');
});

test('no key acts on what lies behind', async () => {
  const tabs = () => app.page.locator('.editor-tab').allInnerTexts();
  const before = await tabs();
  // While the picker is open, keys that would close a tab, open a new file or show the terminal
  // must do nothing, so the tabs are compared before and after.
  await press('Control+p', 'Control+w', 'Control+n', 'Control+j', 'F5');
  expect(await app.page.getByRole('dialog').count()).toBe(1);
  await press('Escape');
  expect(await tabs()).toEqual(before);
  expect(await app.page.locator('#terminalPanel').isVisible()).toBe(false);
});

test('one goes on in the middle of a prompt after a look at quick open', async () => {
  const prompt = app.page.locator('#aiPromptInput');
  await press('Control+l');
  await type('a prompt');
  // Two steps left put the cursor before "pt". The dash shows that it is still there afterwards
  // and has not jumped to an end.
  await press('ArrowLeft', 'ArrowLeft', 'Control+p', 'Escape');
  await expect.poll(() => app.page.getByRole('dialog').count()).toBe(0);
  await type('-');
  expect(await prompt.inputValue()).toBe('a prom-pt');
});

test('from a terminal it leads back to the file, and the shell hears nothing of it', async () => {
  const screen = app.page.locator('.xterm-rows');
  await press('Control+`');
  // The typed command does not contain 42, so a line with just that number can only come from the
  // shell having run it.
  await type('echo $((40 + 2))\n');
  await expect.poll(() => screen.innerText()).toMatch(/^42$/m);
  await press('Control+p', 'Enter');
  await expect
    .poll(() => app.page.evaluate(() => document.activeElement?.closest('.monaco-editor') !== null))
    .toBe(true);
  // Two parts mean that "echo" stands there once. Had Ctrl+P reached the shell, it would have
  // called up the last command and shown the word again.
  expect((await screen.innerText()).split('echo')).toHaveLength(2);
});

test('some letters in the palette lead to the project that one had open before', async () => {
  const { home, page } = app;
  home.write('dentist/team.html', '');
  const folderPath = join(home.folder, 'dentist');
  await page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  await page.getByRole('treeitem', { name: 'team.html' }).waitFor();
  await press('Control+Shift+p');
  await type('shop');
  await expect.poll(rows).toHaveLength(1);
  await press('Enter');
  await page.getByRole('treeitem', { name: 'src' }).waitFor();
  // What can be done with the text comes before any of them.
  await open('util');
  await expect.poll(shown).toContain('src/util.ts');
  await press('Control+Shift+p');
  await type('dent');
  // The project comes last and a text command first, although the letters fit both.
  await expect.poll(async () => (await rows()).at(-1)).toContain('dentist');
  expect((await rows())[0]).toContain('Text: ');
});
