/** A person works with the agent in a real window; what can become of a turn is tested beside the agent. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { asksToRun, final, stream, TURN } from '../dev/platform/answers.ts';
import { type Platform, startPlatform } from '../dev/platform/platform.ts';
import { type App, startApp } from './app.ts';
import { share } from './share.ts';

/** Somebody is signed in. */
const PERSON = { KUV_IDE_USER_UUID: 'ada' };

/**
 * The tests below share these. `openProject` sets `project`, and one test puts a new platform in
 * the place of the first.
 */
let platform: Platform;
let app: App;
let project: string;

/**
 * Besides opening the folder, this leaves a script in it that prints a line and ends with exit
 * code 3; the test of a failed command looks for both.
 */
async function openProject(name: string): Promise<void> {
  app.home.write(`${name}/check.js`, 'console.log("2 of 3 passed");\nprocess.exitCode = 3;\n');
  project = join(app.home.folder, name);
  await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), project);
  await app.page.getByText(name, { exact: true }).first().waitFor();
}

const prompt = () => app.page.getByLabel('Prompt', { exact: true });
/**
 * `fill` replaces whatever stands in the field, so what is sent is exactly `text`.
 */
const ask = async (text: string) => {
  await prompt().fill(text);
  await prompt().press('Enter');
};
/** What the system tells the page when the network goes or comes. */
const network = (change: 'offline' | 'online') =>
  app.page.evaluate((change) => void window.dispatchEvent(new Event(change)), change);
const button = (name: string) => app.page.getByRole('button', { name, exact: true });
/**
 * Takes the last match, since earlier turns in the same panel may hold the same words.
 */
const says = (text: string | RegExp) => app.page.getByText(text).last().waitFor();
const read = (path: string) => readFileSync(join(project, path), 'utf8');

share(async () => {
  platform = await startPlatform();
  app = await startApp({ window: true, env: { KUV_IDE_APP_URL: platform.url, ...PERSON } });
  await openProject('site');
  await button('Toggle AI panel').click();
  // Reads `app` and `platform` when it runs, so it closes the platform that is there by then, not
  // necessarily the first one.
  return async () => {
    await app.close();
    await platform.close();
  };
});

test('a click on Stop that comes as the run ends sends no half prompt', async () => {
  platform.script(TURN, stream({ pause: 1000 }, final('So.')));
  await ask('what is here?');
  await button('Stop agent').waitFor();
  await prompt().fill('half a');
  // Runs inside the page, because a round trip from the test could miss the moment when Stop turns
  // into Send. The hit test follows directly on the change of the label; `contains` also gives
  // false when nothing lies at the point.
  const takesClick = await app.page.evaluate(async () => {
    const button = document.querySelector('#aiSendBtn')!;
    const { x, y, width, height } = button.getBoundingClientRect();
    const isSend = () => button.ariaLabel === 'Send';
    await new Promise<void>((resolve) => {
      new MutationObserver(() => isSend() && resolve()).observe(button, { attributes: true });
      // The label may have changed before the observer was there, so it is looked at once more; a
      // second `resolve` does nothing.
      if (isSend()) resolve();
    });
    return button.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  });
  expect(takesClick).toBe(false);
  await prompt().fill('');
});

test('asks without taking the keyboard, and marks the window', async () => {
  platform.reset();
  platform.script(TURN, stream({ pause: 300 }, ...asksToRun('node check.js')));
  await ask('run check.js');
  // The first half is typed before the question is there, the rest after it, to whatever has the
  // keyboard then. Only if that is still the prompt can Enter queue it.
  await prompt().pressSequentially('and th');
  const question = app.page.getByRole('alertdialog', { name: 'Agent shell command' });
  await question.waitFor();
  await app.page.keyboard.type('en\n');
  await says('Queued prompts (1)');
  await app.page.getByRole('status').filter({ hasText: 'Waiting' }).waitFor();
  await expect.poll(() => app.page.title()).toMatch(/^● .*Quorvia$/);
  await question.getByRole('button', { name: 'Cancel' }).focus();
  await app.page.keyboard.press('Escape');
  await expect.poll(() => question.count()).toBe(0);
  await says('Skipped command (declined): node check.js');
  await expect.poll(() => app.page.title()).not.toContain('●');
  // Counted from the reset: the turn that asked for the command, and one more.
  await expect.poll(() => platform.requests(TURN)).toHaveLength(2);
  await button('Send').waitFor();
});

