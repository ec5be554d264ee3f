/*
 * Starts the host under different conditions and checks what it prints, how it ends and what the
 * page makes of it. Where a page is needed, startApp brings host and page together; the other
 * tests run startHost alone and read the address or the reason from its output. A second host with
 * the same home stands for a second launch, which hands its request to the one that runs and ends.
 * Small scripts take the place of the system's browser or of an engine and note down what they
 * were asked to open.
 */
import { chmodSync, existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApp, startHost } from './app.ts';
import { loadedBeforePaint, PAGE_FOLDER } from './first-paint.ts';
import { makeHome } from './home.ts';

test('little loads before the first paint, and nothing is built twice', async () => {
  const app = await startApp();
  const { scripts, kilobytes } = await loadedBeforePaint(app.page);
  expect(scripts).toBeLessThan(5);
  expect(kilobytes).toBeLessThan(60);
  await app.close();
  const workers = readdirSync(join(PAGE_FOLDER, 'assets')).filter((name) => /\.worker.*\.js$/.test(name));
  // The name is cut at `.worker`, so `editor.worker-1.js` counts as `editor`. A worker that was
  // built twice would appear twice here and break the comparison.
  const names = workers.map((name) => name.replace(/\.worker.*/, '')).sort();
  expect(names).toEqual(['css', 'editor', 'html', 'json', 'typescript']);
});

/** What loads after the first paint. */
const REST = '**/assets/rest-*.js';

test('what is pressed or clicked too early acts once all is there', async () => {
  const app = await startApp({ files: { 'shop/a.txt': 'one' } });
  const { page } = app;
  // Does nothing until the held request has come in; the route handler then puts the function here
  // that lets it go on.
  let goOn = () => {};
  const wait = async () => {
    await page.route(REST, async (route) => {
      await new Promise<void>((resolve) => {
        goOn = resolve;
      });
      await route.continue();
    });
    await page.reload();
    await page.locator('.welcome').waitFor();
  };
  await wait();
  await page.getByRole('menuitem', { name: 'Demos' }).click();
  expect(await page.getByRole('menuitem').count(), 'the menu is whole').toBeGreaterThan(8);
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+Shift+P');
  await page.keyboard.type('about');
  // Five letters less one leave "abou". The early keys must therefore be replayed in their order,
  // Backspace included, and not merely collected as text.
  await page.keyboard.press('Backspace');
  goOn();
  await expect.poll(() => page.getByRole('dialog').getByRole('combobox').inputValue()).toBe('abou');

  // wait() adds a handler of its own, so the last one has to go first.
  await page.unroute(REST);
  await wait();
  await page.getByRole('button', { name: 'Quorvia · Settings' }).click();
  const folderPath = join(app.home.folder, 'shop');
  // The folder opens while the click on Settings is still waiting. Both must have their effect
  // once the rest has loaded.
  await page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  goOn();
  await page.getByRole('dialog', { name: 'Settings' }).waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('treeitem', { name: 'a.txt' }).click();

  await page.unroute(REST);
  // This time the script fails for good, so the window has to say so by means of what was loaded
  // before it.
  await page.route(REST, (route) => route.abort());
  await page.reload();
  await page.getByRole('heading', { name: 'Part of this window could not be loaded.' }).waitFor();
  await page.unroute(REST);
  await page.getByRole('button', { name: 'Load again' }).click();
  await page.getByRole('treeitem', { name: 'a.txt' }).waitFor();
  await app.close();
});

test('a file that a launch names opens with its folder, and a folder in the application that runs', async () => {
  const app = await startApp({ files: { 'shop/a.txt': 'one', 'garden/b.txt': '' }, args: ['shop/a.txt'] });
  await app.page.getByRole('tab', { name: 'a.txt' }).waitFor();
  await app.page.locator('.monaco-editor.focused').waitFor();
  // The second host finds the first by the home they share, passes the folder on and ends. The
  // tree then changes in the page that was already open.
  await startHost(app.home, { args: ['garden'] }).ended;
  await app.page.getByRole('treeitem', { name: 'b.txt' }).waitFor();
  await app.close();
});

test('without a window of its own the workbench opens once at the printed address', async () => {
  const app = await startApp();
  const [address] = await app.host.says(/http:\S+\/open\/\S+/);
  const context = app.page.context();
  // A cookie would go to every port of this machine.
  expect(await context.cookies()).toEqual([]);
  await app.page.reload();
  await app.page.locator('.workbench').waitFor();
  // A new context shares no cookies or storage with the first. The printed address has been used
  // by then, so it lets nobody else in, and neither does the bare root.
  const stranger = await (await context.browser()!.newContext()).newPage();
  for (const path of [address, '/']) {
    await stranger.goto(new URL(path, address).href);
    await stranger.getByText('This address belongs to a running workbench.').waitFor();
  }

  // The system starts the application for a link without what the first one found in its environment.
  const again = startHost(app.home, { env: { KUV_IDE_APP_URL: '' } });
  const [next] = await again.says(/http:\S+\/open\/\S+/);
  expect(await again.ended).toBe(0);
  // A second launch prints a fresh address, which still works although the first one has been used
  // up.
  expect((await fetch(next)).status).toBe(200);
  await app.close();
});

