/** Someone types without pause, whatever else happens, and gets every character back. */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { type App, aSecondLater, startApp } from './app.ts';

/**
 * Types into the app with real key presses while saves, renames, splits, slow loading, other
 * programs' writes and killed processes get in the way, then compares the text in the editor or on
 * the disk with what was typed. Each test starts its own app through start, which lists it here
 * for closing afterwards. The helpers work the tree and the tabs as a user would and wait until
 * the app has followed, since keys pressed too early would land elsewhere. Tests of a restart end
 * the first host, then start a second app on the same home folder and look for the text there.
 */
const apps: App[] = [];
const start = async (options: Parameters<typeof startApp>[0]) => {
  const app = await startApp(options);
  // It is listed before the wait, so that an app whose workbench does not come is closed too.
  apps.push(app);
  await app.page.locator('.workbench').waitFor();
  return app;
};
afterEach(async () => {
  // splice(0) empties the list as it hands over its members, so the next test begins with none.
  // The app started last closes first, before the one whose home it may share.
  for (const app of apps.splice(0).reverse()) await app.close();
});

const openFolder = async ({ page, home }: App, name: string) => {
  const folderPath = join(home.folder, name);
  await page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  await page.locator('.sidebar-section').getByText(name, { exact: true }).first().waitFor();
};
const inTree = ({ page }: App, name: string) => page.getByRole('treeitem', { name, exact: true });
/**
 * The label is the name alone or the name with ', unsaved'. The pattern is tied to both ends, so
 * that 'a.ts' does not find 'a.tsx'.
 */
const tab = ({ page }: App, name: string) =>
  page.getByRole('tab', { name: new RegExp(`^${name}(, unsaved)?$`) });
/**
 * Leaves the cursor at the end of the text, so what a test types next is appended: 'pple' makes
 * 'apple' of 'a'. The wait for the selected tab comes before the click, which would otherwise hit
 * the text of the file shown before.
 */
const openFile = async (app: App, name: string) => {
  await inTree(app, name).click();
  await expect.poll(() => tab(app, name).getAttribute('aria-selected')).toBe('true');
  await app.page.locator('#editorArea .view-lines').click();
  await app.page.keyboard.press('Control+End');
};
const renameInTree = async (app: App, name: string, to: string) => {
  await inTree(app, name).click({ button: 'right' });
  await app.page.getByRole('menuitem', { name: 'Rename' }).click();
  await app.page.getByRole('dialog').getByRole('textbox').fill(to);
  await app.page.keyboard.press('Enter');
};
/**
 * Reads the disk once and does not wait. Callers first wait for isSaved, or poll, because a save
 * may still be under way.
 */
const read = ({ home }: App, path: string) => readFileSync(join(home.folder, path), 'utf8');
const isSaved = (app: App, name: string) =>
  expect.poll(() => tab(app, name).getAttribute('aria-label')).toBe(name);

