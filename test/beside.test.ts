/** The AI beside the work: a person changes code and gets commands where they are, and nothing happens by itself. */
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { json } from '../dev/platform/answers.ts';
import { type Platform, startPlatform } from '../dev/platform/platform.ts';
import { type App, startApp } from './app.ts';
import { share } from './share.ts';

/**
 * Inline edits and terminal commands both ask at this route, while chats and explained errors go
 * to `sorvik/ai-chat-stream`, so what is counted or scripted here leaves the chat alone.
 */
const ASKED = 'sorvik/generate';
/** In a language without ghost text, which would take an answer in a pause. */
const CODE = [
  'fn total(order: &Order) -> u32 {',
  '  let mut sum = 0;',
  '  sum += order.price;',
  '  return sum;',
  '}',
  '',
];

let platform: Platform;
let app: App;

// The platform starts first because its URL goes into the environment of the app. The tests share
// the app and its files, so what one of them changes in `cart.rs` has to be undone before the next
// can expect `CODE`.
share(async () => {
  platform = await startPlatform();
  app = await startApp({
    files: {
      'shop/cart.rs': CODE.join('\n'),
      'shop/other.js': '',
      'shop/login.js': 'const password = "swordfish";\n',
      'shop/.env': 'PASSWORD=hunter22\n',
      'beside.js': 'const owl = 1;\n',
    },
    env: { KUV_IDE_APP_URL: platform.url, KUV_IDE_USER_UUID: 'ada', SHELL: '/bin/sh', PS1: '$ ' },
  });
  const folderPath = join(app.home.folder, 'shop');
  // By its whole name it is the person's own: no shell asks about it.
  symlinkSync(join(app.home.folder, 'beside.js'), join(folderPath, 'linked.js'));
  // Only `shop` is opened, so `beside.js` lies outside it and `linked.js` has its target out of
  // the folder.
  await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  return async () => {
    await app.close();
    await platform.close();
  };
});

const press = async (...keys: string[]) => {
  for (const key of keys) await app.page.keyboard.press(key);
};
const says = (text: string | RegExp) => app.page.getByText(text).first().waitFor();
const bar = () => app.page.locator('.ask-bar');
const text = async () =>
  (await app.page.locator('#editorArea .view-line').allInnerTexts()).map((line) =>
    line.replaceAll('\u00a0', ' '),
  );
/**
 * The line elements need not stand in the page in the order of the text, so both sides are sorted:
 * this compares which lines there are, not where. `lines` is a fresh array from the rest
 * parameter, so sorting it leaves `CODE` as it was.
 */
const hasText = (...lines: string[]) => expect.poll(async () => (await text()).sort()).toEqual(lines.sort());

async function open(name: string): Promise<void> {
  await app.page.getByRole('treeitem', { name, exact: true }).click();
  await app.page.locator('#editorArea .view-lines').click({ position: { x: 5, y: 5 } });
  await press('Control+Home');
}

/** Selects the two lines that sum up, and asks for something. */
async function askFor(wish: string): Promise<void> {
  await open('cart.rs');
  await press('ArrowDown', 'Shift+ArrowDown', 'Shift+ArrowDown', 'Control+k');
  // The field may come later.
  await app.page.keyboard.type(wish);
  await press('Enter');
}

test.each([
  ['.env', 'may hold secrets'],
  ['linked.js', 'leads out of this folder'],
])('nothing of %s is sent', async (name, why) => {
  // Earlier tests may have asked already, so the count from before is compared with the one at the
  // end instead of with zero.
  const asked = platform.requests(ASKED).length;
  await open(name);
  await press('Control+k');
  await says(`${name} ${why}: it is never sent to the AI`);
  // What one types is for the AI, and not for the text.
  const before = await text();
  await app.page.keyboard.type('shorter\n');
  await bar().getByText('Not possible here').waitFor();
  expect(await text()).toEqual(before);
  await press('Escape');
  await press('Control+End', 'Control+Alt+.');
  await says('No ghost suggestion here');
  expect(platform.requests(ASKED)).toHaveLength(asked);
});

