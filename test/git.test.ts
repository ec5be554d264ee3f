/** Source control by keyboard, and what only an engine shows: where things stand, and that they stay there. */
import { execFileSync } from 'node:child_process';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type App, startApp } from './app.ts';
import { share } from './share.ts';

const AUTHOR = '[user]\nname = Ada\nemail = ada@example.com\n';

let app: App;
let folderPath: string;
/**
 * Reads `folderPath` at each call, so it works only once the setup has run. What git prints comes
 * back with its line end, hence 'b.txt\n' below, and a command that fails throws.
 */
const git = (...args: string[]) => execFileSync('git', args, { cwd: folderPath, encoding: 'utf8' });

share(async () => {
  app = await startApp({ files: { '.gitconfig': AUTHOR, 'shop/a.txt': 'one\n', 'shop/b.txt': 'one\n' } });
  folderPath = join(app.home.folder, 'shop');
  // Both files are untracked in the new repository: they are the 2 in the name of the button that
  // is pressed below.
  git('init', '-q');
  await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  await app.page.getByRole('treeitem', { name: 'a.txt' }).click();
  await app.page.getByRole('button', { name: 'Git, 2' }).click();
  return () => app.close();
});

test('what one types after a press on the section is the message, and lands in no file', async () => {
  const { page } = app;
  const { keyboard } = page;
  await page.locator('#editorArea .view-lines').click();
  // The first round puts the keyboard into another field. Did the press on Git leave it there, or
  // lose a letter on the way, the message would not be exactly 'Begin'.
  for (const [section, word] of [
    ['Search', 'lost'],
    ['Git, 2', 'Begin'],
  ]) {
    await page.getByRole('button', { name: section }).click();
    await keyboard.type(word!);
  }
  const message = page.getByLabel('Commit message');
  await expect.poll(() => message.inputValue()).toBe('Begin');
  // So is what follows its chord, and the one that commits is not lost.
  await page.getByRole('button', { name: 'Search' }).click();
  await page.locator('#editorArea .view-lines').click();
  await keyboard.press('Control+Shift+G');
  await keyboard.type(' it');
  // Nothing is staged, so the commit fails and the message goes on: 'Begin', ' it' and ' all' add
  // up to 'Begin it all'.
  await keyboard.press('Control+Enter');
  await keyboard.type(' all');
  const problem = page.locator('.git-problem', { hasText: 'Nothing is staged' });
  await problem.waitFor();
  // It lies over none of the files that are to be staged.
  const { y, height } = (await problem.boundingBox())!;
  const files = (await page.getByRole('listbox', { name: 'Changed files' }).boundingBox())!;
  expect(y + height).toBeLessThan(files.y);
  expect(await message.inputValue()).toBe('Begin it all');
  // Who goes on in a file has not read it yet.
  await page.evaluate(() => {
    // An input event outside the panel, dated 1e9 ms after the page began, plays typing long after
    // the problem came up. `timeStamp` has only a getter on the prototype, so a property on the
    // event itself has to hide it.
    const later = new InputEvent('input', { bubbles: true });
    document.body.dispatchEvent(Object.defineProperty(later, 'timeStamp', { value: 1e9 }));
  });
  // Nor does the keyboard find what it covers, or the next line stay below it.
  await keyboard.press('Tab');
  expect(await page.evaluate(() => document.activeElement?.ariaLabel)).toBe('Dismiss');
  await keyboard.press('Shift+Tab');
  // Each round of the poll types one more dot into the message until the problem goes, so their
  // number is open. That is why the field is emptied at the end.
  await expect.poll(() => keyboard.press('.').then(() => problem.isVisible())).toBe(false);
  expect(await page.locator('#editorArea .view-lines').textContent()).not.toContain('Begin');
  await message.fill('');
});

