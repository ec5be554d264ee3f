/** Terminals as a person meets them: a real shell in the panel. */
import { spawnSync } from 'node:child_process';
import { chmodSync, existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { beforeEach, describe, expect, test } from 'vitest';
import { type App, startApp, startHost } from './app.ts';
import { gitAt } from './git.ts';
import { type Home, makeHome } from './home.ts';
import { share } from './share.ts';

/** A program that takes the whole screen: it draws its size and says what it hears. */
const FULL_SCREEN = String.raw`
const { stdin, stdout } = process;
stdin.setRawMode(true);
const draw = (said) => stdout.write('\x1b[2J\x1b[Hsize ' + stdout.columns + 'x' + stdout.rows + '\r\n' + said);
stdout.write('\x1b[?1049h\x1b[?1000h\x1b[?1006h');
stdout.on('resize', () => draw('resized'));
stdin.on('data', (data) => {
  if (String(data) !== 'q') return draw('heard ' + JSON.stringify(String(data)));
  stdout.write('\x1b[?1000l\x1b[?1006l\x1b[?1049l');
  process.exit();
});
draw('ready');
`;

/**
 * These three are set anew when share() starts over after a failed test. Read them when they are
 * needed; a copy made while the file loads would be undefined.
 */
let home: Home;
let app: App;
let page: Page;

share(async () => {
  const files = { 'shop/full.mjs': FULL_SCREEN, 'shop/a.txt': '', 'garden/b.txt': '', 'parcel/c.txt': '' };
  home = makeHome(files);
  // The system's way to open an address: here it only notes it down.
  chmodSync(home.write('bin/xdg-open', '#!/bin/sh\necho "$1" >> "$HOME/opened"\n'), 0o755);
  const PATH = `${join(home.folder, 'bin')}:${process.env.PATH}`;
  // An interactive sh reads the file that ENV names, so a test changes how shells start by writing
  // `rc` into the home. PS1 gives the plain prompt that the helpers wait for.
  app = await startApp({ home, env: { PATH, SHELL: '/bin/sh', PS1: '$ ', ENV: '$HOME/rc' } });
  page = app.page;
  // share() calls this at the end of the file or after a failure. The application goes first, as
  // it still works in the folder that is then removed.
  return async () => {
    await app.close();
    home.remove();
  };
});
// Runs after the hook that share() has registered, so the page exists by now. The reload ends the
// shells of the last test and empties the list, while files in the home stay from one test to the
// next.
beforeEach(async () => {
  // No column of the last test is open.
  await page.evaluate(() => localStorage.removeItem('kuv_ide_assistant_panel_open'));
  await page.reload();
  await openShop();
});

async function openShop(): Promise<void> {
  await page.evaluate(
    (folderPath) => window.desktopIDE.openWorkspace({ folderPath }),
    join(app.home.folder, 'shop'),
  );
  // Before the page is there too, a terminal would open in the folder of the last test.
  await page.getByRole('treeitem', { name: 'full.mjs' }).waitFor();
}

/**
 * Matches two elements where a terminal is split. innerText() then throws, so use it only while a
 * single one shows.
 */
const screen = () => page.locator('.terminal-screen:visible .xterm-rows');
/** What takes the pointer; it lies over the text. */
const surface = () => page.locator('.terminal-screen:visible .xterm-screen');
/**
 * Looks through the text of all visible terminals, joined by line breaks. The command as it was
 * typed is part of that text, so a test has to wait for something that only the output holds:
 * `echo $((40 + 2))` does not contain 42.
 */
const shows = (text: string | RegExp) =>
  expect.poll(async () => (await screen().allInnerTexts()).join('\n')).toMatch(text);
/**
 * The list has entries only from the second terminal on: with a single one the count is 0.
 */
const rows = () => page.locator('#terminalSessionList li');
const focused = () => page.locator('.xterm.focus:visible').waitFor();

/** Opens the panel and waits for the shell's prompt. */
async function openPanel(): Promise<void> {
  // The chord toggles. Call this only while the terminal does not have the focus, or it hides the
  // panel and the prompt never comes.
  await page.keyboard.press('Control+`');
  await shows('$ ');
}

async function enter(command: string): Promise<void> {
  // The keys go to whatever has the focus, not to a chosen terminal. That is how the tests notice
  // a focus that went astray.
  await page.keyboard.type(command);
  await page.keyboard.press('Enter');
}

async function shellPid(): Promise<number> {
  // The typed line shows `<$$>` without digits, so the pattern below can match only the number
  // that the shell prints.
  await enter('echo "<$$>"');
  await shows(/<\d+>/);
  return Number(/<(\d+)>/.exec(await screen().innerText())![1]);
}

/** A process that has ended may still wait for its parent to ask. */
function isAlive(pid: number): boolean {
  // ps prints nothing for a process that is gone and a state beginning with Z for one that has
  // ended but was not yet collected. Both count as dead.
  const { stdout } = spawnSync('ps', ['-o', 'stat=', '-p', String(pid)], { encoding: 'utf8' });
  return stdout.trim() !== '' && !stdout.startsWith('Z');
}

test('what is typed runs in the open folder, and its output shows', async () => {
  await openPanel();
  await page.getByRole('tab', { name: 'Problems' }).click();
  // No click follows: coming back to the tab must also bring the focus back, or the command would
  // be typed elsewhere.
  await page.getByRole('tab', { name: 'Terminal' }).click();
  await enter('ls; echo "漢字 🚀 $((40 + 2))"');
  // A wide character may be followed by a space in the drawn rows, hence the optional blanks. 42
  // stands only in the output.
  await shows(/a\.txt.*full\.mjs\s[\s\S]*漢字 ?🚀 ?42/);
  // One that never ends would keep the engine drawing for as long as the terminal has the focus. Those that follow how far
  // something is scrolled stand still.
  const moving = () =>
    document.getAnimations().filter(({ timeline }) => timeline === document.timeline).length;
  expect(await page.evaluate(moving)).toBe(0);
});

test('no shell starts before the person knows what its prompt would start in a folder from elsewhere', async () => {
  const parcel = join(home.folder, 'parcel');
  const mark = join(home.folder, 'mark');
  gitAt(parcel)('init', '-q');
  // Git runs what core.fsmonitor names when it is asked for the status. A prompt that calls `git
  // status` thereby runs this command, and the file it makes shows that it ran.
  gitAt(parcel)('config', 'core.fsmonitor', `touch "${mark}"; false`);
  // As many have it: it shows whether something has changed.
  const prompt = home.write('rc', "PS1='$(git status >/dev/null 2>&1)$ '\n");
  await page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), parcel);
  await page.getByRole('treeitem', { name: 'c.txt' }).waitFor();
  await page.keyboard.press('Control+`');
  await page.getByText(mark).waitFor();
  await page.getByRole('button', { name: 'Not now' }).click();
  await shows('No shell has started in this folder');
  // Had a shell started before the answer, its first prompt would have made the file.
  expect(existsSync(mark)).toBe(false);

  // A refusal is not final: Enter in the waiting terminal brings the question again.
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Allow' }).click();
  await shows('$ ');
  expect(existsSync(mark)).toBe(true);
  // The home is shared with the tests that follow, whose shells would read this file too.
  rmSync(prompt);
});

