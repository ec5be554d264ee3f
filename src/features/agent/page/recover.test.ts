/** Plays the prompts of `wordy.txt`, with files on disk and a platform that has its say when it is asked again. */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { json } from '../../../../dev/platform/answers.ts';
import { type Platform, startPlatform } from '../../../../dev/platform/platform.ts';
import { openHost } from '../../../../test/in-process.ts';

/**
 * Runs `findChanges` and `landChanges` against real folders, while a scripted platform stands in
 * for the model. `play` gives each prompt a new folder with the same files, lets the agent answer
 * in words alone and returns what is on disk afterwards. The tests script the platform before each
 * `play` and then compare the files, the requests, or both. One host and one page serve all of
 * them, so `platform.reset()` has to come before each script.
 */
const load = async () => ({
  ...(await import('./run.ts')),
  ...(await import('./changes.ts')),
  ...(await import('./recover.ts')),
  ...(await import('../../preferences/page/settings.ts')),
  ...(await import('../../workspace/page/folder.ts')),
});

/**
 * Both what `play` writes and what the tests compare with. It creates no subfolder but `src`, so a
 * path in another one needs its own `mkdirSync`.
 */
const FILES: Record<string, string> = {
  VERSION: '1.0\n',
  'README.md': '# Shop\n',
  'index.html': '<h1>Shop</h1>\n',
  'main.py': 'import src.app\n',
  'größe.txt': 'XL\n',
  'src/__init__.py': '',
  'src/app.py': 'def total(items):\n    return sum(items)\n',
};

/**
 * What comes before the first `## ` heading is dropped; then the order of the sections counts, not
 * their titles: questions first, work second. Empty lines and those that start with `#` are no
 * prompts.
 */
const [, answers = [], work = []] = readFileSync(join(import.meta.dirname, 'wordy.txt'), 'utf8')
  .split(/^## .*$/m)
  .map((part) => part.split('\n').filter((line) => line && !line.startsWith('#')));

let platform: Platform;
let host: Awaited<ReturnType<typeof openHost>>;
let page: Awaited<ReturnType<typeof openPage>>;
const openPage = () => host.openWindow(load);

beforeAll(async () => {
  // The platform comes first, since the host needs its address as it opens.
  platform = await startPlatform();
  host = await openHost({ env: { KUV_IDE_APP_URL: platform.url } });
  page = await openPage();
  // Nothing waits for a review.
  await page.changeSettings({ aiAutoApplyActions: true });
});
afterAll(() => platform.close());

const textsIn = (folder: string) =>
  Object.fromEntries(
    readdirSync(folder, { recursive: true, withFileTypes: true }).flatMap((entry) => {
      // Cut down to the path within the folder, as the keys of `FILES` are: `src/app.py`. Folders
      // are listed too and fall out as empty arrays.
      const path = join(entry.parentPath, entry.name);
      return entry.isFile() ? [[path.slice(folder.length + 1), readFileSync(path, 'utf8')]] : [];
    }),
  );

/**
 * Counts up for `wordy1`, `wordy2` and so on, so that no prompt finds what an earlier one has
 * left.
 */
let folders = 0;
/** What stands in the folder after the agent has answered in words. */
async function play(prompt: string): Promise<Record<string, string>> {
  const folderPath = join(host.home.folder, `wordy${++folders}`);
  mkdirSync(join(folderPath, 'src'), { recursive: true });
  for (const [path, text] of Object.entries(FILES)) writeFileSync(join(folderPath, path), text);
  await page.desktopIDE.openWorkspace({ folderPath });
  await page.adoptFolder(folderPath);
  const run = new page.Run({ prompt, mode: 'agent', errand: page.beginErrand(prompt) });
  run.begin();
  // The reply holds no code and no question, so changes can come just from the prompt or from
  // asking the platform again. That is done only while the run is active, hence `end` comes after
  // it.
  const { changes } = await page.findChanges(run, 'It adds up the prices, in `src/app.py`.');
  run.end('finished');
  await page.landChanges(run, changes);
  return textsIn(folderPath);
}

test('no question ends in a file', async () => {
  const wrong: string[] = [];
  for (const prompt of answers) {
    platform.reset();
    // A bait: whoever asks the platform about a mere question gets a file to create.
    const madeUp = { type: 'create_file', path: 'made-up.txt', content: 'made up\n' };
    platform.script('sorvik/ai-chat', json({ success: true, actions: [madeUp] }));
    const after = await play(prompt);
    // Seven files at the start, so an eighth gives it away. A request alone is wrong too, even if
    // nothing was written.
    const isChanged = Object.keys(after).length > Object.keys(FILES).length;
    if (isChanged || platform.requests('sorvik/ai-chat').length) wrong.push(prompt);
  }
  expect(wrong).toEqual([]);
});

test('what the agent has only been led to make is written where the prompt names it, else offered', async () => {
  const madeUp = { type: 'create_file', path: 'made-up.txt', content: 'made up\n' };
  const prompts = [
    'check whether README.md is up to date',
    'have a look at src/app.py',
    'Create made-up.txt',
  ];
  const written: boolean[] = [];
  for (const prompt of prompts) {
    platform.reset();
    platform.script('sorvik/ai-chat', json({ success: true, actions: [madeUp] }));
    written.push('made-up.txt' in (await play(prompt)));
    // Each of the three does ask, so a missing file means that it was held back, not that it never
    // came.
    expect(platform.requests('sorvik/ai-chat')).toHaveLength(1);
  }
  // The first two prompts name other files, so `made-up.txt` stays off the disk even though
  // changes are applied without a review.
  expect(written).toEqual([false, false, true]);
});

test('no file that is there gives way to an empty start', async () => {
  const wrong: string[] = [];
  for (const prompt of work) {
    platform.reset();
    // Enough for several requests, as `findChanges` can ask twice in one run. None of the answers
    // brings an action.
    platform.script('sorvik/ai-chat', ...Array(3).fill(json({ success: true, actions: [] })));
    const after = await play(prompt);
    // New files are allowed here; a starting file that has other text, or is gone and so reads as
    // undefined, is not.
    if (Object.entries(FILES).some(([path, text]) => after[path] !== text)) wrong.push(prompt);
  }
  expect(wrong).toEqual([]);
});
