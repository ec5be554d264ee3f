/** A person types on while things arrive that they have asked for: every word stays where it was meant. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { asksToRun, final, held, json, type StreamEvent, stream, TURN } from '../dev/platform/answers.ts';
import { type Platform, startPlatform } from '../dev/platform/platform.ts';
import { type App, startApp } from './app.ts';
import { eventually } from './eventually.ts';
import { share } from './share.ts';

/**
 * The empty last entry gives the joined text its final line end. Control+End therefore stands on
 * an empty sixth line, and ArrowUp leads from there to 'five'.
 */
const LINES = ['one', 'two', 'three', 'four', 'five', ''];
/**
 * With this setting actions of the agent reach the disk without a press, as new.txt does in the
 * first test. Some changes still wait for 'Review & Apply'.
 */
const WITHOUT_REVIEW = { 'config/Quorvia/ide-settings.json': '{"aiAutoApplyActions":true}' };

let platform: Platform;
let app: App;
let project: string;

share(async () => {
  // The platform starts first, because its address goes into the environment of the app, and it
  // closes last, after the app that talks to it.
  platform = await startPlatform();
  const env = { KUV_IDE_APP_URL: platform.url, KUV_IDE_USER_UUID: 'ada' };
  app = await startApp({
    window: true,
    env,
    files: {
      ...WITHOUT_REVIEW,
      'site/mine.txt': 'first\n',
      'site/other.txt': 'other\n',
      'site/old.txt': 'old\n',
      'site/list.txt': LINES.join('\n'),
      'site/code.js': `one, longer than the others\n${LINES.slice(1).join('\n')}`,
      'site/same.txt': LINES.join('\n'),
      'site/notes/begun.txt': 'old\n  one\n',
      'site/ruled.txt': 'out\n',
    },
  });
  project = join(app.home.folder, 'site');
  await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), project);
  await button('Toggle AI panel').click();
  return async () => {
    await app.close();
    await platform.close();
  };
});

const button = (name: string) => app.page.getByRole('button', { name, exact: true });
const prompt = () => app.page.getByLabel('Prompt', { exact: true });
const says = (text: string) => app.page.getByText(text).last().waitFor();
const tab = (name: string) => app.page.locator('.editor-tab', { hasText: name });
/**
 * Both the name and the mark of the chosen tab have to fit; `tab` alone is also content with a
 * file that has opened in the background.
 */
const shownTab = (name: string) => tab(name).and(app.page.locator('[aria-selected="true"]'));
/**
 * A missing file reads as '', so a poll may begin before the file is written, and '' also tells
 * that a file has been deleted.
 */
const read = (path: string) =>
  existsSync(join(project, path)) ? readFileSync(join(project, path), 'utf8') : '';
const editor = (pane = '#editorArea') => app.page.locator(`${pane} .view-lines`);
/**
 * The pause of 15 ms between letters makes a sentence last: 80 letters take about 1.2 seconds,
 * which leaves room for an answer to arrive in the midst of it.
 */
const { press, type } = {
  press: (key: string) => app.page.keyboard.press(key),
  type: (text: string) => app.page.keyboard.type(text, { delay: 15 }),
};

/**
 * Goes through the quick open dialog. Enter has to wait for the entry, and the tab has to be the
 * chosen one before a test types on, or the letters could go elsewhere.
 */
async function openFile(name: string): Promise<void> {
  await press('Control+p');
  await type(name);
  await app.page.getByRole('option', { name }).first().waitFor();
  await press('Enter');
  await shownTab(name).waitFor();
}

/** The agent answers once the person has done something `meanwhile`. */
async function ask(words: string, actions: StreamEvent[] = [], meanwhile = async () => {}): Promise<void> {
  // The answer is scripted before the prompt is sent and held until `release`, the last step.
  // `ask` does not wait for what the answer brings about, so a caller types while the changes
  // arrive and has to poll for them.
  const answer = held(stream(final(`Done: ${words}.`, ...actions)));
  platform.script(TURN, answer);
  // The platform may have seen turns before, so the growth of the count, not a fixed number, tells
  // that this one has arrived.
  const earlier = platform.requests(TURN).length;
  await prompt().fill(words);
  await prompt().press('Enter');
  // What is typed before would go along, and the agent would know it.
  await expect.poll(() => platform.requests(TURN).length).toBeGreaterThan(earlier);
  await meanwhile();
  answer.release();
}
const create = (path: string, content: string) => ({ type: 'create_file', path, content });

test('the work of the agent comes to the front only where nobody has touched the editors since', async () => {
  await openFile('mine.txt');
  await ask('create new.txt', [create('new.txt', 'by the agent\n')], async () => {
    await editor().click();
    await press('Control+End');
  });
  const sentence = 'one goes on with this sentence while the agent thinks, and it stays in one piece';
  await type(sentence);
  await expect.poll(() => read('new.txt')).toBe('by the agent\n');
  await tab('new.txt').waitFor();
  // The tab of new.txt is there by now. Had it also been chosen, these words would end up in
  // new.txt.
  await type(' to its end');
  await press('Control+s');
  await expect.poll(() => read('mine.txt')).toBe(`first\n${sentence} to its end`);
  expect(read('new.txt')).toBe('by the agent\n');

  // Who goes through the files meanwhile stays at their row: F2 and Delete mean that.
  const row = app.page.locator('.file-tree [data-current]');
  // End goes to the last row of the explorer. This time next.txt does come to the front, as nobody
  // is in the editors, but the current row has to stay the same although a new one appears.
  await ask('create next.txt', [create('next.txt', 'next\n')], async () => {
    await press('Control+Shift+E');
    await press('End');
  });
  const chosen = await row.innerText();
  await shownTab('next.txt').waitFor();
  await app.page.getByRole('treeitem', { name: 'next.txt' }).waitFor();
  expect(await row.innerText()).toBe(chosen);

  // One that was there before takes the place of none: the next F5 would run it.
  await ask('change old.txt', [create('old.txt', 'changed\n')]);
  await expect.poll(() => read('old.txt')).toBe('changed\n');
  await tab('old.txt').waitFor();
  expect(await shownTab('next.txt').count()).toBe(1);

  await ask('change list.txt', [
    create('mine.txt', `${read('mine.txt')}\nchanged\n`),
    create('z.txt', 'z\n'),
  ]);
  // This answer also changes mine.txt, which exists already, and waits for a press. The typing
  // begins while it is being applied, and the new z.txt must not come before other.txt.
  await button('Review & Apply').click();
  await button('Apply').click();
  await openFile('other.txt');
  await type('typed ');
  await expect.poll(() => read('z.txt')).toBe('z\n');
  await type('on');
  await press('Control+s');
  await expect.poll(() => read('other.txt')).toBe('typed onother\n');

  // Who has the cursor in a file that goes does not find it in another one.
  await openFile('z.txt');
  // The cursor is at the start of z.txt when the file is deleted. Its text stays in the editor,
  // 'mine' goes before the 'z', and saving writes the file anew as 'minez'.
  await ask('delete z.txt', [{ type: 'delete_file', path: 'z.txt' }], async () => {
    await editor().click();
    await press('Control+Home');
  });
  await expect.poll(() => read('z.txt')).toBe('');
  await type('mine');
  await expect.poll(() => editor().innerText()).toMatch(/^minez/);
  await press('Control+s');
  await expect.poll(() => read('z.txt')).toBe('minez\n');
});

