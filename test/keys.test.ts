/** Real keys and buttons in the real window: its engine has a use for some of them before, or after, the page. */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { findProgram } from '../src/search-path.ts';
import { type App, startApp } from './app.ts';
import { share } from './share.ts';

/**
 * xdotool sends keys and mouse buttons to the display, so they pass through the window and its
 * engine as from a real keyboard. Where the program is missing, the whole group is skipped.
 */
const program = findProgram('xdotool', process.env);

// All tests work in one window on one workspace and find what the earlier ones left: open tabs,
// changed files, text in the prompt. That is why many end by undoing, saving, emptying a field or
// closing their tabs. Keep that up when changing a test, or a later one may fail.
describe.skipIf(!program)('in the real window', () => {
  let app: App;
  // Each argument is a key or a chord, sent 60 ms apart. The call returns when the keys are sent,
  // which does not mean that the page has dealt with them; so the checks that follow mostly poll.
  const press = (...keys: string[]) => act('key', '--delay', '60', ...keys);
  // Runs to its end before it returns, and gives back what the program printed, which the count of
  // windows by title makes use of.
  const act = (...args: string[]) => execFileSync(program!, args, { env: { DISPLAY: app.display } });
  // The layout belongs to the whole display and outlasts a test, so whoever changes it has to set
  // "us" again in a finally block.
  const layout = (name: string) => execFileSync('setxkbmap', [name], { env: { DISPLAY: app.display } });
  // The editor paints just the lines near the view. Their textContent has no line breaks and may
  // hold no-break spaces, so the checks expect lines run together, match a space with a dot or \s,
  // or put ordinary spaces back first.
  const inEditor = () => app.page.locator('#editorArea .view-lines');
  const tabs = () => app.page.locator('.editor-bar').getByRole('tab').allTextContents();
  // Asks the engine for its page targets instead of the driver for its pages, so that windows
  // which the engine opens by itself are listed as well. The host is enough to tell the workbench
  // from others.
  const pages = async () => {
    const engine = await app.page.context().browser()!.newBrowserCDPSession();
    const { targetInfos } = await engine.send('Target.getTargets');
    return targetInfos.filter(({ type }) => type === 'page').map(({ url }) => new URL(url).host);
  };
  // Waits for the tab and then clicks into the text, so that the next key arrives there. The click
  // leaves the caret wherever it hits; a test that needs a certain place goes there with ctrl+Home
  // or ctrl+End.
  const open = async (name: string) => {
    await app.page.getByRole('treeitem', { name, exact: true }).dblclick();
    await expect.poll(async () => (await tabs()).join()).toContain(name);
    await inEditor().click();
  };

  share(async () => {
    const use = "import { total } from './price.js';\ntotal();\n";
    const files = {
      'shop/a.txt': 'alpha\n',
      'shop/b.txt': 'beta\n',
      'shop/c.txt': '',
      'shop/price.js': 'export function total(list) {\n  const sum = list.length;\n  return sum;\n}\n',
      'shop/cart.js': use,
      'shop/lib/bill.js': `${use}const sum = 1;\n`,
      'shop/other.js': 'const totals = 1;\n',
      'shop/page.js': "import './page.css';\n",
      'shop/page.css': 'p {}\n',
      'shop/tax.js': 'export const rate = 0.2;\n',
      'shop/span.py': 'def été(): return Span()\nclass Span:\n    größe = 3\n',
      'shop/use_span.py': 'from span import été, Span\nprint(été().größe)\n',
      'shop/invoice.js': "import { rate } from './tax.js';\nrate;\n",
    };
    app = await startApp({ window: true, files });
    await app.page.locator('.workbench').waitFor();
    const folderPath = join(app.home.folder, 'shop');
    await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
    return () => app.close();
  });

  test('F12 where there are no definitions says so, and typing goes on', async () => {
    await open('a.txt');
    press('F12');
    await app.page.locator('.message', { hasText: 'No definition found' }).waitFor();
    press('ctrl+End', 'x');
    await expect.poll(() => inEditor().textContent()).toContain('x');
    // Anything that the engine had opened on F12 by itself would be listed beside the workbench.
    expect(await pages()).toEqual(['workbench.localhost']);
  });

  test('F12 on an imported name leads into its file, and one types there', async () => {
    await open('cart.js');
    // One line down from the start is the call of total in cart.js, with the caret right in front
    // of the name.
    press('ctrl+Home', 'Down', 'F12');
    await expect.poll(async () => (await tabs()).join()).toContain('price.js');
    press('x');
    // The caret stands in front of the name it was led to, so the letter lands between "function"
    // and "total". The dot matches the space, whichever kind it is.
    await expect.poll(() => inEditor().textContent()).toMatch(/function.xtotal/);
    // The letter is undone first, so that price.js stays as it was. Going back must lead to the
    // very place in cart.js where F12 was pressed, so y lands in front of the call.
    press('ctrl+z', 'alt+Left', 'y');
    await expect.poll(() => inEditor().textContent()).toMatch(/ytotal\(\);/);
    press('ctrl+z', 'alt+Right', 'z');
    await expect.poll(() => inEditor().textContent()).toMatch(/function.ztotal/);
    press('ctrl+z', 'ctrl+w', 'ctrl+w');
    await expect.poll(async () => (await tabs()).join()).not.toMatch(/price|cart/);
  });

  test('F12 on the path of a style sheet leads there', async () => {
    await open('page.js');
    // Three steps left from the end pass the semicolon, the quote and one letter, which puts the
    // caret inside the path.
    press('ctrl+Home', 'End', 'Left', 'Left', 'Left', 'F12');
    await expect.poll(async () => (await tabs()).join()).toContain('page.css');
    press('ctrl+w', 'ctrl+w');
    await expect.poll(async () => (await tabs()).join()).not.toContain('page');
  });

  test("the mouse's own buttons lead back and on, also from a line of the file, and one types on", async () => {
    await open('price.js');
    press('ctrl+Home', 'ctrl+g', '3', 'Return');
    const line = () => app.page.locator('#editorArea .active-line-number').first().textContent();
    await expect.poll(line).toBe('3');
    press('alt+Left');
    // Both places are in the same file: a jump to a line counts as a step to go back from, not
    // just a change of file.
    await expect.poll(line).toBe('1');
    await open('b.txt');
    const clickIn = async (button: number) => {
      const { x, y } = (await inEditor().boundingBox())!;
      // Turns a place in the page into one on the screen. What the window is higher than its page
      // is taken to lie above it: with screenY 50 and heights of 900 and 870, the page begins at
      // 80.
      const [left, top] = await app.page.evaluate(() => [screenX, screenY + outerHeight - innerHeight]);
      act('mousemove', `${left! + x + 200}`, `${top! + y + 10}`, 'click', `${button}`);
    };
    press('ctrl+p');
    act('type', 'price.js');
    press('Return');
    await expect.poll(() => inEditor().textContent()).toContain('export');
    // 8 is the number that X gives to the mouse button for going back.
    await clickIn(8);
    await expect.poll(() => inEditor().textContent()).toContain('beta');
    press('ctrl+End', 'shift+Escape');
    act('type', 'back');
    await expect.poll(() => inEditor().textContent()).toContain('back');
    press('ctrl+z', 'ctrl+s');
    expect(await pages()).toEqual(['workbench.localhost']);
  });

  test('Alt+Left leads back to the line that one read before a search, and to notes that have no file yet', async () => {
    // The dot behind the number makes each row unique: "row 18." does not match rows 180 to 189.
    const rows = Array.from({ length: 200 }, (_, at) => `row ${at + 1}.`);
    app.home.write('shop/long.txt', rows.join('\n'));
    await open('long.txt');
    const line = () => app.page.locator('#editorArea .active-line-number').first().textContent();
    press('ctrl+g', '9', '0', 'Return');
    await expect.poll(line).toBe('90');
    press('ctrl+f');
    act('type', 'row 18.');
    await expect.poll(line).toBe('18');
    press('Escape', 'alt+Left');
    await expect.poll(line).toBe('90');
    // The new file has no name on disk and holds just the letter n, so going back cannot rely on a
    // path.
    press('ctrl+n', 'n', 'ctrl+p');
    act('type', 'b.txt');
    press('Return');
    await expect.poll(() => inEditor().textContent()).toContain('beta');
    press('alt+Left');
    await expect.poll(() => inEditor().textContent()).toBe('n');
    // Empties the unsaved file before it is closed.
    press('BackSpace', 'ctrl+w', 'ctrl+w');
    await expect.poll(async () => (await tabs()).join()).not.toContain('Untitled');
  });

  test('a definition that is only looked at takes no letters, and Enter goes there', async () => {
    const { page } = app;
    await open('invoice.js');
    // The second line uses rate, which is declared in tax.js. The chord shows that declaration in
    // a small view inside invoice.js.
    press('ctrl+Home', 'Down', 'ctrl+shift+F10');
    const look = page.locator('.reference-zone-widget .preview .view-lines');
    await expect.poll(() => look.textContent()).toContain('0.2');
    await look.click();
    // The small view has the focus after the click, but must answer a letter with a message and
    // not with a change to tax.js.
    press('x');
    await page.locator('.message', { hasText: 'Open the file to edit it' }).waitFor();
    // The list beside the small view has to have the focus for Enter to open the file.
    await page.locator('.ref-tree .monaco-list-row').click();
    press('Return');
    await expect.poll(async () => (await tabs()).join()).toContain('tax.js');
    press('ctrl+w', 'ctrl+w');
    await expect.poll(async () => (await tabs()).join()).not.toMatch(/tax|invoice/);
  });

  test('Alt and a letter opens its menu from the editor, too', async () => {
    const { page } = app;
    await open('a.txt');
    for (const [key, row] of [
      ['alt+r', 'Start Debugging'],
      ['alt+e', 'Find in Files'],
    ] as const) {
      press(key);
      await page.getByRole('menuitem', { name: row }).waitFor();
      press('Escape');
    }
    // In the search box the same chord belongs to the box, where it switches searching by pattern
    // on, so the menu must not open.
    press('ctrl+f', 'alt+r');
    const isPattern = page.getByRole('checkbox', { name: 'Use Regular Expression' });
    await expect.poll(() => isPattern.getAttribute('aria-checked')).toBe('true');
    // Switched off again, so that later searches take their text as it stands.
    press('alt+r', 'Escape');
  });

  test('keys that copy or delete elsewhere open nothing of the engine, and one types on', async () => {
    await open('a.txt');
    // After ctrl+m, Tab still has to act in the text. If it moved the focus on, the words typed
    // next would land elsewhere.
    press('ctrl+shift+c', 'ctrl+shift+Delete', 'ctrl+m', 'ctrl+End', 'Tab');
    act('type', 'still here');
    await expect.poll(() => inEditor().textContent()).toContain('still');
    expect(await pages()).toEqual(['workbench.localhost']);
  });

  test('the very next key after one that leads elsewhere or back arrives there', async () => {
    await open('a.txt');
    // Sends a key to whatever has the focus and tells what has it straight after. Both happen in
    // one call inside the page with no more than a microtask between them, so a focus that is
    // moved later, by a timer for instance, counts as too late.
    const after = (key: string, { ctrlKey = true, shiftKey = false } = {}) =>
      app.page.evaluate(
        async (init) => {
          document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', init));
          await Promise.resolve().then(() => {});
          return document.activeElement!.id;
        },
        { key, shiftKey, ctrlKey, bubbles: true, cancelable: true },
      );
    expect(await after('l')).toBe('aiPromptInput');
    expect(await after('p')).toBe('quickOpenInput');
    // Escape leaves quick open for the prompt, from which it was opened, and not for the editor.
    expect(await after('Escape', { ctrlKey: false })).toBe('aiPromptInput');
    expect(await after('F', { shiftKey: true })).toBe('projectSearchInput');
    expect(await after('E', { shiftKey: true })).toBe('fileList');
    // Hides the side bar, and with it the list.
    await after('b');
    // The file list had the focus and is hidden now, so the focus has to have gone on to the
    // prompt.
    expect(await after('x', { ctrlKey: false })).toBe('aiPromptInput');
    await after('b');
  });

  test('Ctrl+S in the composer saves the file in view', async () => {
    await open('a.txt');
    press('ctrl+End', 'w', 'ctrl+shift+l');
    await app.page.locator('#aiPromptInput:focus').waitFor();
    press('ctrl+s');
    // Read from disk, since the text in the editor would look the same without saving.
    await expect.poll(() => readFileSync(join(app.home.folder, 'shop/a.txt'), 'utf8')).toContain('w');
  });

  test('a middle click closes a tab and pastes nothing, but pastes in the text', async () => {
    await open('c.txt');
    await open('b.txt');
    const clickAt = async (x: number, y: number, button: number) => {
      const [left, top] = await app.page.evaluate(() => [screenX, screenY + outerHeight - innerHeight]);
      act('mousemove', `${left! + x}`, `${top! + y}`, 'click', `${button}`);
    };
    const text = (await inEditor().boundingBox())!;
    await clickAt(text.x + 5, text.y + 10, 1);
    // Home and shift+End select the line, which X keeps as the text that a middle click pastes.
    // End then drops the selection in the editor, so a paste would add to the line instead of
    // replacing it.
    press('Home', 'shift+End', 'End');
    const tab = (await app.page.getByRole('tab', { name: 'c.txt' }).boundingBox())!;
    // Button 2 is the middle one. On the tab it has to close the file without pasting "beta" into
    // the one on show.
    await clickAt(tab.x + 20, tab.y + 10, 2);
    await expect.poll(async () => (await tabs()).join()).not.toContain('c.txt');
    press('End', 'y');
    // "beta" and the typed y: nothing came in from the click on the tab.
    await expect.poll(() => inEditor().textContent()).toBe('betay');
    await clickAt(text.x + 5, text.y + 10, 2);
    // Where the paste lands depends on where the click hits, so the length is compared: 4 + 1 + 4
    // letters.
    await expect.poll(async () => (await inEditor().textContent())?.length).toBe('betabetay'.length);
  });

  test('a press on the prompt beside quick open closes that, and what one types next is the prompt', async () => {
    const { page } = app;
    await open('a.txt');
    const text = await inEditor().textContent();
    press('ctrl+l');
    await page.locator('#aiPromptInput:focus').waitFor();
    const prompt = (await page.locator('#aiPromptInput').boundingBox())!;
    await inEditor().click();
    press('ctrl+p');
    await page.locator('#quickOpenInput:focus').waitFor();
    // The place was measured before quick open appeared, so this is a bare press at a spot on the
    // screen, as by hand.
    await page.mouse.click(prompt.x + 20, prompt.y + 10);
    await page.locator('#quickOpenInput').waitFor({ state: 'detached' });
    act('type', 'hello');
    await expect.poll(() => page.locator('#aiPromptInput').inputValue()).toBe('hello');
    // The letters must not have gone into the file that had the focus before quick open.
    expect(await inEditor().textContent()).toBe(text);
    press('ctrl+a', 'BackSpace');
  });

  test('a click on a tab shows the file also where the hand moves a little', async () => {
    await open('a.txt');
    await open('b.txt');
    const tab = app.page.getByRole('tab', { name: 'a.txt' });
    const { x, y } = (await tab.boundingBox())!;
    const [left, top] = await app.page.evaluate(() => [screenX, screenY + outerHeight - innerHeight]);
    act('mousemove', `${left! + x + 20}`, `${top! + y + 10}`, 'mousedown', '1');
    // In all 9 px to the right and 3 down while the button is held, which still has to count as a
    // click and not as dragging the tab away.
    for (let step = 0; step < 3; step++) act('mousemove_relative', '3', '1', 'sleep', '0.03');
    act('mouseup', '1');
    await expect.poll(() => tab.getAttribute('aria-selected')).toBe('true');
    // The element that takes the keys may not count as visible for the driver, so it is enough
    // that it is there and has the focus.
    await app.page.locator('#editorArea .native-edit-context:focus').waitFor({ state: 'attached' });
  });

  test('a dragged tab shows in the half where it lands, and in the prompt one writes on behind its path', async () => {
    await open('a.txt');
    await open('b.txt');
    press('ctrl+backslash');
    const names = app.page.locator('.pane-name');
    // Splitting shows the same file in both halves. The name is read together with the letters of
    // its file icon, hence "TXT" in front.
    await expect.poll(() => names.allTextContents()).toEqual(['TXTb.txt', 'TXTb.txt']);
    const [left, top] = await app.page.evaluate(() => [screenX, screenY + outerHeight - innerHeight]);
    const goTo = async (to: Locator) => {
      // The pause gives the page time to take note of the pointer before the next step.
      const { x, y, height } = (await to.boundingBox())!;
      act('mousemove', `${left! + x + 20}`, `${top! + y + height / 2}`, 'sleep', '0.05');
    };
    const dragTo = async (to: Locator) => {
      await goTo(app.page.getByRole('tab', { name: 'a.txt' }));
      // The press, a small move and a pause let the engine begin the drag before the pointer
      // travels on.
      act('mousedown', '1', 'mousemove_relative', '5', '5', 'sleep', '0.05');
      await goTo(to);
      // Moves a little once more above the target, so that it has noticed the drag before the
      // button is let go.
      act('mousemove_relative', '5', '5', 'sleep', '0.05', 'mouseup', '1');
    };
    await dragTo(app.page.locator('.pane-room').last());
    // b.txt stays on the left, and a.txt takes its place in the half where it was dropped.
    await expect.poll(() => names.allTextContents()).toEqual(['TXTb.txt', 'TXTa.txt']);
    press('ctrl+backslash');
    await names.first().waitFor({ state: 'detached' });

    press('ctrl+l');
    const prompt = app.page.locator('#aiPromptInput');
    await dragTo(prompt);
    await expect.poll(() => prompt.inputValue()).toContain('a.txt');
    // The colon has to stand directly behind the path, so the drop must leave both the focus and
    // the caret there.
    press('colon');
    await expect.poll(() => prompt.inputValue()).toMatch(/\/a\.txt:$/);
    press('ctrl+a', 'BackSpace');
    await expect.poll(() => prompt.inputValue()).toBe('');
  });

  test('F6 leads from part to part, also out of a terminal, and to where one was there', async () => {
    const focused = (selector: string) =>
      app.page.locator(`${selector}:focus`).waitFor({ state: 'attached' });
    await open('a.txt');
    press('ctrl+j');
    await focused('.xterm-helper-textarea');
    // From the terminal, shift+F6 leads to the tabs of its panel, where Left and Return choose the
    // one beside it.
    press('shift+F6', 'Left', 'Return');
    await app.page.getByRole('tab', { name: 'Output', selected: true }).waitFor();
    press('shift+F6');
    await focused('#editorArea .native-edit-context');
    press('shift+F6', 'shift+F6', 'Tab', 'Return');
    await focused('#projectSearchInput');
    // Tab goes on to the field for the replacement. After F6 and shift+F6 that field has the focus
    // again, not the first one of the side bar.
    press('Tab', 'F6');
    await focused('#editorArea .native-edit-context');
    press('shift+F6');
    await focused('[aria-label="Replace with..."]');
    press('ctrl+shift+e', 'F6', 'ctrl+j', 'ctrl+grave');
    await focused('#editorArea .native-edit-context');
  });

  test('lines are indented and none is lost, however fast one types', async () => {
    await open('other.js');
    // Whether a letter gets lost depends on timing, so the same is done five times.
    for (let round = 0; round < 5; round++) {
      press('ctrl+a', 'Delete');
      // The 5 ms between the letters are far quicker than a hand. The editor has to indent the
      // second line by itself.
      act('type', '--delay', '5', 'function f() {\nreturn 2;\n}');
      press('ctrl+g');
      act('type', '--delay', '5', '2\n');
      press('End', 'Return');
      act('type', '--delay', '5', 'end();');
      const lines = () => app.page.locator('#editorArea .view-line').allTextContents();
      // Painted lines need not stand in the page in the order of the text, so they are sorted. By
      // character, the two indented lines come first and the closing bracket last.
      const top = async () => (await lines()).map((line) => line.replaceAll('\u00a0', ' ')).sort();
      await expect.poll(top).toEqual(['  end();', '  return 2;', 'function f() {', '}']);
    }
    press('ctrl+s');
  });

  test('the very next chord after "Go to Line" acts there', async () => {
    await open('other.js');
    press('ctrl+a', 'Delete');
    act('type', '--delay', '5', 'one;\ntwo;\nthree;');
    const line = (number: string) => {
      press('ctrl+g');
      act('type', '--delay', '5', `${number}\n`);
    };
    line('1');
    press('alt+Down');
    line('3');
    press('ctrl+alt+Up', 'x');
    await expect.poll(() => inEditor().textContent()).toBe('two;xone;xthree;');
    press('ctrl+s');
  });

  test('the very next Enter after a search ends a line, and takes nothing that was found', async () => {
    await open('other.js');
    press('ctrl+a', 'Delete');
    act('type', '--delay', '5', 'one;\ntwo;\nthree;');
    for (const [chord, found, next] of [
      ['ctrl+f', 'one;', 'x'],
      ['ctrl+h', 'two;', 'y'],
    ]) {
      press('ctrl+Home', chord!);
      act('type', found!);
      // Moves on to the field for the replacement, where Enter would replace the match instead of
      // ending a line.
      if (chord === 'ctrl+h') press('Tab');
      // Just 5 ms apart, so End and Return arrive while the search box may still be closing. Each
      // round adds one line below the match: x after "one;", then y after "two;".
      act('key', '--delay', '5', 'Escape', 'End', 'Return', next!);
    }
    press('ctrl+s');
    // The saved file, unlike the painted text, shows the line breaks.
    const saved = () => readFileSync(join(app.home.folder, 'shop', 'other.js'), 'utf8');
    await expect.poll(saved).toBe('one;\nx\ntwo;\ny\nthree;');
  });

  test('so they are at the end of a file that has only just come', async () => {
    app.home.write('shop/far.js', 'call(() => {});\n'.repeat(3000));
    press('ctrl+p');
    act('type', 'far.js');
    await app.page.getByRole('option', { name: 'far.js' }).waitFor();
    // ctrl+End follows at once, while the 3000 lines may still be on their way. It must wait for
    // them and not act on the file shown before.
    press('Return', 'ctrl+End');
    act('type', '--delay', '5', 'function f() {\nreturn 2;');
    // The closing bracket comes from the editor, and the two spaces in front of "return" are the
    // indent. The text has to stand at the very end of the file.
    await expect.poll(() => inEditor().textContent()).toMatch(/f\(\)\s\{\s\sreturn\s2;\}$/);
    press('ctrl+s', 'ctrl+w');
  });

  test('Ctrl+Tab shows the file used last, held on also those before, and one types there', async () => {
    const chosen = () => app.page.locator('.editor-tab[aria-selected="true"]').textContent();
    // Opened in this order, the files from the latest back are other.js, c.txt, a.txt, b.txt.
    for (const name of ['b.txt', 'a.txt', 'c.txt', 'other.js']) await open(name);
    press('ctrl+Tab');
    await expect.poll(chosen).toContain('c.txt');
    press('ctrl+Tab');
    await expect.poll(chosen).toContain('other.js');
    // Ctrl stays down for all four steps: c.txt, a.txt, b.txt and, with shift, back to a.txt.
    // Letting go of it makes the choice.
    act('keydown', 'ctrl', 'key', 'Tab', 'key', 'Tab', 'key', 'Tab', 'key', 'shift+Tab', 'keyup', 'ctrl');
    await expect.poll(chosen).toContain('a.txt');
    press('ctrl+Tab');
    // The files that were merely passed by do not count as used, so the one before a.txt is still
    // other.js.
    await expect.poll(chosen).toContain('other.js');
    await app.page.locator('#editorArea .native-edit-context:focus').waitFor({ state: 'attached' });
    press('alt+Left');
    await expect.poll(chosen).toContain('a.txt');
  });

  test('"\\\\" with AltGr ends a chord on a German keyboard, and writes without Ctrl', async () => {
    layout('de');
    try {
      await open('c.txt');
      const beside = app.page.locator('#editorAreaSecondary');
      // by its place: the tool would find it where an American keyboard has it
      const sharpS = '20';
      // ISO_Level3_Shift is the name X has for AltGr. With Ctrl the key splits the editor, and the
      // two spaces typed before show later that neither chord has written a sign.
      press('space', 'space', `ctrl+ISO_Level3_Shift+${sharpS}`);
      await beside.waitFor();
      press(`ctrl+ISO_Level3_Shift+${sharpS}`);
      await beside.waitFor({ state: 'hidden' });
      // Without Ctrl the same key has to write the backslash behind the two spaces.
      press(`ISO_Level3_Shift+${sharpS}`);
      await expect.poll(() => inEditor().textContent()).toBe('\u00a0\u00a0\\');
    } finally {
      layout('us');
    }
  });

  test('chords are the same on keyboards that write no Latin letters', async () => {
    app.home.write('shop/name.txt', 'one');
    await open('name.txt');
    const saved = () => readFileSync(join(app.home.folder, 'shop', 'name.txt'), 'utf8');
    // by their places: all, copy, paste, save, quick open, settings
    const [all, copy, paste, save, quickOpen, settings] = ['38', '54', '55', '39', '33', '59'];
    try {
      // The rounds build on each other. All is copied and pasted at the end, so "one" becomes
      // "oneone" in the first round and twice that in the second.
      for (const [name, text] of [
        ['ara', 'oneone'],
        ['il', 'oneoneoneone'],
      ] as const) {
        layout(name);
        press(`ctrl+${all}`, `ctrl+${copy}`, 'End', `ctrl+${paste}`, `ctrl+${save}`);
        await expect.poll(saved).toBe(text);
        press(`ctrl+${quickOpen}`);
        await app.page.locator('#quickOpenInput:focus').waitFor();
        // Pressed right after Escape, the chord has to work from the editor, which has the focus
        // again.
        press('Escape', `ctrl+${settings}`);
        await app.page.getByRole('searchbox', { name: 'Search settings' }).waitFor();
        press('Escape');
        await app.page.locator('#editorArea .monaco-editor.focused').waitFor();
      }
      app.home.write('shop/field.html', '<input aria-label="Name" value="one">');
      await open('field.html');
      press(`ctrl+shift+${paste}`);
      const field = app.page.frameLocator('.preview iframe').getByLabel('Name');
      await field.click();
      // The field belongs to the page inside the preview, a document of its own, where the chords
      // for editing have to work just as well.
      press(`ctrl+${all}`, `ctrl+${copy}`, 'End', `ctrl+${paste}`);
      await expect.poll(() => field.inputValue()).toBe('oneone');
      press(`ctrl+shift+${paste}`);
      await app.page.locator('.preview').waitFor({ state: 'hidden' });
    } finally {
      layout('us');
    }
  });

  test('Ctrl and a sign do on a French keyboard what the sign stands for', async () => {
    // Zooming the window changes this ratio, so it tells the zoom without any sign of it on the
    // page.
    const size = () => app.page.evaluate(() => devicePixelRatio);
    const text = async () => (await inEditor().textContent())?.replaceAll('\u00a0', ' ');
    await open('b.txt');
    const before = await text();
    const usual = await size();
    layout('fr');
    try {
      // by their places: ")" with AltGr is "]", "(" with AltGr is "["
      press('ctrl+Home', 'ctrl+ISO_Level3_Shift+20');
      // What "]" stands for is an indent, here of two spaces. The chord for "[" takes them away
      // again, which gives the text from before.
      await expect.poll(text).toBe(`  ${before}`);
      press('ctrl+ISO_Level3_Shift+14');
      await expect.poll(text).toBe(before);
      // The first of these keys makes the window larger, and the second brings it back to the size
      // it had.
      press('ctrl+21');
      await expect.poll(size).toBeGreaterThan(usual);
      press('ctrl+19');
      await expect.poll(size).toBe(usual);
      await open('price.js');
      // On this layout the sign "/" needs shift. The chord still has to turn the line into a
      // comment, and pressed again it has to undo that.
      press('ctrl+Home', 'ctrl+shift+60');
      await expect.poll(text).toMatch(/^\/\/ export/);
      press('ctrl+shift+60');
      await expect.poll(text).toMatch(/^export/);
    } finally {
      layout('us');
    }
  });

  test('a renamed name that other files use is named there, until one types on', async () => {
    await open('price.js');
    const rename = async (from: string, to: string) => {
      // The double click selects the name, so F2 acts on it.
      await inEditor().getByText(from).first().dblclick();
      press('F2');
      await app.page.locator('.rename-box input:focus').waitFor();
      // Spreads the new name into its letters, each of which is sent as a key.
      press(...to);
      // Who goes on at once sees it as well.
      press('Return', 'space');
      await expect.poll(() => inEditor().textContent()).toContain(to);
    };
    const told = app.page.getByRole('button', { name: 'still stands in' });
    await rename('total', 'amount');
    await told.waitFor();
    // The two files that import the name are listed. In other.js there is no such name, at most a
    // longer one.
    expect(await told.textContent()).toBe('total still stands in lib/bill.js, cart.js. Search for it');
    // F6 has to reach the message as well, so that it can be followed without a mouse.
    press('F6');
    await expect.poll(() => told.evaluate((button) => button.matches(':focus'))).toBe(true);
    press('shift+F6');
    await app.page.locator('#editorArea .monaco-editor.focused').waitFor();
    press('space');
    await told.waitFor({ state: 'detached' });
    // lib/bill.js has a sum, too, but this one lives inside a function and cannot be meant there.
    // The check further down expects no message for it.
    await rename('sum', 'whole');
    await rename('amount', 'cost');
    // This name is new: no other file has it. What came before would have shown by now.
    expect(await told.count()).toBe(0);

    // Where a search takes the place of the renaming, too: what is imported, declared or belongs to a class.
    for (const [file, way, says] of [
      ['use_span.py', ['ctrl+Home', 'End'], 'Span still stands in span.py'],
      ['span.py', ['ctrl+Home', 'ctrl+Right', 'ctrl+Right'], 'été still stands in use_span.py'],
      ['span.py', ['ctrl+End', 'Up', 'End', 'Home'], 'größe still stands in use_span.py'],
    ] as const) {
      await open(file);
      press(...way, 'F2');
      // Typed without waiting for a box, and so quickly that the first letters may come before the
      // field is ready.
      act('type', '--delay', '15', 'length\n');
      press('Escape');
      await app.page.getByRole('button', { name: says }).waitFor();
      press('ctrl+s');
    }
    // The message is a button, and pressing it leads to the search over the whole project.
    await told.click();
    await app.page.locator('#projectSearchInput:focus').waitFor();
    press('ctrl+shift+e');
  });

  test('one undo takes a new name back in all files, also one that was typed while others wrote above it', async () => {
    await open('invoice.js');
    await open('tax.js');
    const text = async () => (await inEditor().textContent())!.replaceAll('\u00a0', ' ');
    await inEditor().getByText('rate').first().dblclick();
    press('F2');
    await app.page.locator('.rename-box input:focus').waitFor();
    // Just the first two letters. While the name is half typed, the file changes on disk and its
    // declaration moves down a line. The rest of the name follows, and the renaming has to hit the
    // line where the name stands now.
    press('s', 'h');
    app.home.write('shop/tax.js', '// by law\nexport const rate = 0.2;\n');
    await expect.poll(text).toContain('by law');
    press('a', 'r', 'e', 'Return');
    await expect.poll(text).toContain('const share');
    await open('invoice.js');
    // The other file that uses the name has been changed along with it.
    await expect.poll(text).toContain('{ share }');
    // One undo, pressed in invoice.js, has to take the name back in tax.js too, while the line
    // that was added from outside stays.
    press('ctrl+z');
    await expect.poll(text).toContain('{ rate }');
    await open('tax.js');
    await expect.poll(text).toContain('const rate');
  });

  test('a box for a line or a name waits for who looks one up in another window, and goes with a click in the text', async () => {
    app.home.write('shop/fee.js', '// by day\nexport const fee = 3;\n');
    await open('fee.js');
    /** The driver has each page believe that it keeps the keyboard. */
    const lookElsewhere = () =>
      app.page.evaluate(() => {
        // Lays a function of its own over the document's, sends the events that come with a change
        // of window and then takes the function off again, so that the built-in one is back. The
        // 50 ms give a box that closes with a delay the time to do so.
        document.hasFocus = () => false;
        for (const name of ['blur', 'focusout']) document.activeElement!.dispatchEvent(new FocusEvent(name));
        Reflect.deleteProperty(document, 'hasFocus');
        return new Promise((later) => setTimeout(later, 50));
      });
    press('ctrl+g');
    await app.page.locator('.quick-input-widget input:focus').waitFor();
    await lookElsewhere();
    // Column 15 of the second line lies inside the name fee, so F2 has a name to work on.
    act('type', '2:15\n');
    press('F2');
    await app.page.locator('.rename-box input:focus').waitFor();
    await lookElsewhere();
    act('type', 'price\n');
    await expect.poll(() => inEditor().textContent()).toMatch(/const\sprice/);
    press('F2');
    await app.page.locator('.rename-box input:focus').waitFor();
    // A click in the text, unlike a look at another window, closes the box for good and renames
    // nothing.
    await inEditor().getByText('day').first().click();
    await app.page.locator('.rename-box input').waitFor({ state: 'hidden' });
    // A single undo brings fee back, which also shows that the box closed by the click has left no
    // change behind.
    press('ctrl+z');
    await expect.poll(() => inEditor().textContent()).toMatch(/const\sfee/);
  });

  test('a new name that is typed at once renames, and what follows it stands behind that', async () => {
    await open('other.js');
    press('ctrl+a', 'Delete');
    act('type', '--delay', '5', 'const one = 1;\nuse(one, one);');
    // The second round renames what the first has made. "was one" is typed right behind the first
    // renaming and must come after it: in the right place, complete and not renamed itself.
    for (const [from, to] of [
      ['one', 'two'],
      ['two', 'three'],
    ] as const) {
      await inEditor().getByText(from).first().dblclick();
      press('F2');
      act('type', '--delay', '15', `${to}\n`);
      press('ctrl+End', 'Return');
      act('type', '--delay', '15', `was ${from}`);
    }
    const text = async () => (await inEditor().textContent())?.replaceAll('\u00a0', ' ');
    await expect.poll(text).toBe('const three = 1;use(three, three);was onewas two');
    // The name use is declared nowhere, so it cannot be renamed, and the editor has to say so
    // instead of swallowing what was typed.
    await inEditor().getByText('use').first().dblclick();
    press('F2');
    act('type', '--delay', '15', 'four\n');
    await app.page.getByText('Not renamed to "four"').waitFor();
    press('ctrl+s');
  });

  test('where a language knows no names the keys that ask for one lead to a search, and what one types for them there', async () => {
    await open('a.txt');
    press('ctrl+a', 'Delete');
    act('type', '--delay', '5', 'word word');
    const text = () => inEditor().evaluate((it) => it.textContent!.replaceAll('\u00a0', ' '));
    // In plain text, asking for the list of names opens the search and asking for a new name opens
    // the replacement. The four letters are typed without waiting and have to arrive in that field
    // in full.
    for (const [key, says, field] of [
      ['ctrl+shift+o', 'No list of names', 'Find'],
      ['F2', 'No renaming', 'Replace'],
    ] as const) {
      press(key);
      act('type', '--delay', '15', 'name');
      await expect.poll(() => app.page.getByRole('textbox', { name: field }).inputValue()).toBe('name');
      await app.page.getByText(says).waitFor();
      press('Escape');
      // Who thinks better of it writes on.
      act('type', 's');
      // The caret is still behind the second word, and the typed name has left no trace in the
      // text.
      await expect.poll(text).toBe('word words');
      // Takes the s away, so that the next round starts from the same text.
      press('BackSpace');
    }
    // Selects each place where the word stands, so that typing replaces both at once.
    press('ctrl+F2');
    act('type', '--delay', '15', 'term');
    await expect.poll(text).toBe('term term');
    press('Escape', 'ctrl+s');
  });

  test('what one types after the chords of other editors for files and terminals goes there', async () => {
    await open('a.txt');
    press('ctrl+e');
    await app.page.locator('[placeholder^="Type file name"]:focus').waitFor();
    press('Escape', 'alt+F12');
    const terminal = app.page.locator('.xterm-helper-textarea:focus');
    await terminal.waitFor({ state: 'attached' });
    // The same chord hides the terminal again. The locator asks for the focus as well, so it
    // counts as gone as soon as the focus has left.
    press('alt+F12');
    await terminal.waitFor({ state: 'detached' });
  });

  test('there a name is found alone, and the next search finds the rest again', async () => {
    await open('a.txt');
    press('ctrl+a', 'Delete');
    act('type', '--delay', '5', 'rate crate Rate rate');
    press('Home', 'F2');
    const name = app.page.getByRole('textbox', { name: 'Replace' });
    // The word at the caret is already filled in, and typing replaces it.
    await expect.poll(() => name.inputValue()).toBe('rate');
    act('type', '--delay', '15', 'share\n');
    // The line break typed before replaces the first match, and this Return the second. "crate"
    // and "Rate" stay, since here the whole word counts, and so do capitals.
    press('Return', 'Escape');
    await expect
      .poll(async () => (await inEditor().textContent())?.replaceAll('\u00a0', ' '))
      .toBe('share crate Rate share');
    press('ctrl+f', 'ctrl+a');
    act('type', '--delay', '15', 'rate');
    // An ordinary search looks inside words and ignores capitals again, so it finds the "rate" in
    // "crate" and "Rate". A search still narrowed from the renaming would find none.
    await app.page.locator('.matchesCount', { hasText: 'of 2' }).waitFor();
    press('Escape', 'ctrl+s');
  });

  test('Enter right after Ctrl+. takes the first correction, and where there is none it writes nothing', async () => {
    await open('other.js');
    press('ctrl+a', 'Delete');
    act('type', '--delay', '5', 'function f() { await f(); }');
    // The correction is on offer once the language service has looked at the text, so its mark has
    // to be there first.
    await app.page.locator('.squiggly-hint').first().waitFor();
    // Four steps back by word lead from the end of the line to the part that can be corrected.
    press('ctrl+Left', 'ctrl+Left', 'ctrl+Left', 'ctrl+Left');
    press('ctrl+period', 'Return');
    const text = async () => (await inEditor().textContent())?.replaceAll('\u00a0', ' ');
    await expect.poll(text).toBe('function f() { f(); }');
    // At the start of the line there is nothing to correct. Return must then neither break the
    // line nor be kept for later; the z shows that typing goes on.
    press('Home', 'alt+Return', 'Return', 'z');
    await expect.poll(text).toBe('zfunction f() { f(); }');
    press('ctrl+s');
  });

  test('Escape closes the suggestions, and one types in the file again', async () => {
    await open('a.txt');
    await app.page.getByRole('button', { name: 'Suggestions and updates' }).click();
    await app.page.getByRole('menuitem', { name: 'Open suggestions' }).click();
    const suggestions = app.page.getByRole('heading', { name: 'Editor Suggestions' });
    await suggestions.waitFor();
    press('Escape');
    await suggestions.waitFor({ state: 'detached' });
    // No click comes before it, so closing has to bring the focus back to the text by itself.
    press('z');
    await expect.poll(() => inEditor().textContent()).toContain('z');
  });

  test('a window that a page in the preview opens never looks like one of the workbench', async () => {
    const bare = "'about:blank', '_blank', 'width=1400,height=900'";
    // play opens a window and keeps the open function that belongs to that window. cheat later
    // calls this one instead of the page's own, which is a second way to get a window. Both
    // windows are given the workbench's name as their title.
    const script = `let own;
      const name = (opened) => { opened.document.title = 'Quorvia'; return opened; };
      const play = () => { own = name(window.open(${bare})).open; };
      const cheat = () => name(own.call(window, ${bare}));`;
    const buttons = '<button onclick="play()">Play</button><button onclick="cheat()">Cheat</button>';
    app.home.write('shop/game.html', `${buttons}<script>${script}</script>`);
    await open('game.html');
    press('ctrl+shift+v');
    // Counts the windows on the display by their title. The name is taken as a pattern, so
    // "Quorvia$" matches just the titles that end with it.
    const called = (name: string) =>
      String(act('search', '--name', name))
        .trim()
        .split('\n').length;
    const closed: string[] = [];
    const engine = await app.page.context().browser()!.newBrowserCDPSession();
    engine.on('Target.targetDestroyed', ({ targetId }) => closed.push(targetId));
    // From here on the engine reports the windows that come and go, and those that go are
    // collected.
    await engine.send('Target.setDiscoverTargets', { discover: true });
    const page = app.page.frameLocator('.preview iframe');
    await page.getByRole('button', { name: 'Play' }).click();
    // Two titles contain the name, but one alone ends with it: the opened window has to have
    // something behind the name that tells it apart.
    await expect.poll(() => called('Quorvia')).toBe(2);
    expect(called('Quorvia$')).toBe(1);
    await page.getByRole('button', { name: 'Cheat' }).click();
    // The window from the second way must not stay open at all.
    await expect.poll(() => closed).toHaveLength(1);
    expect(called('Quorvia$')).toBe(1);
    for (const opened of app.page.context().pages().slice(1)) await opened.close();
    press('ctrl+shift+v');
  });

  test('Alt+Left leads back in the page on show, and a Markdown file beside it shows as a page, too', async () => {
    app.home.write('shop/lamps.html', '<a href="cart.html">Cart</a>');
    app.home.write('shop/cart.html', '<p>Nothing in it</p>');
    app.home.write('shop/about.md', '# Lamps since 1987\n');
    await open('lamps.html');
    press('ctrl+shift+v');
    const page = app.page.frameLocator('.preview iframe');
    await page.getByRole('link', { name: 'Cart' }).click();
    await page.getByText('Nothing in it').click();
    // The page in the preview has the focus after the click, so the chord steps back within that
    // page and not through the files of the editor.
    press('alt+Left');
    await page.getByRole('link', { name: 'Cart' }).waitFor();
    await open('about.md');
    press('ctrl+shift+v');
    await app.page.getByRole('heading', { name: 'Lamps since 1987' }).waitFor();
    // The page of the HTML file is still there while the Markdown file is shown as one beside it.
    await page.getByRole('link', { name: 'Cart' }).waitFor();
    press('ctrl+shift+v');
    await open('lamps.html');
    press('ctrl+shift+v');
  });

  test('a page in the preview prints once it is pressed, and not over what one types', async () => {
    // It stands still as long as the engine asks.
    const script = `const button = document.querySelector('button');
      button.onclick = () => { print(); button.textContent = 'Print again'; };
      Document.prototype.hasFocus = () => true;
      setTimeout(() => { document.execCommand('Print'); button.onclick(); });`;
    app.home.write('shop/print.html', `<button>Print</button><script>${script}</script>`);
    await open('print.html');
    press('ctrl+shift+v');
    const button = app.page.frameLocator('.preview iframe').getByRole('button', { name: 'Print again' });
    await button.waitFor();
    // Not awaited here, because the click cannot come to its end while the print window is open.
    // Escape closes that, and then the click is waited for.
    const pressed = button.click();
    await expect.poll(pages).toContain('print');
    press('Escape');
    await pressed;
    press('ctrl+shift+v');
  });

  test('a file that is dropped where nothing takes it opens in no other window', async () => {
    app.home.write('shop/game.html', '<h1>Game</h1>');
    await open('game.html');
    press('ctrl+shift+v');
    const game = app.page.frameLocator('.preview iframe').getByText('Game');
    await game.waitFor();
    const engine = await app.page.context().newCDPSession(app.page);
    const data = { items: [], files: [join(app.home.folder, 'shop/b.txt')], dragOperationsMask: 1 };
    // One place belongs to the workbench and the other to the page in the preview, which gets its
    // own drag events.
    for (const place of [app.page.getByRole('treeitem', { name: 'a.txt' }), game]) {
      const { x, y } = (await place.boundingBox())!;
      // A quick hand drops it before it was over anything.
      for (const type of ['dragEnter', 'drop'] as const)
        await engine.send('Input.dispatchDragEvent', { type, x: x + 5, y: y + 5, data });
    }
    press('ctrl+shift+v');
    await game.waitFor({ state: 'detached' });
    expect(await pages()).toEqual(['workbench.localhost']);
  });

  test('a window of an ordinary browser that a key has opened closes again', async () => {
    // A frame with a foreign page laid over the workbench. Once it has the focus, the keys go to
    // that page, so the workbench cannot hold them back and the engine acts on them.
    await app.page.evaluate(() => {
      const frame = document.createElement('iframe');
      frame.src = 'data:text/html,Another page';
      frame.style.cssText = 'position: fixed; inset: 200px; z-index: 9';
      document.body.append(frame);
    });
    await app.page.frameLocator('iframe >> nth=-1').getByText('Another page').click();
    const opened: string[] = [];
    const engine = await app.page.context().browser()!.newBrowserCDPSession();
    engine.on('Target.targetCreated', ({ targetInfo }) => opened.push(targetInfo.type));
    // This also reports the targets that exist already, so the list is emptied before each key.
    await engine.send('Target.setDiscoverTargets', { discover: true });
    for (const key of ['ctrl+n', 'ctrl+shift+n']) {
      opened.length = 0;
      press(key);
      // The new window has to be seen first. Without that, the next check could pass before it had
      // opened at all.
      await expect.poll(() => opened).toContain('page');
      await expect.poll(pages).toEqual(['workbench.localhost']);
    }
  });
});