test('while saving, changing tabs, splitting, renaming and switching folders', async () => {
  const app = await start({ files: { 'shop/a.txt': '', 'shop/b.txt': '', 'other/c.txt': '' } });
  const { keyboard } = app.page;
  await openFolder(app, 'shop');
  await openFile(app, 'a.txt');

  await keyboard.type('saved ');
  await keyboard.press('Control+s');
  // No wait stands between the save and these keys, so they arrive while it may still run. 'twice
  // ' comes after the last save and stays unsaved through the split, the renaming and the change
  // of folder.
  await keyboard.type('while saving ');
  await keyboard.press('Control+s');
  await keyboard.type('twice ');
  await openFile(app, 'b.txt');
  await keyboard.type('another tab ');

  // the same file in both panes, typed into in turn
  await keyboard.press('Control+\\');
  await tab(app, 'a.txt').click({ modifiers: ['Shift'] });
  await app.page.locator('#editorArea .view-lines').click();
  await tab(app, 'a.txt').click();
  await app.page.locator('#editorAreaSecondary .view-lines').click();
  // Both halves show one text, so the end has moved since this half last had the cursor. Going
  // there anew puts 'right ' and then 'left ' in the order in which they were typed.
  await keyboard.press('Control+End');
  await keyboard.type('right ');
  await app.page.locator('#editorArea .view-lines').click();
  await keyboard.press('Control+End');
  await keyboard.type('left ');

  await renameInTree(app, 'a.txt', 'renamed.txt');
  await openFile(app, 'renamed.txt');
  await keyboard.type('renamed ');

  await openFolder(app, 'other');
  await expect.poll(() => app.page.getByRole('tab').count()).toBe(0);
  await openFolder(app, 'shop');
  for (const name of ['renamed.txt', 'b.txt']) {
    // Nothing was saved before the folder changed, so both texts have to come back with their
    // mark. Only the save below brings them to the disk.
    await expect.poll(() => tab(app, name).getAttribute('aria-label')).toBe(`${name}, unsaved`);
  }
  await app.page.locator('#editorArea .view-lines').click();
  await keyboard.press('Control+Alt+s');
  await isSaved(app, 'renamed.txt');
  await isSaved(app, 'b.txt');
  expect(read(app, 'shop/renamed.txt')).toBe('saved while saving twice right left renamed ');
  expect(read(app, 'shop/b.txt')).toBe('another tab ');
});

test('in the half of a split in which one was, also after a restart', async () => {
  const app = await start({ files: { 'shop/a.txt': '' } });
  const { keyboard } = app.page;
  const inRightHalf = app.page.locator('#editorAreaSecondary .monaco-editor.focused');
  await openFolder(app, 'shop');
  await openFile(app, 'a.txt');
  await keyboard.press('Control+\\');
  await inRightHalf.waitFor();
  await app.page.reload();
  await openFolder(app, 'shop');
  await inRightHalf.waitFor();
});

test('from the first key in a new file, also while the editor still loads', async () => {
  const app = await start({ files: { 'shop/a.txt': '' } });
  // Holds the editor's script back for 700 ms, so that the first keys come before there is an
  // editor. The page has loaded once already, and the route acts only on later requests, hence the
  // reload.
  await app.page.route('**/component-*.js', async (route) => {
    await app.page.waitForTimeout(700);
    await route.continue();
  });
  await app.page.reload();
  await openFolder(app, 'shop');
  await app.page.keyboard.press('Control+n');
  await app.page.keyboard.type('early ');
  await app.page.locator('#editorArea .view-lines').getByText('early').waitFor();
  // The space typed after 'early' has to survive the change to the real editor, or this would make
  // 'earlybird'.
  await app.page.keyboard.type('bird');
  await app.page.locator('#editorArea').getByText('early bird').waitFor();
  await app.page.keyboard.press('Control+n');
  await app.page.keyboard.type('another');
  await app.page.locator('#editorArea').getByText('another').waitFor();
});

test('each in its file, the one opened last in front, where the editor loads meanwhile', async () => {
  const app = await start({ files: { 'shop/a.txt': 'a', 'shop/b.txt': 'b' } });
  const { keyboard } = app.page;
  let load = () => {};
  // The function given to a promise runs at once, so load is already the real resolver when the
  // test calls it. Until then the script's request hangs, and both files are opened, typed into
  // and told to save without an editor.
  const isDue = new Promise<void>((resolve) => {
    load = resolve;
  });
  await app.page.route('**/component-*.js', async (route) => {
    await isDue;
    await route.continue();
  });
  await app.page.reload();
  await openFolder(app, 'shop');
  for (const name of ['a.txt', 'b.txt']) {
    await keyboard.press('Control+p');
    await keyboard.type(name);
    await keyboard.press('Enter');
    await app.page.locator('.editor-tab', { hasText: name }).waitFor();
    await keyboard.type(`in ${name}, `);
    await keyboard.press('Control+s');
  }
  load();
  await expect
    .poll(() => ['a.txt', 'b.txt'].map((name) => read(app, `shop/${name}`)))
    .toEqual(['in a.txt, a', 'in b.txt, b']);
  // The cursor has to stand behind what was typed early: 'in b.txt, ' and 'on' before the old 'b'
  // give 'in b.txt, onb'.
  await keyboard.type('on');
  await app.page.locator('#editorArea').getByText('in b.txt, onb').waitFor();
});

