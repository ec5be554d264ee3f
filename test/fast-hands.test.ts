/**
 * What one types lands where one has gone last, however fast the hands are and whatever comes meanwhile. The steps come
 * from a seed, each word exists once, and in the end it has to stand where it was meant.
 *
 *     HANDS_SEED=47 HANDS_STEPS=1000 npx vitest run test/fast-hands.test.ts
 */
import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { stream } from '../dev/platform/answers.ts';
import { startPlatform } from '../dev/platform/platform.ts';
import { findProgram } from '../src/search-path.ts';
import { startApp } from './app.ts';

/**
 * Both arrive as strings and become numbers where they are used. The same pair repeats the
 * choices, though not the timing of the app.
 */
const { HANDS_SEED = '1', HANDS_STEPS = '60' } = process.env;
const program = findProgram('xdotool', process.env);
const FILES = ['a.txt', 'b.txt', 'c.txt'];
/** What goes into boxes over the text, and stays nowhere. */
const LINE = '7777';
const FIELDS = { prompt: '#aiPromptInput', search: '#projectSearchInput', message: '#gitCommitMessage' };

/** Numbers from 0 to below 1, the same for a seed each time. */
function chance(seed: number): () => number {
  // The product stays below 2^53, so no digit is lost. Seed 1 gives 48271 / 2147483647, about
  // 0.00002, and then about 0.085. A seed of 0 would give nothing but 0.
  let state = seed;
  return () => {
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}

// Without xdotool there is nothing that could press real keys, so the test is skipped. The long
// timeout leaves room for runs with many steps.
test.skipIf(!program)('every word lands where one has gone last', { timeout: 3_600_000 }, async () => {
  const platform = await startPlatform();
  const app = await startApp({
    window: true,
    env: { KUV_IDE_APP_URL: platform.url, KUV_IDE_USER_UUID: 'ada' },
    files: Object.fromEntries(FILES.map((name) => [`notes/${name}`, `${name}\n`])),
  });
  const { page, home, display } = app;
  const folderPath = join(home.folder, 'notes');
  execFileSync('git', ['init', '-q'], { cwd: folderPath });
  await page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  await page.getByRole('treeitem', { name: 'a.txt', exact: true }).waitFor();
  // The call blocks until xdotool has ended, so the keys of one step are all sent before the next
  // step sends any.
  const xdotool = (...args: string[]) => execFileSync(program!, args, { env: { DISPLAY: display } });
  const press = (...keys: string[]) => void xdotool('key', '--delay', '4', ...keys);
  const type = (text: string, delay = 8) => void xdotool('type', '--delay', String(delay), text);
  const next = chance(Number(HANDS_SEED));
  // As `next` stays below 1, the index stays inside the list. With seed 1 the first step is
  // therefore `open`, and 0.085 * 3 picks `a.txt` in it.
  const pick = <T>(list: readonly T[]): T => list[Math.floor(next() * list.length)]!;

  /** Where the next word belongs: a file, a field or a terminal. */
  let place = '';
  const shells: string[] = [];
  const inShell = () => shells.includes(place);
  // The entry for LINE has no place, so these digits may stand nowhere in the end. It also makes
  // the first word `w1x`.
  const words: [word: string, place: string][] = [[LINE, '']];
  // The journal of steps and words, which becomes the message when the last check fails.
  const done: string[] = [];

  // `place` changes after the click has happened. A box that cannot be found within a second
  // leaves it as it was, and the caller can tell by that.
  const click = async (selector: string, to: string) => {
    const box = await page
      .locator(selector)
      .first()
      .boundingBox({ timeout: 1000 })
      .catch(() => null);
    if (!box) return;
    await page.mouse.click(box.x + 60, box.y + 12);
    // The click may set the caret into the middle of an earlier word, so it goes to the end first.
    press('ctrl+End');
    place = to;
  };
  /** Shows a section of the side bar. */
  const show = (name: string, content: string) => {
    // One look per 700 ms: a look that finds nothing clicks the button, and the next look tells
    // whether that helped.
    const isShown = async () => {
      if (await page.locator(content).isVisible()) return true;
      await page.locator('.activity-bar').getByRole('button', { name }).click();
      return false;
    };
    return expect.poll(isShown, { interval: 700 }).toBe(true);
  };
  const ask = async (prompt: string, action: object) => {
    if (!(await page.locator(FIELDS.prompt).isVisible())) return;
    const final = { type: 'final', response_text: 'Done.', actions: [action] };
    platform.script('sorvik/ai-chat-stream', stream({ pause: next() * 2000 }, final));
    await click(FIELDS.prompt, 'prompt');
    // If the click found no box, the keyboard is still elsewhere, and the prompt would be typed
    // into a file or a terminal.
    if (place !== 'prompt') return;
    press('ctrl+a');
    type(`${prompt}\n`);
    // What stood there has gone along.
    for (const word of words) if (word[1] === 'prompt') word[1] = '';
  };
  // Wraps a step that makes sense in a file alone; anywhere else it does nothing, but still counts
  // as a step.
  const inFile = (run: () => void) => () => FILES.includes(place) && run();
  const inSideBar = () => place === 'search' || place === 'message';
  // A step is picked by its position in this object. Adding, removing or moving one changes what
  // every seed does, so an old seed no longer repeats an old failure.
  const steps: Record<string, () => unknown> = {
    // `place` is set before the file can be open. A word may follow at once, and it has to reach
    // this file all the same.
    open() {
      place = pick(FILES);
      press('ctrl+p');
      type(place);
      press('Return');
    },
    'go to the prompt'() {
      if (inShell()) return;
      press('ctrl+l');
      place = 'prompt';
    },
    search() {
      press('ctrl+shift+f', 'End');
      place = 'search';
    },
    'begin a terminal'() {
      // At most four terminals, `shell0` to `shell3`. The name is both the place and the file that
      // the terminal writes.
      if (shells.length > 3) return;
      place = `shell${shells.length}`;
      shells.push(place);
      press('ctrl+shift+grave');
      // With `-icanon` the terminal hands on each letter at once. The words end in a blank and not
      // in a new line, so `cat` would otherwise wait for one. The file lands beside the project
      // folder, where `misplaced` reads it.
      type(`stty -icanon; cat > ../${place}\n`);
    },
    'go to the terminal'() {
      if (!shells.length || inShell()) return;
      press('ctrl+grave');
      place = shells.at(-1)!;
    },
    'click into the prompt': () => click(FIELDS.prompt, 'prompt'),
    'look at the palette': async () => {
      // `place` stays as it is: after Escape the next word has to land where the hands were before
      // the palette came.
      press(pick(['ctrl+p', 'ctrl+shift+p']));
      await sleep(next() * 200);
      press('Escape');
    },
    save: () => press('ctrl+s'),
    async 'press a button'() {
      await page.locator('.health-button').click();
      press('Escape');
    },
    async 'choose a tab'() {
      const tabs = page.locator('.editor-tab');
      const count = await tabs.count();
      const tab = tabs.nth(Math.floor(next() * count));
      // One that is just closing may have gone by now.
      const name =
        count &&
        (await tab
          .locator('.file-name')
          .innerText({ timeout: 1000 })
          .catch(() => ''));
      // Tabs of other files, such as those the agent creates, are left alone, as the check at the
      // end does not read them.
      if (!name || !FILES.includes(name)) return;
      await tab.click();
      place = name;
    },
    async 'choose a file in the tree'() {
      const name = pick(FILES);
      // The name is bound at its start alone, so a row still matches when its accessible name goes
      // on after the file name.
      const row = page.getByRole('treeitem', { name: new RegExp(`^${name}`) });
      if (!(await row.isVisible())) return;
      await row.dblclick();
      place = name;
    },
    'close the tab': inFile(() => {
      // Saved first, so that the words in it are on disk when the tab goes. Without a place no
      // word is typed until another step sets one.
      press('ctrl+s', 'ctrl+w');
      place = '';
    }),
    split: inFile(() => press('ctrl+backslash')),
    'look for something': inFile(() => {
      press('ctrl+f');
      type('zz');
      press('Escape');
    }),
    'go to a line': inFile(() => {
      press('ctrl+p');
      type(`${place}\n`);
      press('ctrl+g');
      // The digits belong into the box for the line number. If they reach the text instead, the
      // check finds them where they should not be.
      type(`${LINE}\n`);
    }),
    'undo and redo': inFile(() => press('ctrl+z', 'ctrl+z', 'ctrl+y', 'ctrl+y')),
    'copy all': inFile(() => press('ctrl+a', 'ctrl+c', 'ctrl+End')),
    'hide the side bar for a moment'() {
      if (!inShell() && !inSideBar()) press('ctrl+b', 'ctrl+b');
    },
    async 'write a message'() {
      await show('Git', FIELDS.message);
      await click(FIELDS.message, 'message');
    },
    async 'look at the files'() {
      await show('Explorer', '.file-tree');
      // The field one was in has made way for the file tree, so there is no place for a word until
      // the next step that sets one.
      if (inSideBar()) place = '';
    },
    'look at the settings': () => press('ctrl+comma', 'Escape'),
    async 'go to the next part and back'() {
      // It leads on from what is there.
      await expect.poll(() => page.locator('.early-keys').count()).toBe(0);
      if (place && place !== 'search') press('F6', 'shift+F6');
    },
    'get a file': () => writeFileSync(join(folderPath, `${words.length}.log`), ''),
    'get a line from others'() {
      const path = join(folderPath, pick(FILES));
      // The new line goes on top of what is on disk, as if another program had written it, while
      // the editor may hold words that are not saved.
      writeFileSync(path, `line ${words.length}\n${readFileSync(path, 'utf8')}`);
    },
    'ask for a file': () =>
      ask('Write a note about the weather', {
        type: 'create_file',
        path: `agent${words.length}.txt`,
        content: 'from the agent\n',
      }),
    'ask for a change'() {
      const path = pick(FILES);
      // It looks for the line the file began with. After one change that line reads `a.txt,
      // mended`, so a second request for the same file finds no such text.
      const change = { type: 'apply_edit', path, search: `${path}\n`, replace: `${path}, mended\n` };
      return ask(`Mend the first line of ${path}`, change);
    },
  };

  for (let count = 0; count < Number(HANDS_STEPS); count++) {
    const name = pick(Object.keys(steps));
    done.push(name);
    await steps[name]!();
    // Four times in ten the hands rest for up to half a second; otherwise the next keys follow at
    // once, while the app may still be busy.
    if (next() < 0.4) await sleep(next() * 500);
    if (!place || next() < 0.2) continue;
    // The number makes each word unique, and the `x` behind it keeps `w1x` from being found within
    // `w12x`.
    const word = `w${words.length}x`;
    words.push([word, place]);
    done.push(`${word} into ${place}`);
    type(`${word} `, pick([8, 25, 60]));
  }

  /** Another word may have been typed into its middle. */
  const holds = (text: string, word: string) =>
    text.includes(word) ||
    words.reduce((left, [other]) => left.replace(other === word ? '' : `${other} `, ''), text).includes(word);
  // Files and terminals are read from disk, the fields from the page. A field that is not in the
  // page counts as empty.
  const misplaced = async () => {
    const texts: Record<string, string> = {};
    for (const name of FILES) texts[name] = readFileSync(join(folderPath, name), 'utf8');
    for (const name of shells) texts[name] = readFileSync(join(home.folder, name), 'utf8');
    for (const [name, field] of Object.entries(FIELDS)) {
      texts[name] = await page.evaluate((field) => {
        return document.querySelector<HTMLTextAreaElement>(field)?.value ?? '';
      }, field);
    }
    return words.flatMap(([word, place]) => {
      // If `w2x ` was typed into the middle of `w1x `, the text reads `w1w2x x `. With the other
      // words taken out, `w1x` is whole again and counts as found.
      const found = Object.keys(texts).filter((name) => holds(texts[name]!, word));
      // The names are joined by commas, so a word in two places gives `a.txt,b.txt` and fails, and
      // a word without a place has to be found nowhere.
      return found.join() === place ? [] : `${word} stands in "${found}", not in "${place}"`;
    });
  };
  // The keys are pressed again before every look, because the words count in the files on disk and
  // not in the editor.
  const saved = () => {
    press('ctrl+alt+s');
    return misplaced();
  };
  await expect.poll(saved, { message: done.join('\n'), interval: 1000 }).toEqual([]);
  await app.close();
  await platform.close();
});
