/*
 * Starts the application as a process with a real browser engine and checks what concerns its
 * windows and its end: titles, sizes, crashes, further launches and closing. Most tests put the
 * running application into one shared variable, which is closed after each test; a test that
 * restarts it puts the new one there. What happens outside a page is read from the process list,
 * from the exit code of the host, or from the requests that a local platform or proxy has
 * received. Since windows, processes and reports come in their own time, most checks poll.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import { afterEach, expect, test } from 'vitest';
import { startPlatform } from '../dev/platform/platform.ts';
import { findProgram } from '../src/search-path.ts';
import { type App, startApp, startDisplay, startHost } from './app.ts';
import { eventually } from './eventually.ts';
import { makeHome } from './home.ts';

let app: App;
// Nothing is there if the very first start fails. A test that sets no application leaves the
// former one in place, so close has to bear a second call.
afterEach(() => app?.close());

/** Processes of the browser engine that draws this application's windows. */
function enginesOf({ home }: App): string[] {
  // Each line begins with the process id, which the crash test reads from it. The path of the
  // home's own data folder tells these engines from those of other applications running at the
  // same time.
  const lines = execFileSync('ps', ['-eo', 'pid,args'], { encoding: 'utf8' }).split('\n');
  return lines.filter((line) => line.includes(home.userData) && !/ps -eo/.test(line));
}

test('the window is called by the product and what is open in it, whatever the page wants', async () => {
  app = await startApp({ window: true, files: { 'shop/cart.js': '', 'shop/old  cart.js': '' } });
  await app.page.evaluate(() => {
    document.title = 'Another name';
  });
  await expect.poll(() => app.page.title()).toBe('Quorvia');
  const folderPath = join(app.home.folder, 'shop');
  await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  await expect.poll(() => app.page.title()).toBe('shop — Quorvia');
  // Without the exact match the name would also fit the other file, whose name ends in the same
  // words.
  await app.page.getByRole('treeitem', { name: 'cart.js', exact: true }).click();
  await expect.poll(() => app.page.title()).toBe('cart.js — shop — Quorvia');
  // Titles have no two spaces in a row.
  await app.page.getByRole('treeitem', { name: 'old' }).click();
  await expect.poll(() => app.page.title()).toBe('old cart.js — shop — Quorvia');
  // The states come back in the order of the names: the first two are granted without a question,
  // while geolocation would still have to ask.
  const asked = await app.page.evaluate(async () => {
    const states = (['camera', 'notifications', 'geolocation'] as PermissionName[]).map((name) =>
      navigator.permissions.query({ name }),
    );
    return (await Promise.all(states)).map(({ state }) => state);
  });
  expect(asked).toEqual(['granted', 'granted', 'prompt']);
});

test("a company's proxy hears of the platform alone", async () => {
  const asked: string[] = [];
  const proxy = createServer(({ url }, response) => {
    asked.push(url!);
    response.writeHead(502).end();
  });
  // For https a browser asks the proxy for a tunnel, and the url is then just a host and port,
  // such as "example.com:443". That does not begin with the platform's address, so it would fail
  // the check below.
  proxy.on('connect', ({ url }, socket) => {
    asked.push(url!);
    socket.destroy();
  });
  await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve));
  const http_proxy = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const env = { http_proxy, https_proxy: http_proxy, KUV_IDE_APP_URL: 'http://company.test' };
  app = await startApp({ window: true, env });
  // The platform must have been asked first: it proves that the engine or host uses this proxy at
  // all, without which an otherwise empty list would mean nothing.
  await expect.poll(() => asked.join()).toContain('http://company.test/');
  // The engine would call its maker by then.
  await sleep(5_000);
  expect(asked.filter((url) => !url.startsWith('http://company.test/'))).toEqual([]);
  proxy.close();
});

test('a window that was made too small grows back', async () => {
  app = await startApp({ window: true });
  const engine = await app.page.context().newCDPSession(app.page);
  const { windowId } = await engine.send('Browser.getWindowForTarget');
  await engine.send('Browser.setWindowBounds', { windowId, bounds: { width: 640, height: 480 } });
  // The page has to see the small size first. Otherwise the next wait could be met by the size
  // from before the change.
  await app.page.waitForFunction(() => outerWidth === 640);
  // The least width is 1024 or half the screen, whichever is smaller: 960 on a screen of 1920,
  // 1024 on one of 2560.
  const least = () => outerWidth === Math.min(1024, screen.width / 2) && outerHeight === 700;
  await app.page.waitForFunction(least);
});