test('under a new name that is typed before the language is there', async () => {
  const app = await start({ files: { 'shop/a.ts': 'let one' } });
  await app.page.route('**/tsMode-*.js', async (route) => {
    await app.page.waitForTimeout(1000);
    await route.continue();
  });
  await openFolder(app, 'shop');
  await openFile(app, 'a.ts');
  // F2 asks for a new name while the language is held back. 'two' and Enter belong to that name,
  // the second End and 'x' to the text: 'let one' becomes 'let two', then 'let twox'. If the keys
  // went straight to the text, the old name would remain.
  for (const key of ['End', 'F2', 't', 'w', 'o', 'Enter', 'End', 'x']) {
    await app.page.keyboard.press(key);
  }
  // The editor draws a space as a non-breaking one, which \s matches and a plain space would not.
  await expect.poll(() => app.page.locator('#editorArea .view-lines').textContent()).toMatch(/^let\stwox$/);
});

test('under a new name, when one is in another file before the language is there', async () => {
  const app = await start({ files: { 'shop/a.ts': 'let one', 'shop/b.txt': '' } });
  await app.page.route('**/tsMode-*.js', async (route) => {
    await app.page.waitForTimeout(1000);
    await route.continue();
  });
  await openFolder(app, 'shop');
  await openFile(app, 'a.ts');
  // The spread strings become single keys. The save of all files at the end comes while the new
  // name is still pending, so b.txt gets 'here' at once, and a.ts changes only afterwards.
  for (const key of ['F2', ...'two', 'Enter', 'Control+p', ...'b.txt', 'Enter', ...'here', 'Control+Alt+s']) {
    await app.page.keyboard.press(key);
  }
  await expect.poll(() => read(app, 'shop/b.txt')).toBe('here');
  // The late rename reaches a file that is no longer in front and leaves it unsaved, so it takes a
  // second save to bring 'let two' to the disk.
  await expect.poll(() => tab(app, 'a.ts').getAttribute('aria-label')).toBe('a.ts, unsaved');
  await app.page.keyboard.press('Control+Alt+s');
  await expect.poll(() => read(app, 'shop/a.ts')).toBe('let two');
});

test('with undo inside each file, also behind a revert', async () => {
  const app = await start({ files: { 'shop/a.txt': 'a', 'shop/b.txt': 'b', 'shop/smile.txt': '😀' } });
  const { keyboard } = app.page;
  const text = () => app.page.locator('#editorArea .view-lines').textContent();
  await openFolder(app, 'shop');
  await openFile(app, 'a.txt');
  await keyboard.type('pple');
  await openFile(app, 'b.txt');
  // Nothing was typed in b.txt yet, so these three have nothing to take back. They must not reach
  // into a.txt either, whose 'apple' is looked for below.
  for (let step = 0; step < 3; step++) await keyboard.press('Control+z');
  await expect.poll(text).toBe('b');

  await keyboard.type('ed');
  await keyboard.press('Control+s');
  await isSaved(app, 'b.txt');
  await keyboard.type('by mistake');
  // 'by mistake' goes back in two steps. A step that reached across the save would take 'ed' along
  // and leave 'b'.
  await keyboard.press('Control+z');
  await keyboard.press('Control+z');
  await expect.poll(text, { message: 'as it was saved' }).toBe('bed');

  await openFile(app, 'a.txt');
  await app.page.getByRole('menubar').getByText('File', { exact: true }).click();
  await app.page.getByRole('menuitem', { name: 'Revert File' }).click();
  await expect.poll(text).toBe('a');
  await app.page.locator('#editorArea .view-lines').click();
  // The revert is itself a step that can be undone. The disk still holds 'a', so the text that
  // comes back counts as unsaved again.
  await keyboard.press('Control+z');
  await expect.poll(text).toBe('apple');
  await expect.poll(() => tab(app, 'a.txt').getAttribute('aria-label')).toBe('a.txt, unsaved');

  // these two begin with the same half
  await openFile(app, 'smile.txt');
  // In UTF-16 the two are D83D DE00 and D83D DE01. A revert that exchanged only the unit that
  // differs would cut a pair in two.
  await keyboard.press('Backspace');
  await keyboard.insertText('😁');
  await app.page.getByRole('menubar').getByText('File', { exact: true }).click();
  await app.page.getByRole('menuitem', { name: 'Revert File' }).click();
  await expect.poll(text).toBe('😀');
});