test('a plan that is ready takes no file away from who writes in it', async () => {
  const actions = [create('planned.txt', 'planned\n'), create('unwanted.txt', '')];
  const plan = { success: true, summary: 'A plan.', actions };
  // The plan is held up by 600 ms, while the 62 letters of the sentence below take about 930 ms.
  // So it can arrive before the sentence is complete.
  platform.script('sorvik/composer-agent/plan', { ...json(plan), delay: 600 });
  await openFile('mine.txt');
  await prompt().fill('plan one more file');
  await button('Composer Agent').click();
  await editor().click();
  await press('Control+End');
  const sentence = 'one goes on with this sentence while all the files are planned';
  await type(sentence);
  await says('A plan.');
  await type(' to its end');
  await press('Control+s');
  await expect.poll(() => read('mine.txt')).toContain(`${sentence} to its end`);
  // From its review one comes back to where one wrote, whatever one has pressed there.
  await prompt().click();
  await button('Review & Apply').click();
  // Where that was nothing else comes: "Apply all" would be pressed there.
  const leave = await button('Cancel').boundingBox();
  // With one of the two files unticked the button takes another name. That is waited for before
  // Cancel is measured again, as a longer name could have pushed it aside.
  await app.page.getByLabel('New file unwanted.txt').click();
  await button('Apply Selected').waitFor();
  expect(await button('Cancel').boundingBox()).toEqual(leave);
  await button('Apply Selected').click();
  await expect.poll(() => read('planned.txt')).toBe('planned\n');
  await button('Dismiss').click();
});

test('who answers the agent or undoes its work goes on where they write', async () => {
  platform.script(TURN, stream(...asksToRun('node --version', create('answered.txt', 'answered\n'))));
  await openFile('other.txt');
  await prompt().fill('answer me');
  await press('Enter');
  await button('OK').waitFor();
  await editor().click();
  await press('Control+End');
  await type('an answer ');
  // The mouse presses OK in the middle of the writing, and the next letters have to go back to the
  // cursor in other.txt. The same holds for Undo, so three pieces make one sentence there.
  await button('OK').click();
  await type('in between');
  await expect.poll(() => read('answered.txt')).toBe('answered\n');
  const card = app.page.locator('.changes-card', { hasText: 'answered.txt' });
  await card.getByRole('button', { name: 'Undo' }).click();
  await type(' and on');
  await expect.poll(() => read('answered.txt')).toBe('');
  await press('Control+s');
  await expect.poll(() => read('other.txt')).toContain('an answer in between and on');
});

test('Shift+Tab and Enter take nothing back where the question that they are for has gone', async () => {
  platform.script(TURN, stream(final('Done.', { type: 'create_file', path: 'kept.txt', content: 'kept\n' })));
  await prompt().fill('create kept.txt');
  await press('Enter');
  await button('Undo and Regenerate').waitFor();
  const sent = platform.requests(TURN).length;
  await prompt().focus();
  // Shift+Tab goes back from the prompt into the answer. Enter has to press the button that copies
  // there, as 'Copied' shows, and not 'Undo and Regenerate'.
  await press('Shift+Tab');
  await press('Enter');
  await button('Copied').waitFor();
  expect(read('kept.txt')).toBe('kept\n');
  expect(platform.requests(TURN)).toHaveLength(sent);
});

test('a change that nobody has ticked yet is ticked with a space and applied with Enter', async () => {
  const change = { type: 'write_full_file', path: 'ruled.txt', content: 'begun anew\n' };
  platform.script(TURN, stream(final('Begun anew.', change)));
  await prompt().fill('do not touch ruled.txt');
  await press('Enter');
  await button('Review & Apply').last().click();
  // The keyboard is on the box as soon as the dialog is open, so Space ticks it and Enter applies
  // without a Tab.
  await app.page.locator('dialog [type="checkbox"]:focus').waitFor();
  await press('Space');
  await press('Enter');
  await expect.poll(() => read('ruled.txt')).toBe('begun anew\n');
});

test('Ctrl+L clears the screen of a shell; where something is marked there, it leads to the prompt with that', async () => {
  await press('Control+`');
  const shell = app.page.locator('.bottom-panel .xterm-helper-textarea:focus');
  await shell.waitFor({ state: 'attached' });
  await type('echo mark-me\n');
  // Anchored at the start, the pattern finds what echo has printed and not the typed command,
  // where 'mark-me' comes later in the row.
  const line = app.page.locator('.bottom-panel .xterm-rows > div', { hasText: /^mark-me/ });
  await line.click({ clickCount: 3, position: { x: 20, y: 5 }, force: true });
  await press('Control+l');
  await expect.poll(() => prompt().inputValue()).toBe('mark-me\n');
  await prompt().fill('');
  // A plain press takes the mark away, so the same chord now belongs to the shell: the row goes,
  // and the keyboard stays there for the next command.
  await app.page.locator('.bottom-panel .xterm-screen').click();
  await press('Control+l');
  await expect.poll(() => line.count()).toBe(0);
  await type('echo for the shell > heard.txt\n');
  await expect
    .poll(() => existsSync(join(project, 'heard.txt')) && read('heard.txt'))
    .toBe('for the shell\n');
  expect(await prompt().inputValue()).toBe('');
  await press('Control+`');
});