test('the keyboard leads along the changed files, to their differences and to their buttons', async () => {
  const { page } = app;
  const { keyboard } = page;
  await page.getByRole('listbox', { name: 'Changed files' }).focus();
  await keyboard.press('ArrowDown');
  await keyboard.press('ArrowDown');
  await keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Git Diff - b.txt' }).waitFor();
  // No other file's tab looks chosen meanwhile.
  expect(await page.getByRole('tab', { name: 'a.txt' }).getAttribute('aria-selected')).toBe('false');
  // From the row of b.txt the second Tab reaches the button that stages; the index itself then
  // tells whether Enter has pressed it.
  await keyboard.press('Tab');
  await keyboard.press('Tab');
  await keyboard.press('Enter');
  await expect.poll(() => git('diff', '--cached', '--name-only')).toBe('b.txt\n');
  // From there on to the next file.
  await page.getByRole('option', { name: 'b.txt, Added, staged' }).waitFor();
  for (const key of ['Home', 'Tab', 'Tab', 'Enter']) await keyboard.press(key);
  await expect.poll(() => git('diff', '--cached', '--name-only')).toBe('a.txt\nb.txt\n');

  const diffs = page.getByRole('heading', { name: /Git Diff/ });
  await keyboard.press('Control+w');
  await expect.poll(() => diffs.count()).toBe(0);
  await page.getByRole('option', { name: 'b.txt, Added, staged' }).click();
  await diffs.waitFor();
  await keyboard.press('Escape');
  await expect.poll(() => diffs.count()).toBe(0);
  // No click comes before this Enter: it opens the differences again only if Escape has left the
  // keyboard at the row.
  await keyboard.press('Enter');
  await diffs.waitFor();
  await page.getByRole('tab', { name: 'a.txt' }).click();
  await expect.poll(() => diffs.count()).toBe(0);
});

/** What one can press in the panel, with its place, in the order of the keyboard. */
const buttons = () =>
  app.page.locator('.git').evaluate((panel) =>
    [...panel.querySelectorAll('textarea, .beside > button, .git-files, summary')]
      .filter((element) => element.checkVisibility())
      .map((element) => {
        // Copied into a plain object, because the result has to cross from the page into the test.
        // A textarea without text in it goes by its class.
        const { x, y, width, height } = element.getBoundingClientRect();
        return { name: element.textContent || element.className, x, y, width, height };
      }),
  );