test('in the right half of a split, which closes without the left one', async () => {
  const app = await start({ files: { 'shop/a.txt': 'a', 'shop/b.txt': 'b' } });
  await openFolder(app, 'shop');
  await openFile(app, 'b.txt');
  await openFile(app, 'a.txt');
  const right = app.page.locator('#editorAreaSecondary .view-lines');
  const names = () => app.page.locator('.editor-tab .file-name').allTextContents();
  const closeRight = async () => {
    await right.click();
    await app.page.keyboard.press('Control+w');
    await right.waitFor({ state: 'detached' });
  };
  await app.page.keyboard.press('Control+\\');
  await closeRight();
  // Both halves showed a.txt, so closing the right one takes no tab away.
  expect(await names()).toEqual(['b.txt', 'a.txt']);
  await app.page.keyboard.press('Control+\\');
  await tab(app, 'b.txt').click({ modifiers: ['Shift'] });
  await closeRight();
  // Here the right half alone showed b.txt, so its tab goes with it.
  expect(await names()).toEqual(['a.txt']);
  // one goes on in the new half: a click in the tree shows its file there
  await app.page.keyboard.press('Control+\\');
  await right.waitFor();
  await inTree(app, 'b.txt').click();
  await expect.poll(() => right.textContent()).toBe('b');
  const left = app.page.locator('#editorArea .view-lines');
  expect(await left.textContent()).toBe('a');
  // and in the one that stays
  await right.click();
  // The same key now takes the split away. The left half changes from a.txt to b.txt, and the next
  // letter goes there: 'bb', on whichever side of the old 'b' the cursor stands.
  await app.page.keyboard.press('Control+\\');
  await app.page.keyboard.type('b');
  await expect.poll(() => left.textContent()).toBe('bb');
});

test('into the next file, opened in the right half while the one there closes', async () => {
  const names = ['a.txt', 'b.txt', 'open.txt', 'new.txt'];
  // Each file holds its own name as its text, so the content of a half tells which file it shows.
  const app = await start({ files: Object.fromEntries(names.map((name) => [`shop/${name}`, name])) });
  const { page, host } = app;
  await openFolder(app, 'shop');
  for (const name of ['open.txt', 'a.txt']) await openFile(app, name);
  const [left, right] = ['#editorArea', '#editorAreaSecondary'].map((id) =>
    page.locator(`${id} .view-lines`),
  );
  // open.txt has a tab already and is expected in the right half, where one was; new.txt has none
  // yet and is expected in the left.
  for (const [next, half] of [
    ['open.txt', right!],
    ['new.txt', left!],
  ] as const) {
    if (!(await right!.isVisible())) await page.keyboard.press('Control+\\');
    await right!.click();
    await inTree(app, 'b.txt').click();
    await expect.poll(() => right!.textContent()).toContain('b.txt');
    await right!.click();
    // Makes b.txt unsaved, so that the save has something to write and the closing has something
    // to wait for.
    await page.keyboard.type('!');
    // The drive is slow.
    host.process.kill('SIGSTOP');
    // The stopped host can answer none of this, so saving, closing, choosing the next file and the
    // first word all pile up before SIGCONT lets it go on. The word must then be in the chosen
    // file, not in the one that closes.
    for (const key of ['Control+s', 'Control+w', 'Control+p']) await page.keyboard.press(key);
    await page.keyboard.type(next);
    await page.keyboard.press('Enter');
    await page.keyboard.type('Into ');
    host.process.kill('SIGCONT');
    await tab(app, 'b.txt').waitFor({ state: 'detached' });
    await half.getByText('Into').waitFor();
    expect(await half.textContent()).toContain(next);
  }
});