test('from a first prompt to an undo', async () => {
  platform.reset();
  await ask('create hello.html with a heading');
  await says('I created hello.html.');
  expect(read('hello.html')).toContain('<h1>Hello</h1>');

  await ask('change the heading in hello.html to Welcome');
  await button('Review & Apply').click();
  const line = app.page.locator('.diff code').first();
  const ligatures = await line.evaluate((code) => getComputedStyle(code).fontVariantLigatures);
  expect(ligatures, 'each character is drawn by itself').toBe('no-contextual');
  // The keyboard is in the list of files, where a space folds one, and Enter says yes.
  await app.page.keyboard.press('Space');
  await line.waitFor({ state: 'hidden' });
  // Still the old heading: Space must have folded the file without agreeing to the change.
  expect(read('hello.html')).toContain('<h1>Hello</h1>');
  await app.page.keyboard.press('Enter');
  await says('Applied 1 file change');
  await expect.poll(() => prompt().evaluate((field) => field === document.activeElement)).toBe(true);
  await expect.poll(() => read('hello.html')).toContain('<h1>Welcome</h1>');

  platform.script(TURN, stream({ pause: 300 }, ...asksToRun('node check.js')));
  await ask('run its tests');
  await button('Stop agent').waitFor();
  await network('offline'); // means nothing to a platform on this machine
  await says('The coding agent wants to run this in your open workspace:');
  await button('OK').click();
  await says('failed with exit code 3.');
  const step = app.page.locator('li', { hasText: 'node check.js failed — exit 3' });
  expect(await step.locator('pre').isVisible()).toBe(false);
  await step.locator('summary').click();
  await step.getByText('2 of 3 passed').waitFor();

  // Puts the keyboard into the editor before the prompt takes it, so that Shift+F6 has a place to
  // go back to.
  await app.page.locator('#editorArea .view-lines').click();
  await ask('create bye.txt');
  await says('I created bye.txt.');
  // back into the text, though it is another by now
  await app.page.keyboard.press('Shift+F6');
  await app.page.locator('.monaco-editor.focused').waitFor();
  await app.page.getByRole('article').last().getByRole('button', { name: 'Undo', exact: true }).click();
  await expect.poll(() => existsSync(join(project, 'bye.txt'))).toBe(false);
  // Undo belongs to the last turn alone; the change from an earlier one stays.
  expect(read('hello.html')).toContain('<h1>Welcome</h1>');

  // It ends once there is a file of this name.
  const slow = "const wait = setInterval(() => require('fs').existsSync('go') && clearInterval(wait), 20);\n";
  // The script looks for `go` every 20 ms, so the test decides when the command ends: here only
  // after the platform has gone, which makes the turn fail at its next request.
  app.home.write('site/slow.js', slow);
  platform.script(TURN, stream(...asksToRun('node slow.js')));
  await ask('create last.txt');
  await button('OK').click();
  await says('Running node slow.js');
  // The application was given its address at the start, so the platform that comes back must
  // listen on the same port.
  const port = Number(new URL(platform.url).port);
  const places = () => Promise.all([button('Explorer'), prompt()].map((control) => control.boundingBox()));
  const before = await places();
  await platform.close();
  app.home.write('site/go', '');
  await says('Tap Retry to resend your last Agent prompt');
  expect(await places(), 'nothing moves away under the mouse').toEqual(before);
  platform = await startPlatform({ port });
  await button('Retry').click();
  await says('I created last.txt.');
});

test('an error that the editor and the language both find counts once', async () => {
  // The parenthesis after `console.log` is never closed, which is the one error that both report.
  const action = { type: 'create_file', path: 'cut.js', content: 'const a = 1;\nconsole.log(a\n' };
  const done = (...actions: object[]) => stream({ type: 'final', response_text: 'Done.', actions });
  // The first answer creates the file and the second changes nothing, so the error is still there
  // to be counted.
  platform.script(TURN, done(action), done());
  await ask('create cut.js');
  await says(/it corrects that/);
  await says('1 error left');
});

test('of a long file in front the agent sees what the prompt names, however far down it stands', async () => {
  const rule = (at: number) => `.box-${at} {\n  margin: 0;\n  padding: 1px;\n  color: #333;\n}\n`;
  writeFileSync(join(project, 'style.css'), Array.from({ length: 4000 }, (_, at) => rule(at)).join(''));
  await app.page.getByRole('treeitem', { name: 'style.css' }).dblclick();
  await app.page.getByRole('tab', { name: 'style.css', selected: true }).waitFor();
  // Forgets the earlier turns, so that the first request read below is the one for this prompt.
  platform.reset();
  platform.script(TURN, stream(final('It is red now.')));
  await ask('Why is .box-3900 grey?');
  await says('It is red now.');
  const { context } = platform.requests(TURN)[0]!.body as { context: { rag_chunks: { content: string }[] } };
  expect(context.rag_chunks[0]!.content).toContain(rule(3900));
});

test('a long command can be read to its end, with the answers in view', async () => {
  await app.page.setViewportSize({ width: 1280, height: 720 });
  const files = Array.from({ length: 20 }, (_, at) => ({
    type: 'create_file',
    path: `a-${at}.js`,
    content: '',
  }));
  // The command has 14 + 1200 × 6 + 6 = 7220 characters, far more than its box can show at once.
  platform.script(TURN, stream(...asksToRun(`node check.js ${'--all '.repeat(1200)}--last`, ...files)));
  await ask('build it and run');
  const question = app.page.getByRole('alertdialog', { name: 'Agent shell command' });
  // `WholeText` shows this line and gives its box a `tabIndex` under the same condition, so the
  // box can take the focus below once the line is there.
  await question.getByText('scroll to read them all').waitFor();
  await question.getByText('20 files change').waitFor();
  await question.locator('pre').focus();
  await app.page.keyboard.press('End');
  // The distance still hidden below the visible part. It may stay just above 0 at the very end, as
  // `scrollTop` can be a fraction while the two heights are rounded.
  await expect
    .poll(() =>
      question.locator('pre').evaluate((box) => box.scrollHeight - box.clientHeight - box.scrollTop),
    )
    .toBeLessThan(2);
  for (const name of ['Cancel', 'OK']) {
    // Boxes are measured from the top of the viewport, which was set to 720 pixels, so both
    // buttons must lie wholly inside it.
    const { y, height } = (await question.getByRole('button', { name, exact: true }).boundingBox())!;
    expect(y).toBeGreaterThan(0);
    expect(y + height).toBeLessThan(720);
  }
});