test('in a small window all stands in view in the order of the work, and no message moves a button', async () => {
  const { page } = app;
  await page.setViewportSize({ width: 1280, height: 720 });
  // Nothing exists at that path, so Push and Pull fail without any network.
  git('remote', 'add', 'origin', join(app.home.folder, 'gone'));
  git('reset', '-q');
  await page.getByRole('button', { name: 'Refresh' }).click();
  await page.getByRole('option', { name: 'b.txt, Untracked, not staged' }).waitFor();
  const before = await buttons();
  const names = before.map(({ name }) => name);
  // Without a 'Commit' the index would be -1 and the slice just the last name, which fails here as
  // well.
  expect(names.slice(names.indexOf('Commit')).slice(0, 5)).toEqual([
    'Commit',
    expect.stringContaining('a.txt'),
    'Fetch',
    'Pull',
    'Push',
  ]);
  // Order in the document against order from top to bottom: 100, 140, 140 passes, since buttons
  // may share a row, and 140, 100 does not.
  expect(before.map(({ y }) => y)).toEqual(before.map(({ y }) => y).toSorted((a, b) => a - b));
  expect(before.at(-1)!.y + before.at(-1)!.height).toBeLessThan(700);

  const problem = page.locator('.git-problem');
  const places = (all: typeof before) => all.map(({ name, ...place }) => place);
  for (const name of ['Push', 'Commit', 'Pull']) {
    await page.getByLabel('Commit message').fill('Begin');
    const button = page.locator('.git').getByRole('button', { name, exact: true });
    await button.click();
    await problem.waitFor();
    expect(places(await buttons())).toEqual(places(before));
    const [told, pressed] = [(await problem.boundingBox())!, (await button.boundingBox())!];
    // The message may stand below or above the button, and the larger difference is the gap. A
    // button at 100, 30 high, and a message at 136, 40 high, give 6 and -76, so 6. Where they
    // overlap both are below zero.
    const gap = Math.max(told.y - pressed.y - pressed.height, pressed.y - told.y - told.height);
    expect(gap, 'between the button and the reason').toBeLessThan(50);
    expect(gap).toBeGreaterThanOrEqual(0);
    // Each of the three failures is sent away differently: by Escape, by a press in the message
    // field or by its own button.
    if (name === 'Commit') await page.keyboard.press('Escape');
    else if (name === 'Push') await page.getByLabel('Commit message').click();
    else await page.getByRole('button', { name: 'Dismiss' }).click();
    await problem.waitFor({ state: 'detached' });
    expect(places(await buttons())).toEqual(places(before));
  }
  // What fails further down covers no button either.
  await page.getByText('Branches & merge').click();
  await page.getByLabel('Branch name').fill('gone');
  await page.getByRole('button', { name: 'Switch', exact: true }).click();
  await problem.waitFor();
  // A trial waits until the button could take the press, and then does not press. Were something
  // lying over it, this would time out.
  for (const name of ['Fetch', 'Pull', 'Push'])
    await page.getByRole('button', { name, exact: true }).click({ trial: true });
  await page.getByRole('button', { name: 'Dismiss' }).click();
  await page.getByLabel('Branch name').fill('');
  await page.getByText('Branches & merge').click();
  // Why a file was not staged stands at the foot of the files, whatever was pressed before.
  await page.getByLabel('Commit message').click();
  // Git does not write the index while this file exists, so staging fails for a real reason until
  // it is removed.
  const lock = join(folderPath, '.git', 'index.lock');
  writeFileSync(lock, '');
  const row = page.getByRole('option', { name: 'b.txt, Untracked, not staged' });
  await row.hover();
  await row.getByRole('button', { name: 'Stage' }).click();
  await page.locator('.git-foot').locator(problem).waitFor();
  rmSync(lock);
  await page.getByRole('button', { name: 'Dismiss' }).click();
  // Meanwhile one writes on at the message.
  await page.keyboard.type(' with words');
  expect(await page.getByLabel('Commit message').inputValue()).toContain(' with words');
  // Nor do files that come and go.
  for (let at = 0; at < 40; at++) app.home.write(`shop/many/${at}.txt`, 'new');
  git('add', '.');
  await page.getByRole('option', { name: 'many/1.txt, Added, staged' }).waitFor();
  expect(places(await buttons())).toEqual(places(before));
});

test('keys look for a branch, and only Enter switches to it', async () => {
  const { page } = app;
  const branch = () => git('branch', '--show-current').trim();
  git('add', '.');
  git('commit', '-qm', 'Begin');
  // The name of the first branch depends on how git is configured, so it is asked for.
  const first = branch();
  for (const name of ['side/one', 'side/two', 'zebra']) git('branch', name);
  await page.getByRole('button', { name: 'Refresh' }).click();
  await page.getByText('Branches & merge').click();
  const list = page.getByLabel('Branch', { exact: true });
  await list.getByText('side/two').waitFor({ state: 'attached' });
  const { keyboard } = page;
  await list.focus();
  // A letter, the arrows, and a letter after Enter: whatever they have moved to, Escape has to
  // lead back to the current branch.
  for (const keys of [['s'], ['ArrowDown', 'ArrowDown'], ['Enter', 'z']]) {
    for (const key of [...keys, 'Escape']) await keyboard.press(key);
    expect(await list.inputValue()).toBe(first);
  }
  await keyboard.type('side/t');
  expect(branch()).toBe(first);
  await keyboard.press('Enter');
  await expect.poll(branch).toBe('side/two');
});