test('beside a wider half, which takes no more of a narrower window than its share', async () => {
  const app = await start({ files: { 'shop/a.txt': 'a' } });
  await openFolder(app, 'shop');
  await openFile(app, 'a.txt');
  await app.page.keyboard.press('Control+\\');
  const line = app.page.getByRole('separator', { name: 'Width of the right editor' });
  for (let step = 0; step < 5; step++) await line.press('Shift+ArrowLeft');
  // The right half's part of both widths in percent: 300 and 500 pixels give 62.5.
  const share = async () => {
    const widths = await app.page.locator('.pane').evaluateAll((all) => all.map((pane) => pane.clientWidth));
    return (100 * widths[1]!) / (widths[0]! + widths[1]!);
  };
  const wide = await share();
  expect(wide).toBeGreaterThan(55);
  await app.page.setViewportSize({ width: 900, height: 700 });
  await expect
    .poll(() => app.page.locator('.panes').evaluate((panes) => panes.clientWidth))
    .toBeLessThan(700);
  // A half that kept its pixels would fail here: 500 of 800 are 62.5 percent, but 500 of 600 are
  // 83. The wait above makes sure that the narrower layout is there before it is measured.
  expect(Math.abs((await share()) - wide)).toBeLessThan(1);
});

test('where one comes back to the end of a long line, all lines keep their beginnings', async () => {
  const app = await start({
    files: { 'shop/long.js': `// ${'word '.repeat(200)}last\nshort;`, 'shop/b.js': 'b;' },
  });
  await openFolder(app, 'shop');
  await openFile(app, 'long.js');
  // The editor shifts its lines sideways through this style, so '0px' means that their beginnings
  // are in view.
  const left = () => app.page.locator('#editorArea .lines-content').evaluate(({ style }) => style.left);
  for (const key of ['ArrowUp', 'End']) await app.page.keyboard.press(key);
  await expect.poll(left).not.toBe('0px');
  await openFile(app, 'b.js');
  expect(await left()).toBe('0px');
  await app.page.keyboard.press('Control+Tab');
  await app.page.locator('#editorArea').getByText('short').waitFor();
  // Waits until a picture has been drawn, so that a sideways shift which comes late is noticed
  // too.
  await app.page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn))));
  expect(await left()).toBe('0px');

  // Who has searched for a word there wants to see it.
  await app.page.keyboard.press('Control+Shift+F');
  await app.page.getByLabel('Search in project').fill('last');
  await app.page.keyboard.press('Enter');
  await app.page.getByRole('option', { name: 'last' }).click();
  // 'last' stands behind a thousand characters, so here the lines have to shift for it to be seen.
  await expect.poll(left).not.toBe('0px');
});

test('while another program changes the file', async () => {
  const app = await start({ files: { 'shop/a.txt': 'a', 'shop/b.txt': 'b' } });
  const { keyboard } = app.page;
  await openFolder(app, 'shop');
  await openFile(app, 'a.txt');
  app.home.write('shop/a.txt', 'theirs ');
  // Nothing in a.txt is unsaved at this point, so the other program's text simply takes its place.
  await openFile(app, 'b.txt');
  await openFile(app, 'a.txt');
  await expect.poll(() => app.page.locator('#editorArea .view-lines').textContent()).toMatch(/theirs/);
  await keyboard.press('Control+End');
  await keyboard.type('mine ');
  // Now there is unsaved text, and the file changes just before the save. The save must not write
  // over it unasked: both versions are shown until one is chosen.
  app.home.write('shop/a.txt', 'theirs again');
  await keyboard.press('Control+s');
  await app.page.locator('.rival-text').getByText('theirs again').waitFor();
  // Typed while the question stands open, and still part of what 'Keep my text' writes.
  await keyboard.type('goes ');
  await app.page.getByRole('button', { name: 'Keep my text' }).click();
  await expect.poll(() => read(app, 'shop/a.txt')).toBe('theirs mine goes ');
  await keyboard.type('on');
  await keyboard.press('Control+s');
  await isSaved(app, 'a.txt');
  expect(read(app, 'shop/a.txt')).toBe('theirs mine goes on');
});

