/** Looking for words in 20,000 files, and for one of 50,000 by its name. */
import { spawnSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import type { App } from '../test/app.ts';
import { atMost, median, openApp } from './limit.ts';

/** 10 kB of what code looks like. */
const TEXT = Array.from(
  { length: 250 },
  (_, line) => `  const value${line} = await read(${line}, names);\n`,
).join('');

let app: App;
beforeAll(async () => {
  app = await openApp();
});
afterAll(() => app.close());

function makeFolder(name: string, files: number, text: string): string {
  const folder = join(app.home.folder, name);
  for (let file = 0; file < files; file++) {
    const within = join(folder, `part-${Math.floor(file / 100)}`);
    if (file % 100 === 0) mkdirSync(within, { recursive: true });
    // The remainder is 0 for files 0, 5,000, 10,000 and 15,000, so among 20,000 files four hold
    // the word. The search below relies on that number.
    writeFileSync(join(within, `file-${file}.ts`), file % 5000 ? text : `${text}theNeedle`);
  }
  return folder;
}

/** Opens it, and waits until the host knows all names. */
const open = (folderPath: string) =>
  app.page.evaluate(async (folderPath) => {
    await window.desktopIDE.openWorkspace({ folderPath });
    // Each round waits for an answer of the host, so this asks again without blocking the page.
    while (!(await window.desktopIDE.listFolderTree(folderPath)).isComplete);
  }, folderPath);

/** In ms; `frame` is the longest time between two frames meanwhile. */
const search = (folderPath: string, query: string) =>
  app.page.evaluate(
    async ({ folderPath, query }) => {
      const start = performance.now();
      // `frame` stays 0 when the search is over before the first frame comes.
      let [last, frame, isOver] = [start, 0, false];
      const watch = (now: number) => {
        frame = Math.max(frame, now - last);
        last = now;
        if (!isOver) requestAnimationFrame(watch);
      };
      requestAnimationFrame(watch);
      const { results = [] } = await window.desktopIDE.searchInFiles({ folderPath, query, search: 0 });
      // The callback already requested still runs once, then no more are asked for.
      isOver = true;
      return { time: performance.now() - start, frame, found: results.length };
    },
    { folderPath, query },
  );

test('a search through 20,000 files', async ({ skip }) => {
  const rg = (folder: string) => {
    const start = performance.now();
    // Case is ignored, as the files hold `theNeedle`. A program that is not there does not throw:
    // `spawnSync` reports it in `error`, and the result is then `undefined`.
    const { error } = spawnSync('rg', ['-i', '--max-filesize', '1572864', 'theneedle', folder]);
    return error ? undefined : performance.now() - start;
  };
  const folder = makeFolder('texts', 20_000, TEXT);
  await open(folder);
  // Proves that the search finds what it should, and keeps the first run out of the timings.
  const { found } = await search(folder, 'theneedle');
  if (found !== 4) throw new Error(`${found} lines were found instead of 4.`);
  // `skip` ends the test here, so the comparison below can count on a time from `rg`.
  if (rg(folder) === undefined) skip('`rg` is not installed here: there is nothing to compare with.');
  atMost(
    'a search through 200 MB, against rg',
    await median(9, async () => (await search(folder, 'theneedle')).time / rg(folder)!),
    3,
  );
  // The same trip to the host and back with an empty query, as the measure of a page with little
  // to do.
  const idle = () => search(folder, '');
  const longest = await median(9, async () => {
    const { frame } = await search(folder, 'theneedle');
    let still = 0;
    // Repeats for 300 ms and keeps the longest frame, because one short request may see none at
    // all. Anything under 17 ms counts as 17 below, which also avoids dividing by 0.
    for (const end = performance.now() + 300; performance.now() < end; ) {
      still = Math.max(still, (await idle()).frame);
    }
    return frame / Math.max(still, 17);
  });
  atMost('longest frame of the page meanwhile, against one without a search', longest, 2);
});

test('quick open among 50,000 files', async () => {
  await open(makeFolder('names', 50_000, ''));
  await app.page.waitForTimeout(1500);
  await app.page.keyboard.press('Control+p');
  // The first row has to be there, or the first keys would be timed against a list that is still
  // loading.
  await app.page.locator('[data-picker] [role="option"]').first().waitFor();
  await app.page.evaluate(() => {
    const times: number[] = [];
    // Kept on the window, so the later `evaluate` can read what the listeners collected.
    Object.assign(window, { times });
    let start = 0;
    // Caught on the way down from the window, before the listeners of the input itself; the second
    // listener hears the same event on its way up, after them.
    addEventListener('input', () => (start = performance.now()), { capture: true });
    // The list is drawn as soon as the key's own listeners are through.
    addEventListener('input', () =>
      queueMicrotask(() => queueMicrotask(() => times.push(performance.now() - start))),
    );
  });
  // Names the last of the 50,000 files, which lies in folder 49,999 / 100, rounded down. The 22
  // characters give 22 timings, of which at least 20 must arrive.
  await app.page.keyboard.type('part-499/file-49999.ts', { delay: 30 });
  const times = await app.page.evaluate(() => (window as unknown as { times: number[] }).times);
  if (times.length < 20) throw new Error(`Only ${times.length} keys arrived.`);
  atMost(
    'a key in quick open, all files filtered',
    times.sort((a, b) => a - b)[times.length >> 1]!,
    16,
    'ms',
  );
});