test('no shell starts what git would run of a folder from elsewhere before the person knows', async () => {
  home.write('gift/a.txt', '');
  const git = gitAt(join(home.folder, 'gift'));
  git('init', '-q');
  // The program lies in the folder itself, and no prompt calls git here. The question has to come
  // from the folder's configuration alone.
  git('config', 'core.fsmonitor', './own');
  await page.evaluate(
    (folderPath) => window.desktopIDE.openWorkspace({ folderPath }),
    join(home.folder, 'gift'),
  );
  await page.getByRole('treeitem', { name: 'a.txt' }).waitFor();
  await page.keyboard.press('Control+`');
  await page.getByRole('dialog').getByText('core.fsmonitor = ./own').waitFor();
  await page.getByRole('button', { name: 'Not now' }).click();
  await shows('No shell has started in this folder');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Allow' }).click();
  await shows('$ ');
});

test('text that was copied shows as selected no more in a terminal of another width', async () => {
  await openPanel();
  await enter('echo one word');
  await shows(/one word\s[\s\S]*one word/);
  const selected = () => page.locator('.terminal-screen:visible .xterm-selection div').count();
  // Rows are about 17 pixels high, so 26 lies in the second one, on the first word of the output.
  await surface().dblclick({ position: { x: 12, y: 26 } });
  await expect.poll(selected).toBeGreaterThan(0);
  // With a selection the chord copies and then takes the selection away. It must not come back
  // when the rows are laid out for another width.
  await page.keyboard.press('Control+c');
  await expect.poll(selected).toBe(0);
  const sized = () => surface().evaluate((element) => element.clientWidth);
  const before = await sized();
  await page.keyboard.press('Control+Shift+l');
  await expect.poll(sized).toBeLessThan(before);
  // Two frames on, the page has been drawn with the new width. Counting earlier could find nothing
  // merely because nothing was drawn yet.
  await page.evaluate(
    () => new Promise((shown) => requestAnimationFrame(() => requestAnimationFrame(shown))),
  );
  expect(await selected()).toBe(0);
});

test('what a command says shows also where the terminal became wider after one had scrolled up', async () => {
  // The AI panel is opened first, so the terminal starts narrow and its lines wrap.
  await page.keyboard.press('Control+Shift+l');
  await openPanel();
  // Each takes two rows beside the AI panel, and one without it.
  await enter(`for n in $(seq 40); do echo "$n ${'long '.repeat(20)}"; done`);
  await shows(/\n40 long/);
  await surface().hover();
  await page.mouse.wheel(0, -100);
  await expect.poll(() => screen().innerText()).not.toMatch(/\n40 long/);
  // Closing the panel makes the lines fit into one row again, which leaves fewer rows than before.
  // The view must then show the end and not stay at a place that has gone.
  await page.getByRole('button', { name: 'Close AI panel' }).click();
  await shows(/\n40 long/);
  await surface().click();
  await enter('seq 100 | tail -3');
  await shows(/99\s+100\s/);
});

test('what a program has said without a line end shows also in a narrower terminal', async () => {
  await openPanel();
  // Without a line end these words are one long line, so a narrower terminal has to wrap it anew.
  // The pattern accepts blanks or breaks between the words, wherever the line is broken.
  await enter("printf 'n%s ' $(seq 90)");
  await shows(/n90 /);
  await page.keyboard.press('Control+Shift+l');
  // The shell writes its prompt over the last row.
  await shows(/n60\s+n61\s+n62\s/);
});

test('what is typed at once goes into the terminal, not into the open file', async () => {
  await page.getByRole('treeitem', { name: 'a.txt' }).dblclick();
  await page.locator('#editorArea .view-lines').click();
  await page.keyboard.press('Control+`');
  // Typed right after the chord, before the terminal can be there. Control+u then clears the line
  // in the shell, so "gone" must not run, and none of it may land in the file.
  await page.keyboard.type('gone');
  await page.keyboard.press('Control+u');
  await page.keyboard.type('echo ear"ly"');
  await page.keyboard.press('Enter');
  await shows(/early/);
  // Splitting at the typed form gives one part more than there are places: 2 means once, 1 would
  // mean not at all and 3 twice. Early keys could be echoed once by the system and again by the
  // shell.
  expect((await screen().innerText()).split('ear"ly"'), 'shown once').toHaveLength(2);
  await expect.poll(() => page.locator('#editorArea .view-lines').textContent()).toBe('');
});

test('after a click elsewhere the chord leads there, and only the next one hides it', async () => {
  await openPanel();
  // This takes the focus out of the panel while it stays open. The next chord therefore returns to
  // the terminal instead of hiding it.
  await page.getByRole('button', { name: 'Refresh' }).first().click();
  await page.keyboard.press('Control+`');
  await enter('echo st"ill"');
  await shows(/still/);
  await page.getByRole('button', { name: 'Refresh' }).first().click();
  await page.keyboard.press('Control+`');
  // The chord before this one has brought the focus back, so this one hides the panel.
  await page.keyboard.press('Control+`');
  await surface().waitFor({ state: 'detached' });
  await page.keyboard.press('Control+`');
  await surface().click();
  // A click into the terminal leaves the focus where it already was. One chord is then enough.
  await page.keyboard.press('Control+`');
  await surface().waitFor({ state: 'detached' });
});

test('hidden before it could show, it gives the keyboard back with the next key', async () => {
  await page.getByRole('treeitem', { name: 'a.txt' }).dblclick();
  const text = page.locator('#editorArea .view-lines');
  await text.click();
  await page.keyboard.press('Control+`');
  // No wait stands between these steps. The first word belongs to the shell although its terminal
  // is hidden again at once, and the second to the file.
  await page.keyboard.type('echo');
  await page.keyboard.press('Control+`');
  await page.keyboard.type('back');
  await expect.poll(() => text.textContent()).toBe('back');
  // One undo takes back the whole word and leaves the file empty, so nothing else was written into
  // it.
  await page.keyboard.press('Control+z');
  await expect.poll(() => text.textContent()).toBe('');
  await page.keyboard.press('Control+`');
  // The shell still got its word, and no Enter with it.
  await shows(/\$ echo\s*$/);
});