test('a press on the name of a changed file shows its differences, however long its path is', async () => {
  const { page } = app;
  const path = 'packages/with/a/long/path/of/folders/deep.txt';
  app.home.write(`shop/${path}`, 'one\n');
  // With intent-to-add the index knows the path but no content: `git diff` has something to show,
  // while `--cached` lists nothing. Had the press staged the file, the last check would find its
  // name.
  git('add', '--intent-to-add', path);
  await page.mouse.move(0, 0);
  const row = page.getByRole('option', { name: path });
  // It takes no press that comes together with it.
  await row.evaluate((element) => Promise.all(element.getAnimations().map(({ finished }) => finished)));
  // Where the name stands before the pointer is there.
  const { x, y, width } = (await row.locator('.file-name').boundingBox())!;
  // Pressed by coordinates that were taken while the pointer was away. If something came over the
  // name under the pointer, this press would hit that instead.
  await page.mouse.click(x + width / 2, y + 5);
  await page.getByRole('heading', { name: `Git Diff - ${path}` }).waitFor();
  expect(git('diff', '--cached', '--name-only')).toBe('');
});

test('a press is meant for the file that stood there, not for one that has just come in its place', async () => {
  const { page } = app;
  const first = page.getByRole('listbox', { name: 'Changed files' }).getByRole('option').first();
  const { x, y } = (await first.boundingBox())!;
  // Not awaited yet: the promise settles only after the file written below has appeared, so the
  // test would hang here.
  const pressed = page.evaluate(
    ([x, y]) => {
      const at = () => document.elementFromPoint(x, y)?.closest('[data-row]')?.textContent ?? '';
      const before = at();
      return new Promise<string[]>((resolve) => {
        const look = () => document.querySelector('.git-files')!.textContent.includes('0.txt');
        // The observer is called right after the change to the document, so the second look at the
        // point comes when the new row has just arrived. The '' expected for it means that no row
        // takes a press there yet.
        const watch = new MutationObserver(() => look() && resolve([before, at()]));
        watch.observe(document.body, { childList: true, subtree: true, characterData: true });
      });
    },
    [x + 30, y + 5] as const,
  );
  app.home.write('shop/0.txt', '');
  expect(await pressed).toEqual([expect.stringContaining('.txt'), '']);
  await first.click();
  await page.getByRole('heading', { name: 'Git Diff - 0.txt' }).waitFor();
});

test('"Open" leads into a file in conflict, to git’s marks also where something was typed into it before', async () => {
  const { page } = app;
  const { keyboard } = page;
  git('reset', '-q');
  git('add', 'a.txt');
  // Both branches change the last line, which conflicts. The first line lies far enough from it
  // for what is typed there to be merged.
  const lines = (word: string) => ['one', '2', '3', '4', '5', '6', '7', word, ''].join('\n');
  const commit = (word: string) => {
    app.home.write('shop/a.txt', lines(word));
    git('commit', '-qam', word);
  };
  commit('8');
  git('switch', '-qC', 'theirs');
  commit('theirs');
  git('switch', '-q', '-');
  commit('ours');
  await page.getByRole('tab', { name: 'a.txt' }).click();
  await page.locator('#editorArea').getByText('ours').waitFor();
  await keyboard.press('Control+Home');
  await keyboard.type('typed ');
  // A merge that stops at a conflict exits with an error code, so the throw is what is wanted
  // here.
  expect(() => execFileSync('git', ['merge', 'theirs'], { cwd: folderPath, stdio: 'pipe' })).toThrow();
  await page.getByLabel('Commit message').click();
  await page.getByRole('button', { name: 'Open', exact: true }).click();
  await page.getByText('Opened conflict file: a.txt').waitFor();
  // No click leads to the place: opening the file has to put the cursor right before the first
  // mark.
  await keyboard.type('here');
  await keyboard.press('Control+s');
  await expect
    .poll(() => readFileSync(join(folderPath, 'a.txt'), 'utf8'))
    .toContain('\nhere<<<<<<< HEAD\nours');
  expect(readFileSync(join(folderPath, 'a.txt'), 'utf8')).toMatch(/^typed one\n/);
});