test('undo takes back what one has typed, not what others have written around it', async () => {
  const app = await start({ files: { 'shop/a.txt': 'one\ntwo\nthree\nfour\n' } });
  const { keyboard } = app.page;
  const text = () => app.page.locator('#editorArea .view-lines').textContent();
  await openFolder(app, 'shop');
  await openFile(app, 'a.txt');
  await keyboard.type('mine');
  app.home.write('shop/a.txt', 'ONE\ntwo\nthree\nfour\n');
  await expect.poll(text).toMatch(/ONE.*mine/);
  await keyboard.press('Control+z');
  await expect.poll(text).not.toMatch(/mine/);
  await keyboard.press('Control+y');
  await expect.poll(text).toMatch(/ONE.*mine/);
  await keyboard.press('Control+z');
  await keyboard.type('again');
  await expect.poll(text).toMatch(/ONE.*again/);
  await keyboard.press('Control+s');
  await expect.poll(() => read(app, 'shop/a.txt')).toBe('ONE\ntwo\nthree\nfour\nagain');
});

test('while a question comes: it waits for a pause, and no key reaches it', async () => {
  const app = await start({ files: { 'shop/a.txt': '' } });
  await openFolder(app, 'shop');
  await openFile(app, 'a.txt');
  const { keyboard } = app.page;
  await keyboard.type('in the middle ');
  // Not awaited here, because the promise settles only when the question is answered. Waiting now
  // would hold up the typing.
  const answer = app.page.evaluate(() => window.desktopIDE.pickFile());
  for (const word of 'of a long sentence'.split(' ')) {
    await keyboard.type(`${word} `);
    // Gaps of 200 ms must not count as the pause. If the dialog came between two words, it would
    // catch the next keys, and they would be missing from the file.
    await app.page.waitForTimeout(200);
  }
  await app.page.getByRole('dialog').waitFor();
  await keyboard.press('Escape');
  expect((await answer).ok).toBe(false);
  await keyboard.press('Control+s');
  await isSaved(app, 'a.txt');
  expect(read(app, 'shop/a.txt')).toBe('in the middle of a long sentence ');
});

test('in a line of megabytes, and in one that becomes long under the keys', async () => {
  // The second line starts at 9,990 characters, and the 22 letters typed take it to 10,012, so it
  // passes ten thousand in the middle of typing.
  const files = { 'shop/huge.json': 'x'.repeat(8_000_000), 'shop/long.json': 'x'.repeat(9_990) };
  const app = await start({ files });
  await openFolder(app, 'shop');
  for (const name of ['huge.json', 'long.json'] as const) {
    await openFile(app, name);
    await app.page.keyboard.type('letters of a long line');
    // Asks for suggestions in the long line, which must not change the text.
    await app.page.keyboard.press('Control+Space');
    await app.page.keyboard.press('Control+s');
    await isSaved(app, name);
    // Compares only what follows the old text, so that a failure does not print megabytes.
    expect(read(app, `shop/${name}`).slice(files[`shop/${name}`].length)).toBe('letters of a long line');
  }
});