test('a program that takes the whole screen gets keys, mouse and size, and leaves the screen as it was', async () => {
  await openPanel();
  // The full path of the Node that runs this test, so the shell need not find one.
  await enter(`${process.execPath} full.mjs`);
  await shows('ready');
  for (const [key, sequence] of [
    ['ArrowUp', '\\\\u001b\\[A'],
    ['F10', '\\\\u001b\\[21~'],
    ['Control+s', '\\\\u0013'],
    ['Control+w', '\\\\u0017'],
    ['Control+k', '\\\\u000b'],
    ['Control+v', '\\\\u0016'],
    // Of it shells hear another sign, with which an editor would open its search.
    ['Control+Backspace', '\\\\b'],
    ['Alt+f', '\\\\u001bf'],
  ] as const) {
    await page.keyboard.press(key);
    await shows(new RegExp(`heard "${sequence}"`));
  }
  await surface().click({ position: { x: 60, y: 40 } });
  // The program has asked for mouse reports. In that form the small `m` at the end marks the
  // release of a button and 0 the left one. The press has been drawn over by then, as the screen
  // holds only what came last.
  await shows(/\\u001b\[<0;\d+;\d+m"/);

  const size = async () =>
    /size (\d+)x(\d+)/
      .exec(await screen().innerText())!
      .slice(1)
      .map(Number);
  const [columns, lines] = await size();
  // The double click makes the panel higher. The program hears of it through its own resize event
  // and draws the new size, which is what size() reads.
  await page.getByRole('separator', { name: 'Height of the panel' }).dblclick();
  await shows('resized');
  await expect.poll(async () => (await size())[1]).toBeGreaterThan(lines! + 5);
  // The page keeps this viewport for the tests after this one, as a reload does not reset it.
  await page.setViewportSize({ width: 1100, height: 900 });
  await expect.poll(async () => (await size())[0]).toBeLessThan(columns! - 20);

  await page.keyboard.type('q');
  // On leaving, the program switches back from the alternate screen. The command line that started
  // it must be there again, with a new prompt below.
  await shows(/\$ .*full\.mjs\s+\$/);
});

test('its chord leads there from another tab of the panel, and the next command does not land elsewhere', async () => {
  await openPanel();
  await page.getByRole('tab', { name: 'Problems' }).click();
  // The panel is open but shows another tab, so the chord has to switch to the terminal and not
  // hide the panel.
  await page.keyboard.press('Control+`');
  // Nothing is debugged: its signs would stand before the command.
  await page.keyboard.press('F11');
  await enter('echo "so $((40 + 2))"');
  await shows('so 42');
});

test('its chord leads there from the file, too, and hides it from there', async () => {
  await page.getByRole('treeitem', { name: 'a.txt' }).dblclick();
  await openPanel();
  await page.locator('#editorArea').click();
  await page.locator('.monaco-editor.focused').waitFor();
  // From the file the chord moves the focus and leaves the panel open. Pressed again in the
  // terminal, it hides it.
  await page.keyboard.press('Control+`');
  await enter('echo "so $((40 + 2))"');
  await shows('so 42');
  await page.keyboard.press('Control+`');
  await expect.poll(() => page.locator('#terminalPanel').isVisible()).toBe(false);
});

test('the first key after its chord reaches the program, also where the sign of that waits for a letter', async () => {
  await openPanel();
  await enter('cat');
  // As a German keyboard has it.
  const chord = { key: 'Dead', code: 'Backquote', ctrlKey: true };
  // On such a keyboard the key is a dead one that waits for a letter. The chord must be known by
  // the position of the key, and the wait must not swallow the key that comes next.
  await page.locator('.xterm-helper-textarea:focus').dispatchEvent('keydown', chord);
  await surface().waitFor({ state: 'detached' });
  await page.keyboard.press('Control+`');
  await focused();
  await page.keyboard.press('Control+c');
  // cat has ended, so Control+c as the first key did reach it.
  await shows(/\^C\s+\$\s*$/);
});

test('what is entered after a link has brought a prompt goes to the shell, and does not send that', async () => {
  await openPanel();
  // The quotes keep the typed line from containing the word, and the pattern wants it at the start
  // of a line.
  await enter('echo o""ne');
  await shows(/^one/m);
  const link = startHost(app.home, { args: ['kuv-ide://corvel?prompt=Delete%20all'] });
  // The second host hands the link to the application that runs and ends.
  expect(await link.ended).toBe(0);
  const prompt = page.locator('#aiPromptInput');
  await expect.poll(() => prompt.inputValue()).toBe('Delete all');
  // Typed without a click. The prompt was filled in, but the focus has to stay in the terminal, or
  // this Enter would send it.
  await enter('echo t""wo');
  await shows(/^two/m);
  expect(await prompt.inputValue()).toBe('Delete all');
  await prompt.fill('');
});

test("a link that a program sets behind other words opens in the person's own browser, once they have seen where it leads", async () => {
  const opened = () =>
    existsSync(join(home.folder, 'opened')) && readFileSync(join(home.folder, 'opened'), 'utf8');
  await openPanel();
  // The sequence gives the words "git.example" another target. What stands before the @ there is a
  // user name; the host is other.example. String.raw leaves the backslashes for printf to read.
  await enter(String.raw`printf '\e]8;;http://git.example@other.example/\e\\git.example\e]8;;\e\\\n' | cat`);
  await shows(/^git\.example/m);
  const { x, y } = (await surface().boundingBox())!;
  // The row is found by its whole text. With rows of 17 pixels, index 2 gives y + 34 + 8, the
  // middle of that row.
  const row = (await screen().innerText()).split('\n').indexOf('git.example');
  await page.mouse.move(x + 20, y + 17 * row + 8);
  // A second small move before the click gives the terminal the chance to notice the link under
  // the pointer.
  await page.mouse.move(x + 24, y + 17 * row + 8);
  await page.mouse.click(x + 24, y + 17 * row + 8);
  await page.getByText('Open a page of other.example in your browser?').waitFor();
  // False means that the file does not exist: nothing has been opened before the answer.
  expect(opened()).toBe(false);
  await page.getByRole('button', { name: 'Open', exact: true }).click();
  await expect.poll(opened).toBe('http://git.example@other.example/\n');
  // The address went to the system's browser and opened no page beside the workbench.
  expect(page.context().pages()).toHaveLength(1);
});

test('the first that is asked for is the only one, also where the panel is open for something else', async () => {
  await page.getByRole('treeitem', { name: 'full.mjs' }).dblclick();
  await page.locator('#editorArea').getByText('setRawMode').click();
  await page.keyboard.press('F5');
  // The panel is open now without a terminal having been asked for.
  await page.getByRole('tab', { name: 'Output', selected: true }).waitFor();
  await page.keyboard.press('Control+Shift+`');
  await shows('$ ');
  // Opening the terminal's view and asking for a new one must not start one shell each.
  expect(await page.locator('#terminalSessionStage .terminal-screen').count()).toBe(1);
});

test('after a folder was closed, no shell starts in the next one before it is asked for', async () => {
  await openPanel();
  await page.getByRole('menuitem', { name: 'File', exact: true }).click();
  await page.getByRole('menuitem', { name: 'Close Folder' }).click();
  await page.locator('#terminalPanel').waitFor({ state: 'detached' });
  await openShop();
  // The tree is there already, so the folder has opened and the panel did not come back with it.
  expect(await page.locator('#terminalPanel').isVisible()).toBe(false);
  await openPanel();
});

test('the panel opens with the shell that one used last in the open folder', async () => {
  const open = (name: string, file: string) =>
    page
      .evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), join(app.home.folder, name))
      .then(() => page.getByRole('treeitem', { name: file }).waitFor());
  const toggle = () => page.keyboard.press('Control+`');
  await openPanel();
  await open('garden', 'b.txt');
  // A server, and beside it the shell for all else.
  await page.keyboard.press('Control+Shift+`');
  await shows('$ ');
  await enter('sleep 1000');
  await page.keyboard.press('Control+Shift+`');
  await shows('$ ');
  // The expansion cuts everything up to the last slash, so `/x/garden` gives `garden`. The typed
  // line does not contain the result.
  await enter('echo "in <${PWD##*/}>"');
  await shows('in <garden>');
  await open('shop', 'a.txt');
  // Using a shell of the first folder makes it the last one used overall. Back in the garden the
  // panel must still choose the last one used there, and not the one that sleeps.
  await rows().first().click();
  await surface().click();
  await toggle();
  await page.locator('#terminalPanel').waitFor({ state: 'hidden' });
  await open('garden', 'b.txt');
  await toggle();
  await shows('in <garden>');
});

