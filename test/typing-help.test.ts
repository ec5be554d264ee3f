/** What helps while one types: problems that are marked and listed, completions, ghost text. */
import { chmodSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { json } from '../dev/platform/answers.ts';
import { startPlatform } from '../dev/platform/platform.ts';
import { type App, startApp } from './app.ts';
import { eventually } from './eventually.ts';
import { gitAt } from './git.ts';

/**
 * Starts the app on files in a folder `shop`, works it with mouse and keyboard, and compares what
 * the editor shows, or what Ctrl+S wrote to the disk, with what is expected. The tests share
 * `app`: `start` sets it, the helpers that open files, click and read lines use it, and it is
 * closed after each test. So `start` has to come before those helpers, and two tests of this file
 * cannot run at the same time. Lists, marks and answers come late, so results are mostly polled
 * for; where nothing may come, a test waits a fixed time first.
 */
let app: App;
// The question mark is for a first `start` that failed before it had set `app`. What `close`
// returns is handed on, so that vitest waits for it if it is a promise.
afterEach(() => app?.close());

/**
 * `exact` matters, because `a.js` is also the beginning of `a.json`. The click alone is not
 * enough: until the selected tab bears the name, keys could still go to the file shown before.
 */
const open = async (name: string) => {
  await app.page.getByRole('treeitem', { name, exact: true }).click();
  await app.page.locator('[role="tab"][aria-selected="true"]').getByText(name, { exact: true }).waitFor();
};

/**
 * Names are given relative to the shop: `a.js` becomes `shop/a.js`. What stands in `options.files`
 * keeps its own path, such as `.local/bin/php`; for the same path the shop's file wins, being
 * spread last.
 */
async function start(files: Record<string, string>, options: Parameters<typeof startApp>[0] = {}) {
  const inShop = Object.entries(files).map(([name, text]) => [`shop/${name}`, text]);
  app = await startApp({ ...options, files: { ...options.files, ...Object.fromEntries(inShop) } });
  await openShop();
}
/**
 * Apart from `start`, because a page that has been reloaded needs the folder opened again. The
 * path goes in as an argument, since a function that runs in the page sees none of the test's
 * variables.
 */
const openShop = () =>
  app.page.evaluate(
    (folderPath) => window.desktopIDE.openWorkspace({ folderPath }),
    join(app.home.folder, 'shop'),
  );

/** Finds what a line of the file lacks, as the language's own program does. */
const PHP = `#!/bin/sh
[ "$1" = -l ] && echo looked >> "$0.log"
grep -q 'b = ;' "$2" || exit 0
echo "PHP Parse error:  syntax error, unexpected token ';' in $2 on line 3" >&2
exit 255
`;

test('a broken line is marked in every language, a click leads there, and mended it is gone', async () => {
  const broken: Record<string, [string, string]> = {
    'a.js': ['const a = 1;\n\nconst b = ;\n', 'const b = 2;'],
    'a.json': ['{\n  "a": [\n    1 2\n  ]\n}\n', '1, 2'],
    'a.css': ['a {\n  field-sizing: content;\n  left 0;\n}\n', 'left: 0;'],
    'a.html': ['<main>\n  <p>one</p>\n  <b>two</i>\n</main>\n', '<b>two</b>'],
    'a.py': ['a = 1\n\nb = (\n', 'b = ()'],
    'a.php': ['<?php\n$a = 1;\n$b = ;\n', '$b = 2;'],
  };
  const names = Object.keys(broken);
  const texts = Object.fromEntries(names.map((name) => [name, broken[name]![0]]));
  await start(texts, { files: { '.local/bin/php': PHP } });
  // Done before `a.php` is opened, because a script without the right to execute cannot be run,
  // and its log is read further down.
  chmodSync(join(app.home.folder, '.local/bin/php'), 0o755);
  const { page } = app;
  const { keyboard } = page;
  await keyboard.press('Control+j');
  await page.getByRole('tab', { name: 'Problems' }).click();
  const places = () => page.locator('.problem code').allTextContents();
  // The colon keeps the rows apart: `a.js:3` is not found in `a.json:3`, while `a.js` alone would
  // be.
  const row = (name: string) => page.locator('.problem').filter({ hasText: `${name}:3` });

  // A row has to stay when the next file comes to the front; otherwise the six could not stand
  // together after the loop.
  for (const name of names) {
    await open(name);
    await expect.poll(places).toContain(`${name}:3`);
  }
  expect(await places()).toHaveLength(names.length);
  expect(await page.getByRole('tab', { name: 'Problems, 6' }).count()).toBe(1);

  // the last one on both sides, then another one beside it
  await keyboard.press('Control+\\');
  const beside = page.locator('#editorAreaSecondary .squiggly-error').first();
  await beside.waitFor();
  // Brings the focus back to the first side, so that `a.css` opens there and `a.php` stays beside
  // it, still marked.
  await click();
  await open('a.css');
  await beside.waitFor();

  // what the check of the file has found stays on its line while one types above it
  await open('a.py');
  await click();
  await keyboard.press('Control+Home');
  await keyboard.press('Enter');
  await expect.poll(places).toContain('a.py:4');
  await keyboard.press('Control+z');
  await expect.poll(places).toContain('a.py:3');
  // Other files came to the front since: what stands there still is not looked at again.
  expect(readFileSync(join(app.home.folder, '.local/bin/php.log'), 'utf8')).toBe('looked\n');

  for (const name of names) {
    await row(name).click();
    await page.locator('[role="tab"][aria-selected="true"]').getByText(name, { exact: true }).waitFor();
    // The last one shows beside the others since then.
    const pane = name === names.at(-1) ? '#editorAreaSecondary' : '#editorArea';
    await page.locator(`${pane} .squiggly-error`).first().waitFor();
    await keyboard.press('Home');
    await keyboard.press('Shift+End');
    // Home and Shift+End have selected the broken line, which this replaces. The text goes in at
    // once and not key by key, as `type` would send it.
    await keyboard.insertText(broken[name]![1]);
    // One goes on as soon as it is saved.
    await keyboard.press('Control+s');
  }
  await expect.poll(places).toEqual([]);
  expect(await page.locator('.squiggly-error').count()).toBe(0);
});

test('a file is held to what another one says in a tab behind it, also where nobody has come to that yet', async () => {
  await start({
    'one.ts': 'export const one = 1;\n',
    'two.ts': "import { one } from './one.ts';\n\nexport const two: string = one;\n",
  });
  const { page } = app;
  await open('one.ts');
  await expect.poll(lines).toContain('export const one = 1;');
  await open('two.ts');
  // Their tabs come back.
  await page.reload();
  await openShop();
  await page.keyboard.press('Control+j');
  await page.getByRole('tab', { name: 'Problems' }).click();
  const places = page.locator('.problem code');
  await places.first().waitFor();
  expect(await places.allTextContents()).toEqual(['two.ts:3']);
});

/**
 * The last line that is drawn, on the first side unless another is named. The editor draws blanks
 * as U+00A0, which would not equal those of an expected text. Blanks at the beginning stay, unlike
 * in `lines`.
 */
const line = (pane = '#editorArea') =>
  app.page
    .locator(`${pane} .view-line`)
    .last()
    .textContent()
    .then((text) => text?.replaceAll('\u00a0', ' '));
/**
 * The editor keeps lines in the page only as far as they are near the view, so this is the whole
 * text just for short files. Indentation is trimmed off: a test that is about it reads the saved
 * file or the drawn line itself.
 */
const lines = () =>
  app.page
    .locator('#editorArea .view-line')
    .allTextContents()
    .then((texts) => texts.map((text) => text.replaceAll('\u00a0', ' ').trim()));
const list = () => app.page.locator('.suggest-widget.visible .monaco-list-row');
/**
 * Where the click lands does not matter: it gives the editor the focus, and Ctrl+End then puts the
 * cursor behind the last sign.
 */
const click = async (pane = '#editorArea') => {
  await app.page.locator(`${pane} .view-lines`).click();
  await app.page.keyboard.press('Control+End');
};

test('starters stand before common words, and an Enter behind a whole word is a new line', async () => {
  await start({ 'a.js': '', 'a.html': '', 'a.py': '', 'a.go': '' });
  const { keyboard } = app.page;
  await open('a.js');
  await click();
  await keyboard.type('use', { delay: 50 });
  // Seven rows are read below, two starters and five words, so more than six have to be there
  // first.
  await expect.poll(() => list().count()).toBeGreaterThan(6);
  const labels = await list().locator('.label-name').allTextContents();
  // The order of the two starters is left open, hence the sorting. Both names come again among the
  // words, as a starter and a word are separate entries.
  expect(labels.slice(0, 2).sort()).toEqual(['useEffect', 'useState']);
  expect(labels.slice(2, 7)).toEqual(['useCallback', 'useEffect', 'useMemo', 'useRef', 'useState']);

  await open('a.html');
  await click();
  await keyboard.type('<html', { delay: 50 });
  await list().first().waitFor();
  await keyboard.press('Tab');
  await expect.poll(() => line()).toBe('</html>');

  // The three texts end with a word that is already whole. The list is open when Enter comes, and
  // yet the text has to stay as it is and the `1` has to get a line of its own.
  const whole: Record<string, string> = {
    'a.js': 'let fn, call = fn',
    'a.py': 'import json',
    'a.go': 'return err',
  };
  for (const [name, text] of Object.entries(whole)) {
    await open(name);
    await click();
    await keyboard.press('Control+a');
    await keyboard.type(text, { delay: 50 });
    await list().first().waitFor();
    await keyboard.press('Enter');
    await keyboard.type('1');
    await expect.poll(lines).toEqual([text, '1']);
  }

  // `a.go` is still in front, with the `1` as its last line. Here Tab takes the starter for `err`,
  // while Enter behind the same word only ended the line.
  await keyboard.press('Enter');
  await keyboard.type('err', { delay: 50 });
  await list().first().waitFor();
  await keyboard.press('Tab');
  await expect.poll(lines).toContain('if err != nil {');
});

test('behind the first word of a JSON value the arrows lead to the next line, and names are offered', async () => {
  const before = '{\n  "save": { "text": "Rechnung speichern" },\n  "print": { "text": "" }\n}\n';
  await start({ 'de.json': before });
  const { keyboard } = app.page;
  await open('de.json');
  await click();
  for (const key of ['Control+Home', 'ArrowDown', 'ArrowDown', 'End', 'ArrowLeft', 'ArrowLeft', 'ArrowLeft'])
    await keyboard.press(key);
  await keyboard.type('Rechnung spei', { delay: 100 });
  await keyboard.press('ArrowUp');
  await keyboard.type('X');
  await expect.poll(async () => (await lines())[1]).toContain('X');
  expect((await lines())[2]).toBe('"print": { "text": "Rechnung spei" }');
  await keyboard.press('End');
  await keyboard.press('Enter');
  await keyboard.type('"pri', { delay: 100 });
  await list().first().waitFor();
});

test('a sentence between tags or in a template ends with Enter, whatever letters its last word has', async () => {
  const before = '/** inDenWarenkorb, EUR */\nconst page = (\n  ';
  await start({ 'shop.jsx': before, 'page.html': '<p>\n', 'words.js': 'const inDenWarenkorb = "EUR";\n' });
  const { keyboard } = app.page;
  // Opened first, so that `inDenWarenkorb` and `EUR` are words of an open file while the sentences
  // are typed.
  await open('words.js');
  for (const [name, opening] of Object.entries({ 'shop.jsx': '<p>', 'page.html': '' })) {
    await open(name);
    await click();
    // Put in at once, as a `<p>` typed key by key could bring its closing tag along. `page.html`
    // has its tag already and gets nothing.
    await keyboard.insertText(opening);
    // `in` begins `inDenWarenkorb`, the letters of `er` stand in `EUR` in this order, and ß, ö and
    // € lie outside of a to z, where a word could be cut: of `Größe` just an `e` would be left.
    for (const text of ['Viel Spaß', 'Lampen in', 'Hier ist er', 'Preis in €', 'Größe']) {
      await keyboard.type(text, { delay: 50 });
      // As long as a list takes to come where there is one.
      await app.page.waitForTimeout(300);
      await keyboard.press('Enter');
      await expect.poll(async () => (await lines()).at(-1)).toBe('');
      // The first sentence in `shop.jsx` stands on the line of the opening tag, as `<p>Viel Spaß`,
      // so the tag is taken off before comparing.
      expect((await lines()).at(-2)?.replace('<p>', '')).toBe(text);
    }
  }
  // In a string the arrows lead on, too, from its second word on.
  await open('shop.jsx');
  await click();
  await keyboard.press('Control+a');
  await keyboard.type("note('Viel inDen", { delay: 50 });
  await app.page.waitForTimeout(300);
  // From the first line the arrow leads to its very beginning, so the `!` lands in front of
  // `note`. With a list in the way it would land behind `inDen`. The closing mark and bracket in
  // the result were not typed.
  await keyboard.press('ArrowUp');
  await keyboard.type('!');
  await expect.poll(lines).toEqual(["!note('Viel inDen')"]);
  // Beside a word that has such a letter the whole word is offered, and taken.
  await open('words.js');
  await click();
  await keyboard.type('const Möbelhaus = 1;\nMöb', { delay: 50 });
  await list().getByText('Möbelhaus').first().waitFor();
  await keyboard.press('Tab');
  await expect.poll(async () => (await lines()).at(-1)).toBe('Möbelhaus');
});

test('the arrows move through sentences whatever their words begin with, and Ctrl+Space still offers some', async () => {
  await start({ 'a.md': 'survival\n', 'b.tex': 'survival\n', 'c.py': '"""survival\n' });
  const { keyboard } = app.page;
  // `surviv` begins the `survival` that stands in the same file, so there would be a word to
  // offer. In `c.py` the quotation marks are never closed, which makes what follows a text, too.
  for (const name of ['a.md', 'b.tex', 'c.py']) {
    await open(name);
    await click();
    await keyboard.type('one\nsurviv', { delay: 50 });
    // As long as a list takes to come where there is one.
    await app.page.waitForTimeout(500);
    // `one` is shorter than `surviv`, so the cursor comes to stand at its end and the `!` makes
    // `one!`.
    await keyboard.press('ArrowUp');
    await keyboard.type('!');
    await expect.poll(async () => (await lines()).slice(1)).toEqual(['one!', 'surviv']);
    await keyboard.press('Control+End');
    await keyboard.press('Control+Space');
    await list().first().waitFor();
    // Closes the list, so that it is not in the way when the next file is opened.
    await keyboard.press('Escape');
  }
});

test('the arrows lead to the next row where somebody draws in the strings of a JSON file', async () => {
  await start({ 'a.js': 'bats(body);\n', 'level.json': '["first",\n"   ",\n"   ' });
  // `level.json` has to be opened last, since it is the one typed into; `bats` and `body` in the
  // other file begin with the `b` that follows.
  for (const name of ['a.js', 'level.json']) await open(name);
  await click();
  await app.page.keyboard.type('b');
  await app.page.waitForTimeout(500);
  await app.page.keyboard.press('ArrowUp');
  await app.page.keyboard.type('!');
  // The cursor comes up from behind `b` into a row that ends otherwise, so the test asks just for
  // a `!` somewhere in it. The last row must be left with its `b` alone.
  await expect.poll(async () => (await lines()).slice(1)).toEqual([expect.stringContaining('!'), '"   b']);
});

test('the arrows lead on from a whole word of code, also where it stands elsewhere in other letters', async () => {
  // Both files know the word in two spellings, `raum` and `Raum`. The second one must not keep the
  // list open once the first has been typed whole.
  const words = { 'a.sql': 'SELECT raum, Raum\n', 'b.php': '<?php\n$Raum = $raum;\n' };
  await start({ ...words, 'c.rs': 'let n = name;\n' });
  for (const name of Object.keys(words)) {
    await open(name);
    await click();
    await app.page.keyboard.type('one\nra', { delay: 50 });
    await list().first().waitFor();
    await app.page.keyboard.type('um', { delay: 50 });
    // `ra` has brought the list and `um` makes the word whole, which has to close it. Pressed
    // earlier, the arrow could still meet an open list.
    await list().first().waitFor({ state: 'detached' });
    await app.page.keyboard.press('ArrowUp');
    await app.page.keyboard.type('!');
    await expect.poll(async () => (await lines()).slice(-2)).toEqual(['one!', 'raum']);
  }
  // Longer ones are offered still.
  await open('c.rs');
  await click();
  await app.page.keyboard.type('o\nn', { delay: 50 });
  await list().first().waitFor();
  // The list is open now, since `name` goes on from `n`. The arrow has to leave it all the same
  // and reach the `o` above, which gives `o!`.
  await app.page.keyboard.press('ArrowUp');
  await app.page.keyboard.type('!');
  await expect.poll(async () => (await lines()).slice(-2)).toEqual(['o!', 'n']);
});

test('a key in the first line that shows moves no text from under the pointer', async () => {
  await start({ 'a.py': `def f():\n${'    more\n'.repeat(200)}` });
  await open('a.py');
  await click();
  const { mouse, keyboard } = app.page;
  await app.page.locator('#editorArea .line-numbers', { hasText: '200' }).waitFor();
  const pane = (await app.page.locator('#editorArea').boundingBox())!;
  // 30 pixels below the upper edge of the pane, so the click falls on a line at the top of the
  // view, from which the editor might want to scroll.
  const [x, y] = [pane.x + 200, pane.y + 30];
  await mouse.click(x, y);
  await keyboard.type('!');
  const typed = app.page.locator('#editorArea .view-line', { hasText: '!' });
  const box = (await typed.boundingBox())!;
  // The pointer has not moved since the click. If its height still lies within the line that now
  // has the `!`, the text has not been shifted.
  expect(y).toBeGreaterThanOrEqual(box.y);
  expect(y).toBeLessThanOrEqual(box.y + box.height);
});

test('signs in a sentence stand as they were typed', async () => {
  await start({ 'a.md': '' });
  await open('a.md');
  await click();
  // The `<` is followed by a figure and begins no tag, and both kinds of brackets are closed by
  // hand. An end added by the editor would make the line longer than this text.
  const text = 'More settled (p<0.05), see [Table 1](#t1).';
  await app.page.keyboard.type(text, { delay: 20 });
  await expect.poll(() => line()).toBe(text);
});

test('a double click takes a word alone, and what is typed over a quotation takes its place', async () => {
  await start({ 'a.json': '"Part 1"', 'b.txt': '„so“', 'c.html': '  <b>so</b>' });
  await open('a.json');
  const text = app.page.locator('#editorArea .view-line span span');
  // A line has no place for a moment while it gets its colours.
  const { width, height } = await eventually(() => text.boundingBox(), 'the text');
  // The text has 8 signs, so an eighth of the width is one of them, and 6.8 lies in the right part
  // of the seventh, the `1`. A selection that took the quotation mark behind it, too, would lose
  // it to the `2`.
  await text.dblclick({ position: { x: (width / 8) * 6.8, y: height / 2 } });
  await app.page.keyboard.type('2');
  await expect.poll(() => line()).toBe('"Part 2"');

  // Around a word both marks of a pair belong, but not around what begins with one.
  await app.page.keyboard.press('Shift+ArrowLeft');
  // The `2` is selected, and a quotation mark typed over it goes on both sides: `"2"`, within the
  // marks that were there.
  await app.page.keyboard.type('"');
  await expect.poll(() => line()).toBe('"Part "2""');
  await app.page.keyboard.press('Control+A');
  // The selection now begins with a quotation mark itself. The first sign typed has to replace it
  // and not enclose it, and the last one must not be doubled.
  await app.page.keyboard.type('"All"', { delay: 20 });
  await expect.poll(() => line()).toBe('"All"');

  await open('b.txt');
  await app.page.locator('#editorArea .view-line span span').first().dblclick();
  await app.page.keyboard.type('auch');
  await expect.poll(() => line()).toBe('„auch“');

  await open('c.html');
  await click();
  // The two blanks at the beginning are selected as well and have to go; `line` does not trim, so
  // they would show. The closing tag typed by hand must not stand beside an added one.
  await app.page.keyboard.press('Control+A');
  await app.page.keyboard.type('<i>auch</i>', { delay: 20 });
  await expect.poll(() => line()).toBe('<i>auch</i>');
});

test('a bracket that begins what one writes in the place of a word closes with that', async () => {
  await start({ 'a.py': 'at = page * size' });
  await open('a.py');
  await app.page
    .locator('#editorArea .view-line')
    .getByText('page')
    .dblclick({ position: { x: 50, y: 8 } });
  // At first the bracket could be meant to enclose `page`. As the typing goes on with `page - 1)`,
  // it has to count as the beginning of a replacement, without the old word or a second bracket
  // left over.
  await app.page.keyboard.type('(page - 1)', { delay: 20 });
  await expect.poll(() => line()).toBe('at = (page - 1) * size');

  // Who goes on to another word means that alone.
  await app.page.keyboard.press('Control+Shift+ArrowLeft');
  // The selection is `1)`, which the bracket encloses as `[1)]`. Since the next keys lead to the
  // beginning of the line, that pair stays, and only `at` is replaced by `to`.
  await app.page.keyboard.type('[');
  await app.page.keyboard.press('Home');
  await app.page.keyboard.press('Control+Shift+ArrowRight');
  await app.page.keyboard.type('to');
  await expect.poll(() => line()).toBe('to = (page - [1)] * size');
});

test('Enter takes a property with its colon and an attribute with its quotation marks', async () => {
  await start({ 'a.css': '', 'a.html': '' });
  const { keyboard } = app.page;
  /** Where the language came too late for what was typed, one asks for the list. */
  const listed = async () => {
    const isListed = async () => {
      const isOpen = await app.page.locator('.suggest-widget.visible').isVisible();
      if (!isOpen) await keyboard.press('Control+Space');
      return isOpen;
    };
    // Looks at long intervals, so that a list that was asked for has two seconds to come before
    // Ctrl+Space is pressed again. The answer is from before that key, so an open list is
    // confirmed at the next look.
    await expect.poll(isListed, { interval: 2_000 }).toBe(true);
  };
  await open('a.css');
  await click();
  await keyboard.type('a {\nd', { delay: 50 });
  await listed();
  await keyboard.type('isp', { delay: 50 });
  // Enter has to write the colon and the blank, too, so that `flex` can follow at once. In the
  // page below it writes `=""` and leaves the cursor between the marks.
  await keyboard.press('Enter');
  await keyboard.type('flex');
  await expect.poll(lines).toContain('display: flex');

  await open('a.html');
  await click();
  await keyboard.type('<p c', { delay: 50 });
  await listed();
  await keyboard.type('la', { delay: 50 });
  await keyboard.press('Enter');
  await keyboard.type('hero');
  await expect.poll(lines).toContain('<p class="hero"');
});

test('where only words are offered, Enter ends the line until one has been chosen', async () => {
  await start({ 'a.py': '', 'words.js': 'const nameList = 1;' });
  await open('words.js');
  await open('a.py');
  await click();
  await app.page.keyboard.type('names = nam', { delay: 50 });
  await list().first().waitFor();
  // `nameList` from the other file fits `nam`, and the list is open. Nobody has chosen a row, so
  // the Enter that begins this text must break the line and leave `nam` alone.
  await app.page.keyboard.type('\n1');
  await expect.poll(lines).toEqual(['names = nam', '1']);
});

test('Enter takes what goes on or is a property, and replaces no word that may be new, unless somebody has chosen it', async () => {
  await start({ 'a.js': '' });
  const { keyboard } = app.page;
  const chosen = app.page.locator('.suggest-widget.visible .monaco-list-row.focused');
  await open('a.js');
  await click();
  await keyboard.type('addeventl', { delay: 50 });
  await chosen.waitFor();
  await keyboard.press('Enter');
  // The letters of `gebi` need not stand together: they are found in `getElementById`, at the
  // beginnings of its parts.
  await keyboard.type('\ndocument.gebi', { delay: 50 });
  await chosen.waitFor();
  await keyboard.press('Enter');
  await keyboard.type('\nlet names = list', { delay: 50 });
  await list().first().waitFor();
  // The list is open, but no row of it is chosen. The next text begins with an Enter, which
  // therefore ends the line and keeps `list`; `NodeList` is taken further down with Tab.
  await expect.poll(() => chosen.count()).toBe(0);
  await keyboard.type('\nnodel', { delay: 50 });
  await list().getByText('NodeList', { exact: true }).first().waitFor();
  await keyboard.press('Tab');
  await expect
    .poll(lines)
    .toEqual(['addEventListener', 'document.getElementById', 'let names = list', 'NodeList']);
});

test('what stands behind a property stays, however late the list comes', async () => {
  await start({ 'a.css': '' });
  const { page } = app;
  // A placeholder until the promise below puts its own `resolve` here, which happens at once,
  // before the route is set.
  let begin = () => {};
  const isTyped = new Promise<void>((resolve) => (begin = resolve));
  await page.route(/css\.worker/, async (route) => {
    await isTyped;
    await route.continue();
  });
  await open('a.css');
  await click();
  await page.keyboard.type('a {d', { delay: 50 });
  // Asks while the worker for CSS is still held back, so the answer belongs to a moment in which
  // only `d` stood there. Three more letters follow before `begin` lets it through.
  await page.keyboard.press('Control+Space');
  await page.keyboard.type('isp', { delay: 50 });
  begin();
  await list().first().waitFor();
  await page.keyboard.press('Enter');
  await page.keyboard.type('flex');
  // The closing brace came by itself behind the cursor. It has to outlast the late list, whose
  // entry may replace `disp` and nothing more.
  await expect.poll(lines).toEqual(['a {display: flex}']);
});

test('functions have a colour of their own, whatever they are named', async () => {
  const texts = {
    'a.ts': 'export const one = total(list.get(two), three?.map<string, Four>(five));\n',
    'b.ts':
      'const six = async (a = b(1)): Promise<number> => (a + 1), seven = (a + b).x, eight = (c) => c;\n',
    'a.py': 'one = total(list.get(two))\n',
    'a.php': '<?php one($list->total($two));\n',
  };
  await start(texts);
  const functions = () =>
    app.page.evaluate(() => {
      // The variable may be written in another form than the one in which a browser gives colours
      // back. Set as a colour of the body, it is read in the same form as that of the words and
      // can be compared as a string.
      document.body.style.outlineColor = 'var(--code-function)';
      const { outlineColor } = getComputedStyle(document.body);
      const words = [...document.querySelectorAll('#editorArea .view-line span span')];
      return words
        .filter((word) => getComputedStyle(word).color === outlineColor)
        .map((word) => word.textContent);
    });
  // Names that are called, or that hold a function, in the order of the text. `list`, `two` and
  // `Four` are missing on purpose, and so is `seven`: its value begins with a bracket like a
  // function but is a sum.
  for (const [name, found] of Object.entries({
    'a.ts': ['total', 'get', 'map'],
    'b.ts': ['six', 'b', 'eight'],
    'a.py': ['total', 'get'],
    'a.php': ['one', 'total'],
  })) {
    await open(name);
    await expect.poll(functions).toEqual(found);
  }
});

test('the colours of a long style sheet show down to its end', async () => {
  // 3000 lines with a colour in each, so that a limit on how many of them are marked would show at
  // the end, where the cursor is sent.
  await start({ 'a.css': 'p { color: #c00; }\n'.repeat(3000) });
  await open('a.css');
  await click();
  await app.page.keyboard.press('Control+End');
  await app.page.locator('#editorArea .colorpicker-color-decoration').first().waitFor();
});

test('a name that the language knows and the text has is listed once', async () => {
  await start({ 'a.ts': 'export const price = async () => 1;\n', 'a.css': 'p { color: red }\n' });
  // The typed text, and the name that must come exactly once although it has two sources. The
  // second entry for `a.ts` goes on behind the first and so begins with a new line.
  for (const [name, typed, known] of [
    ['a.ts', 'pri', 'price'],
    ['a.ts', '\nasy', 'async'],
    ['a.css', 'a {\ncol', 'color'],
  ] as const) {
    await open(name);
    await click();
    await app.page.keyboard.type(typed, { delay: 50 });
    await list().first().waitFor();
    const labels = await list().locator('.label-name').allTextContents();
    expect(labels.filter((label) => label === known)).toEqual([known]);
  }
});

test('a comment that one ends by hand has one end', async () => {
  await start({ 'a.js': '', 'a.ts': '' });
  for (const name of ['a.js', 'a.ts']) {
    await open(name);
    await click();
    await app.page.keyboard.type('/** One. */\nlet a = 1;\n/** Two', { delay: 20 });
    await expect.poll(lines).toEqual(['/** One. */', 'let a = 1;', '/** Two */']);
  }
});

test('a block that one ends by hand has one end, also one around what stood there', async () => {
  // The apostrophe in `&'a str` or `It's` opens no string, and the brackets and marks in `'('` and
  // `'"'` open no block. Taken for openings, they would shift the indentation or add ends that
  // nobody typed.
  const written: Record<string, string> = {
    'a.php':
      '<?php\nfunction f($a) {\n    foreach ($a as $b) {\n        g($b);\n    }\n    $c = [\n        1\n    ];\n}\nh();',
    'a.sh': 'f() {\n  echo 1\n}\nf',
    'a.rs': `fn f<'a>(a: &'a str) {\n    a.split('(');\n    a.find('"')\n}`,
    'a.tsx': "function A() {\n  return (\n    <p>\n      {a && <b>It's {c}</b>}\n    </p>\n  );\n}\nA();",
    'a.js':
      "for (const a of b) {\n  a.on('x', function () {\n    c(a);\n  });\n  a.d(\n    1);\n}\nif (a) {\n  b();",
  };
  await start({ 'a.php': '', 'a.sh': '', 'a.rs': '', 'a.tsx': '', 'a.js': '' });
  const { keyboard } = app.page;
  // Saves anew each time it is polled, because the editor may still be changing the text after an
  // earlier save.
  const saved = async (name: string) => {
    await keyboard.press('Control+s');
    return readFileSync(join(app.home.folder, 'shop', name), 'utf8');
  };
  for (const [name, text] of Object.entries(written)) {
    await open(name);
    await click();
    // Typed without the blanks at the beginning of the lines, so the indentation in the saved file
    // is the editor's work. The closing brackets are typed, and each may be there just once.
    await keyboard.type(text.replace(/^ +/gm, ''), { delay: 20 });
    // The text for `a.js` stops inside its last block. The brace that closes it was never typed,
    // and so it is expected in addition.
    const end = name === 'a.js' ? '\n}' : '';
    await expect.poll(() => saved(name)).toBe(text + end);
  }
  await keyboard.press('Home');
  // Now the block begins in front of `b();`, which is there already. No brace may be added between
  // the two; the one typed on the next line is the end, one step in, and the outer brace stays.
  await keyboard.type('if (c) {', { delay: 20 });
  await keyboard.press('End');
  await keyboard.type('\n}', { delay: 20 });
  await expect.poll(() => saved('a.js')).toContain('if (a) {\n  if (c) {b();\n  }\n}');
});

test('a closing tag goes back to where its element began, and a method in one line has no end', async () => {
  // The slash in `a/b` does not make the tag one that closes itself, and the `>` within `<%= one
  // %>` does not end it. The last, empty entry gives the text its final line break.
  const tags = [
    '<g class="a/b">',
    '  <a href="<%= one %>">',
    '    <b>one</b>',
    '    two',
    '  </a>',
    '</g>',
    '',
  ];
  // In the page, the `<body>` within the script is text and must not be taken for the start of an
  // element. In Ruby, `def b(c = 1) = c` needs no `end`, while `def ==(d = {})` has one despite
  // its equals signs.
  const written = {
    'page.html': [
      '<!-- one -->',
      '<body>',
      '  <script>',
      '    one("<body>")',
      '  </script>',
      '</body>',
      ...tags,
    ],
    'logo.svg': tags,
    'shop.rb': [
      'class A',
      '  def b(c = 1) = c',
      '  def ==(d = {})',
      '    at "#{d}" do',
      '      e',
      '    end',
      '  end',
      'end',
      '',
    ],
  };
  await start({ 'page.html': '', 'logo.svg': '', 'shop.rb': '' });
  // `lines` is here the list of the entry and hides the helper of that name. Its lines are typed
  // trimmed, so the steps in the file come from the editor.
  for (const [name, lines] of Object.entries(written)) {
    await open(name);
    await click();
    await app.page.keyboard.type(lines.map((line) => line.trim()).join('\n'), { delay: 20 });
    await app.page.keyboard.press('Control+s');
    const path = join(app.home.folder, 'shop', name);
    await expect.poll(() => readFileSync(path, 'utf8')).toBe(lines.join('\n'));
  }
  await open('page.html');
  await click();
  await app.page.keyboard.type('<a href="/"></a>');
  // Four steps to the left pass the four signs of `</a>`. Enter between the tags then has to put
  // the closing one on a line of its own and the `b` one step in.
  for (const key of ['ArrowLeft', 'ArrowLeft', 'ArrowLeft', 'ArrowLeft', 'Enter', 'b', 'Control+s']) {
    await app.page.keyboard.press(key);
  }
  const page = join(app.home.folder, 'shop/page.html');
  await expect.poll(() => readFileSync(page, 'utf8')).toMatch(/\n<a href="\/">\n {2}b\n<\/a>$/);
});

test('the tags of a script are indented as one types them, and commented out as such', async () => {
  const written = [
    'const list = (names) => (',
    '  <ul id="a">',
    '    {names.map((name) => (',
    '      <li',
    '        key={name}',
    '      >',
    '        <Icon />',
    '        <b>{name}</b>',
    '      </li>',
    '    ))}',
    '    <p>one</p>',
    '  </ul>',
    ')',
  ];
  await start({ 'list.jsx': '' });
  await open('list.jsx');
  await click();
  const { keyboard } = app.page;
  // Types the lines from `from` up to, but not including, `to`, without their indentation.
  const type = (from: number, to: number) =>
    keyboard.type(written.slice(from, to).join('\n').replace(/^ +/gm, ''), { delay: 20 });
  const saved = async () => {
    await keyboard.press('Control+s');
    return readFileSync(join(app.home.folder, 'shop/list.jsx'), 'utf8').split('\n');
  };
  await type(0, 9);
  // The brackets have closed by themselves.
  for (const key of ['ArrowDown', 'End', 'Enter']) await keyboard.press(key);
  // Entries 10 and 11; the last one, `)`, is there already. The cursor ends behind `</ul>`, so
  // that one ArrowUp leads to the line `<p>one</p>`.
  await type(10, 12);
  await expect.poll(saved).toEqual(written);

  await keyboard.press('ArrowUp');
  await keyboard.press('Control+/');
  await expect.poll(saved).toContain('    {/* <p>one</p> */}');
  await keyboard.press('Control+/');
  await expect.poll(saved).toEqual(written);
  // The same line, selected and commented out as a block. The result has to be the same as with
  // Ctrl+/, and a second press has to take it back, too.
  for (const key of ['Home', 'Shift+End', 'Control+Shift+A']) await keyboard.press(key);
  await expect.poll(saved).toContain('    {/* <p>one</p> */}');
  await keyboard.press('Control+Shift+A');
  await expect.poll(saved).toEqual(written);
  await keyboard.press('Control+Home');
  await keyboard.press('Control+/');
  await expect.poll(saved).toContain('// const list = (names) => (');
  await keyboard.press('End');
  // Behind `//` a tag is mere text: it gets no closing tag, and the next line has to be `next`
  // alone, neither indented nor part of the comment.
  await keyboard.type(' <b>\nnext', { delay: 20 });
  await expect.poll(saved).toContain('next');
});

test('Ctrl+/ takes a line out of a page between the code of PHP, where "//" would show', async () => {
  const lines = ['<?php', '$a = 1;', '?>', '<p>one</p>', '<?php if ($a) { ?>', '<b>two</b>'];
  await start({ 'page.php': lines.join('\n') });
  await open('page.php');
  await click();
  const saved = async () => {
    await app.page.keyboard.press('Control+s');
    return readFileSync(join(app.home.folder, 'shop/page.php'), 'utf8').split('\n');
  };
  const { keyboard } = app.page;
  // From below: the last line, then two up to `<p>one</p>`, then, with the next loop, two up to
  // `$a = 1;`. The first two stand outside of the PHP tags and get `<!-- -->`, the third stands
  // within them and gets `//`.
  for (const key of ['Control+End', 'Control+/', 'ArrowUp', 'ArrowUp', 'Control+/'])
    await keyboard.press(key);
  for (const key of ['ArrowUp', 'ArrowUp', 'Control+/']) await keyboard.press(key);
  await expect
    .poll(saved)
    .toEqual(['<?php', '// $a = 1;', '?>', '<!-- <p>one</p> -->', lines[4], '<!-- <b>two</b> -->']);
  await keyboard.press('Control+/');
  await expect.poll(saved).toContain('$a = 1;');
});

test('Ctrl+/ takes a line out of what builds and deploys a program, too', async () => {
  const files = { Makefile: 'all: build', 'main.tf': 'region = "north"' };
  await start(files);
  for (const [name, text] of Object.entries(files)) {
    await open(name);
    await click();
    await app.page.keyboard.press('Control+/');
    await app.page.keyboard.press('Control+s');
    await expect.poll(() => readFileSync(join(app.home.folder, 'shop', name), 'utf8')).toBe(`# ${text}`);
  }
});

test('Enter ends a line also while a list is on its way to the screen', async () => {
  await start({ 'page.html': '' });
  await open('page.html');
  await click();
  // Forty items at 25 milliseconds a key leave many moments in which a list is about to open. An
  // Enter that it swallowed would leave a line break missing in the file.
  const items = '<li>one</li>\n'.repeat(40);
  await app.page.keyboard.type(items, { delay: 25 });
  await app.page.keyboard.press('Control+s');
  const path = join(app.home.folder, 'shop/page.html');
  await expect.poll(() => readFileSync(path, 'utf8')).toBe(items);
});

test('a new file goes on in the steps of what is pasted into it', async () => {
  await start({ 'old.py': 'def f(x):\n    for i in range(x):\n        print(i)', 'new.py': '' });
  const { keyboard } = app.page;
  await open('old.py');
  await click();
  for (const chord of ['Control+A', 'Control+C']) await keyboard.press(chord);
  await open('new.py');
  await click();
  // The pasted text ends eight blanks in. Enter keeps these, and Backspace takes one step away,
  // which is four blanks only if the step was learnt from the paste, as `new.py` itself was empty.
  for (const chord of ['Control+V', 'Enter', 'Backspace']) await keyboard.press(chord);
  await keyboard.type('y = 1');
  const last = app.page.locator('#editorArea .view-line').last();
  // `\s` also matches the U+00A0 that the editor draws for a blank. `lines` is of no use here,
  // because it trims.
  await expect.poll(() => last.textContent()).toMatch(/^\s{4}y\s=\s1$/);
});

test('in Python what follows a "return" stands outside of its block, and a text that it begins does not', async () => {
  await start({ 'new.py': '' });
  await open('new.py');
  await click();
  // Typed without any blanks. `return 1` comes to stand at eight, and the line behind it goes back
  // to four. The second `return` opens a text that goes on, so `two` stays at four and does not go
  // back to none.
  await app.page.keyboard.type('def f(x):\nif x:\nreturn 1\nreturn """\ntwo"""');
  await app.page.keyboard.press('Control+s');
  await expect
    .poll(() => readFileSync(join(app.home.folder, 'shop/new.py'), 'utf8'))
    .toBe('def f(x):\n    if x:\n        return 1\n    return """\n    two"""');
});

test('what is pasted where Enter has indented is indented once', async () => {
  await start({ 'a.html': '<ul>\n    <li>one</li>\n</ul>' });
  const { keyboard } = app.page;
  await open('a.html');
  const row = app.page.locator('#editorArea .view-line', { hasText: 'one' }).first();
  // Three clicks select the line with its indentation and its line break.
  await row.click({ clickCount: 3 });
  await keyboard.press('Control+C');
  await row.click();
  for (const chord of ['End', 'Enter', 'Control+V']) await keyboard.press(chord);
  const item = '<li>one</li>';
  // The line break was copied as well, so an empty line remains behind the second item. Since
  // `lines` trims, the indentation is looked at separately: four blanks for both, not eight for
  // the second.
  await expect.poll(lines).toEqual(['<ul>', item, item, '', '</ul>']);
  const indents = () => row.page().locator('#editorArea .view-line', { hasText: 'one' }).allTextContents();
  expect(await indents()).toEqual(
    [`    ${item}`, `    ${item}`].map((text) => text.replaceAll(' ', '\u00a0')),
  );
  // One step back takes out the whole paste, its indentation included, and leaves the line that
  // Enter had made.
  await keyboard.press('Control+Z');
  await expect.poll(lines).toEqual(['<ul>', item, '', '</ul>']);
});

test('a new file goes on in the steps of another that is open, and what is typed over all of it stands alone', async () => {
  await start({ 'old.js': 'if (a) {\n    b();\n}\n', 'new.js': '' });
  const { keyboard } = app.page;
  // Gives back no text but the beginning of an expectation: the caller adds the matcher and has to
  // await it.
  const saved = (name: string) => {
    const path = join(app.home.folder, 'shop', name);
    return expect.poll(() => readFileSync(path, 'utf8'));
  };
  await open('old.js');
  // The file has to be there with its four blanks before the other is opened, which has no text to
  // learn a step from.
  await app.page.locator('#editorArea .view-line', { hasText: 'b();' }).waitFor();
  await open('new.js');
  await click();
  for (const chord of ['Tab', 'x', 'Control+s']) await keyboard.press(chord);
  await saved('new.js').toBe('    x');
  await open('old.js');
  await click();
  // The old text began at no indentation and had steps within; neither a blank nor a line break of
  // it may be left around the `x`.
  for (const chord of ['Control+a', 'x', 'Control+s']) await keyboard.press(chord);
  await saved('old.js').toBe('x');
});

test('Tab writes in a new file what its language wants', async () => {
  await start({
    Makefile: '',
    'new.tsv': '',
    'new.py': '',
    'data.txt': 'temperature 1\n',
    'rooms.txt': 'room\tbeds\n',
  });
  const { keyboard } = app.page;
  // Expects the file to be open already and empty, since the whole of it is compared: one step and
  // an `x`.
  const begin = async (name: string, step: string) => {
    await click();
    await keyboard.press('Tab');
    await keyboard.type('x');
    await keyboard.press('Control+s');
    const path = join(app.home.folder, 'shop', name);
    await expect.poll(() => readFileSync(path, 'utf8')).toBe(`${step}x`);
  };
  await open('Makefile');
  await begin('Makefile', '\t');
  await open('new.tsv');
  await begin('new.tsv', '\t');
  await open('new.py');
  await begin('new.py', '    ');
  // It separates columns there, whatever words begin like that.
  await open('data.txt');
  await click();
  await keyboard.press('Control+End');
  await keyboard.type('temp');
  // Time for a list with `temperature` to come, which Tab would then take. Expected are blanks
  // between `temp` and `2` instead.
  await app.page.waitForTimeout(500);
  await keyboard.press('Tab');
  await keyboard.type('2');
  await expect.poll(async () => (await lines()).at(-1)).toMatch(/^temp +2$/);
  await open('rooms.txt');
  await click();
  // The first line has a tab between its columns, so Tab has to write one here as well, although
  // the name ends in `.txt` like the file before.
  for (const chord of ['Control+End', '7', 'Tab', '2', 'Control+s']) await keyboard.press(chord);
  const table = join(app.home.folder, 'shop', 'rooms.txt');
  await expect.poll(() => readFileSync(table, 'utf8')).toBe('room\tbeds\n7\t2');

  const shown = app.page.locator('.editor-tab[aria-selected="true"]');
  await keyboard.press('Control+n');
  await shown.getByText('Untitled').waitFor();
  await keyboard.press('Control+s');
  await app.page.getByRole('combobox', { name: 'Path' }).waitFor();
  // Until now the file had no name that could tell its language. From here on it is Python, and
  // `begin` checks that Tab follows suit.
  await keyboard.type('late.py\n');
  await shown.getByText('late.py').waitFor();
  await begin('late.py', '    ');
});

test('in prose an Enter ends the line, whatever words others know', async () => {
  await start({ 'a.js': 'const onError = 1;\n', 'notes.md': '' });
  await open('a.js');
  await open('notes.md');
  await click();
  // `one` is also how `onError` in the other file begins, if case is left aside, so a list would
  // have something to offer.
  await app.page.keyboard.type('- one', { delay: 50 });
  // As long as a list takes to come where there is one.
  await app.page.waitForTimeout(500);
  await app.page.keyboard.press('Enter');
  await expect.poll(() => line()).toBe('');
  expect(await app.page.locator('#editorArea .view-line').first().textContent()).toBe('-\u00a0one');
});

test('ghost text comes after a pause, to the editor in which one types, and Tab takes it', async () => {
  const platform = await startPlatform();
  const generate = 'sorvik/generate';
  // Sets an answer for the platform to give, after `delay` milliseconds. It has to be called
  // before the pause in typing that leads to the request.
  const suggest = (code: string, delay = 0) => platform.script(generate, { ...json({ code }), delay });
  const ghost = async (pane: string) =>
    (await app.page.locator(`${pane} .ghost-text-decoration`).allTextContents()).join('');
  try {
    const guests = `[${Array(60).fill('{ "name": "Ada" }').join(',\n')}]`;
    const texts = { 'guests.json': guests, 'diary.md': '', '.gitignore': 'own.ts\n' };
    // `own.ts` is named in `.gitignore`, `guests.json` holds 60 records and `.env` is there for
    // secrets. With the repository made below, these are the files in which typing must send
    // nothing.
    await start(
      { 'a.ts': '', 'b.ts': '', 'own.ts': '', '.env': '', ...texts },
      { env: { KUV_IDE_APP_URL: platform.url, KUV_IDE_USER_UUID: 'ada' } },
    );
    gitAt(join(app.home.folder, 'shop'))('init', '-q');
    const { keyboard } = app.page;
    await open('a.ts');
    await keyboard.press('Control+\\');
    // `a.ts` now stands on both sides, and the typing goes to the second. The text may show there
    // alone, although the first side has the same file.
    await click('#editorAreaSecondary');
    // Meant for the request after the first pause. As typing goes on before its 1.5 seconds are
    // over, it is out of date when it comes, and the second answer has to show in its place.
    suggest('old()', 1500);
    suggest('42+read();');
    await keyboard.type('const DB_PASSWORD = "hunter2";\nconst a = ');
    await expect.poll(() => platform.requests(generate).length).toBe(1);
    await keyboard.type('b + ');
    await expect.poll(() => ghost('#editorAreaSecondary')).toEqual('42+read();');
    expect(await ghost('#editorArea')).toEqual('');
    const [first] = platform.requests(generate);
    expect((first!.body as { prompt: string }).prompt).toContain('DB_PASSWORD = "[REDACTED]"');
    // By now `old()` would have arrived as well. The Tab further down shows that it has not pushed
    // out the newer text.
    await app.page.waitForTimeout(1500);
    // Who types the first sign of it has read it, however the next pause comes. For a figure no words are offered.
    await keyboard.type('4');
    await app.page.waitForTimeout(850);
    await keyboard.press('Tab');
    // The `4` typed by hand is the first sign of the suggestion, so Tab adds what follows it, and
    // there is one `42`, not `442`.
    await expect.poll(() => line('#editorAreaSecondary')).toBe('const a = b + 42+read();');

    // Who indents in the moment in which it comes has not read it.
    await keyboard.type('\n');
    suggest('unread()');
    // Runs in the page and looks once per frame, so that the Tab comes in the very moment in which
    // the text is first drawn. A key sent from the test would arrive later. The line must then
    // hold nothing but indentation.
    await app.page.evaluate(() => {
      const look = () =>
        document.querySelector('#editorAreaSecondary .ghost-text-decoration')
          ? document.activeElement!.dispatchEvent(
              new KeyboardEvent('keydown', {
                key: 'Tab',
                code: 'Tab',
                keyCode: 9,
                bubbles: true,
                cancelable: true,
              }),
            )
          : requestAnimationFrame(look);
      look();
    });
    await expect.poll(() => line('#editorAreaSecondary')).toMatch(/^\s+$/);

    // an answer that comes while the person is elsewhere leaves them there
    const asked = platform.requests(generate).length;
    // Half a second is enough for the test to see the request and to move to the prompt with
    // Ctrl+L before the answer is there.
    suggest('late()', 500);
    await keyboard.type('\nconst c = ');
    await expect.poll(() => platform.requests(generate).length).toBe(asked + 1);
    await keyboard.press('Control+l');
    await expect.poll(() => ghost('#editorAreaSecondary')).toEqual('late()');
    expect(await app.page.evaluate(() => document.activeElement?.id)).toBe('aiPromptInput');

    await open('guests.json');
    await click('#editorAreaSecondary');
    await keyboard.press('Control+End');
    await keyboard.type(' ');
    // The second's wait, here and in the next three files, lets the pause pass after which a
    // request would have gone out. The count is compared once, after the last of them.
    await app.page.waitForTimeout(1000);
    await open('.env');
    await click('#editorAreaSecondary');
    await keyboard.type('TOKEN=one-two-three');
    await app.page.waitForTimeout(1000);
    await keyboard.press('Control+Alt+.');
    await app.page.getByText('No ghost suggestion here').waitFor();
    await open('diary.md');
    await click('#editorAreaSecondary');
    await keyboard.type('Today I met ');
    await app.page.waitForTimeout(1000);
    await open('own.ts');
    await click('#editorAreaSecondary');
    await keyboard.type('const host = ');
    await app.page.waitForTimeout(1000);
    await open('diary.md');
    await click('#editorAreaSecondary');
    await keyboard.press('Control+End');
    // Still the one for `const c`: neither the records, the `.env`, the diary nor the ignored file
    // has led to another.
    expect(platform.requests(generate).length).toBe(asked + 1);
    suggest('friends');
    // Asked for by hand, the diary gets its suggestion, which a pause alone did not bring. Asked a
    // second time, the new text replaces the old one.
    await keyboard.press('Control+Alt+.');
    await expect.poll(() => ghost('#editorAreaSecondary')).toEqual('friends');
    suggest('neighbours');
    await keyboard.press('Control+Alt+.');
    await expect.poll(() => ghost('#editorAreaSecondary')).toEqual('neighbours');
    // What is taken stands in view, whole.
    suggest(`${'one = 1;\n'.repeat(70)}last = 2;`);
    await keyboard.press('Control+Alt+.');
    await expect.poll(() => ghost('#editorAreaSecondary')).toContain('one');
    // A Tab in the moment in which the text appears would count as indentation, as shown above.
    await app.page.waitForTimeout(300);
    await keyboard.press('Tab');
    await app.page.locator('#editorAreaSecondary').getByText('last = 2;').waitFor();

    // Whoever goes on to their notes has typed nothing there, and what another program writes nobody has.
    const before = platform.requests(generate).length;
    await open('a.ts');
    await click('#editorAreaSecondary');
    await keyboard.press('Control+End');
    await keyboard.type(';');
    // Follows the `;` at once, so the pause that it began ends in another file, whose text must
    // not go out in its place.
    await open('diary.md');
    await click('#editorAreaSecondary');
    await app.page.waitForTimeout(1500);
    await open('b.ts');
    await click('#editorAreaSecondary');
    app.home.write('shop/b.ts', 'const seats = 2;');
    await expect.poll(() => line('#editorAreaSecondary')).toBe('const seats = 2;');
    await app.page.waitForTimeout(1500);
    // A request for `a.ts` would be in order here, so the test looks at what was sent and not at
    // how often.
    const since = platform.requests(generate).slice(before);
    expect(JSON.stringify(since.map(({ body }) => body))).not.toMatch(/Today I met|seats/);

    // Whoever tells git to leave a file out means what they type from now on, too.
    await open('a.ts');
    await click('#editorAreaSecondary');
    await keyboard.press('Control+End');
    app.home.write('shop/.gitignore', '*.ts\n');
    await app.page.waitForTimeout(1500);
    // Taken after the wait, so that a request begun earlier is counted already and not mistaken
    // for one about the salary.
    const sent = platform.requests(generate).length;
    await keyboard.type('\nconst salary = ');
    await app.page.waitForTimeout(1500);
    expect(platform.requests(generate).length).toBe(sent);
  } finally {
    // Also when an expectation above has failed; `afterEach` closes the app but knows nothing of
    // the platform.
    await platform.close();
  }
});

test('before somebody has signed in, nothing of what they write is sent', async () => {
  const platform = await startPlatform();
  // The address is given but no user, unlike in the test before. The typing and the pause are of
  // the kind that led to a request there.
  await start({ 'a.ts': '' }, { env: { KUV_IDE_APP_URL: platform.url } });
  await open('a.ts');
  await click();
  await app.page.keyboard.type('const a = 1;\nconst b = ');
  await app.page.waitForTimeout(1500);
  expect(platform.requests('sorvik/generate')).toEqual([]);
  await platform.close();
});

test('the word below the mouse is a link only while Ctrl is held, also where a chord leads away', async () => {
  await start({ 'a.js': 'function greet() {}\ngreet();\n' });
  const { keyboard, mouse } = app.page;
  await open('a.js');
  const links = app.page.locator('.goto-definition-link');
  for (const chord of ['k', 'l']) {
    await click();
    const word = (await app.page.locator('#editorArea .view-line').nth(1).boundingBox())!;
    // Several small steps, as a hand would move the mouse, to a point within `greet` on the second
    // line.
    await mouse.move(word.x + 10, word.y + 8, { steps: 3 });
    await keyboard.down('Control');
    await links.waitFor();
    await keyboard.press(chord);
    // The chord may have taken the focus out of the editor, which then does not hear that Ctrl is
    // let go. The link has to vanish all the same.
    await keyboard.up('Control');
    await expect.poll(() => links.count(), { message: chord }).toBe(0);
  }
});
