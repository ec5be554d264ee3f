/** A folder of 50,000 files: how soon its first level shows, and whether page and host stay at hand. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import type { App } from '../test/app.ts';
import { atMost, median, openApp } from './limit.ts';

/**
 * Opens a small and a large generated folder in one application and compares what the page and the
 * host take for each. `makeFolder` writes both once, and all tests share them. `open` recognises a
 * folder by its name in the first row, so every entry carries the name of its folder, and a test
 * that times an opening has to come from the other one. `settle` gives work that goes on after the
 * first rows time to end before the next measurement.
 */
let app: App;
let small: string;
let large: string;
beforeAll(async () => {
  app = await openApp();
  small = makeFolder('small', 0);
  large = makeFolder('large', 1000);
});
afterAll(() => app.close());

/** 50 entries; with `below`, each is a folder of so many files. */
function makeFolder(name: string, below: number): string {
  const folder = join(app.home.folder, name);
  for (let top = 0; top < 50; top++) {
    const path = join(folder, `${name}-${top}`);
    // With files below, the first inner folder is made here already; without, only the folder that
    // holds the 50 files.
    mkdirSync(below ? join(path, '0') : folder, { recursive: true });
    if (!below) writeFileSync(path, '');
    for (let file = 0; file < below; file++) {
      // A new inner folder for every hundred files: file 250 lies in `2`, and 1,000 files fill `0`
      // to `9`.
      if (file % 100 === 0) mkdirSync(join(path, String(file / 100)), { recursive: true });
      writeFileSync(join(path, String(Math.floor(file / 100)), `file-${file}.ts`), '');
    }
  }
  return folder;
}

/** From the request to the first row on screen, in ms. */
const open = (folderPath: string) =>
  app.page.evaluate(async (folderPath) => {
    const name = folderPath.split(/[\\/]/).at(-1)!;
    const start = performance.now();
    void window.desktopIDE.openWorkspace({ folderPath });
    // Rows of the folder that was open before do not hold this name, so they do not end the wait.
    // The look is repeated once a frame, which is also how exact the result is.
    while (!document.querySelector('[role="treeitem"]')?.textContent?.includes(name)) {
      await new Promise(requestAnimationFrame);
    }
    return performance.now() - start;
  }, folderPath);

const settle = () => app.page.waitForTimeout(1500);

test('the first level shows as soon as that of a small folder', async () => {
  const times = { small: [] as number[], large: [] as number[] };
  for (let run = 0; run < 7; run++) {
    times.small.push(await open(small));
    await settle();
    times.large.push(await open(large));
    await settle();
  }
  // Nothing is timed here: `median` is handed the numbers already taken, one by one, and leaves
  // the list empty.
  const middle = (all: number[]) => median(all.length, async () => all.pop()!);
  atMost(
    'first level of 50,000 files, against 50',
    (await middle(times.large)) / (await middle(times.small)),
    1.5,
  );
});

test('the host answers another window while it lists them all', async () => {
  await open(large);
  // Listening starts before the window is opened, or its event could pass unheard.
  const opened = app.page.waitForEvent('popup');
  await app.page.evaluate(() => void window.open(location.href));
  const other = await opened;
  await settle();
  const ask = (times: number) =>
    other.evaluate(async (times) => {
      let longest = 0;
      for (let request = 0; request < times; request++) {
        const start = performance.now();
        await window.desktopIDE.getActiveWorkspace();
        longest = Math.max(longest, performance.now() - start);
        await new Promise((resolve) => setTimeout(resolve, 1));
      }
      return longest;
    }, times);
  // Requests for practice, whose times are dropped.
  await ask(50);
  const share = await median(5, async () => {
    const listed = app.page.evaluate(async (folder) => {
      const start = performance.now();
      await window.desktopIDE.listFolderTree(folder);
      return performance.now() - start;
    }, large);
    // The listing is already under way when the 200 requests start. If the longest of them waits
    // 40 ms and the listing takes 200, the share is 0.2.
    const [wait, all] = await Promise.all([ask(200), listed]);
    process.stdout.write(`${Math.round(wait)} ms of ${Math.round(all)} ms\n`);
    return wait / all;
  });
  await other.close();
  atMost('longest wait of another window meanwhile, against the listing', share, 0.5);
});

test('other requests go on while a file of 50 MB is read and saved', async () => {
  // The name begins with `small` like its neighbours, so `open` still knows the folder by its
  // first row.
  const filePath = join(small, 'small-long.txt');
  // The line has 23 bytes with its end, and `repeat` drops the fraction: one byte less than 50
  // million.
  writeFileSync(filePath, 'one line of a long log\n'.repeat(50e6 / 23));
  await open(small);
  const share = await median(5, () =>
    app.page.evaluate(async (filePath) => {
      let isDone = false;
      const start = performance.now();
      const copied = window.desktopIDE
        .readFile(filePath)
        .then(({ content }) => window.desktopIDE.saveFile({ filePath, content }))
        .finally(() => {
          isDone = true;
        });
      let longest = 0;
      // One request after the other for as long as the copy runs. The flag is set in `finally`, so
      // a failed copy ends the loop too, and awaiting `copied` then passes the error on.
      while (!isDone) {
        const asked = performance.now();
        await window.desktopIDE.getActiveWorkspace();
        longest = Math.max(longest, performance.now() - asked);
      }
      await copied;
      return longest / (performance.now() - start);
    }, filePath),
  );
  atMost('longest wait of another request meanwhile, against the whole', share, 0.3);
});

test('the whole tree scrolls like a short one', async () => {
  await open(large);
  const { tree = [] } = await app.page.evaluate((folder) => window.desktopIDE.listFolderTree(folder), large);
  // One list for each top folder: its own path and those of its ten inner folders. The first list
  // alone opens the short tree, all 50 together the whole one.
  const [first, ...others] = tree.map(({ fullPath, children = [] }) => [
    fullPath,
    ...children.map((inner) => inner.fullPath),
  ]);
  const short = await scroll(first!);
  const whole = await scroll([...first!, ...others.flat()]);
  // A tree that is only partly open would scroll easily and prove nothing.
  if (whole.rows < 50_000) throw new Error(`Only ${whole.rows} rows are open.`);
  atMost(`a frame while ${whole.rows} rows scroll, against ${short.rows}`, whole.frame / short.frame, 1.5);
});

/** Scrolls through the middle, 200 px at a time; `frame` is the slowest frame in twenty, in ms. */
async function scroll(folders: readonly string[]): Promise<{ rows: number; frame: number }> {
  // What a reloaded page finds of the explorer as it was.
  const view = JSON.stringify({ folder: large, open: [large, ...folders], scrollTop: 0 });
  // Leaves the large folder, so that opening it again below is a real opening with the view just
  // stored.
  await open(small);
  await app.page.evaluate((view) => sessionStorage.setItem('kuv_ide_explorer_view', view), view);
  await open(large);
  await settle();
  return app.page.evaluate(async () => {
    const list = document.querySelector('[role="tree"]')!;
    const frames: number[] = [];
    // Starts 12,000 px above the middle; 120 steps of 200 px end as far below it.
    list.scrollTop = list.scrollHeight / 2 - 60 * 200;
    for (let step = 0; step < 120; step++) {
      const start = performance.now();
      list.scrollTop += 200;
      await new Promise(requestAnimationFrame);
      frames.push(performance.now() - start);
    }
    // Rows are counted from the height at 24 px each. In falling order, place 6 of 120 is the
    // seventh slowest frame.
    return { rows: list.scrollHeight / 24, frame: frames.sort((a, b) => b - a)[6]! };
  });
}