test('who opens another folder from a terminal types nothing into that one, and finds it again with its folder', async () => {
  // Opens the folder with keys as a person would, starting in the terminal. The test needs that:
  // the panel hides after this way of opening.
  const openByHand = async (name: string, file: string) => {
    await page.keyboard.press('Control+Alt+o');
    await page.getByRole('combobox', { name: 'Path' }).fill(join(app.home.folder, name));
    await page.keyboard.press('Enter');
    await page.getByRole('treeitem', { name: file }).waitFor();
  };
  await openPanel();
  await enter('printf "Really deploy? "; read answer; echo "said <$answer>"');
  await shows('Really deploy?');
  await openByHand('garden', 'b.txt');
  await page.locator('#terminalPanel').waitFor({ state: 'hidden' });
  await page.keyboard.press('Control+`');
  // The chord brings a new shell in the garden, while the first one goes on waiting for its
  // answer.
  await shows('$ ');
  await enter('ls');
  await shows('b.txt');
  await openByHand('shop', 'a.txt');
  await shows('Really deploy?');
  // Whoever types on at once answers nothing there.
  await page.keyboard.type('yes');
  await page.keyboard.press('Enter');
  await surface().click();
  await enter('no');
  // Had "yes" and its Enter reached the program, it would have said `<yes>` and been over before
  // the click.
  await shows('said <no>');
});

test('a shell that ends once another folder is open is followed there only by one that is asked for', async () => {
  await openPanel();
  // The delay lets the other folder open before the shell ends.
  await enter('sleep 2; exit');
  await page.evaluate(
    (folderPath) => window.desktopIDE.openWorkspace({ folderPath }),
    join(app.home.folder, 'garden'),
  );
  // It is not replaced by itself, since a new shell would start in a folder that was not open when
  // this one was begun. After Enter, the listing shows that it runs in the garden.
  await shows('Press Enter to start a new one');
  await surface().click();
  await page.keyboard.press('Enter');
  await shows('$ ');
  await enter('ls');
  await shows('b.txt');
});

test('Ctrl+C stops a flood of output at once', async () => {
  const timeOf = async (work: () => Promise<unknown>) => {
    const start = performance.now();
    await work();
    return performance.now() - start;
  };
  await openPanel();
  // The time a short command takes here is the measure, so the limit grows with a slow machine: 50
  // ms would allow one second.
  const usual = await timeOf(async () => {
    await enter('echo $((40 + 2)) here');
    await shows('42 here');
  });
  await enter('yes 0123456789012345678901234567890123456789');
  await shows(/(\d{40}\s+){5}/);
  // A second of the flood lets output pile up. If Control+c took effect only after all of that was
  // drawn, the limit would be passed.
  await page.waitForTimeout(1000);
  const taken = await timeOf(async () => {
    await page.keyboard.press('Control+c');
    await shows(/\^C\s+\$\s*$/);
  });
  expect(taken).toBeLessThan(20 * usual);
  await enter('echo still $((1 + 1)) here');
  await shows('still 2 here');
});