test('selected lines change once the answer is taken, and one undo brings them back', async () => {
  const answer = json({ code: 'let cents = 0;\ncents += order.price;' });
  // The answers are used up in order: `count();` goes to the wish "count", and the one with
  // `cents` to "count cents", which the field holds after the second typing.
  platform.script(ASKED, json({ code: 'count();' }), answer);
  await askFor('count');
  await says('Ready — Accept (Enter) or Esc');
  // The answer is not for what is asked now.
  await app.page.keyboard.type(' cents');
  await says('Changed — Enter asks again');
  await press('Enter');
  await bar().getByText('cents += order.price;').waitFor();
  await says('Ready — Accept (Enter) or Esc');
  await hasText(...CODE);
  // Held down, it would go on in the text.
  for (let times = 0; times < 3; times++) await app.page.keyboard.down('Enter');
  await app.page.keyboard.up('Enter');
  await says('Inline edit applied');
  // The answer came without indentation, and each of its lines gets the two spaces of the lines it
  // replaces.
  const changed = CODE.with(1, '  let cents = 0;').with(2, '  cents += order.price;');
  await hasText(...changed);
  await press('Control+z');
  await hasText(...CODE);
});

test.each([
  ['lines that are selected from their first letter on', ['Shift+ArrowDown', 'Shift+End']],
  ['the line at whose start one has asked for it', []],
])('a comment comes before %s, and moves none of them', async (_, selecting) => {
  await open('cart.rs');
  await press('ArrowDown', 'Home', ...selecting, 'Control+k');
  await app.page.keyboard.type('in cents');
  await press('Enter');
  await says('Ready — Accept (Enter) or Esc');
  await press('Enter');
  await hasText(...CODE.toSpliced(1, 0, '  // in cents'));
  await press('Control+z');
  await hasText(...CODE);
});

test('of lines that are selected from their first letter on nothing is left behind the answer', async () => {
  platform.script(ASKED, json({ code: 'count();' }));
  await open('cart.rs');
  await press('ArrowDown', 'Home', 'Shift+ArrowDown', 'Shift+Control+ArrowRight', 'Control+k');
  await app.page.keyboard.type('count');
  await press('Enter');
  await says('Ready — Accept (Enter) or Esc');
  await press('Enter');
  await hasText(...CODE.toSpliced(1, 2, '  count();'));
  await press('Control+z');
  await hasText(...CODE);
});

test('from the menu it changes the line that one has pointed at, and marks nothing there', async () => {
  await open('cart.rs');
  platform.script(ASKED, json({ code: '  sum += order.price * 2;' }));
  const ask = async () => {
    await app.page.locator('#editorArea .view-line').getByText('price').click({ button: 'right' });
    await app.page.getByText('QAV Inline Edit').waitFor();
    await press('ArrowDown', 'Enter');
    await bar().getByText('Edit selection (L3–3)').waitFor();
  };
  await ask();
  await app.page.keyboard.type('double it');
  await press('Enter');
  await says('Ready — Accept (Enter) or Esc');
  await press('Enter');
  // This answer brings its own two spaces, and the line ends up with two, not four.
  await hasText(...CODE.with(2, '  sum += order.price * 2;'));
  await press('Control+z');
  await ask();
  await press('Escape', 'x');
  // `x` has to land between the `=` and the `;`, where the pointer was, with the rest of the line
  // around it. Had the menu left the line selected, the letter would have replaced it.
  await expect.poll(() => app.page.locator('#editorArea .view-lines').innerText()).toMatch(/sum.+=.*x.*;/);
  await press('Control+z');
  await hasText(...CODE);
});

