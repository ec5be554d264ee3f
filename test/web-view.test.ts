/*
 * Drives the started application through its real window while small HTTP servers on this machine
 * stand in for the pages it shows. The first test puts a frame into the workbench, collects what
 * the bridge tells about it in an array of this process, and looks there for the expected events.
 * The second never looks at the preview itself: the server's list of asked paths shows which
 * version of a page has run.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { WebViewEvent } from '../src/shell/channels.ts';
import { startApp } from './app.ts';
import { eventually } from './eventually.ts';

test('a frame shows pages that forbid framing, and tells where it is and why it fails', async () => {
  const server = createServer((request, response) => {
    // Both ways to forbid framing get their turn: "/" answers with the older header, and "/next",
    // reached by the link, with the policy.
    const forbids =
      request.url === '/'
        ? ['x-frame-options', 'DENY']
        : ['content-security-policy', "frame-ancestors 'none'"];
    response.writeHead(200, {
      'content-type': 'text/html; charset=utf-8',
      'set-cookie': `from=${request.url}; SameSite=Lax`,
      [forbids[0]!]: forbids[1]!,
    });
    const { cookie } = request.headers;
    response.end(`<title>Page ${request.url}</title><h1>Größe</h1><p>${cookie}</p><a href="/next">on</a>`);
  });
  // Port 0 lets the system pick a free one, which is known only once the server listens, so the
  // address is read after this.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const events: WebViewEvent[] = [];
  const app = await startApp({ window: true });
  await app.page.exposeFunction('tell', (event: WebViewEvent) => void events.push(event));
  await app.page.evaluate(async (address) => {
    const frame = document.createElement('iframe');
    frame.name = 'view';
    frame.style.cssText = 'position: fixed; inset: 0; width: 600px; height: 400px; background: white';
    document.body.append(frame);
    // Listening and watching come before the address is set, or the first events could pass
    // unheard.
    window.desktopIDE.onWebView((event) => (window as never as { tell(e: WebViewEvent): void }).tell(event));
    await window.desktopIDE.watchWebView({ view: 'view', sign: '' });
    frame.src = address;
  }, `${origin}/`);
  // Looks through everything heard so far, so an event that came before the call counts too. Only
  // the wanted fields are compared.
  const says = (wanted: object) =>
    eventually(
      () => events.find((event) => Object.entries(wanted).every(([k, v]) => (event as never)[k] === v)),
      JSON.stringify(wanted),
    );

  await says({ kind: 'titled', title: 'Page /' });
  const frame = app.page.frameLocator('iframe');
  await expect.poll(() => frame.getByRole('heading').textContent()).toBe('Größe');
  await frame.getByRole('link').click();
  await says({ kind: 'moved', address: `${origin}/next` });
  await says({ kind: 'titled', title: 'Page /next' });
  // What the very first page has set counts, too.
  expect(await frame.locator('p').textContent()).toBe('from=/');
  const setOne = () => {
    // biome-ignore lint/suspicious/noDocumentCookie: as pages do
    document.cookie = 'own=1; path=/; SameSite=Lax';
    return document.cookie;
  };
  expect(await frame.locator('p').evaluate(setOne)).toContain('own=1');

  // The callback of close waits for open connections, so these are cut as well. After that nobody
  // answers at the port, and the next address has to fail.
  await new Promise((resolve) => server.close(resolve).closeAllConnections());
  await app.page.evaluate((address) => {
    document.querySelector('iframe')!.src = address;
  }, `${origin}/gone`);
  await says({ kind: 'failed', code: -102 });
  await app.close();
});

test('a page that was too much for its memory makes way for the mended one', async () => {
  const asked: (string | undefined)[] = [];
  const server = createServer(({ url }, response) => void response.end(String(asked.push(url))));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // The page is of another origin than the server, hence no-cors: the answer stays unreadable, but
  // the request arrives, and that is all the test needs.
  const telling = (word: string) => `<script>fetch('${origin}/${word}', { mode: 'no-cors' })</script>`;
  const { page, home, close } = await startApp({
    window: true,
    files: { 'w/index.html': telling('heavy') },
  });
  const folder = join(home.folder, 'w');
  await page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folder);
  await page.getByRole('button', { name: 'Toggle Live Preview' }).click();
  // The script must have run before the crash, or "/heavy" could still come from a later load.
  await expect.poll(() => asked).toContain('/heavy');
  const engine = await page.context().newCDPSession(page.frames().at(-1)!);
  // The tests' browser client then gives up the whole window.
  const crashed = page.waitForEvent('crash');
  // The process dies on this command, so its answer is not awaited and a rejection is dropped.
  void engine.send('Page.crash').catch(() => {});
  await crashed;
  // Nothing here reloads the preview. Once the file has changed, "/light" can arrive only from a
  // page that has run the new text.
  home.write('w/index.html', telling('light'));
  await expect.poll(() => asked).toContain('/light');
  await close();
  server.close();
});