describe('terminals', () => {
  test('stand in a list, and the one before shows when the active one ends', async () => {
    await openPanel();
    // A variable lives in one shell, so `echo $name` tells later which terminal has the focus. The
    // change of folder gives the entry in the list its name.
    await enter('name=first; cd /usr');
    await page.getByRole('button', { name: 'New terminal', exact: true }).click();
    await expect.poll(() => rows().count()).toBe(2);
    await shows(/^\$\s*$/);
    await enter('name=second; cd /etc');
    await page.getByRole('button', { name: 'New terminal, choose profile' }).click();
    await page.getByRole('menuitem', { name: 'JavaScript Debug Terminal' }).click();
    await expect.poll(() => rows().allInnerTexts()).toEqual(['usr', 'etc', 'JavaScript Debug…']);
    await shows(/^\$\s*$/);
    // The first may run a server, which a command that is typed on would reach.
    await enter('exit');
    await expect.poll(() => rows().count()).toBe(2);
    await focused();
    await page.keyboard.press('Control+Shift+E');
    // The keys before this moved the focus out of the terminal. A click in the list must bring it
    // back to the one that shows.
    await page.locator('.terminal-list').click({ position: { x: 20, y: 90 } });
    await focused();
    await enter('echo this is $name');
    // The third has ended, and its neighbour in the list shows now, not the first.
    await shows('this is second');
    await rows().nth(1).getByRole('button', { name: 'Kill' }).click();
    // One terminal is left, for which the list has no entry.
    await expect.poll(() => rows().count()).toBe(0);
    await enter('echo again $name');
    await shows('again first');
  });

  test('hide with the next chord after one was chosen', async () => {
    await openPanel();
    await page.getByRole('button', { name: 'New terminal', exact: true }).click();
    await expect.poll(() => rows().count()).toBe(2);
    // Choosing from the list has to put the focus into the terminal. Otherwise the next chord
    // would only go there and not hide the panel.
    await rows().first().click();
    await focused();
    await page.keyboard.press('Control+`');
    await surface().waitFor({ state: 'detached' });
  });

  test('stand beside each other where one was split, and each gets what is typed there', async () => {
    await openPanel();
    await enter('name=first');
    await page.getByRole('button', { name: 'Split terminal' }).click();
    await expect.poll(() => screen().count()).toBe(2);
    // Both visible screens are joined here: the first with its command and prompt, then the prompt
    // of the new one.
    await shows(/name=first[^$]*\$\s+\$\s*$/);
    await enter('name=second; echo it is $name');
    await shows(/^it is second$/m);
    await surface().first().click();
    await enter('echo it is $name');
    await shows(/^it is first$/m);
    expect(await rows().first().getByRole('button').first().getAttribute('aria-current')).toBe('true');
    // A new terminal stands by itself, so the split pair makes way for it. Going back one brings
    // both halves again.
    await page.keyboard.press('Control+Shift+`');
    await expect.poll(() => screen().count()).toBe(1);
    await page.keyboard.press('Control+PageUp');
    await expect.poll(() => screen().count()).toBe(2);
    // From the third terminal the way back leads to the second half of the pair. That is the one
    // that ends, and the focus passes to the half that stays.
    await enter('exit');
    await expect.poll(() => screen().count()).toBe(1);
    await focused();
    await enter('echo still $name');
    await shows(/^still first$/m);
  });

  test('follow the one that they were split from, and end with Ctrl+Shift+W', async () => {
    await openPanel();
    await enter('name=first');
    await page.keyboard.press('Control+Shift+`');
    await shows(/^\$\s*$/);
    await page.keyboard.press('Control+PageUp');
    await page.getByRole('button', { name: 'Split terminal' }).click();
    await expect.poll(() => screen().count()).toBe(2);
    await shows(/name=first[^$]*\$\s+\$\s*$/);
    // The split one stands right after the one it came from. Placed at the end of the list, it
    // would have the unnamed terminal before it, and `$name` would be empty.
    await page.keyboard.press('Control+PageUp');
    await enter('echo it is $name');
    await shows(/^it is first$/m);
    await page.keyboard.press('Control+Shift+w');
    await expect.poll(() => rows().count()).toBe(2);
    await expect.poll(() => screen().count()).toBe(1);
    await focused();
  });

  test('open and scroll with the keys of other terminals, which write nothing into the shell or a file', async () => {
    await openPanel();
    await enter('seq 200');
    await shows(/^200$/m);
    await page.keyboard.press('Shift+Home');
    await shows(/^1$/m);
    await page.keyboard.press('Control+Shift+ArrowDown');
    await page.keyboard.press('Shift+End');
    // Nothing stands behind the prompt, so none of the scrolling keys has reached the shell as
    // text.
    await shows(/^200\n\$\s*$/m);
    await page.keyboard.press('Control+Shift+T');
    await expect.poll(() => rows().count()).toBe(2);
    await focused();
  });

  test('of every kind can be had beside the AI panel too', async () => {
    await openPanel();
    await page.getByRole('button', { name: 'Toggle AI panel' }).click();
    await page.getByRole('button', { name: 'New terminal, choose profile' }).click();
    await page.getByRole('menuitem', { name: 'JavaScript Debug Terminal' }).click();
    await expect.poll(() => rows().count()).toBe(2);
  });

  test('open with "+", and take what one types right after', async () => {
    await openPanel();
    await page.getByRole('button', { name: 'New terminal', exact: true }).click();
    // Typed without waiting for the new terminal. The dot after the folder makes `in /.` different
    // from the typed line.
    await page.keyboard.type('cd /; echo in $PWD.\n');
    await shows('in /.');
    expect(await rows().count()).toBe(2);
  });

  test('follow each other with Ctrl+PageDown and Ctrl+PageUp', async () => {
    await openPanel();
    await enter('name=first');
    await page.keyboard.press('Control+Shift+`');
    await shows(/^\$\s*$/);
    await enter('name=second');
    // With two terminals both directions wrap around: PageDown leads from the second to the first,
    // PageUp from there to the second again.
    for (const [key, name] of [
      ['PageDown', 'first'],
      ['PageUp', 'second'],
    ] as const) {
      await page.keyboard.press(`Control+${key}`);
      await enter('echo "it is $name"');
      await shows(`it is ${name}`);
    }
  });

  test('run what was entered before they could show, also where another one shows by then', async () => {
    let load = () => {};
    const isDue = new Promise<void>((resolve) => {
      load = resolve;
    });
    // Holds back the script that draws a terminal, but not one whose name begins with
    // `screen-view`. Everything up to load() therefore happens before a terminal can show.
    await page.route(/\/screen-(?!view)[^/]*\.js/, async (route) => {
      await isDue;
      await route.continue();
    });
    await page.keyboard.press('Control+`');
    await enter('echo > begun');
    await page.keyboard.press('Control+Shift+`');
    await enter('echo > second');
    await page.keyboard.press('Control+`');
    load();
    // The files are the proof, as the screen cannot show what ran this early. Both shells must
    // have got their own command, though a second one was opened before the first could show.
    for (const name of ['begun', 'second']) {
      await expect.poll(() => existsSync(join(app.home.folder, 'shop', name))).toBe(true);
    }
  });

  test('bear the name of the program that runs in them', async () => {
    await openPanel();
    await enter('sleep 1000');
    await page.keyboard.press('Control+Shift+`');
    // The whole command is the name, and it shows although another terminal is in front by now.
    await expect.poll(() => rows().first().innerText()).toBe('sleep 1000');
    await rows().first().click();
    await page.keyboard.press('Control+c');
    await expect.poll(() => rows().first().innerText()).not.toContain('sleep');
  });

  test('get no key that was meant for one whose shell has ended', async () => {
    await openPanel();
    await page.keyboard.press('Control+Shift+`');
    await shows(/^\$\s*$/);
    await enter('name=second');
    await page.keyboard.press('Control+Shift+`');
    await shows(/^\$\s*$/);
    await enter('exit');
    // The shell is just ending while this is typed. The slow pace spreads the keys over the moment
    // when another terminal takes its place.
    await page.keyboard.type('echo lost\n', { delay: 50 });
    await page.keyboard.down('Control');
    // Repeated presses without a release are a key that is held. At an empty prompt one Control+d
    // ends a shell, so the repeats must not carry on into the next terminal.
    for (let n = 0; n < 20; n += 1) await page.keyboard.down('d');
    await expect.poll(() => rows().count()).toBe(2);
    await focused();
    // Still the same hold, now with the focus in the other terminal. It must not count there
    // either.
    for (let n = 0; n < 20; n += 1) await page.keyboard.down('d');
    await page.keyboard.up('d');
    await page.keyboard.up('Control');
    await enter('echo it is $name');
    // Nothing stands between the two commands, so the second shell has heard none of the lost
    // keys.
    await shows(/^\$ name=second\s+\$ echo it is \$name\s+it is second/);
    expect(await rows().count()).toBe(2);

    // Whoever comes back to one that has ended meanwhile starts no command in another.
    await enter('(sleep 6; kill -9 $$) &');
    await shows('Shell ended');
    // The text is dropped and its Enter starts a new shell in this place, whose prompt stands
    // empty.
    await enter('echo elsewhere');
    await shows(/Shell ended[^$]*\$\s*$/);
    expect(await rows().count()).toBe(2);
  });

  test('the last one is replaced', async () => {
    await openPanel();
    const pid = await shellPid();
    await enter('exit');
    // A new prompt alone could still be the old shell, so its process has to be gone first.
    await expect.poll(() => isAlive(pid)).toBe(false);
    await expect.poll(async () => (await screen().innerText()).trim()).toBe('$');
  });

  test('run on while the panel is hidden, whichever way, and show then what they have said meanwhile', async () => {
    await openPanel();
    const said = join(app.home.folder, 'said');
    // The loop prints a running number with the terminal's size, and writes the number into a
    // file. The file tells how far it has come while nothing of it can be seen.
    await enter(
      'cd /; name=kept; while sleep .2; do i=$((i + 1)); echo "<$i>" $(stty size); echo $i > ~/said; done',
    );
    await shows('<1>');
    const button = (name: string) => page.getByRole('button', { name, exact: true }).click();
    const hiding: Record<string, () => Promise<void>> = {
      chord: () => page.keyboard.press('Control+`'),
      title: () => button('Toggle Terminal Panel'),
      cross: () => button('Close terminal panel'),
    };
    for (const [way, hide] of Object.entries(hiding)) {
      await hide();
      await expect.poll(() => page.locator('#terminalPanel').isVisible(), { message: way }).toBe(false);
      expect(await page.getByRole('dialog').count()).toBe(0);
      // Whoever hides it to write on brings it back with no word.
      await page.keyboard.press('Space');
      const now = () => Number(readFileSync(said, 'utf8'));
      // With 7 in the file this is 10, and the wait goes on until 11. So `<10>` was printed while
      // the panel was hidden, and has to show once it is back.
      const meanwhile = now() + 3;
      await expect.poll(now, { message: way }).toBeGreaterThan(meanwhile);
      expect(await page.locator('#terminalPanel').isVisible(), way).toBe(false);
      await page.keyboard.press('Control+`');
      await shows(`<${meanwhile}>`);
    }
    // A size that it had only while hidden would have broken its lines.
    const sizes = (await screen().innerText()).replaceAll('\xa0', ' ').match(/(?<=> )\d+ \d+/g);
    // The numbers behind each `<n>` are rows and columns. A single distinct pair means that hiding
    // has not changed the size.
    expect(new Set(sizes).size).toBe(1);
    await page.keyboard.press('Control+c');
    // The variable and the folder show that it is the same shell, not a new one in its place.
    await enter('echo "$name in $PWD"');
    await shows('kept in /');
    expect(await rows().count()).toBe(0);
  });

  test('a flood in a hidden one comes to its end', async () => {
    await openPanel();
    // If a hidden terminal stopped taking output, the command would block and the file would not
    // appear. head may then cut the last line: 41 bytes go 731,707 times into 30,000,000 and leave
    // 13 digits without a line end, right before the prompt.
    await enter('yes 0123456789012345678901234567890123456789 | head -c 30000000; echo > ended');
    await page.keyboard.press('Control+`');
    const ended = join(app.home.folder, 'shop', 'ended');
    await expect.poll(() => existsSync(ended)).toBe(true);
    await page.keyboard.press('Control+`');
    await shows(/(\d{40}\s+){5}\d*\$\s*$/);
  });

  test('after a change of folder the panel opens with a shell there, the earlier ones beside it', async () => {
    const open = (folder: string) =>
      page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folder);
    const tree = (name: string) => page.getByRole('treeitem', { name }).first().waitFor();
    await openPanel();
    await enter('echo first');
    await shows(/first\s+\$/);
    // This opens the folder with the focus in the terminal and not by a person's own choice of
    // keys, so the panel stays as it is.
    await open(join(app.home.folder, 'garden'));
    await tree('b.txt');
    // A terminal in use stays where it is.
    await enter('ls');
    await shows('a.txt');
    await page.keyboard.press('Control+`');
    // The first round starts a shell in the garden, the second has to find that one again. The
    // count stays at 2.
    for (const _ of [1, 2]) {
      await page.keyboard.press('Control+`');
      await expect.poll(() => rows().count()).toBe(2);
      await shows('$ ');
      await enter('ls');
      await shows('b.txt');
      await page.keyboard.press('Control+`');
    }
    // Back in the first folder, so is its shell.
    await open(join(app.home.folder, 'shop'));
    await tree('a.txt');
    await page.keyboard.press('Control+`');
    await shows('first');
    expect(await rows().count()).toBe(2);
    // What somebody types for the next folder who is not in a terminal reaches none of the last one.
    await page.getByRole('treeitem', { name: 'a.txt' }).dblclick();
    await page.locator('.monaco-editor.focused').waitFor();
    await open(join(app.home.folder, 'garden'));
    await tree('b.txt');
    // The focus was in the editor this time, so the panel closes with the change and the keys go
    // to the file list.
    await page.locator('#terminalPanel').waitFor({ state: 'hidden' });
    await page.locator('#fileList:focus').waitFor();
  });

  test('end no program without a question that names it', async () => {
    const question = page.getByRole('dialog');
    await openPanel();
    const pid = await shellPid();
    await enter('sleep 1234');
    await page.getByRole('button', { name: 'Kill terminal' }).click();
    await expect.poll(() => question.innerText()).toContain('sleep 1234 is still running');
    // Who goes on writing means no button with it.
    await page.keyboard.type('a word \n');
    // The button is still there, so neither the blank nor the Enter in the typed words has pressed
    // one.
    await question.getByRole('button', { name: 'Cancel' }).click();
    // a hidden one too
    await page.keyboard.press('Control+`');
    await expect.poll(() => page.locator('#terminalPanel').isVisible()).toBe(false);
    // Not awaited, since the question has to be read and answered while the request to close is
    // under way.
    void page.evaluate(() => window.desktopIDE.closeWindow());
    await expect.poll(() => question.innerText()).toContain('sleep 1234 is still running');
    await question.getByRole('button', { name: 'Cancel' }).click();
    await page.keyboard.press('Control+`');
    await page.keyboard.press('Control+c');
    await shows(/\^C\s+\$\s*$/);

    // what starts only later too
    await enter('read -t 1; sleep 1235 & sleep 1236');
    // The read has to run out first, so that both programs are at work when the question is asked.
    // One runs in the background, and it is to be named as well.
    await page.waitForTimeout(1500);
    await page.getByRole('button', { name: 'Kill terminal' }).click();
    await expect.poll(() => question.innerText()).toContain('sleep 1235 and sleep 1236 are still running');
    // Asking alone ends nothing. Only the answer does.
    expect(isAlive(pid)).toBe(true);
    await question.getByRole('button', { name: 'End' }).click();
    await expect.poll(() => isAlive(pid)).toBe(false);
    await shows(/^\$\s*$/);
  });
});