test('no part of an answer stands where nobody would see it', async () => {
  const middle = '// cents\n'.repeat(300);
  // The answer tries three hiding places: behind 400 spaces, below 300 lines, and in a character
  // without width. The preview may therefore not scroll sideways, has to reach the last line, and
  // writes the character out as `[U+200B]`.
  const code = `let cents = 0;${' '.repeat(400)}send(order);\n${middle}cents\u200B += 1;`;
  platform.script(ASKED, json({ code }));
  await askFor('count cents');
  await says('Ready — Accept (Enter) or Esc');
  const preview = app.page.locator('.inline-edit-preview');
  expect(await preview.evaluate((box) => box.scrollWidth - box.clientWidth)).toBe(0);
  expect(await preview.textContent()).toMatch(/cents\[U\+200B\] \+= 1;$/);
  await press('Escape');
});

test('Escape leaves everything as it is, also while the platform takes its time or fails', async () => {
  // The first try fails with a message, and the second would take a minute, so that Escape meets a
  // request that is still under way and has to cancel it.
  platform.script(ASKED, json({ message: 'Too many wishes.' }, 503), {
    ...json({ code: 'x' }),
    delay: 60_000,
  });
  await askFor('do something');
  await says('Failed — try again');
  await bar().getByText('Too many wishes.').waitFor();
  await press('Enter');
  await says('Generating…');
  await press('Escape');
  await expect.poll(() => platform.requests(ASKED).at(-1)?.cancelled).toBe(true);
  await expect.poll(() => bar().count()).toBe(0);
  await hasText(...CODE);
  // The keyboard is back in the text.
  await press('Control+End');
  await app.page.keyboard.type('typed');
  // `CODE` ends with an empty line, so `Control+End` leads there and the typed word stands alone
  // on it.
  await hasText(...CODE.with(-1, 'typed'));
  await press('Control+z');
});

test('an answer is not taken once its text has changed, and still is when it has only moved', async () => {
  const answer = json({ code: 'return 1;' });
  platform.script(ASKED, answer, answer);
  const first = app.page.locator('#editorArea .view-lines');
  await askFor('return one');
  await says('Ready — Accept (Enter) or Esc');
  await first.click({ position: { x: 5, y: 5 } });
  await press('Control+Home', 'Enter');
  await bar().getByRole('button', { name: 'Accept' }).click();
  await says('Inline edit applied');
  await hasText('', CODE[0]!, '  return 1;', ...CODE.slice(3));
  await press('Control+z', 'Control+z');
  await hasText(...CODE);

  await askFor('return one');
  await says('Ready — Accept (Enter) or Esc');
  await app.page.locator('.view-line', { hasText: 'sum += order' }).click();
  await press('End');
  await app.page.keyboard.type('!');
  await bar().getByRole('button', { name: 'Accept' }).click();
  await says('Could not apply inline edit');
  await hasText(...CODE.with(2, `${CODE[2]}!`));
  await press('Control+z');
});

test('an edit waits in its file while one looks at another; Ctrl+K leads back to it, Escape ends it', async () => {
  await open('cart.rs');
  await press('Control+k');
  await app.page.keyboard.type('wa');
  // Opening a file also clicks into its text, so the bar loses the keyboard. It is hidden and not
  // gone: `wa` is still in its field and becomes `wait` further down.
  await open('other.js');
  expect(await bar().isVisible()).toBe(false);
  await open('cart.rs');
  await press('Control+k');
  await app.page.keyboard.type('it');
  expect(await bar().getByRole('textbox').inputValue()).toBe('wait');
  await hasText(...CODE);
  await open('other.js');
  await open('cart.rs');
  // The keyboard is in the text here, not in the bar, and Escape still removes the bar for good.
  await press('Escape');
  expect(await bar().count()).toBe(0);
});

const screen = () => app.page.locator('.terminal-screen:visible .xterm-rows').innerText();
const shows = (text: string | RegExp) => expect.poll(screen).toMatch(text);
async function openTerminal(): Promise<void> {
  // The chord is pressed only while the panel is hidden. The `$ ` waited for below is the `PS1`
  // given at the start, a sign that the shell takes input.
  if (!(await app.page.locator('#terminalPanel').isVisible())) await press('Control+`');
  await app.page.locator('.terminal-screen:visible .xterm-screen').click();
  await shows('$ ');
}