test('a script is checked by the name it has now', async () => {
  // In a .ts file <b> is read as a type assertion, which makes this line an error. In a .tsx file
  // it is an element, so the errors go only if the checker learns of the new name.
  const app = await start({ files: { 'shop/a.ts': 'export const bold = <b>bold</b>;' } });
  const errors = () => app.page.locator('#editorArea .squiggly-error').count();
  await openFolder(app, 'shop');
  await openFile(app, 'a.ts');
  await expect.poll(errors).toBeGreaterThan(0);
  await renameInTree(app, 'a.ts', 'a.tsx');
  await expect.poll(errors).toBe(0);
});

test('when the host is killed', async () => {
  const long = 'a line\n'.repeat(300_000);
  const app = await start({ window: true, files: { 'shop/a.txt': 'end', 'shop/long.txt': long } });
  await openFolder(app, 'shop');
  await openFile(app, 'long.txt');
  await app.page.keyboard.type('also in a long text');
  await openFile(app, 'a.txt');
  await app.page.keyboard.press('Control+Home');
  let typed = '';
  for (let word = 0; word < 20; word++) {
    await app.page.keyboard.type(`word ${word} `);
    typed += `word ${word} `;
  }
  // What was typed a second ago is safe, however busy the machine.
  await aSecondLater(app.page);
  // SIGKILL leaves the host no moment to write anything on its way out, so what comes back must
  // have been kept before. Its end is awaited because the next app uses the same home.
  app.host.process.kill('SIGKILL');
  await app.host.ended;

  const next = await start({ window: true, home: app.home });
  await openFolder(next, 'shop');
  const isBack = next.page.locator('[data-dirty]');
  // Both tabs have to return marked as unsaved: nothing was saved so far, and the files still hold
  // their old text.
  for (const name of ['a.txt', 'long.txt']) await tab(next, name).and(isBack).waitFor();
  await next.page.locator('#editorArea .view-lines').click();
  await next.page.keyboard.press('Control+Alt+s');
  await isSaved(next, 'a.txt');
  await isSaved(next, 'long.txt');
  // Compared outside of expect, so that a failure does not print two million characters twice.
  expect(read(next, 'shop/long.txt') === `${long}also in a long text`).toBe(true);
  expect(read(next, 'shop/a.txt')).toBe(`${typed}end`);
});

test('when the host waits for a drive that has gone, and the window is closed', async () => {
  const app = await start({ window: true, files: { 'shop/a.txt': '' } });
  await openFolder(app, 'shop');
  await openFile(app, 'a.txt');
  app.host.process.kill('SIGSTOP');
  await app.page.keyboard.type('before, ');
  await app.page.getByText('What you type is kept in this window').waitFor();
  await app.page.keyboard.type('and since');
  // Runs in the page, in the first window and in the next. It finds the text only if the part
  // typed before the message and the part typed after it were kept together.
  const isKept = () => JSON.stringify(localStorage).includes('before, and since');
  await expect.poll(() => app.page.evaluate(isKept)).toBe(true);
  // Listens before closing, since the event could otherwise pass unheard. With runBeforeUnload the
  // call does not wait until the page is gone.
  const closed = app.page.waitForEvent('close');
  await app.page.close({ runBeforeUnload: true });
  await closed;
  app.host.process.kill('SIGKILL');
  await app.host.ended;

  const next = await start({ window: true, home: app.home });
  await openFolder(next, 'shop');
  await next.page.locator('#editorArea').getByText('before, and since').waitFor();
  // Once the next host has the text, the window's own copy has to go.
  await expect.poll(() => next.page.evaluate(isKept)).toBe(false);
});