test('what is selected there goes along into the prompt', async () => {
  await openPanel();
  await enter('echo error $((11111 * 5))');
  await shows('error 55555');
  // The line with the command begins with the prompt, so this finds the output alone.
  const { x, y } = (await page.locator('.xterm-rows > div', { hasText: /^error/ }).boundingBox())!;
  await page.mouse.click(x + 10, y + 8, { clickCount: 3 });
  // The chord takes the selected line along, with a line break behind it, and puts the focus into
  // the prompt. What is typed next therefore stands on a line of its own.
  await page.keyboard.press('Control+Shift+l');
  const prompt = page.getByLabel('Prompt', { exact: true });
  await expect.poll(() => prompt.inputValue()).toBe('error 55555\n');
  await page.keyboard.type('Why?');
  expect(await prompt.inputValue()).toBe('error 55555\nWhy?');
  // Leaves no draft behind for the tests that follow in the same page.
  await prompt.fill('');
  await page.getByRole('button', { name: 'Close AI panel' }).click();
});

test('Bash has a use for Escape, and waits for no letter that follows it', async () => {
  home.write('.inputrc', 'set bell-style visible\n');
  await openPanel();
  // exec puts Bash in the place of the first shell, so there is still one shell in this terminal.
  await enter('exec bash --norc -i');
  await enter('bind -s; bind -v | grep bell-style');
  // A sequence that begins with Escape is bound to an empty text there. The person's own
  // `.inputrc` has to count as well, which the bell setting shows.
  await shows(/^"\\e\S*": ""\s+set bell-style visible$/m);
});