test('a window comes back as it was left, but for what the screen does not hold', async () => {
  app = await startApp({ window: true });
  // Waits until the page sees the new width, then stops the host alone and starts again with the
  // same home, since that is where the bounds have to be found. The shared variable then holds the
  // new application.
  const restart = async (bounds: Record<'left' | 'top' | 'width' | 'height', number>) => {
    const engine = await app.page.context().newCDPSession(app.page);
    const { windowId } = await engine.send('Browser.getWindowForTarget');
    await engine.send('Browser.setWindowBounds', { windowId, bounds });
    await app.page.waitForFunction((width) => outerWidth === width, bounds.width);
    await app.host.stop();
    app = await startApp({ window: true, home: app.home });
  };
  await restart({ left: 40, top: 30, width: 1180, height: 760 });
  const left = await app.page.evaluate(() => [screenX, screenY, outerWidth, outerHeight]);
  expect(left).toEqual([40, 30, 1180, 760]);
  // From 40 and 30 this reaches to 1840 across and 1130 down. On a smaller screen the window must
  // come back moved or shrunk until both edges fit.
  await restart({ left: 40, top: 30, width: 1800, height: 1100 });
  const fits = () => screenX + outerWidth <= screen.width && screenY + outerHeight <= screen.height;
  await app.page.waitForFunction(fits);
  // The next one fits beside it: on top of it, it would look as if nothing had happened.
  await app.page.keyboard.press('Control+Shift+N');
  const { page } = app;
  const next = await eventually(() => page.context().pages()[1], 'the next window');
  await next.waitForFunction(() => screenX === 32 && screenY === 32);
  await next.waitForFunction(fits);
});

test('a page that crashes is reported and comes back, and an engine is reported', async () => {
  const platform = await startPlatform();
  const env = { KUV_IDE_APP_URL: platform.url, KUV_IDE_CLIENT_ERROR_TOKEN: 'token' };
  app = await startApp({ window: true, env });
  // Where this program is missing, the parts that need a real keyboard and mouse are skipped. The
  // client's own input goes straight to the engine and would tell nothing about which window has
  // the focus.
  const xdotool = findProgram('xdotool', process.env);
  const act = (...args: string[]) => execFileSync(xdotool!, args, { env: { DISPLAY: app.display } });
  if (xdotool) act('mousemove', '600', '300', 'click', '1');
  const engine = await app.page.context().newCDPSession(app.page);
  void engine.send('Page.crash').catch(() => {});
  const report = await eventually(() => platform.requests('api/ide/client-errors')[0], 'a report');
  expect(report.body).toMatchObject({
    message: 'Renderer process crashed',
    level: 'fatal',
    layer: 'renderer',
  });
  // The tests' browser client has given up the window: another one finds it.
  const [port] = readFileSync(join(app.home.userData, 'windows', 'DevToolsActivePort'), 'utf8').split('\n');
  // The engine writes this file into its data folder, with the port of its debugging interface on
  // the first line.
  const client = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const workbench = await eventually(
    () =>
      client
        .contexts()[0]!
        .pages()
        .find((page) => /localhost\/\?window=/.test(page.url())),
    'the workbench',
  );
  await workbench.locator('.workbench').waitFor();
  // Its keys are heard again, too, without a click.
  await workbench.evaluate(() => addEventListener('keydown', () => document.body.classList.add('heard')));
  // Every try presses Shift again, because an earlier press may have come before the window had
  // the keyboard. The key alone types nothing.
  const isHeard = () => {
    act('key', 'Shift_L');
    return workbench.locator('body.heard').count();
  };
  if (xdotool) await eventually(isHeard, 'the keyboard');
  await client.close();
  await app.close();

  app = await startApp({ window: true, env });
  // Chromium gives its child processes a --type= argument, so the line without one is the main
  // process. parseInt skips the leading spaces and stops after the id: "  4711 /opt/engine" gives
  // 4711.
  const main = enginesOf(app).find((line) => !line.includes('--type='));
  process.kill(Number.parseInt(main!, 10), 'SIGKILL');
  expect(await app.host.ended).toBe(0);
  // The platform is still the same one, so the report of the crashed page is at 0 and this one
  // follows at 1.
  await eventually(() => platform.requests('api/ide/client-errors')[1], 'another report');
  await platform.close();
});