test('what a command has said goes along when one comes from there to the prompt, and a note tells so before', async () => {
  let count = 0;
  const sentAfter = async (command: string, isKept = false) => {
    count++;
    await press('Control+`');
    await app.page.locator('.bottom-panel .xterm-helper-textarea:focus').waitFor({ state: 'attached' });
    // The shell works out 6 * 7. The typed row still holds `$((6 * 7))`, so 'over-42-1' can come
    // only from the output, and the count keeps a later round from finding an earlier one.
    await type(`${command}; echo over-$((6 * 7))-${count}\n`);
    const end = `over-42-${count}`;
    await app.page.locator('.bottom-panel .xterm-rows > div', { hasText: end }).waitFor();
    await prompt().click();
    await type(`Say why, after ${command}`);
    await says('The agent reads what the terminal says.');
    if (isKept) {
      await button('Keep it here').first().click();
      await says('The agent does not read what the terminal says.');
    }
    const earlier = platform.requests(TURN).length;
    await press('Enter');
    await expect.poll(() => platform.requests(TURN).length).toBeGreaterThan(earlier);
    // 'Send' is back once the answer has ended, so the next round does not begin in a running
    // turn.
    await button('Send').waitFor();
    const { context } = platform.requests(TURN).at(-1)!.body as { context: { last_command?: object } };
    return context.last_command;
  };
  expect(await sentAfter('ls gone')).toMatchObject({ output_tail: expect.stringContaining('No such file') });
  // What it is about the command tells, however much it says, and where it clears the screen.
  for (const command of ['seq 9000', 'clear; seq 9']) {
    // The `s` flag lets the dot cross line ends: the tail has to hold both the typed command and
    // the mark that ended it, even where 9000 lines came between them.
    const output_tail = expect.stringMatching(new RegExp(`${command};.*over-42`, 's'));
    expect(await sentAfter(command)).toMatchObject({ output_tail });
  }
  // After 'Keep it here' the request carries no `last_command` at all.
  expect(await sentAfter('clear; cat other.txt', true)).toBeUndefined();
  await openFile('old.txt');
  await press('Control+l');
  await type('Say something else');
  await expect.poll(() => app.page.getByText('what the terminal says').count()).toBe(1);
  await prompt().fill('');
  await app.page.locator('.bottom-panel .xterm-screen').click();
  await press('Control+`');
});

test('a picture that was meant for the prompt leaves no word in the text', async () => {
  await openFile('old.txt');
  await app.page.evaluate(async () => {
    const canvas = new OffscreenCanvas(2, 2);
    // The context is fetched for its effect alone: without one the canvas has nothing to make a
    // picture of. The clipboard then holds an image and no text.
    canvas.getContext('2d');
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': await canvas.convertToBlob() })]);
  });
  await press('Control+Home');
  await press('Control+v');
  await type('typed ');
  await press('Control+s');
  await expect.poll(() => read('old.txt')).toMatch(/^typed /);
});

test('Escape right after Ctrl+K calls that off: what follows goes into the text', async () => {
  await openFile('other.txt');
  await press('Control+End');
  await press('Control+k');
  // Nothing is waited for between the two keys, so Escape may come before whatever Control+K opens
  // has appeared.
  await press('Escape');
  await type('and on with it');
  await press('Control+s');
  await expect.poll(() => read('other.txt')).toContain('and on with it');
});

test('what one types right after the name of a new file goes into that file, from its first letter', async () => {
  await openFile('other.txt');
  await button('New File').click();
  await app.page.getByLabel('Enter a file name.').fill('Lesson.java');
  await press('Enter');
  // Typed without a pause and before the tab is there. Nobody has typed the closing brace and the
  // four spaces of the saved text: the keys have to pass through the editor as keys, so that it
  // indents and closes brackets.
  await app.page.keyboard.type('class Lesson {\nint number;');
  await shownTab('Lesson.java').waitFor();
  await press('Control+s');
  await expect.poll(() => read('Lesson.java')).toBe('class Lesson {\n    int number;\n}');
});

test('a name that one types before the dialog for it is there is the name, and Escape calls that off once', async () => {
  const typeAtOnce = (text: string) => app.page.keyboard.type(text);
  await press('Control+n');
  await type('first\n');
  await press('Control+s');
  // All of this goes out at once. The name up to the first line end is for the dialog, the rest
  // for the text: 'first\n', then 'if more:\n', then the 'x', which the editor indents by four.
  await typeAtOnce('notes/at-once.py\nif more:\n');
  await shownTab('at-once.py').waitFor();
  await typeAtOnce('x');
  await press('Control+s');
  await expect.poll(() => read('notes/at-once.py')).toBe('first\nif more:\n    x');
  await press('Control+o');
  await typeAtOnce('other.txt\n');
  await shownTab('other.txt').waitFor();
  await press('Control+n');
  await press('Control+s');
  // The chord comes twice, yet one Escape has to be enough: a second dialog would take the 'on'
  // and be counted below.
  await press('Control+s');
  await app.page.getByLabel('Path').waitFor();
  await press('Escape');
  await typeAtOnce('on');
  await expect.poll(() => editor().innerText()).toBe('on');
  expect(await app.page.getByLabel('Path').count()).toBe(0);
  // Undo empties the new text again, so closing it has nothing to ask about.
  await press('Control+z');
  await press('Control+w');
});

test('what one types right after the name under which a text is saved goes on in that text', async () => {
  const typeAtOnce = (text: string) => app.page.keyboard.type(text);
  await press('Control+n');
  await type('one');
  // 'one' is saved as plan.txt and grows to 'one and more', which Control+S writes. Under the name
  // copy.txt it grows once more, while plan.txt keeps what it had.
  for (const [chord, name] of [
    ['Control+s', 'plan.txt'],
    ['Control+Shift+s', 'copy.txt'],
  ] as const) {
    await press(chord);
    await app.page.getByLabel('Path').waitFor();
    await typeAtOnce(name);
    await press('Enter');
    await typeAtOnce(' and more');
    await shownTab(name).waitFor();
    await expect.poll(() => editor().innerText()).toMatch(/more$/);
    await press('Control+s');
  }
  await expect.poll(() => read('copy.txt')).toBe('one and more and more');
  expect(read('plan.txt')).toBe('one and more');

  // What has no file yet becomes the new one, and does not stay beside it.
  await press('Control+n');
  await press('Control+Shift+s');
  await app.page.getByLabel('Path').waitFor();
  await typeAtOnce('empty.txt\n');
  await shownTab('empty.txt').waitFor();
  expect(await app.page.locator('.editor-tab', { hasText: 'Untitled' }).count()).toBe(0);
});

