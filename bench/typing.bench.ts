/** From key press to paint in the workbench, against a bare editor of the same component with the same text. */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, test } from 'vitest';
import { type App, openBrowser } from '../test/app.ts';
import { atMost, openApp } from './limit.ts';

const LIMIT = 1.2;
const LINE = 'a line of an ordinary text file, as long as most of them are, and then a bit more\n';
const LARGE = LINE.repeat(Math.ceil(10_000_000 / LINE.length));
const SMALL = LINE.repeat(200);
const SCRIPT = Array.from(
  { length: 1000 },
  (_, index) => `export function sum${index}(prices: readonly number[]): number {
  const all = prices.reduce((sum, price) => sum + price, 0);
  if (all > ${index}) return Math.round(all * 100) / 100;
  return all;
}
`,
).join('');

let app: App;
beforeAll(async () => {
  // Frames come when they are ready: waiting for the screen's next beat would round all times to its steps.
  await openBrowser('--disable-frame-rate-limit', '--disable-gpu-vsync');
  app = await openApp({
    files: { 'shop/large.txt': LARGE, 'shop/small.txt': SMALL, 'shop/script.ts': SCRIPT },
  });
  await app.page.locator('.workbench').waitFor();
  const folderPath = join(app.home.folder, 'shop');
  await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
});
afterAll(() => app?.close());

test('in a file of 10 MB', async () => {
  await open('large.txt');
  const bare = await openBareEditor(LARGE);
  atMost('key press to paint in a 10 MB file', await compare(bare), LIMIT);
  await bare.close();
});

test('with 100 open tabs', async () => {
  for (let tab = 1; tab < 100; tab++) await app.page.locator('.editor-tabs-rest').dblclick();
  await open('small.txt');
  const bare = await openBareEditor(SMALL);
  atMost('key press to paint with 100 open tabs', await compare(bare), LIMIT);
  await bare.close();
});

test('with problems, completions and ghost text', async () => {
  await open('script.ts');
  const bare = await openBareEditor(SCRIPT, { language: 'typescript' });
  atMost('key press to paint in a script of 5,000 lines', await compare(bare), LIMIT);
  await bare.close();
});

async function open(name: string): Promise<void> {
  await app.page.getByRole('treeitem', { name, exact: true }).click();
  await app.page.locator('[role="tab"][aria-selected="true"]').getByText(name, { exact: true }).waitFor();
}

/** The built component in an empty page of the same size. */
async function openBareEditor(text: string, options: object = { language: 'plaintext' }): Promise<Page> {
  const page = await app.page.context().newPage();
  const folder = join(import.meta.dirname, '..', 'dist', 'page', 'assets');
  const assets = readdirSync(folder);
  const component = assets.find((name) => /^component-.*\.js$/.test(name));
  const styles = assets.filter((name) => name.endsWith('.css'));
  const body = `${styles.map((name) => `<link rel="stylesheet" href="/assets/${name}">`).join('')}
    <div id="bare" style="height: 800px"></div>
    <script type="module">
      import { monaco } from '/assets/${component}';
      const container = document.querySelector('#bare');
      window.show = (value) =>
        monaco.editor.create(container, { value, automaticLayout: true, ...${JSON.stringify(options)} }) && undefined;
    </script>`;
  await page.route('**/bare', (route) => route.fulfill({ contentType: 'text/html', body }));
  // Of the workbench's first script the component takes only what loads languages: the rest would open the workbench here.
  const code = readFileSync(join(folder, component!), 'utf8');
  const [, names = ''] = /import\{([^}]+)\}from"\.\/index-/.exec(code) ?? [];
  // Of some it takes one part alone, which the loaded gives back.
  const load = '(load) => load().then((loaded) => (typeof loaded === "function" ? loaded() : loaded))';
  const script = names.replace(/(\w+) as \w+,?/g, `export const $1 = ${load};`);
  await page.route('**/assets/index-*.js', (route) =>
    route.fulfill({ contentType: 'text/javascript', body: script }),
  );
  await page.goto(new URL('/bare', app.page.url()).href);
  await page.evaluate((text) => (window as unknown as { show(text: string): void }).show(text), text);
  return page;
}

/** How many times as long a key takes in the workbench; in turns, so that the machine's mood meets both. */
async function compare(bare: Page): Promise<number> {
  const times = { bare: [] as number[], workbench: [] as number[] };
  for (let round = 0; round < 16; round++) {
    times.bare.push(...(await timeKeys(bare)));
    times.workbench.push(...(await timeKeys(app.page)));
  }
  return quick(times.workbench) / quick(times.bare);
}

/** The quickest tenth: what the key itself takes. The others also wait for a busy machine, and for the screen's next beat. */
const quick = (times: number[]) => times.sort((a, b) => a - b)[Math.floor(times.length / 10)]!;

/** In ms, from the browser's own time of each key to the frame that shows it. */
async function timeKeys(page: Page): Promise<number[]> {
  await page.bringToFront();
  await page.locator('.monaco-editor .view-lines').first().click();
  await page.evaluate(() => {
    const times: number[] = [];
    Object.assign(window, { times });
    window.onkeydown = ({ timeStamp }) => {
      const painted = new MessageChannel();
      painted.port1.onmessage = () => times.push(performance.now() - timeStamp);
      requestAnimationFrame(() => painted.port2.postMessage(null));
    };
  });
  for (let key = 0; key < 20; key++) await page.keyboard.press('x');
  await page.waitForFunction(() => (window as unknown as { times: number[] }).times.length === 20);
  return page.evaluate(() => (window as unknown as { times: number[] }).times);
}