test('a workbench that does not load is reported, without the address that opens it once', async () => {
  const platform = await startPlatform();
  const home = makeHome();
  const display = await startDisplay();
  // The browser arguments send the engine to a dead proxy. Chromium normally goes around a proxy
  // for local addresses; <-loopback> takes that exception away, so the workbench's own address
  // fails too.
  const host = startHost(home, {
    env: {
      ...display.env,
      KUV_IDE_BROWSER: '',
      // Nobody answers there.
      KUV_IDE_BROWSER_ARGS: '--proxy-server=127.0.0.1:9 --proxy-bypass-list=<-loopback>',
      KUV_IDE_APP_URL: platform.url,
      KUV_IDE_CLIENT_ERROR_TOKEN: 'token',
    },
  });
  const report = await eventually(() => platform.requests('api/ide/client-errors')[0], 'a report');
  expect(report.body).toMatchObject({ message: 'Renderer failed to load', level: 'error' });
  // The whole body is searched as text, so the address may not stand in any field, however deep.
  expect(JSON.stringify(report.body)).not.toContain('workbench.localhost');
  await host.stop();
  await display.stop();
  home.remove();
  await platform.close();
});

test("a further window stands beside the first, closes alone, and the last word is the application's", async () => {
  app = await startApp({ window: true });
  const first = app.page;
  expect(await first.evaluate(() => window.desktopIDE.newWindow())).toMatchObject({ ok: true });
  const workbenches = () =>
    first
      .context()
      .pages()
      .filter((page) => page.url().includes('?window='));
  const second = await eventually(() => workbenches().find((page) => page !== first), 'a second window');

  // The clipboard is shared by the windows, and both the umlaut and the final line break have to
  // come through unchanged.
  await first.evaluate(() => window.desktopIDE.clipboardWriteText('zwölf\n'));
  const read = await second.evaluate(() => window.desktopIDE.clipboardReadText());
  expect(read).toEqual({ ok: true, text: 'zwölf\n' });

  await second.evaluate(() => window.desktopIDE.closeWindow());
  await eventually(() => workbenches().length === 1, 'the end of the second window');
  // An answer to any expression shows that the first page still runs after the second has closed.
  expect(await first.evaluate(() => 1 + 1)).toBe(2);
  // The page may be gone before it has said so.
  await first.evaluate(() => window.desktopIDE.quit()).catch(() => {});
  expect(await app.host.ended).toBe(0);
});

test('a second launch hands over to the first and ends with 0', async () => {
  app = await startApp({ window: true });
  // The second launch gets the same home, which is what the two have in common. It must end
  // silently and open no further page.
  const second = startHost(app.home, { args: ['kuv-ide:hello'] });
  expect(await second.ended).toBe(0);
  expect(second.output()).toBe('');
  expect(app.page.context().pages()).toHaveLength(1);
});

test('the host killed hard leaves no browser, and the next start finds its way free', async () => {
  app = await startApp({ window: true });
  // Makes sure that the search finds the running engine; otherwise the empty list at the end would
  // prove nothing.
  expect(enginesOf(app)).not.toEqual([]);
  // SIGKILL cannot be caught, so the host gets no chance to end its browser itself.
  app.host.process.kill('SIGKILL');
  const display = await startDisplay();
  const next = startHost(app.home, { env: { ...display.env, KUV_IDE_BROWSER: '' } });
  await eventually(() => enginesOf(app).some((line) => /--app=/.test(line)), 'the next window');
  await next.stop();
  // The next host uses the same home, so this covers its own engine as well as any left by the
  // killed one.
  await eventually(() => enginesOf(app).length === 0, 'the end of every browser');
  await display.stop();
});

