/** The agent's search by meaning: one pass over all vectors, only what changed, and a host that stays at hand. */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { type Platform, startPlatform } from '../dev/platform/platform.ts';
import { nearest } from '../src/features/retrieval/host/vectors.ts';
import type { App } from '../test/app.ts';
import { atMost, median, openApp } from './limit.ts';

/**
 * Checks search by meaning at three points: the arithmetic of one query, the pauses of the host
 * while it builds an index, and the number of texts sent again after a small change. The first
 * runs in this process on made-up vectors; the others drive the application, which talks to a
 * local platform that keeps the requests it gets. The host is started with a script that writes
 * its pauses to a file in the home folder, and `longestPause` reads them back. The last test
 * builds on the project that the setup wrote.
 */
const FILES = 5_000;

let app: App;
let platform: Platform;
let folderPath: string;
beforeAll(async () => {
  platform = await startPlatform();
  app = await openApp({
    env: {
      KUV_IDE_APP_URL: platform.url,
      KUV_IDE_USER_UUID: 'ada',
      NODE_OPTIONS: `--import ${new URL('./pauses.js', import.meta.url)}`,
    },
  });
  folderPath = join(app.home.folder, 'project');
  for (let file = 0; file < FILES; file++) {
    const folder = join(folderPath, `part-${Math.floor(file / 100)}`);
    if (file % 100 === 0) mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, `file-${file}.ts`), textOf(file));
  }
});
afterAll(async () => {
  await app?.close();
  await platform?.close();
});

/** Five functions, 10 kB in all. */
const textOf = (file: number): string =>
  Array.from(
    { length: 5 },
    (_, at) => `export function task${file}_${at}(names) {\n${'  use(names, read());\n'.repeat(90)}}\n`,
  ).join('\n');

const open = (folderPath: string) =>
  app.page.evaluate(async (folderPath) => {
    await window.desktopIDE.openWorkspace({ folderPath });
    // Asks again until the host has listed everything; each answer is awaited, so the requests do
    // not pile up.
    while (!(await window.desktopIDE.listFolderTree(folderPath)).isComplete);
  }, folderPath);

const rebuild = () => app.page.evaluate(() => window.desktopIDE.ragRebuild({}));

test('a search over 2,500 chunks', async () => {
  const size = 768;
  // Looks random but is the same in every run, so results can be compared.
  const numbers = Float32Array.from({ length: 2_500 * size }, (_, at) => Math.sin(at * at));
  const query = numbers.slice(size, 2 * size);
  const time = (work: () => void) => {
    const start = performance.now();
    // Twenty runs in one timing, so the clock's coarse steps matter little.
    for (let run = 0; run < 20; run++) work();
    return performance.now() - start;
  };
  // Both the search and the plain pass add to this, and it is read at the end: without a use of
  // the result the engine might leave the work out.
  let sum = 0;
  const pass = () => {
    for (let start = 0; start < numbers.length; start += size) {
      let own = 0;
      for (let place = 0; place < size; place++) own += numbers[start + place]! * query[place]!;
      sum += own;
    }
  };
  const vectors = Array.from({ length: 2_500 }, (_, at) => numbers.slice(at * size, (at + 1) * size));
  const search = () => void (sum += nearest(vectors, (vector) => vector, query, 24)[0]![1]);
  atMost(
    'a search over 2,500 chunks, against one pass over them',
    await median(15, async () => time(search) / time(pass)),
    2,
  );
  if (Number.isNaN(sum)) throw new Error('Nothing was found.');
});

test('indexing a project of 5,000 files', async () => {
  const empty = join(app.home.folder, 'empty');
  mkdirSync(empty);
  const pauses: number[] = [];
  for (let run = 0; run < 5; run++) {
    // The project is left before its stored index is deleted, so every run starts from nothing and
    // not from what the one before had built.
    await open(empty);
    await rebuild();
    rmSync(join(app.home.userData, 'rag-index'), { recursive: true, force: true });
    await open(folderPath);
    // The time of day, since the host is another process and writes its pauses with `Date.now()`;
    // `performance.now()` counts from a different start in each.
    const start = Date.now();
    const { chunkCount } = await rebuild();
    // An index with fewer chunks would mean less work and shorter pauses.
    if (chunkCount !== 2_500) throw new Error(`The index holds ${chunkCount} chunks.`);
    pauses.push(longestPause(start));
  }
  // A busy machine makes every program pause.
  atMost('longest pause of the host while it indexes 5,000 files', Math.min(...pauses), 50, 'ms');
});

/** Of the host since then, in ms. */
function longestPause(since: number): number {
  // Each line holds a time and a pause. Those noted before `since` count as 0, so earlier runs in
  // the same file do not matter.
  const lines = readFileSync(join(app.home.folder, 'pauses.txt'), 'utf8').trim().split('\n');
  return Math.max(
    ...lines.map((line) => line.split(' ').map(Number)).map(([at, ms]) => (at! > since ? ms! : 0)),
  );
}

test('a rebuild after one saved file', async () => {
  const file = join(folderPath, 'part-0', 'file-0.ts');
  // Puts the file in its first state and indexes it. Only after that are the noted requests
  // cleared, so what is counted below comes from the one change.
  writeFileSync(file, textOf(0));
  await open(folderPath);
  await rebuild();
  platform.reset();
  // The name stands once in the text, in the head of the fourth function; the other four stay as
  // they are.
  writeFileSync(file, textOf(0).replace('task0_3', 'other'));
  await rebuild();
  // Adds up the texts of all requests, however they were split.
  const texts = platform
    .requests('sorvik/rag/embed')
    .flatMap(({ body }) => (body as { texts: string[] }).texts);
  atMost('texts sent after one function has changed', texts.length, 1, 'texts');
});