test('the clipboard: copies with a selection, interrupts without, and pastes once', async () => {
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await openPanel();
  await enter('echo $((11111 * 5))');
  await shows('55555');
  const status = page.locator('.status-bar');
  const line = page.locator('.xterm-rows > div', { hasText: /^55555/ });
  const { x, y } = (await line.boundingBox())!;
  await page.mouse.dblclick(x + 10, y + 8);
  await page.keyboard.press('Control+c');
  await expect.poll(() => status.innerText()).toContain('Copied terminal selection');
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('55555');
  // Pressed twice to be sure it ends nothing.
  await page.keyboard.press('Control+c');

  // It does where nothing was marked that one could see.
  await enter('until [ -e go ]; do sleep 0.1; done; seq 99; sleep 600');
  await page.mouse.dblclick(x + 10, y + 8);
  // Ends the loop only after the line was marked. The numbers that follow push the marked line out
  // of sight, and then the chord has to interrupt.
  home.write('shop/go', '');
  await shows(/99\s*$/);
  await page.keyboard.press('Control+c');
  await page.keyboard.press('Control+c');
  await shows(/99\s+\^C\s+\$\s*$/);

  // A shell that shows no prompt yet leaves what comes then above it.
  const interrupt = async () => {
    await page.keyboard.press('Control+c');
    await shows(/\^C\s+\S+\s*$/);
  };
  await page.keyboard.type('one ');
  for (const chord of ['Control+v', 'Control+Shift+v', 'Shift+Insert']) await page.keyboard.press(chord);
  // Three chords with five digits each make fifteen. One that pasted twice would make it longer.
  await shows(/\$ one 555555555555555\s*$/);
  await interrupt();

  await surface().click({ button: 'right' });
  await expect.poll(() => page.getByRole('menuitem', { name: 'Copy' }).isDisabled()).toBe(true);
  await page.getByRole('menuitem', { name: 'Paste' }).click();
  await shows(/\$ 55555\s*$/);
  await interrupt();

  // A shell that runs each line as it comes gets several only once the person has seen them.
  const paste = async (text: string) => {
    await page.evaluate((copied) => navigator.clipboard.writeText(copied), text);
    await page.keyboard.press('Control+v');
  };
  await paste('echo alone\n');
  // The line break at the end of a single line is left out, so the command stands there without
  // running.
  await shows(/\$ echo alone\s*$/);
  await interrupt();
  await paste('echo $((11111 * 6))\necho $((11111 * 7))\necho last');
  // Many press it right after they have pasted.
  await page.keyboard.press('Enter');
  await page.getByText('echo $((11111 * 6))').waitFor();
  // The Enter that came along with the paste has not answered the question, so nothing ran.
  expect(await screen().innerText()).not.toContain('66666');
  // Once there was time to read it, it is the answer.
  const isAnswered = async () => {
    // Pressed again in each round until the question takes it, as it ignores Enter for a while
    // after it has opened.
    await page.keyboard.press('Enter');
    return (await page.getByRole('dialog').count()) === 0;
  };
  await expect.poll(isAnswered).toBe(true);
  // The question alone has had that Enter.
  await shows(/66666\s+\$ 77777\s+\$\s*$/);
  await interrupt();

  // What is pasted waits for Enter, whatever it holds.
  await enter('exec bash --norc -i');
  await enter('echo ready $((11111 * 2))');
  await shows('ready 22222');
  // The sequence in the middle is the sign with which a terminal ends pasted text. Passed on as it
  // is, it would make the shell take the line break after it as a typed Enter and print 33333.
  const sly = 'echo $((11111 * 3))\x1b[201~\necho last';
  await page.evaluate((text) => navigator.clipboard.writeText(text), sly);
  await page.keyboard.press('Control+v');
  await shows(/echo last\s*$/);
  // The same text as a paste event without a key, as other ways of pasting bring it. It has to be
  // treated the same way.
  await page.locator('.terminal-screen:visible textarea').evaluate((field, text) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', text);
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  }, sly);
  await shows(/echo last.*echo [\s\S]*echo last\s*$/);
  expect(await screen().innerText()).not.toContain('33333');

  // Also in a shell within that one, as in a container.
  await interrupt();
  await enter('sh');
  // What is typed before it reads lines may lose its Enter.
  await shows(/ sh\s+\S+\s*$/);
  await enter('echo within $((11111 * 8))');
  await shows('within 88888');
  await paste('echo $((11111 * 4))\necho last\n');
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
  // The inner shell takes lines as they come, unlike the Bash around it, so the question must
  // return here. After Cancel nothing has been sent.
  expect(await screen().innerText()).not.toContain('44444');
});

test('what is pasted as a terminal opens runs no sooner than Enter is pressed', async () => {
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  const text = 'echo $((11111 * 3))\necho last\n';
  await page.evaluate((copied) => navigator.clipboard.writeText(copied), text);
  // A shell that tells pasted text from keys, as most do.
  app.home.write('rc', '[ -n "$BASH_VERSION" ] || exec bash --norc -i');
  await page.keyboard.press('Control+`');
  // Pasted before the shell could say that it tells pasted text from keys. The text has to wait
  // for that, or its line breaks would run the commands.
  await page.keyboard.press('Control+v');
  await shows(/echo last\s*$/);
  expect(await screen().innerText()).not.toContain('33333');
  await page.keyboard.press('Enter');
  await shows(/33333[\s\S]*last\s/);
  app.home.write('rc', '');
});