test('the browser closed ends the host', async () => {
  app = await startApp({ window: true });
  await app.page.close();
  expect(await app.host.ended).toBe(0);
});

test('a page that holds on keeps its window until it agrees', async () => {
  app = await startApp({ window: true });
  await app.page.evaluate(() => {
    // Only a page that somebody has used may hold its window.
    addEventListener('beforeunload', (event) => event.preventDefault());
    // The method is replaced on the prototype, so a socket that is already open uses it too. Only
    // messages of the kind "reply" are changed, to whatever answer the body holds at that moment;
    // the others go on with their content as it was.
    const { send } = WebSocket.prototype;
    document.body.dataset.answer = 'no';
    WebSocket.prototype.send = function (text) {
      const message = JSON.parse(String(text));
      if (message.kind === 'reply') message.reply = document.body.dataset.answer === 'yes';
      send.call(this, JSON.stringify(message));
      document.body.dataset.asked = 'true';
    };
  });
  await app.page.mouse.click(300, 300);
  // Closing through the client normally skips the page's beforeunload handlers. With this option
  // they run, and the call does not wait for the page to go, so the test looks for the outcome
  // itself.
  await app.page.close({ runBeforeUnload: true });
  await app.page.waitForSelector('body[data-asked]');
  expect(await app.page.evaluate(() => 1 + 1)).toBe(2);

  await app.page.evaluate(() => {
    document.body.dataset.answer = 'yes';
  });
  await app.page.close({ runBeforeUnload: true });
  expect(await app.host.ended).toBe(0);
});

test('a page with unsaved text asks once before it loads again', async () => {
  app = await startApp({ window: true, files: { 'shop/a.txt': '' } });
  const { page, home } = app;
  const folderPath = `${home.folder}/shop`;
  await page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  await page.locator('.editor-tabs-rest').dblclick();
  await page.getByRole('tab', { name: 'Untitled-1' }).waitFor();
  await page.keyboard.type('not kept');
  await page.getByRole('tab', { name: 'Untitled-1, unsaved' }).waitFor();
  // In the first moments of a page the engine may load it anew without a question; the text comes back by itself then.
  await page.getByRole('button', { name: 'System Health ·' }).waitFor();
  // The page may go before it has answered, and the next one has to know.
  const press = () => {
    // The button is missing until the question shows, so early tries return null and the poll goes
    // on. The note is made before the click, and session storage outlives a reload in the same
    // tab.
    const discard = document.querySelector<HTMLElement>('#closeTabDiscardBtn');
    if (discard) sessionStorage.setItem('asked', 'yes');
    discard?.click();
    return sessionStorage.getItem('asked');
  };
  // The mark belongs to this document and is gone with it. The timer lets the call return before
  // the page begins to reload.
  await page.evaluate(() => {
    document.body.dataset.before = '';
    setTimeout(() => location.reload());
  });
  // What waits for elements would wait for the page that comes.
  await expect.poll(() => page.evaluate(press)).toBe('yes');
  // A call cut off by the reload gives an empty string, just as the old page does, so the poll
  // goes on. Only a new document has no mark and gives undefined.
  await expect.poll(() => page.evaluate(() => document.body.dataset.before).catch(() => '')).toBe(undefined);
});

test('a page of another origin in the same browser gets no bridge', async () => {
  app = await startApp({ window: true });
  const stranger = createServer((_, response) => {
    response.setHeader('content-type', 'text/html');
    response.end('<p>Elsewhere</p>');
  });
  await new Promise<void>((resolve) => stranger.listen(0, '127.0.0.1', resolve));
  // The page opens in the workbench's own browser context, so its origin is what sets it apart.
  const page = await app.page.context().newPage();
  await page.goto(`http://127.0.0.1:${(stranger.address() as AddressInfo).port}/`);
  const outcome = await page.evaluate(
    () =>
      new Promise((resolve) => {
        // Whichever event comes first settles the promise, so the outcome is a word and not a
        // thrown error.
        const socket = new WebSocket('ws://workbench.localhost/bridge');
        socket.onopen = () => resolve('connected');
        socket.onerror = () => resolve('refused');
      }),
  );
  expect(outcome).toBe('refused');
  stranger.close();
});