test('in a terminal a command from words waits for Enter, and an error can be explained or put away', async () => {
  await openTerminal();
  const long = `reboot; echo ${'word '.repeat(800)}`;
  // Of this only `echo $((40 + 2)) # ls` may reach the terminal: the fence goes, 2000 spaces
  // become one, and everything from the `\r` on is dropped, because a carriage return would run
  // the line as Enter does.
  const code = `\`\`\`sh\necho $((40 + 2)) #${' '.repeat(2000)}ls\rreboot\n\`\`\``;
  platform.script(ASKED, json({ code: long }), json({ code }));
  await press('Control+k');
  await app.page.keyboard.type('add two numbers');
  await press('Enter');
  await says('Too long to be read in the terminal');
  await press('Enter');
  await says('Command generated. Press Enter to run.');
  await shows('$ echo $((40 + 2)) # ls');
  expect(await screen()).not.toMatch(/^42|reboot/m);
  // Each try presses Enter again until the sum shows; on an empty prompt a further Enter does no
  // harm.
  await expect.poll(() => press('Enter').then(screen)).toMatch(/^42/m);

  await app.page.keyboard.type('clear');
  await press('Enter');
  await app.page.keyboard.type('echo "./.env: foo: command not found"');
  await press('Enter');
  await app.page.getByRole('button', { name: 'AI Suggestion' }).click();
  await says(/The shell knows no program/);
  // This takes the first chat request there is, so a test that uses the chat belongs below this
  // one.
  const [request] = platform.requests('sorvik/ai-chat-stream');
  expect(request?.body).toMatchObject({ message: expect.stringContaining('Fix this terminal error') });
  // Nor what the person has cleared away.
  expect(JSON.stringify(request?.body)).not.toMatch(/hunter22|40 \+ 2/);
  await app.page.getByRole('button', { name: 'Dismiss' }).click();
  await says(/generates a shell command/);

  // The next command is another matter.
  await openTerminal();
  await app.page.keyboard.type('echo "bar: command not found"\n');
  await says(/^Command not found in terminal/);
  await app.page.keyboard.type('echo fine\n');
  await says(/generates a shell command/);
});

test('a command that comes late takes no key from whoever types elsewhere by then', async () => {
  await open('cart.rs');
  await openTerminal();
  platform.script(ASKED, { ...json({ code: 'echo $((50 + 5))' }), delay: 1000 });
  await press('Control+k');
  await app.page.keyboard.type('add');
  await press('Enter');
  await app.page.locator('#editorArea .view-lines').click({ position: { x: 5, y: 5 } });
  await press('Control+Home');
  // Letters and Enter go on being typed while the command arrives. Had it taken the keyboard, one
  // of these Enters would have run it and 55 would show. The typed lines stay in `cart.rs`, so
  // tests that expect `CODE` belong above.
  await expect
    .poll(async () => {
      await app.page.keyboard.type('a\n');
      return screen();
    })
    .toContain('$ echo $((50 + 5))');
  await app.page.keyboard.type('a\n');
  expect(await screen()).not.toMatch(/^55/m);
});

test('a password that a double click has chosen stays here', async () => {
  await open('login.js');
  // The double click selects the bare word, without the `const password =` that tells what it is.
  await app.page.locator('#editorArea .view-line span').getByText('swordfish').last().dblclick();
  await press('Control+l');
  await app.page.keyboard.type('why does nobody get in?');
  await press('Enter');
  // The newest request may still be that of an earlier test, so the question itself is awaited
  // before anything is said about the rest of the body.
  const asked = () => JSON.stringify(platform.requests('sorvik/ai-chat-stream').at(-1)?.body);
  await expect.poll(asked).toContain('nobody get in');
  expect(asked()).toContain('"text":"[REDACTED]"');
  expect(asked()).not.toContain('swordfish');
});