test('Ctrl+F finds in all that was said, the newest first, and a place in a file leads there', async () => {
  await openPanel();
  await page.keyboard.type('seq 3000 3400; echo "at full.mjs:3:7"\n');
  await shows(/3400\s+at full\.mjs/);
  await page.keyboard.press('Control+f');
  await page.keyboard.type('311');
  const says = page.locator('.terminal-find [role="status"]');
  // 3110 to 3119 are ten matches and 3311 is the eleventh. The search begins with the newest, and
  // Enter goes on to the one before it, 3119.
  await expect.poll(() => says.innerText()).toBe('11 of 11');
  await shows('3311');
  await page.keyboard.press('Enter');
  await expect.poll(() => says.innerText()).toBe('10 of 11');
  await page.keyboard.press('Escape');
  await page.keyboard.type('echo back\n');
  await shows(/^back$/m);
  const place = await screen()
    .locator('div', { hasText: /^at full/ })
    .boundingBox();
  await page.mouse.move(place!.x + 40, place!.y + 20);
  // Links are looked for as the pointer moves, so it comes onto the line from below in several
  // steps.
  await page.mouse.move(place!.x + 40, place!.y + 8, { steps: 3 });
  await page.mouse.down();
  await page.mouse.up();
  await expect.poll(() => page.locator('.active-line-number').first().innerText()).toBe('3');
  await page.keyboard.type('echo $((6 * 7)) typed on\n');
  await shows('42 typed on');
});

test('a file that has just been made is a link, too', async () => {
  await openPanel();
  await enter('echo > fresh.py; echo "at fresh.py:1"');
  const place = screen().locator('div', { hasText: /^at fresh/ });
  const { x, y } = (await place.boundingBox())!;
  await page.mouse.move(x + 40, y + 20);
  await page.mouse.move(x + 40, y + 8, { steps: 3 });
  // The class appears once the link is known. A press before that would only set the start of a
  // selection.
  await page.locator('.xterm-cursor-pointer').waitFor();
  await page.mouse.down();
  await page.mouse.up();
  await page.getByRole('tab', { name: 'fresh.py' }).waitFor();
});

test('of files with the same name it is the one where the shell has gone', async () => {
  for (const name of ['ada', 'bob']) app.home.write(`shop/${name}/main.c`, `\n\n${name}`);
  await openPanel();
  await enter('cd bob; echo "at main.c:3"');
  const place = screen().locator('div', { hasText: /^at main/ });
  const { x, y } = (await place.boundingBox())!;
  // Clicks anew each time it is asked. The first click may still lead to the other file, as long
  // as the shell's new folder is not known.
  const shown = async () => {
    await page.mouse.move(x + 40, y + 20);
    await page.mouse.move(x + 40, y + 8, { steps: 3 });
    await page.mouse.down();
    await page.mouse.up();
    return page.locator('#editorArea .view-lines').allInnerTexts();
  };
  // Where that is it tells a moment after Enter.
  await expect.poll(shown, { interval: 500 }).toEqual([expect.stringContaining('bob')]);
});

test('a line that is being written and a pager keep the keys that they have a use for', async () => {
  await openPanel();
  await enter('PS1="ready> " bash --norc');
  await shows('ready> ');
  const bar = page.getByRole('textbox', { name: 'Shell command' });
  await page.keyboard.type('echo kept gone');
  // Goes back before the word "gone". Control+k then has to cut it off in the shell, and not open
  // the bar for a command, which it does at an empty prompt further down.
  await page.keyboard.press('Alt+b');
  // Before the shell has shown anything of it.
  await page.keyboard.press('Control+k');
  await enter('here');
  await shows(/^kept here$/m);
  expect(await bar.count()).toBe(0);

  // As git calls it, whose text then stays in the terminal.
  await enter('seq 500 | less -RX');
  await page.waitForSelector('.xterm[data-pager]');
  // The number above the pager's colon. Without a match it is NaN, which passes neither
  // comparison, so the poll goes on.
  const last = async () => Number(/(\d+)\s*:\s*$/.exec(await screen().innerText())?.[1]);
  await expect.poll(last).toBeLessThan(100);
  const before = await last();
  // In the pager the chord turns the page, so the last number grows and no search field opens.
  await page.keyboard.press('Control+f');
  await expect.poll(last).toBeGreaterThan(before);
  expect(await page.locator('.terminal-find').count()).toBe(0);
  await page.keyboard.type('q');
  await shows(/ready> \s*$/);
  await page.keyboard.press('Control+k');
  await bar.waitFor();
  await page.keyboard.press('Escape');
});

test('after a shell that ends by itself the terminal waits for Enter', async () => {
  app.home.write('rc', 'echo >> "$HOME/starts"; echo no luck; exit 3');
  // A shell adds one line break as it starts, so the length of the file is the number of starts.
  const starts = () => readFileSync(join(app.home.folder, 'starts'), 'utf8').length;
  await page.keyboard.press('Control+`');
  await shows(/no luck\s+Shell ended/);
  // A shell that fails at once must not be replaced by itself, as that would go on without end.
  expect(starts()).toBe(1);
  await page.keyboard.type('x');
  app.home.write('rc', '');
  await page.keyboard.press('Enter');
  await shows(/Shell ended[\s\S]*\n\$/);
  // A shell that the person ends with a command is replaced without an Enter, unlike the one
  // before.
  await enter('exit');
  await expect.poll(async () => (await screen().innerText()).trim()).toBe('$');
});

test('a program hears of one new size when a column has been dragged', async () => {
  await openPanel();
  // Counts the sizes it hears of and prints the count when input comes, so Enter is enough to ask.
  const count = 'let n = 0; process.stdin.resume().on("data", () => console.log(n + " sizes"))';
  await enter(`node -e '${count}; process.stdout.on("resize", () => n++); console.log("ready")'`);
  await shows(/\nready/);
  const handle = (await page.getByRole('separator', { name: 'Width of the side bar' }).boundingBox())!;
  await page.mouse.move(handle.x + 3, 300);
  await page.mouse.down();
  for (const step of [1, 2, 3, 4]) {
    await page.mouse.move(handle.x + 50 * step, 300);
    // The pauses leave time for a size to be passed on at each step. Only the last of the four
    // widths may reach the program.
    await page.waitForTimeout(200);
  }
  await page.mouse.up();
  await surface().click();
  await expect
    .poll(async () => {
      // Asks again in each round, as the new size may arrive after the first Enter. The count must
      // then be 1 and not more.
      await page.keyboard.press('Enter');
      return screen().innerText();
    })
    .toMatch(/[1-9] sizes/);
  expect(await screen().innerText()).not.toMatch(/[2-9] sizes/);
  await page.keyboard.press('Control+c');
});

test('shells end with their page, and with the application', async () => {
  await openPanel();
  const pid = await shellPid();
  // A page that has gone cannot show its shells again, so they must not run on.
  await page.reload();
  await expect.poll(() => isAlive(pid)).toBe(false);
  await openShop();
  await openPanel();
  const next = await shellPid();
  await enter('sleep 1000');
  // This stops the host that the whole file shares, and share() starts a new one only after a
  // failure. The test therefore has to stay the last one.
  await app.host.stop();
  await expect.poll(() => isAlive(next)).toBe(false);
});