test('who calls a dialog off pastes on where they write', async () => {
  await openFile('old.txt');
  await editor().click();
  await app.page.evaluate(() => navigator.clipboard.writeText('from a page'));
  await press('Control+p');
  await app.page.getByLabel('Quick open', { exact: true }).first().waitFor();
  await press('Escape');
  await app.page.getByRole('dialog').waitFor({ state: 'detached' });
  await press('Control+v');
  // The editor draws spaces as non-breaking ones, which `\s` matches and a plain space in the
  // pattern would not.
  await expect.poll(() => editor().innerText()).toMatch(/from\sa\spage/);
  await press('Control+z');
});

test('a press on what has no use for it leaves the keyboard where one writes', async () => {
  await ask('explain it');
  await says('Done: explain it.');
  await openFile('mine.txt');
  await editor().click();
  await press('Control+End');
  // Each press is followed by 'on', and letters that went elsewhere would be missing: two bars and
  // the right click on a tab make 'ononon'.
  for (const nothing of ['.status-bar', '.activity-bar']) {
    const { x, y, width, height } = (await app.page.locator(nothing).boundingBox())!;
    await app.page.mouse.click(x + width / 2, y + height / 2);
    await type('on');
  }
  // A tab has no menu.
  await app.page.locator('.editor-tab').first().click({ button: 'right' });
  await type('on');
  await expect.poll(() => editor().innerText()).toContain('ononon');
  await press('Control+z');
  // Text that can be copied takes the press, but not what one writes next.
  await ask('say something');
  await prompt().fill('a ');
  // The double click marks a word of the answer, yet 'question' has to follow the 'a ' in the
  // prompt.
  await app.page.locator('.assistant').getByText('Done: ').last().dblclick();
  await type('question');
  await expect.poll(() => prompt().inputValue()).toBe('a question');
  await prompt().fill('');
  // So it is in a dialog.
  await button('New File').click();
  // The heading, the foot and a piece of code take no letters themselves; after three presses the
  // name field holds 'ononon'.
  for (const beside of ['h2', 'footer', '.field-hint code']) {
    await app.page
      .locator(`dialog[open] ${beside}`)
      .first()
      .click({ position: { x: 3, y: 3 } });
    await type('on');
  }
  await expect.poll(() => app.page.locator('#entryNameInput').inputValue()).toBe('ononon');
  await press('Escape');
  await button('Settings').click();
  const search = app.page.getByLabel('Search settings');
  await app.page.locator('.settings-nav .list-row').first().click();
  await type('s');
  await expect.poll(() => search.inputValue()).toBe('s');
  await search.fill('');
  const choice = app.page.locator('.settings-dialog [type="checkbox"]').first();
  const before = await choice.isChecked();
  await choice.click();
  // A space toggles a box that has the keyboard. Here it has to become part of the search, so the
  // box differs from before by the one click alone.
  await type('a b');
  await expect.poll(() => search.inputValue()).toBe('a b');
  await search.fill('');
  expect(await choice.isChecked()).toBe(!before);
  await choice.click();
  await press('Escape');
});

test('what one writes where a button of the agent has the keyboard is the prompt, and presses nothing', async () => {
  await ask('say something');
  // The words contain spaces, and a space presses a focused button. The number of requests shows
  // that nothing was generated again.
  await button('Regenerate').last().focus();
  const before = platform.requests(TURN).length;
  await type('and not that');
  await expect.poll(() => prompt().inputValue()).toBe('and not that');
  expect(platform.requests(TURN).length).toBe(before);
  await prompt().fill('');

  const model = app.page.getByLabel('Model');
  await model.focus();
  // In a focused select letters pick an entry by its name. The value has to remain 'auto' while
  // the words go to the prompt.
  await type('make it quicker');
  await expect.poll(() => prompt().inputValue()).toBe('make it quicker');
  expect(await model.inputValue()).toBe('auto');
  await prompt().fill('');
});

test('what one writes after ticking or choosing something goes on where one was, and chooses nothing', async () => {
  await openFile('mine.txt');
  await button('Toggle Terminal Panel').click();
  await app.page.getByRole('tab', { name: 'IoT Monitor' }).click();
  const draft = app.page.getByLabel('Data for the device');
  const rate = app.page.getByLabel('Baud rate');
  // Each pair holds a word for the text and the press that comes before it, so a word missing from
  // the editor names the choice that kept the keyboard.
  const choices: [string, () => Promise<unknown>][] = [
    ['hex', () => app.page.getByLabel('HEX view').click()],
    ['time', () => app.page.getByText('Timestamps').click()],
    ['rate', () => rate.click().then(() => rate.locator('option').first().click())],
    ['read', () => app.page.locator('.serial-output').click()],
  ];
  // Whether each box is ticked and what each select holds, read after the choice and again after
  // the typing. The space and the 9 in the typed text are keys that such controls can react to.
  const state = () =>
    app.page
      .locator('.serial :is(select, [type="checkbox"])')
      .evaluateAll((all) =>
        all.map((one) => [(one as HTMLInputElement).checked, (one as HTMLInputElement).value]),
      );
  for (const [word, choose] of choices) {
    await editor().click();
    await choose();
    const before = await state();
    await type(`${word} 9 text `);
    await expect.poll(() => editor().innerText()).toContain(`${word}\u00a09\u00a0text`);
    expect(await state()).toEqual(before);
  }
  // The editor was the last place before; now it is the field for the data, and what follows the
  // same tick has to return there.
  await draft.click();
  await choices[0]![1]();
  await type('on');
  await expect.poll(() => draft.inputValue()).toBe('on');
  await draft.fill('');
  await button('Toggle Terminal Panel').click();
  await press('Control+s');
});

test('Ctrl+L leads to the prompt also from there: what follows lands in no file', async () => {
  await openFile('other.txt');
  await editor().click();
  // The second round presses the chord in the prompt itself: the text in it has to stay, and the
  // cursor at its end.
  for (const word of ['a question', ', and more']) {
    await press('Control+l');
    await type(word);
  }
  await expect.poll(() => prompt().inputValue()).toBe('a question, and more');
  // The ways back.
  await press('Shift+F6');
  await type('typed ');
  await expect.poll(() => editor().innerText()).toMatch(/typed/);
  // Once from the prompt and once from the terminal, Control+1 leads to where the cursor was in
  // the editor, so 'there ' comes twice in a row.
  for (const from of ['Control+l', 'Control+`']) {
    await press(from);
    await press('Control+1');
    await type('there ');
  }
  await expect.poll(() => editor().innerText()).toMatch(/there.there/);
  await press('Control+s');
  await prompt().fill('');
});