test('a tab whose host has gone says so, and what is typed there comes back with the next start', async () => {
  const app = await startApp({ files: { 'shop/a.txt': 'one' } });
  const open = async (page: Page) => {
    const folderPath = join(app.home.folder, 'shop');
    await page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
    await page.getByRole('treeitem', { name: 'a.txt' }).click();
    await page.locator('#editorArea .view-lines').click();
  };
  await open(app.page);
  // SIGKILL cannot be caught, so the host has no chance to save or to tell the page anything. The
  // page has to notice by itself, and what is typed from here on cannot have reached that host.
  app.host.process.kill('SIGKILL');
  await app.page.getByRole('alert').getByText('Quorvia has stopped.').waitFor();
  await app.page.keyboard.press('Control+End');
  await app.page.keyboard.type(' and two');

  const next = startHost(app.home);
  const [address] = await next.says(/http:\S+\/open\/\S+/);
  const page = await app.page.context().newPage();
  await page.goto(address);
  await page.locator('.workbench').waitFor();
  await open(page);
  await page.locator('#editorArea').getByText('one and two').waitFor();
  await next.stop();
  await app.close();
});

test('failures after its terminal has gone leave the workbench at work', async () => {
  const fails = 'process.on("SIGUSR2", () => { throw new Error("by mistake") })';
  // Node runs this module before the host's own code. It is encoded because NODE_OPTIONS is split
  // at spaces.
  const NODE_OPTIONS = `--import=data:text/javascript,${encodeURIComponent(fails)}`;
  const app = await startApp({ env: { NODE_OPTIONS } });
  const { process: host } = app.host;
  // With both pipes gone, even reporting a failure can fail. The host must survive that as well.
  host.stdout!.destroy();
  host.stderr!.destroy();
  for (let failure = 0; failure < 3; failure++) {
    host.kill('SIGUSR2');
    // Signals of one kind that are still pending merge into one. The pause makes three separate
    // failures of them.
    await app.page.waitForTimeout(300);
  }
  expect(await app.page.evaluate(() => window.desktopIDE.getBuildInfo())).toMatchObject({ ok: true });
  await app.close();
});

test.each([
  ['no display', { KUV_IDE_BROWSER: '' }, 'There is no display to open a window on.'],
  ['no engine', { KUV_IDE_BROWSER: '', PATH: '/no', DISPLAY: ':0' }, 'No Chromium, Chrome or Edge was found'],
  ['an engine that ends', { KUV_IDE_BROWSER: '/bin/false', DISPLAY: ':0' }, 'No window could be opened'],
  ['an engine that is none', { KUV_IDE_BROWSER: '/no/such', DISPLAY: ':0' }, 'No window could be opened'],
])('%s: the host says so and prints an address', async (_, env, reason) => {
  const home = makeHome();
  const host = startHost(home, { env });
  const [address] = await host.says(/http:\S+\/open\/\S+/);
  // The address was awaited first, so the reason has to be printed no later than that.
  expect(host.output()).toContain(reason);
  expect((await fetch(address)).status).toBe(200);
  await host.stop();
  home.remove();
});

test('a start that cannot go on says why in one line', async () => {
  const home = makeHome({ 'config/Quorvia': 'a file where the folder should be' });
  const host = startHost(home);
  expect(await host.ended).toBe(1);
  // The dot matches no line break, so a stack trace after the message would fail this.
  expect(host.output()).toMatch(/^Quorvia cannot start: EEXIST.*\n$/);
  home.remove();
});

test("an installed copy that was clicked opens in the system's browser where it has no window, each time", async () => {
  const home = makeHome({ 'bin/xdg-open': '#!/bin/sh\necho "$1" >> "$0.asked"' });
  chmodSync(join(home.folder, 'bin', 'xdg-open'), 0o755);
  const asked = join(home.folder, 'bin', 'xdg-open.asked');
  const addresses = () => (existsSync(asked) ? readFileSync(asked, 'utf8').trim().split('\n') : []);
  const env = { KUV_IDE_COMMAND: join(home.folder, 'quorvia'), KUV_IDE_BROWSER: '', DISPLAY: ':0' };
  // The PATH holds nothing but the script's folder, so no engine is found there. The script itself
  // needs none: its shell has a full path and echo is built in.
  const click = () => startHost(home, { env: { ...env, PATH: `${home.folder}/bin` } });
  const first = click();
  await expect.poll(addresses).toHaveLength(1);
  // One that comes while it still starts is the second of a double click.
  await expect.poll(async () => ((await click().ended) === 0 ? addresses().length : 0)).toBeGreaterThan(1);
  // The addresses are good for one use, so each click must have brought one that still opens.
  for (const address of addresses()) expect((await fetch(address)).status).toBe(200);
  await first.stop();
  home.remove();
});

test('an installed copy that was started by a click says in a window what it lacks', async () => {
  const home = makeHome({ engine: '#!/bin/sh\necho "$@" > "$0.asked"' });
  const engine = join(home.folder, 'engine');
  chmodSync(engine, 0o755);
  const KUV_IDE_COMMAND = join(home.folder, 'quorvia');
  const env = { KUV_IDE_APP_URL: '', KUV_IDE_COMMAND, KUV_IDE_BROWSER: engine, DISPLAY: ':0' };
  expect(await startHost(home, { env }).ended).toBe(1);
  // The reason travels in the fragment of the page's address, percent-encoded. The script writes
  // down its arguments instead of opening anything.
  expect(readFileSync(`${engine}.asked`, 'utf8')).toContain('/no-start.html#No%20platform%20is%20named');
  home.remove();
});