test('when the window is killed, also before it has a file', async () => {
  const app = await start({ window: true, files: { 'shop/a.txt': '' } });
  await openFolder(app, 'shop');
  await app.page.locator('.editor-tabs-rest').dblclick();
  await app.page.locator('#editorArea .view-lines').click();
  await app.page.keyboard.type('an idea');
  // as it is with the message of a commit
  await app.page.evaluate(() => localStorage.setItem('kept by the page', 'a word'));
  await app.page.waitForTimeout(2000);
  // Lists the processes that the host has started; 'pid=' leaves out the heading, so the output is
  // numbers only. They are killed and the host is not: it has to end by itself when they are gone.
  const children = execFileSync('ps', ['-o', 'pid=', '--ppid', String(app.host.process.pid)], {
    encoding: 'utf8',
  });
  for (const pid of children.match(/\d+/g)!) process.kill(Number(pid), 'SIGKILL');
  await app.host.ended;

  const next = await start({ window: true, home: app.home });
  await openFolder(next, 'shop');
  await next.page.locator('#editorArea').getByText('an idea').waitFor();
  expect(await next.page.evaluate(() => localStorage.getItem('kept by the page'))).toBe('a word');
});

test('an untitled text outlives its folder, and a closing window asks about it', async () => {
  const app = await start({ window: true, files: { 'shop/a.txt': '' } });
  await openFolder(app, 'shop');
  await app.page.locator('.editor-tabs-rest').dblclick();
  await app.page.keyboard.type('an idea');
  // Closes the folder while the text has no file that could hold it, so the app has to keep it and
  // say so.
  await app.page.keyboard.press('Control+Shift+W');
  await app.page.getByText('An unsaved text is kept.').waitFor();
  await app.page.getByRole('button', { name: 'Show it' }).click();
  await app.page.locator('#editorArea').getByText('an idea').waitFor();
  await app.page.getByRole('button', { name: 'Back to the start' }).click();
  await app.page.locator('#editorArea').waitFor({ state: 'detached' });
  await openFolder(app, 'shop');
  await app.page.locator('#editorArea').getByText('an idea').waitFor();
  const scrolled = () => app.page.locator('#editorArea .lines-content').evaluate(({ style }) => style.top);
  expect(await scrolled(), 'as it stood before').toBe('0px');

  await app.page.close({ runBeforeUnload: true });
  await app.page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
  // An answer from the page shows that Cancel has kept the window open.
  expect(await app.page.evaluate(() => 1 + 1)).toBe(2);
  await app.page.close({ runBeforeUnload: true });
  await app.page.getByRole('dialog').getByRole('button', { name: 'Discard' }).click();
  expect(await app.host.ended).toBe(0);

  const next = await start({ window: true, home: app.home });
  await openFolder(next, 'shop');
  // What was discarded must not come back with the folder.
  await expect.poll(() => next.page.getByRole('tab').count()).toBe(0);
});

test('in the place where one was the day before', async () => {
  const app = await start({ window: true, files: { 'shop/a.txt': 'one\ntwo\nthree' } });
  await openFolder(app, 'shop');
  await openFile(app, 'a.txt');
  await app.page.keyboard.press('ArrowUp');
  await app.page.keyboard.press('Control+`');
  // The quotes keep 'goes' out of the typed command, so that the wait below finds only its output.
  // The sleep leaves a command running when the window closes.
  await app.page.keyboard.type('echo go"es"; sleep 300\n');
  await app.page.locator('.xterm-rows').getByText('goes').waitFor();
  await app.page.keyboard.press('Control+`');
  await app.page.keyboard.type('b');
  // Selects 'b' backwards, which puts the cursor between 'two' and 'b'.
  await app.page.keyboard.press('Shift+ArrowLeft');
  await app.page.close({ runBeforeUnload: true });
  await app.page.getByRole('dialog').getByRole('button', { name: 'Close Window' }).click();
  expect(await app.host.ended).toBe(0);

  const next = await start({ window: true, home: app.home });
  await openFolder(next, 'shop');
  const text = next.page.locator('#editorArea .view-lines');
  await text.getByText('twob').waitFor();
  // Waits for the focus instead of clicking, because a click would move the cursor whose place is
  // being checked.
  await next.page.locator('.monaco-editor.focused').waitFor();
  await next.page.keyboard.type('1');
  // The cursor is back before 'b', but the selection is not: with 'b' still selected, the '1'
  // would replace it and leave 'two1'.
  await text.getByText('two1b').waitFor();
});