const changedBy = (change: (line: string) => string) => LINES.map(change).join('\n');
const whole = (path: string, content: string) => ({ type: 'write_full_file', path, content });

test('once the last file has closed no key but a letter goes where one was before', async () => {
  await press('Control+Alt+s');
  // A tab with unsaved text could answer its closing with a question, and the loop below would not
  // get on.
  await app.page.locator('.editor-tab[data-dirty]').waitFor({ state: 'detached' });
  const close = app.page.locator('.editor-tab-close');
  while (await close.count()) await close.first().click();
  await prompt().fill('half a question');
  await openFile('other.txt');
  await press('Control+w');
  await app.page.locator('.empty-state:focus').waitFor();
  const earlier = platform.requests(TURN).length;
  // The prompt holds half a question and had the keyboard before the file did. If Enter went there
  // it would send it, and the count of requests would grow.
  await press('Enter');
  // Here it would close the chat.
  await press('Control+w');
  // A letter does go on in the prompt, at its end: 'half a question' and 's?'.
  await type('s?');
  await expect.poll(() => prompt().inputValue()).toBe('half a questions?');
  expect(platform.requests(TURN).length).toBe(earlier);
  await prompt().fill('');
  // In a shell it would run.
  await press('Control+`');
  await app.page.locator('.xterm-helper-textarea:focus').waitFor();
  await openFile('other.txt');
  await press('Control+w');
  await app.page.locator('.empty-state:focus').waitFor();
  // After a shell not even letters go back: 'exit' and Enter would end it. The keyboard has to be
  // on the empty state still.
  await type('exit');
  await press('Enter');
  expect(await app.page.locator('.empty-state:focus').count()).toBe(1);
  await press('Control+`');
  await press('Control+`');

  // One that was still being saved closes late: keys that wait for the next file by then stay there.
  await openFile('other.txt');
  // This field of the class early-keys has the keyboard when the tab is closed. The empty state
  // that appears then must not take it away.
  await app.page.evaluate(() => {
    const waiting = Object.assign(document.createElement('textarea'), { className: 'early-keys' });
    document.body.append(waiting);
    waiting.focus();
  });
  await close.click();
  await app.page.locator('.empty-state').waitFor();
  // One frame and one timer later, a change of focus that was put off until after the drawing
  // would have happened.
  await app.page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn))));
  expect(await app.page.locator('.early-keys:focus').count()).toBe(1);
  await app.page.locator('.early-keys').evaluate((waiting) => waiting.remove());
});

test('the Edit menu cuts and pastes where the keyboard is', async () => {
  const choose = async (name: string) => {
    await app.page.getByRole('menuitem', { name: 'Edit', exact: true }).click();
    await app.page.getByRole('menuitem', { name: new RegExp(`^${name}`) }).click();
  };
  await openFile('old.txt');
  await prompt().fill('moved here ');
  await choose('Select All');
  await choose('Cut');
  await expect.poll(() => prompt().inputValue()).toBe('');
  await editor().click();
  await press('Control+Home');
  await choose('Paste');
  await expect.poll(() => editor().innerText()).toMatch(/^moved\shere\s/);

  // With 'stays' marked and nothing in the clipboard, a paste that went through would put nothing
  // in its place.
  await app.page.evaluate(() => navigator.clipboard.writeText(''));
  await prompt().fill('stays');
  await choose('Select All');
  await choose('Paste');
  await app.page.getByText('There is no text to paste').waitFor();
  expect(await prompt().inputValue()).toBe('stays');

  const file = app.page.getByRole('treeitem', { name: 'old.txt', exact: true });
  await file.click();
  await choose('Copy');
  await choose('Paste');
  await app.page.getByText('Copied as').waitFor();
});

test('what one types into a file stays when the whole text of the agent arrives for it', async () => {
  await openFile('list.txt');
  const agents = changedBy((line) => (/one|five/.test(line) ? line.toUpperCase() : line));
  await ask('shout in list.txt', [whole('list.txt', agents)], async () => {
    await editor().click();
    await press('Control+Home');
    for (let at = 0; at < 2; at++) await press('ArrowDown');
    await press('End');
  });
  await type(' and a sentence that goes on while the lines around it change, until its very last word');
  // The change of the agent is on the disk before the person saves, and saving must not take it
  // back.
  await expect.poll(() => read('list.txt')).toContain('FIVE');
  await press('Control+s');
  const both = agents.replace(
    'three',
    'three and a sentence that goes on while the lines around it change, until its very last word',
  );
  await expect.poll(() => read('list.txt')).toBe(both);
});

test('the line that one has just begun stays indented when the agent changes another one', async () => {
  await openFile('begun.txt');
  await ask('shout in begun.txt', [whole('notes/begun.txt', 'OLD\n  one\n')], async () => {
    await editor().click();
    await press('Control+End');
    await press('ArrowUp');
    await press('End');
    await type('\n\n');
  });
  await expect.poll(() => editor().innerText()).toMatch(/OLD/);
  await type('two');
  await press('Control+s');
  await expect.poll(() => read('notes/begun.txt')).toBe('OLD\n  one\n\n  two\n');
});

test('where both have changed the same line, the change waits unticked and says so', async () => {
  await openFile('same.txt');
  // The agent changes all five words, and the person has added ' is mine' to the fifth line.
  // Applying the change would lose those words, so Apply cannot be pressed until somebody ticks
  // it.
  await ask('shout in same.txt', [whole('same.txt', LINES.join('\n').toUpperCase())], async () => {
    await editor().click();
    await press('Control+End');
    await press('ArrowUp');
    await press('End');
    await type(' is mine');
  });
  await button('Review & Apply').click();
  await says('it would take out what was written since');
  expect(await button('Apply').isDisabled()).toBe(true);
  await button('Cancel').click();
  expect(await editor().innerText()).toContain('is');
});

test('what a pull changes shows around what one types, which stays at its height', async () => {
  const lines = Array.from({ length: 200 }, (_, at) => `line ${at + 1}`);
  app.home.write('site/long.txt', lines.join('\n'));
  await openFile('long.txt');
  await editor().click();
  await press('Control+End');
  await type(' is mine');
  const mine = editor().locator('.view-line', { hasText: 'mine' });
  const { y } = (await mine.boundingBox())!;
  app.home.write('site/long.txt', ['new', 'new', ...lines.with(197, 'theirs')].join('\n'));
  await editor().getByText('theirs').waitFor();
  expect((await mine.boundingBox())!.y).toBe(y);
  await type(', too');
  await press('Control+s');
  await expect
    .poll(() => read('long.txt'))
    .toMatch(/^new\nnew\nline 1\n.*theirs\nline 199\nline 200 is mine, too$/s);
});

test('a press on a line number selects the line; left of it a breakpoint is set, where a debugger can stop', async () => {
  app.home.write('site/fold.js', 'function f() {\n  return 1;\n}\n');
  app.home.write('site/fold.html', '<p>\n  one\n</p>\n');
  const beside = (what: string) => app.page.locator(`#editorArea ${what}`).first();
  const dots = app.page.locator('#editorArea .debug-breakpoint');
  await openFile('fold.js');
  // Folding, unfolding and a right click all happen close to where breakpoints are set, and none
  // of them may leave a dot.
  await beside('.codicon-folding-expanded').click();
  await beside('.codicon-folding-collapsed').click();
  await beside('.line-numbers').click({ button: 'right' });
  await press('Escape');
  expect(await dots.count()).toBe(0);
  await beside('.line-numbers').click();
  await type('let a;');
  await press('Control+s');
  await expect.poll(() => read('fold.js')).toBe('let a;\n  return 1;\n}\n');
  expect(await dots.count()).toBe(0);
  const pressLeft = async (line = beside('.line-numbers')) => {
    // It has no place for a moment while the text is drawn anew.
    const number = await eventually(() => line.boundingBox(), 'a line number');
    await app.page.mouse.click(number.x - 6, number.y + 6);
  };
  await pressLeft();
  await expect.poll(() => dots.count()).toBe(1);
  await press('F9');
  await expect.poll(() => dots.count()).toBe(0);

  await press('Control+\\');
  const right = app.page.locator('#editorAreaSecondary');
  await pressLeft(right.locator('.line-numbers').first());
  // Both halves show the file.
  await expect.poll(() => right.locator('.debug-breakpoint').count()).toBe(1);
  await expect.poll(() => dots.count()).toBe(1);
  await press('F9');
  await press('Control+\\');

  await openFile('fold.html');
  await pressLeft();
  await app.page.getByText('No debugger stops in fold.html').waitFor();
  expect(await dots.count()).toBe(0);
});

test('the dot of a breakpoint stands beside the line that the debugger gets, whatever comes around it', async () => {
  await openFile('code.js');
  const numbers = app.page.locator('#editorArea .line-numbers');
  const dot = app.page.locator('#editorArea .debug-breakpoint');
  const top = async (place: typeof dot) => Math.round((await place.boundingBox())?.y ?? 0);
  /** The text on the line of the dot, and on the line that is kept. */
  const lines = async () => {
    const at = await top(dot);
    // Matched by height with 4 pixels to spare, since the dot and the number are separate
    // elements. If none is near, `Number` gives NaN, and the comparison fails.
    const beside = await numbers.evaluateAll(
      (all, at) => all.find((one) => Math.abs(one.getBoundingClientRect().y - at) < 4)?.textContent,
      at,
    );
    const kept = await app.page.evaluate(() => {
      const key = Object.keys(localStorage).find((name) => name.startsWith('kuv_ide_breakpoints_'));
      return Object.values(JSON.parse(localStorage.getItem(key!)!) as object).flat();
    });
    // First the line that one sees, then each line that is stored: [3, 3] means a single
    // breakpoint, kept for the line beside which it is drawn.
    return [Number(beside), ...kept];
  };
  const box = (await numbers.filter({ hasText: /^3$/ }).boundingBox())!;
  await app.page.mouse.click(box.x - 8, box.y + 5);
  await expect.poll(lines).toEqual([3, 3]);

  await editor().click();
  await press('Control+Home');
  await press('Shift+ArrowDown');
  await press('Shift+ArrowDown');
  await press('Control+c');
  await press('ArrowRight');
  await press('Control+v');
  await expect.poll(lines).toEqual([5, 5]);
  await press('ArrowDown');
  await press('Shift+ArrowUp');
  await press('Shift+ArrowUp');
  await press('Control+v');
  await expect.poll(() => dot.count()).toBe(0);
  await press('Control+z');
  await expect.poll(lines).toEqual([5, 5]);
  await press('Control+z');
  await press('Control+s');
  const code = read('code.js');
  const longer = code.replace('three', 'new\nthree\nnew').replace('one', 'new\none');
  await ask('add a line around the third in code.js', [whole('code.js', longer)]);
  await expect.poll(() => read('code.js')).toContain('new');
  await expect.poll(lines).toEqual([5, 5]);
});

test('what one types into a file or terminal that still loads arrives there, after a click as well', async () => {
  let load = () => {};
  const isDue = new Promise<void>((resolve) => {
    load = resolve;
  });
  // Scripts that match are held back until `load` is called, so the keys up to then come before
  // that code can run.
  await app.page.route(/\/(?:component|screen)-(?!view)[^/]*\.js/, async (route) => {
    await isDue;
    await route.continue();
  });
  // 'commit' returns as soon as the page begins to arrive. Waiting until it has loaded could mean
  // waiting for the scripts that are held back here.
  await app.page.reload({ waitUntil: 'commit' });
  await app.page.getByRole('treeitem', { name: 'other.txt' }).click();
  await shownTab('other.txt').waitFor();
  await app.page.locator('#editorArea').click();
  await type('early ');
  await press('End');
  await type(' birdx');
  await press('Backspace');
  await press('Control+g');
  await type('2\nsecond');
  await press('Control+j');
  await app.page.locator('#terminalSessionStage').click();
  await type('echo from the terminal > early.txt\n');
  load();
  await expect.poll(() => read('early.txt')).toBe('from the terminal\n');
  await expect.poll(() => editor().innerText()).toMatch(/early.*.bird$/m);
  expect(await editor().innerText()).toMatch(/^second/m);
});

test.each(['other files', 'nothing'])(
  'who clicks a file and then the editor with %s in it types into that file, however late it comes',
  async (before) => {
    // An app of its own, which hides the shared one in this test and has to be closed at its end.
    // In the round with 'nothing' no file may have been opened before.
    const app = await startApp({ files: { 'w/mine.txt': 'mine', 'w/late.txt': 'words' } });
    const { page } = app;
    const row = (name: string) => page.getByRole('treeitem', { name });
    const text = () => page.locator('#editorArea .view-lines').innerText();
    const folderPath = join(app.home.folder, 'w');
    await page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
    if (before !== 'nothing') {
      await row('mine.txt').click();
      await expect.poll(text).toBe('mine');
    }
    await page.evaluate(() => {
      const { send } = WebSocket.prototype;
      WebSocket.prototype.send = function (message) {
        // The first message that names late.txt is kept back. The true `send` is put back at once,
        // so later messages pass, and 'let-go' sends the kept one through its own socket.
        if (!String(message).includes('late.txt')) return send.call(this, message);
        WebSocket.prototype.send = send;
        addEventListener('let-go', () => send.call(this, message), { once: true });
      };
    });
    await row('late.txt').click();
    await page.mouse.click(1000, 250);
    await page.keyboard.type('late');
    await page.evaluate(() => dispatchEvent(new Event('let-go')));
    // The typed letters stand before the words of the file, and the 'r' follows 'late': the cursor
    // has stayed behind what was typed.
    await expect.poll(text).toBe('latewords');
    await page.keyboard.type('r');
    await expect.poll(text).toBe('laterwords');
    await app.close();
  },
);

test('who left a folder while typing goes on there; the first time the keyboard is in the explorer', async () => {
  await openFile('mine.txt');
  await type('unsaved ');
  await expect.poll(() => editor().innerText()).toContain('unsaved');
  // Whoever has ended a program there last comes back for the text.
  await press('Control+`');
  await app.page.locator('.xterm textarea:focus').waitFor();
  for (const name of [/^File$/, /^Close Folder/]) await app.page.getByRole('menuitem', { name }).click();
  await app.page.getByLabel('Search recent projects').and(app.page.locator(':focus')).waitFor();
  await type('/site');
  await press('Enter');
  await app.page.locator('.monaco-editor.focused').waitFor();
  await type('again ');
  // The two words side by side show that both the unsaved text and the place of the cursor have
  // outlasted the closing.
  await expect.poll(() => editor().innerText()).toMatch(/unsaved.again/);

  // Nobody has asked for the prompt in the next project.
  await press('Control+l');
  await app.page.locator('#aiPromptInput:focus').waitFor();
  await editor().click();
  app.home.write('fresh/a.txt', '');
  const folderPath = join(app.home.folder, 'fresh');
  await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  // This folder has not been open before, so it has no text to go back to, and the explorer gets
  // the keyboard although the editor had it.
  const files = app.page.locator('#fileList:focus');
  await files.waitFor();
  // A folder opens by a press or a chord, and that ends the typing.
  await press('Escape');
  await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), project);
  await app.page.locator('.monaco-editor.focused').waitFor();
  await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  await files.waitFor();
  await press('Control+Shift+e');
  await press('ArrowDown');
  await files.waitFor();
});

test('who goes to the explorer when a project opens stays there, not in the text of before', async () => {
  await press('Control+Shift+w');
  await app.page.getByLabel('Search recent projects').and(app.page.locator(':focus')).waitFor();
  await type('/site');
  await press('Enter');
  await app.page.getByRole('treeitem', { name: 'other.txt' }).waitFor();
  // Pressed as soon as the row is there, when the text of before may still be on its way; that
  // must not take the keyboard afterwards.
  await press('Control+Shift+e');
  await type('other.txt');
  await press('Enter');
  await shownTab('other.txt').waitFor();
});

test('a text that one types at a question answers nothing', async () => {
  await openFile('other.txt');
  await type('x');
  await press('Control+w');
  const question = app.page.getByRole('dialog');
  await question.waitFor();
  await type('and more of it');
  await press('Enter');
  expect(await question.count()).toBe(1);
  // After a second without a key Enter counts as an answer; straight after the text it did not.
  await app.page.waitForTimeout(1000);
  await press('Enter');
  await question.waitFor({ state: 'detached' });
});

test('the search box in the editor keeps no button from the mouse, and replaces what was meant', async () => {
  app.home.write('site/shifts.js', 'early late early\n');
  await openFile('shifts.js');
  await press('Control+h');
  await type('early');
  await press('Tab');
  await type('night');
  const inBox = (part: string) => app.page.locator(`#editorArea .find-widget ${part}`);
  // Both matches become 'night', and a single undo brings them back.
  await inBox('.codicon-find-replace-all').click();
  await expect.poll(() => editor().innerText()).toMatch(/^night\slate\snight/);
  await press('Control+z');
  await expect.poll(() => editor().innerText()).toMatch(/^early\slate\searly/);
  // What one writes behind a button is the next word: in the field in which one was, or to look for.
  for (const [from, to, word] of [
    ['.replace-part textarea', '.replace-part textarea', 'noon'],
    ['.find-part textarea', '.find-part textarea', 'late'],
    ['', '.find-part textarea', 'early'],
  ] as const) {
    // An empty `from` begins in the text itself. After the press on the button the letters replace
    // the whole content of the expected field: its value has to equal the word, not just contain
    // it.
    await (from ? inBox(from) : editor()).click();
    await inBox('.codicon-find-next-match').click();
    await type(word);
    expect(await inBox(to).inputValue()).toBe(word);
  }
  expect(await editor().innerText()).toMatch(/^early\slate\searly/);

  await inBox('.find-part textarea').click();
  await press('Tab');
  await type('day');
  expect(await inBox('.replace-part textarea').inputValue()).toBe('day');

  const close = (await inBox('.codicon-widget-close').boundingBox())!;
  const middle = [close.x + close.width / 2, close.y + close.height / 2] as const;
  await app.page.mouse.move(...middle);
  await app.page.locator('.workbench-hover', { hasText: 'Close' }).waitFor();
  await app.page.mouse.click(...middle);
  await app.page.locator('#editorArea .find-widget.visible').waitFor({ state: 'detached' });
});

test('a drag with Alt marks a column from where it begins, and the next letter takes its place alone', async () => {
  app.home.write('site/column.csv', 'a;1\nb;2\nc;3\nend\n');
  await openFile('column.csv');
  const { mouse, keyboard } = app.page;
  const at = async (line: string) =>
    (await app.page.locator('#editorArea .view-line > span', { hasText: line }).boundingBox())!;
  for (const [chord, letter] of Object.entries({ Alt: 'x', 'Shift+Alt': 'y' })) {
    // The cursor starts far from the column, so a mark that began there, and not at the press,
    // would show in the saved file.
    await press('Control+End');
    const [first, last] = [await at(';1'), await at(';3')];
    for (const key of chord.split('+')) await keyboard.down(key);
    await mouse.move(first.x + 1, first.y + 8);
    await mouse.down();
    // 'c;3' has three letters, so a third of its width ends behind the first. The mark is one
    // letter wide over three lines, and the typed letter replaces 'a', 'b' and 'c'.
    await mouse.move(last.x + last.width / 3, last.y + 8, { steps: 5 });
    await mouse.up();
    for (const key of chord.split('+')) await keyboard.up(key);
    await type(letter);
    await press('Control+s');
    await expect.poll(() => read('column.csv')).toBe('a;1\nb;2\nc;3\nend\n'.replace(/\w;/g, `${letter};`));
  }
  // Who presses in one of several marked texts goes on there alone.
  await press('Control+Home');
  for (let times = 0; times < 3; times++) await press('Control+d');
  const second = await at(';2');
  await mouse.click(second.x + 1, second.y + 8);
  await type('z');
  await press('Control+s');
  await expect.poll(() => read('column.csv')).toBe('y;1\nzy;2\ny;3\nend\n');
});

test('a line that one marks from a hair before its first letter is marked, and gets no breakpoint', async () => {
  app.home.write('site/edge.js', 'function f() {\n  g();\n}\nlast\n');
  await openFile('edge.js');
  const { mouse } = app.page;
  const replace = async (line: string, words: string) => {
    const { x, y } = (await app.page.locator('#editorArea .view-line', { hasText: line }).boundingBox())!;
    // The drag starts 3 pixels left of the text and runs past its end, so the whole line is marked
    // and the typed words replace it.
    await mouse.move(x - 3, y + 8);
    await mouse.down();
    await mouse.move(x + 300, y + 8, { steps: 5 });
    await mouse.up();
    await type(words);
  };
  await replace('last', 'end');
  // beside the arrow that folds it
  await replace('function', 'first');
  await press('Control+s');
  await expect.poll(() => read('edge.js')).toBe('first\n  g();\n}\nend\n');
  expect(await app.page.locator('#editorArea .debug-breakpoint').count()).toBe(0);
});

test('who presses again where they have opened a panel starts no program', async () => {
  await openFile('mine.txt');
  // Measured before the panel opens, as that may move the buttons. A second press at the same
  // point must not meet the one with the id runCurrentFileBtn.
  const { x, y } = (await button('Toggle Dadazere-ZI').boundingBox())!;
  await app.page.mouse.click(x + 5, y + 5);
  await app.page.getByLabel('Dadazere-ZI', { exact: true }).first().waitFor();
  const hit = await app.page.evaluate(([x, y]) => document.elementFromPoint(x, y)?.closest('button')?.id, [
    x + 5,
    y + 5,
  ] as const);
  expect(hit).not.toBe('runCurrentFileBtn');
});

test('the line one writes in stays in view when a panel takes its room', async () => {
  app.home.write('long/long.txt', 'line\n'.repeat(200));
  const folderPath = join(app.home.folder, 'long');
  await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  await openFile('long.txt');
  await type('top');
  for (let line = 0; line < 35; line++) await press('ArrowDown');
  // Gives the height of the editor and the distance from the lower edge of the cursor to that of
  // the editor; below zero the cursor is out of view.
  const room = async () => {
    const text = (await app.page.locator('#editorArea').boundingBox())!;
    const cursor = (await app.page.locator('#editorArea .cursor').first().boundingBox())!;
    return [text.height, text.y + text.height - cursor.y - cursor.height] as const;
  };
  const [height] = await room();
  await press('Control+j');
  await expect.poll(async () => (await room())[0]).toBeLessThan(height);
  await expect.poll(async () => (await room())[1]).toBeGreaterThanOrEqual(0);
});

test('lines that others add above leave the text where it is, under the eyes and the mouse', async () => {
  const lines = Array.from({ length: 200 }, (_, at) => `text${at + 1}`);
  const write = (...more: string[]) => app.home.write('tall/tall.txt', [...more, ...lines, ''].join('\n'));
  write();
  await press('Escape');
  const folderPath = join(app.home.folder, 'tall');
  await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  await openFile('tall.txt');
  const lineNumber = (number: string) =>
    app.page.locator('#editorArea .line-numbers').getByText(number, { exact: true });
  const height = async (text: string) =>
    (await app.page.locator('#editorArea .view-line', { hasText: text }).boundingBox())!.y;
  // The 200 lines and the final line end make 201, and three more above make 204. The new last
  // number tells that the change has arrived.
  await press('Control+End');
  await lineNumber('201').waitFor();
  const before = await height('text195');
  write('a', 'b', 'c');
  await lineNumber('204').waitFor();
  expect(await height('text195')).toBe(before);
  // the cursor is out of view
  await editor().hover();
  await app.page.mouse.wheel(0, -1000);
  await expect.poll(() => lineNumber('204').count()).toBe(0);
  const shown = app.page.locator('#editorArea .view-line', { hasText: /^text1\d\d$/ }).nth(9);
  const text = (await shown.textContent())!;
  const there = await height(text);
  // 'text150' gives the index 150, which holds 'text151'. So the line right below the measured one
  // changes, which shows when the write has arrived and leaves the measured one alone.
  lines[Number(text.slice(4))] = 'changed';
  write('a', 'b', 'c', 'd');
  await editor().getByText('changed').waitFor();
  expect(await height(text)).toBe(there);

  // What an undo takes back shows, also where the agent has written it.
  const change = { type: 'apply_edit', path: 'tall.txt', search: 'text200', replace: 'mended' };
  await press('Control+l');
  await ask('Mend the last line of tall.txt', [change]);
  await expect.poll(() => readFileSync(join(folderPath, 'tall.txt'), 'utf8')).toContain('mended');
  await editor().click();
  // The cursor goes to the top, far from the last line, where the agent has replaced 'text200'.
  // The undo has to scroll down there, or that text would not be drawn.
  await press('Control+Home');
  await press('Control+z');
  await editor().getByText('text200').waitFor();
});
