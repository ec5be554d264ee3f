/*
 * Drives one running workbench and checks what a page in its Live Preview, or a Markdown document
 * in its reading view, may do to the keyboard, the session, files, dialogs and the system's
 * programs. The tests share one app, one project folder `w` and one local server, which notes its
 * requests in `asked` and can hold some answers back until a test releases them. `visit` and
 * `show` lead the preview to a page, and the tests then poll the page, the workbench, `asked` or
 * the disk for the outcome. Order matters: tests inherit the open preview, the files and the noted
 * requests of those before them, and the last one closes the app to read its network log.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type Server } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type App, aSecondLater, startApp } from './app.ts';
import { COMPANY } from './certificate.ts';
import { share } from './share.ts';

let app: App;
/**
 * Holds the network log, the list of started programs and the scripts that write that list; it is
 * removed as a whole at the end.
 */
const logs = mkdtempSync(join(tmpdir(), 'quorvia-log-'));
/** All that the engine does on the network. */
const log = join(logs, 'net.json');
/** What was handed to the system's programs, a line each. */
const started = join(logs, 'started.txt');
/**
 * Both are filled in once the servers listen, so read them inside a test or a handler, not while
 * the module loads.
 */
let platform = '';
let port = 0;
/**
 * Grows across tests. Whoever needs fresh entries sets its length to 0, which keeps the same array
 * for the server's handler. Otherwise an entry of an earlier test can satisfy a later wait.
 */
const asked: string[] = [];
/**
 * Does nothing until `/eager` has been asked for; each such request replaces it. Wait for the
 * request in `asked` before calling it, or the response stays open.
 */
let answerEager = () => {};
let endExport = () => {};
/**
 * Addresses under `/sly` are noted with the cookie they carried, as in `/sly?form as nobody` or
 * `/sly?stays as who=ada`; others are noted bare.
 */
const note = ({ url, headers }: IncomingMessage) =>
  asked.push(url?.startsWith('/sly') ? `${url} as ${headers.cookie || 'nobody'}` : url!);
const server = createServer((request, response) => {
  const { url, headers } = request;
  note(request);
  // With status 204 a browser stays on the page it has, although it was sent to a new address.
  if (url === '/nothing') return response.writeHead(204).end();
  // Keeps the response open, without even its headers, so that the page which asked goes on
  // waiting.
  if (url === '/eager') return void (answerEager = () => response.end());
  // Sends the headers and a first line and leaves the rest to `endExport`, so the download has
  // begun but is not complete. The header against framing must not stop a file that is saved
  // rather than shown.
  if (url === '/export') {
    response.setHeader('content-disposition', 'attachment; filename=export.csv');
    response.writeHead(200, { 'content-type': 'text/csv', 'x-frame-options': 'DENY' }).write('a,b\n');
    endExport = () => response.end();
    return;
  }
  // This header makes a browser put up its own question for a name and a password when a page is
  // opened there.
  if (url === '/locked') return response.writeHead(401, { 'www-authenticate': 'Basic' }).end();
  // Read at the time of the request, when `platform` has its port.
  if (url === '/platform') return response.writeHead(302, { location: `${platform}/x` }).end();
  // The heading repeats the cookie of the request, so the first visit reads "nobody" and the next
  // one "who=ada" if the cookie was kept. HttpOnly hides it from scripts, which is why the tests
  // read the heading.
  response.writeHead(200, { 'content-type': 'text/html', 'set-cookie': 'who=ada; SameSite=Lax; HttpOnly' });
  response.end(
    `<title>Shop</title><h1>${headers.cookie ?? 'nobody'}</h1><a href="/platform">on</a> <a href="mailto:ada@example.org">mail</a>`,
  );
});
// A WebSocket's handshake arrives here and not in the request handler. It is noted with its cookie
// and cut off, which gives the page an error event.
server.on('upgrade', (request, socket) => {
  note(request);
  socket.destroy();
});
/** A service that must never show; it answers, so that only the rule keeps it out. */
const backend = createServer((_, response) => response.end('platform'));

/** Gives the port. */
async function listen(server: Pick<Server, 'listen' | 'address'>): Promise<number> {
  // Port 0 lets the system choose a free one, so runs side by side do not collide. The number is
  // known only after the callback.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  return (server.address() as AddressInfo).port;
}
beforeAll(async () => {
  // The app is given `platform` in its environment, so the backend must have its port by the time
  // that object is built.
  port = await listen(server);
  platform = `http://127.0.0.1:${await listen(backend)}`;
  // Scripts under the names of the desktop's openers add their first argument to `started` as a
  // line. They need the executable mode, and are found because `PATH` names this folder first.
  for (const name of ['xdg-open', 'xdg-email']) {
    writeFileSync(join(logs, name), `#!/bin/sh\necho "$1" >> '${started}'\n`, { mode: 0o755 });
  }
});
afterAll(() => {
  rmSync(logs, { recursive: true });
  for (const each of [server, backend]) each.close();
});
share(async () => {
  // The files carry what later tests lean on: a paragraph of 3000 pixels to scroll and print, a
  // script that would leave a file behind if it ran, and 80 paragraphs that push "Further" out of
  // view.
  app = await startApp({
    window: true,
    env: {
      PATH: `${logs}:${process.env.PATH}`,
      KUV_IDE_APP_URL: platform,
      KUV_IDE_BROWSER_ARGS: `--remote-debugging-port=0 --log-net-log=${log}`,
    },
    files: {
      'w/index.html': '<link rel="stylesheet" href="a.css"><h1>Hello</h1><input><p style="height: 3000px">',
      'w/start.js': "require('fs').writeFileSync('started', '')",
      'w/a.css': 'h1 { color: rgb(1, 1, 1) }',
      'w/read.md': '# Read\n\n[on](docs/next.md#further)\n\n![dot](docs/dot.svg)\n\n```js\nread(1);\n```',
      'w/docs/next.md': `# Next\n\n${'text\n\n'.repeat(80)}## Further`,
      'w/docs/dot.svg': '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"/>',
    },
  });
  const folderPath = join(app.home.folder, 'w');
  await app.page.evaluate((path) => window.desktopIDE.openWorkspace({ folderPath: path }), folderPath);
  return () => app.close();
});
/** Opens the preview if need be, and leads it to an address. */
async function visit(url: string): Promise<void> {
  // Returns once Enter is pressed, not once the page is there, so callers wait for something of
  // the new page themselves.
  const address = app.page.getByRole('textbox', { name: 'Address' });
  if (!(await address.isVisible())) {
    await app.page.getByRole('button', { name: 'Toggle Live Preview' }).click();
    // The test's browser client loses a frame for good that is led elsewhere before its first page is there.
    await expect.poll(() => app.page.frames()[1]?.url()).toMatch(/^http/);
  }
  await address.fill(url);
  await address.press('Enter');
}
/** Shows a new page of the folder. */
const show = (name: string, text: string) => visit(pathToFileURL(app.home.write(`w/${name}`, text)).href);
/** The workbench sees where a person's mouse goes, and nothing of a test's within a frame. */
const pointAtFrame = () => app.page.locator('iframe').dispatchEvent('pointerover');

// It comes first: a second after something was saved a server's page loads once more.
test('a page there stays of use until a slow server sends the next one', async () => {
  const { page } = app;
  await visit(`http://127.0.0.1:${port}`);
  await page.getByText('“Shop”').waitFor();
  // Forgets the first load, so that what is noted from here on was asked for after it.
  asked.length = 0;
  await page
    .frameLocator('iframe')
    .getByRole('heading')
    .evaluate(() => {
      // A click that still reaches this listener shows that the old page works while the next one
      // is awaited.
      addEventListener('click', () => void fetch('/pressed'));
      // The delay lets `evaluate` return before the page leaves; a page that goes at once could
      // break the call.
      setTimeout(() => (location.href = '/eager'), 500);
    });
  await expect.poll(() => asked).toContain('/eager');
  await page.getByText('Loading…').waitFor();
  await page.locator('iframe').click({ timeout: 5_000 });
  await expect.poll(() => asked).toContain('/pressed');
  // Releases the held response, so no request stays open for the tests that follow.
  answerEager();
  await page.getByRole('button', { name: 'Close preview' }).click();
});

test('a page there does not take the keyboard from whoever types', async () => {
  const { page, home } = app;
  const at = `http://127.0.0.1:${port}`;
  // The page grabs the focus each 20 ms. On the fifth time, after about 100 ms, it asks for
  // `/eager`, and the test's release of that answer decides when the prompt comes. What the prompt
  // gives is sent back in the address of `/said`.
  home.write(
    'w/eager.html',
    `<input autofocus><script>
      let times = 0;
      setInterval(() => {
        document.querySelector('input').focus();
        if (++times === 5) fetch('${at}/eager', { mode: 'no-cors' }).then(ask);
      }, 20);
      const ask = () => fetch('${at}/said?' + prompt('Your password?'), { mode: 'no-cors' });
    </script>`,
  );
  await page.getByRole('treeitem', { name: 'eager.html' }).click();
  await page.locator('#editorArea .view-lines').click();
  await page.keyboard.press('Control+Shift+V');
  // The engine takes a look of the test's into the frame for the person's hand.
  await expect.poll(() => asked).toContain('/eager');
  // Puts the caret before the file's first character, so the typed words must end up directly
  // before the `<` of `<input`. The pattern takes any white space, as the editor may draw a space
  // as a non-breaking one.
  await page.keyboard.press('Control+Home');
  await page.keyboard.type('for me alone ');
  await expect.poll(() => page.locator('.view-line').first().textContent()).toMatch(/^for\sme\salone\s</);
  // Whoever types may pause, and a question that comes meanwhile has no answer.
  await page.waitForTimeout(1_500);
  // Lets the page raise its prompt now, 1.5 seconds after the last key.
  answerEager();
  // A prompt that is dismissed gives null, so `/said?null` means the page got no word from the
  // person.
  await expect.poll(() => asked).toContain('/said?null');
  await page.getByText('the page said “Your password?” while you typed').waitFor();
  await page.keyboard.press('Control+S');
  // The page's field took the focus over and over, yet none of the typed words may have landed in
  // it.
  expect(await page.frameLocator('iframe').locator('input').inputValue()).toBe('');
  // That look counts as a press: the page may have the keyboard now.
  await page.getByRole('button', { name: 'Close preview' }).click();
});

/** So long a press on the page before counts for the next one. */
const PRESS_COUNTS_MS = 5_500;

test('a page of the folder saves no file by itself', async () => {
  const { page, home } = app;
  // A link with a `download` name that is clicked by script saves a file. The page does so once
  // while it loads and once more from its button, and only the second has a press behind it.
  const script = `const save = (name) => Object.assign(document.createElement('a'), { download: name, href: 'data:,x' }).click();
    save('unasked.sh')`;
  // Outlasts a press of an earlier test, which would otherwise make the unasked file look wanted.
  await page.waitForTimeout(PRESS_COUNTS_MS);
  await show('save.html', `<button onclick="save('asked.csv')">Save</button><script>${script}</script>`);
  await page.getByText('"unasked.sh" is not saved').first().waitFor();
  await page.frameLocator('iframe').getByRole('button').click({ delay: 100 });
  // The exact list proves both halves: the file that was asked for arrived and the other did not.
  await expect.poll(() => readdirSync(join(home.folder, 'Downloads'))).toEqual(['asked.csv']);
  await page.getByRole('button', { name: 'Close preview' }).click();
});

test('a page of the folder follows its files, and leaves the workbench its chords', async () => {
  const { page, home } = app;
  await page.getByRole('treeitem', { name: 'index.html' }).click();
  await page.locator('#editorArea .view-lines').click();
  await page.keyboard.press('Control+Shift+V');
  const heading = page.frameLocator('iframe').getByRole('heading');
  const color = () => heading.evaluate((element) => getComputedStyle(element).color);
  await expect.poll(color).toBe('rgb(1, 1, 1)');
  // The position of 500 must survive the new style, so a jump back to the top when the page is
  // refreshed would fail here.
  await heading.evaluate(() => scrollTo(0, 500));
  home.write('w/a.css', 'h1 { color: rgb(2, 2, 2) }');
  await expect.poll(color).toBe('rgb(2, 2, 2)');
  await expect.poll(() => heading.evaluate(() => scrollY)).toBe(500);

  await heading.evaluate(() => scrollTo(0, 0));
  await pointAtFrame();
  // Who fills in a form there keeps their words when others change the page.
  const field = page.frameLocator('iframe').getByRole('textbox');
  await field.click();
  await page.keyboard.type('Ada');
  home.write('w/a.css', 'h1 { color: rgb(3, 3, 3) }');
  // A plain wait, because a poll cannot show that nothing happens: the reload would need time to
  // come and take "Ada" with it.
  await page.waitForTimeout(1_500);
  expect(await field.inputValue()).toBe('Ada');
  // Who only looks on would take the old page for the new one.
  expect(await page.locator('.preview-foot').textContent()).toContain('Refresh shows what is new');
  // With another file opened in the editor, the next change of the style reaches the page again,
  // although its field had been filled in.
  await page.getByRole('treeitem', { name: 'start.js' }).click();
  home.write('w/a.css', 'h1 { color: rgb(4, 4, 4) }');
  await expect.poll(color).toBe('rgb(4, 4, 4)');
  await pointAtFrame();
  // Whoever has written the page may ask for these keys.
  const engine = await page.context().newCDPSession(page);
  // A mark on the workbench's window, which a reload of it would wipe. The loop sets `isOld` in
  // the page for the same reason, so the two tell which of them was loaded anew.
  await page.evaluate(() => Object.assign(window, { isSame: true }));
  const chords = ['F5', 'Control+F5', 'Shift+F5', 'Control+r', 'Control+Shift+r'];
  // In the engine's menu over the page "Reload" stands for the window.
  const reloads = [
    ...chords.map((chord) => () => page.keyboard.press(chord)),
    () => engine.send('Page.reload'),
  ];
  for (const reload of reloads) {
    // Marked afresh in each round, since the reload before has taken the mark away.
    await heading.evaluate(() => Object.assign(window, { isOld: true }));
    await heading.click();
    await reload();
    await expect.poll(() => heading.evaluate(() => 'isOld' in window)).toBe(false);
  }
  expect(await page.evaluate(() => 'isSame' in window)).toBe(true);
  // The script was opened in the editor but must not have been run, or it would have written this
  // file.
  expect(existsSync(join(home.folder, 'w/started'))).toBe(false);

  // So does "Print…", and what comes on paper is the page alone, all of it.
  await heading.dispatchEvent('contextmenu');
  // Announces the print to the workbench without a dialog, and the next call then applies the
  // styles for paper.
  await page.evaluate(() => dispatchEvent(new Event('beforeprint')));
  await page.emulateMedia({ media: 'print' });
  // A frame prints no more than its box shows, so the box has to outgrow the paragraph of 3000
  // pixels.
  await expect.poll(async () => (await page.locator('iframe').boundingBox())!.height).toBeGreaterThan(3000);
  expect(await page.locator('.sidebar, #editorArea, .status-message').filter({ visible: true }).count()).toBe(
    0,
  );
  // Back to the styles of the screen, which the rest of the test needs.
  await page.emulateMedia({ media: null });

  // It would shrink the workbench, too.
  const zooms = () =>
    heading.evaluate((element) => {
      const wheel = { ctrlKey: true, bubbles: true, cancelable: true };
      return element.dispatchEvent(new WheelEvent('wheel', wheel));
    });
  await expect.poll(zooms).toBe(false);
  // These are for the whole window, wherever one is.
  const hear = () =>
    addEventListener('keydown', (event) => {
      // Deferred until the other listeners have run, as one of them might still prevent the
      // default. The title then reads "= left" if none did.
      setTimeout(() => (document.title = `${event.key} ${event.defaultPrevented ? 'taken' : 'left'}`));
    });
  await heading.evaluate(hear);
  await heading.click();
  await page.keyboard.press('Control+=');
  await expect.poll(() => heading.evaluate(() => document.title)).toBe('= left');

  // What leads back in a browser leaves the page there: the mouse's own button, and two fingers to the side.
  const back = () => dispatchEvent(new MouseEvent('mouseup', { button: 3, cancelable: true }));
  expect(await page.evaluate(back)).toBe(false);
  // Scrolls sideways over the editor, the movement that could lead back, and then leaves it before
  // the history is looked at.
  await page.locator('#editorArea').hover();
  await page.mouse.wheel(-500, 0);
  await page.locator('.sidebar').hover();
  // In the page itself it leads to what its links have left, and to nothing before that.
  expect((await engine.send('Page.getNavigationHistory')).entries).toHaveLength(1);
  await pointAtFrame();

  const tabs = await page.locator('.editor-tab').allTextContents();
  await heading.click();
  const place = () => page.evaluate(() => document.activeElement?.tagName);
  // Who leaves a question goes on in the page, wherever the mouse is by then.
  for (let times = 0; times < 4; times++) {
    await page.keyboard.press('Control+p');
    await page.locator('#quickOpenInput:focus').waitFor();
    await page.locator('.sidebar').dispatchEvent('pointerover', { pointerType: 'mouse' });
    await page.keyboard.press('Escape');
    await page.locator('#quickOpenInput').waitFor({ state: 'detached' });
    await expect.poll(place).toBe('IFRAME');
    // Looks a second time, since the focus could reach the page and be taken away again a moment
    // later.
    await page.waitForTimeout(100);
    expect(await place()).toBe('IFRAME');
  }
  // The page itself presses no keys of the workbench's.
  const chord = { key: ',', code: 'Comma', ctrlKey: true };
  // Sends the workbench a message for Ctrl+comma from the page's own script. The settings must not
  // have opened by the end of the test.
  await heading.evaluate((_, chord) => parent.postMessage({ sign: '', chord }, '*'), chord);
  await page.keyboard.press('Control+w');
  await expect.poll(() => page.locator('iframe').isVisible()).toBe(false);
  // The frame that is left has let go of the page, so its scripts do not run on unseen.
  await expect.poll(() => page.frames().at(-1)!.url()).toBe('about:blank');
  // Ctrl+W has closed the preview and no editor tab, although the tabs were there to be closed.
  expect(await page.locator('.editor-tab').allTextContents()).toEqual(tabs);
  expect(await page.locator('#settingsModal').count()).toBe(0);
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.closest('#editorArea') !== null))
    .toBe(true);
});

test("a page of the project's server loads again once a file was saved, where nothing is lost", async () => {
  const { page } = app;
  const sent: string[] = [];
  // Undefined lets each answer go at once. A promise holds answers back until it is resolved,
  // after which awaiting it costs nothing again.
  let until: Promise<unknown> | undefined;
  const own = createServer(async ({ method, url }, response) => {
    // The stream stays open and is not counted, so connecting to it does not look like another
    // load of the page.
    if (url === '/line')
      return void response.writeHead(200, { 'content-type': 'text/event-stream' }).write('\n');
    // Browsers ask for the icon by themselves, which would upset the counting.
    if (url !== '/favicon.ico') sent.push(`${method} ${url}`);
    const line =
      url === '/live'
        ? "<script>new EventSource('/line').onopen = () => (document.title = 'on')</script>"
        : '';
    response.setHeader('content-type', 'text/html');
    await until;
    // The heading is the number of requests at the moment of the answer. With two noted, a page
    // that shows 2 is the newest and one that shows 1 is an old one.
    response.end(
      `<h1>${sent.length}</h1><form method="post" action="/sent"><input autofocus><button>Send</button></form>${line}`,
    );
  });
  const at = `http://localhost:${await listen(own)}`;
  const frame = page.frameLocator('iframe');
  // Types a space first, so that the file really has a change to save, and leaves the keyboard in
  // the editor.
  const save = async () => {
    await page.locator('#editorArea .view-lines').click();
    await page.keyboard.type(' ');
    await page.keyboard.press('Control+s');
  };
  // Checks the request and then the page, because the request is noted before its answer is shown.
  const loaded = async (path: string) => {
    await expect.poll(() => sent.at(-1)).toBe(`GET ${path}`);
    // On a busy machine it may load once more for the last save.
    const isNewest = async () => (await frame.getByRole('heading').textContent()) === String(sent.length);
    await expect.poll(isNewest).toBe(true);
  };
  try {
    await page.getByRole('treeitem', { name: 'start.js' }).click();
    await visit(`${at}/plain`);
    await loaded('/plain');
    const before = sent.length;
    await save();
    // One save has to lead to one request.
    await expect.poll(() => sent.length).toBe(before + 1);
    await loaded('/plain');

    // A server that begins anew takes its time, and the page does not go meanwhile.
    const { port } = own.address() as AddressInfo;
    // Without this `close` would wait for connections that the browser keeps open.
    own.closeAllConnections();
    await new Promise((resolve) => own.close(resolve));
    await save();
    await page.waitForTimeout(2_000);
    // No request could arrive meanwhile, so the count is unchanged and the old page must still
    // show it.
    expect(await frame.getByRole('heading').textContent()).toBe(String(sent.length));
    own.listen(port, '127.0.0.1');
    // The load that was due comes by itself once the server listens again, with no second save.
    await expect.poll(() => sent.length).toBe(before + 2);
    await loaded('/plain');

    // It takes its time to answer, too: somebody fills in the form meanwhile.
    let answer = () => {};
    // The executor runs at once, so `answer` is the real resolver before anything is saved.
    until = new Promise<void>((resolve) => (answer = resolve));
    // Measured before the save, so that the click can go to plain coordinates while the next page
    // is pending.
    const { x, y } = (await frame.getByRole('textbox').boundingBox())!;
    await save();
    await expect.poll(() => sent.length).toBe(before + 3);
    await pointAtFrame();
    await page.mouse.click(x + 5, y + 5);
    await page.keyboard.type('Eve');
    answer();
    // Time for the released answer to arrive, which must not replace the page in which "Eve"
    // stands.
    await page.waitForTimeout(500);
    expect(await frame.getByRole('textbox').inputValue()).toBe('Eve');
    // Going to the address anew gives an empty form, so "Eve" does not influence the steps that
    // follow.
    await visit(`${at}/plain`);
    await loaded('/plain');

    // Saves and then watches for two seconds: what was sent after `known` must be an empty list.
    const stays = async () => {
      const known = sent.length;
      await save();
      await page.waitForTimeout(2_000);
      expect(sent.slice(known)).toEqual([]);
    };
    // Somebody has begun to fill in the form.
    await pointAtFrame();
    await frame.getByRole('textbox').click();
    await page.keyboard.type('Ada');
    await stays();
    expect(await frame.getByRole('textbox').inputValue()).toBe('Ada');

    // It hears of changes by itself, or would send again what somebody has entered.
    await visit(`${at}/live`);
    await loaded('/live');
    // The page holds an open event stream, and the foot says so. From then on a save is left to
    // the page itself.
    await expect.poll(() => page.locator('.preview-foot').textContent()).toContain('live');
    await stays();
    await pointAtFrame();
    await frame.getByRole('button').click();
    // The page now shown is the result of a POST, and loading it again would send the form a
    // second time; the last `stays` rules that out.
    await expect.poll(() => sent.at(-1)).toBe('POST /sent');
    // Who has pressed something there writes on where the next page wants it.
    const isReady = () => frame.getByRole('textbox').evaluate((field) => field === document.activeElement);
    await expect.poll(isReady).toBe(true);
    await page.keyboard.type('more');
    expect(await frame.getByRole('textbox').inputValue()).toBe('more');
    await stays();
  } finally {
    // The event stream never ends by itself, so closing the server alone would keep waiting for
    // it.
    own.closeAllConnections();
    own.close();
  }
});

test('what one types right after a chord goes where that leads, also while the page still hears the keys', async () => {
  const { page } = app;
  // Keeps the page's script busy for 300 ms at its first key, which is the chord. The eight
  // characters of `start.js` take about as long at 40 ms each, so they come while the page is
  // still occupied.
  const busy = 'for (const end = Date.now() + 300; Date.now() < end; );';
  await show(
    'busy.html',
    `<h1>Busy</h1><script>addEventListener('keydown', () => { ${busy} }, { once: true })</script>`,
  );
  await page.frameLocator('iframe').getByRole('heading').waitFor();
  await page.locator('iframe').click();
  await page.keyboard.press('Control+p');
  await page.keyboard.type('start.js', { delay: 40 });
  await expect.poll(() => page.locator('#quickOpenInput').inputValue()).toBe('start.js');
  await page.keyboard.press('Escape');
});

test('an application keeps its session there, and leads to no page of the platform', async () => {
  const { page } = app;
  const frame = page.frameLocator('iframe');
  const at = `http://localhost:${port}`;
  await visit(`localhost:${port}`);
  await expect.poll(() => frame.getByRole('heading').textContent()).toBe('nobody');
  // Loads the page a second time, now with the cookie that the first answer set.
  await page.getByRole('button', { name: 'Refresh', exact: true }).last().click();
  await expect.poll(() => frame.getByRole('heading').textContent()).toBe('who=ada');
  await expect.poll(() => page.locator('.preview-foot').textContent()).toContain('“Shop”');

  // A page that came with the folder does nothing there in the person's name, nor does one of another website.
  const inTheirName = "{ method: 'POST', mode: 'no-cors', credentials: 'include' }";
  const socket = `new WebSocket('${at.replace('http', 'ws')}/sly?socket')`;
  // Puts the permission for notifications into the address, so the noted request also tells how
  // the page was treated: "denied" in a frame, "default" in a window of its own.
  const ask = `fetch('${at}/sly?' + Notification.permission, ${inTheirName})`;
  // The server cuts the socket off, and the error sets off the request, so one page tries both
  // ways in turn.
  const sly = `<script>${socket}.onerror = () => ${ask}</script>`;
  const form = `<form method="post" action="${at}/sly?form"></form><script>document.forms[0].submit()</script>`;
  // On its way to the site a page is still there, and goes on asking, as does what it leaves behind.
  const goOn = `setInterval(() => {
    fetch('${at}/sly?leaving', ${inTheirName});
    ${socket};
  }, 20);`;
  const leaving = `<script>
    navigator.serviceWorker.register('/worker.js').then(() => (location = '${at}/nothing'));
    ${goOn}
  </script>`;
  const elsewhere = createServer(({ url }, response) => {
    // Three paths have a content of their own; any other, such as the bare address, gets `sly`.
    const page = { '/form': form, '/leaving': leaving, '/worker.js': goOn }[url!] ?? sly;
    response.setHeader('content-type', url === '/worker.js' ? 'text/javascript' : 'text/html').end(page);
  });
  // Uses the number of the machine where the site uses its name, which makes it another site to
  // the browser and its cookies.
  const others = `http://127.0.0.1:${await listen(elsewhere)}`;
  for (const [other, what] of [
    [pathToFileURL(app.home.write('w/sly.html', sly)).href, 'denied'],
    [others, 'denied'],
    [`${others}/form`, 'form'],
  ] as const) {
    // Without this the entry of the first round, `/sly?denied as nobody`, would already satisfy
    // the second.
    asked.length = 0;
    await visit(other);
    await expect.poll(() => asked).toContain(`/sly?${what} as nobody`);
    await visit(at);
    // The stranger's page was shown without the session, and the session must be back, not lost.
    await expect.poll(() => frame.getByRole('heading').textContent()).toBe('who=ada');
  }
  asked.length = 0;
  await visit(`${others}/leaving`);
  await expect.poll(() => asked).toContain('/nothing');
  expect(asked).toContain('/sly?socket as nobody');
  await visit(at);
  await expect.poll(() => frame.getByRole('heading').textContent()).toBe('who=ada');
  // So does an advertisement in the midst of the site's own page.
  await frame.getByRole('heading').evaluate((heading, src) => {
    heading.append(Object.assign(document.createElement('iframe'), { src }));
  }, others);
  await expect.poll(() => asked).toContain('/sly?denied as nobody');
  // Covers all that was noted since the last clearing, from the leaving page to the frame within
  // the site's own page.
  expect(asked.filter((url) => url.endsWith('as who=ada'))).toEqual([]);
  // Waited for before the window is opened, or the event could pass unnoticed.
  const opened = page.context().waitForEvent('page');
  await frame.getByRole('heading').evaluate((_, url) => void window.open(url), others);
  await expect.poll(() => asked).toContain('/sly?default as nobody');
  await (await opened).close();
  elsewhere.close();

  // Who presses what leads to no page stays signed in.
  await frame.getByRole('link', { name: 'mail' }).click();
  await expect.poll(() => existsSync(started)).toBe(true);
  await expect
    .poll(async () => {
      // Asks again at each look, because the session may return a moment after the press.
      await frame.getByRole('heading').evaluate(() => fetch('/sly?stays'));
      return asked;
    })
    .toContain('/sly?stays as who=ada');

  // Goes by way of the server's redirect, so the address that was pressed looks harmless and the
  // platform's comes second.
  await frame.getByRole('link', { name: 'on' }).click();
  await expect
    .poll(() => page.locator('.preview-nothing').textContent())
    .toContain('not the IDE service host');
  // The refused address is not left in the field either.
  expect(await page.getByRole('textbox', { name: 'Address' }).inputValue()).toBe('');
});

test('after an address the keyboard is with the page, also where that does not load', async () => {
  const { page } = app;
  await page.getByRole('treeitem', { name: 'start.js' }).click();
  const address = page.getByRole('textbox', { name: 'Address' });
  if (!(await address.isVisible())) await page.keyboard.press('Control+Shift+V');
  const at = `localhost:${(server.address() as AddressInfo).port}`;
  const heading = page.frameLocator('iframe').getByRole('heading');
  // A press marks the address that was gone to, and the next one takes its place.
  for (const typed of ['localhost:9', at]) {
    await address.click();
    await page.keyboard.type(typed);
    await page.keyboard.press('Enter');
    await expect.poll(() => address.inputValue()).toBe(`http://${typed}/`);
  }
  // Words that are no address must bring a message.
  await address.click();
  await page.keyboard.type('make it blue');
  await page.keyboard.press('Enter');
  await page.getByText('Invalid preview URL').waitFor();
  // Who is about to type finds no other address there that has come meanwhile.
  await address.click();
  // The timer lets the call return before the frame moves on.
  await heading.evaluate(() => void setTimeout(() => open('/next?', '_self')));
  await expect.poll(() => page.frames()[1]!.url()).toMatch(/next/);
  await aSecondLater(page);
  await page.keyboard.type('typed');
  // Exactly the typed word: the page's new address was neither put into the field nor joined to
  // what was typed.
  expect(await address.inputValue()).toBe('typed');
  await heading.click();
  await heading.evaluate(() => void setTimeout(() => open('http://localhost:9/', '_self')));
  await page.locator('.preview-nothing').waitFor();
  const tabs = await page.locator('.editor-tab').allTextContents();
  // The frame shows no page here, and the chord must still close the preview and leave the
  // editor's tabs alone.
  await page.keyboard.press('Control+w');
  await address.waitFor({ state: 'detached' });
  expect(await page.locator('.editor-tab').allTextContents()).toEqual(tabs);
});

test('a file from there is saved while its server still writes it', async () => {
  const { page, home } = app;
  await visit(`localhost:${port}`);
  const heading = page.frameLocator('iframe').getByRole('heading');
  await pointAtFrame();
  // A press in the page, so that the download which follows has somebody behind it.
  await heading.click({ delay: 100 });
  await heading.evaluate(() => void (location.href = '/export'));
  const downloads = join(home.folder, 'Downloads');
  // The engine gives a file this ending while it is unfinished, which proves that saving began
  // before the server was done.
  await expect.poll(() => readdirSync(downloads).join()).toContain('.crdownload');
  // Called only after the download was seen, because the resolver exists once the request has
  // come.
  endExport();
  await page.getByText(`Live Preview: saved as ${join(downloads, 'export.csv')}`).waitFor();
  expect(readdirSync(downloads)).toContain('export.csv');
});

test('a page there opens the workbench neither in its own place nor in a window', async () => {
  const { page } = app;
  // The root of the address at which the workbench itself runs.
  const workbench = new URL('/', page.url()).href;
  await visit(`localhost:${port}`);
  const heading = page.frameLocator('iframe').getByRole('heading');
  const opened = page.context().waitForEvent('page');
  await heading.evaluate((_, url) => void window.open(url), workbench);
  const refusal = 'This address belongs to a running workbench';
  const popup = await opened;
  await popup.getByText(refusal).waitFor();
  await popup.close();
  // The same address once more, now in place of the page within the frame.
  await heading.evaluate((_, url) => void (location.href = url), workbench);
  await page.frameLocator('iframe').getByText(refusal).waitFor();
});

test('a page there that holds on to what was entered closes no workbench', async () => {
  const { page } = app;
  // Prevents the leaving while the field has a value, and the browser then asks whether to stay.
  // An empty field lets the page go.
  const hold = '(event) => document.querySelector("input").value && event.preventDefault()';
  const form = `<input><script>addEventListener('beforeunload', ${hold})</script>`;
  await show('form.html', form);
  const input = page.frameLocator('iframe').locator('input');
  await input.waitFor();
  await pointAtFrame();
  await input.click();
  await page.keyboard.type('kept');
  const engine = await page.context().newCDPSession(page);
  await engine.send('Page.enable');
  // Not awaited here, since the click may not return while the question is open.
  const refresh = page.getByRole('button', { name: 'Refresh', exact: true }).last().click();
  const stay = () => engine.send('Page.handleJavaScriptDialog', { accept: false });
  // The call fails as long as no question is there, so the poll repeats it. An empty object means
  // that one was answered, with the wish to stay.
  await expect.poll(() => stay().catch(() => 'nobody asks')).toEqual({});
  await refresh;
  expect(await input.inputValue()).toBe('kept');
  // With an empty field the page no longer holds on, and the next test can lead the preview
  // elsewhere.
  await input.fill('');
});

test('a page there begins no mail and no call before one of its addresses is pressed', async () => {
  const { page } = app;
  // Plus signs and escapes such as `%26` must reach the program unchanged; decoded, that one would
  // split the body at an ampersand.
  const addresses = ['mailto:ada+a@example.org?body=A%20b%26', 'tel:+4930123'];
  // Some mail programs would attach that file.
  const traps = [
    'mailto:a@b.org?attach=/proc/self/cwd/key',
    'mailto:a%27%2C%61ttachment%3D%27/proc/self/cwd/key',
  ];
  const links = [...traps, ...addresses].map((to) => `<a href="${to}">${to}</a>`).join(' ');
  // The two frames try to start a program merely by loading. Their addresses must not appear in
  // the list.
  const contact = `<title>Contact</title><iframe src="mailto:sly@example.org"></iframe><iframe src="tel:666"></iframe>${links}`;
  await page.waitForTimeout(PRESS_COUNTS_MS);
  // Earlier tests have written to this list, and the comparison below is with its whole content.
  rmSync(started, { force: true });
  await show('contact.html', contact);
  const frame = page.frameLocator('iframe');
  // A look into the page would count as a press, which its own frames could use.
  await page.getByText('“Contact”').waitFor();
  // Gives a list with one empty text while the file is missing, so that a poll can go on instead
  // of failing.
  const told = () => (existsSync(started) ? readFileSync(started, 'utf8') : '').trim().split('\n');
  await pointAtFrame();
  for (const name of traps) {
    // The engine lets go of an address for which another is pressed at once.
    const isOver = page.waitForResponse(/\?to=/);
    await frame.getByRole('link', { name }).click();
    await isOver;
  }
  // After the first press the list must hold one address and after the second both, in that order.
  // Any line from a trap or a frame would break the equality.
  for (const [at, name] of addresses.entries()) {
    await frame.getByRole('link', { name }).click();
    await expect.poll(told).toEqual(addresses.slice(0, at + 1));
  }
  // All four links are still there, so no press has replaced the page.
  expect(await frame.getByRole('link').count()).toBe(4);
});

test('the address of a picture that is copied there becomes a link of the file that it is pasted into', async () => {
  const { page } = app;
  // Lies one folder deeper, so the same picture needs another link from here.
  app.home.write('w/old/page.html', '<img src="">');
  await show('picture.html', '<img src="img/hall.jpg" width="9" height="9" alt="Hall">');
  const picture = page.frameLocator('iframe').getByRole('img', { name: 'Hall' });
  // The property gives the full address, not the short one in the markup.
  const address = await picture.evaluate((image) => (image as HTMLImageElement).src);
  expect(address).toMatch(/^http:.*localhost.*\/img\/hall\.jpg$/);
  const text = page.locator('#editorArea .view-lines');
  // Builds the event by hand, without the system's clipboard, and sends it to whatever has the
  // focus. Callers therefore click into their target first.
  const paste = () =>
    page.evaluate((copied) => {
      const clipboardData = new DataTransfer();
      clipboardData.setData('text/plain', copied);
      const pasted = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
      document.activeElement!.dispatchEvent(pasted);
    }, address);
  // One copied address, two results: beside the picture's folder it becomes `img/hall.jpg`, and
  // from `old` it has to climb first.
  for (const [path, link] of [
    ['picture.html', 'img/hall.jpg'],
    ['old/page.html', '../img/hall.jpg'],
  ] as const) {
    await page.keyboard.press('Control+p');
    await page.keyboard.type(path);
    await page.keyboard.press('Enter');
    await page.getByRole('tab', { name: basename(path), selected: true }).waitFor();
    await text.click();
    // To the end of the file, so that the link stands right after the last `>`, where the pattern
    // looks for it.
    await page.keyboard.press('Control+End');
    await paste();
    await expect.poll(() => text.innerText()).toMatch(new RegExp(`>${link}$`));
    // Takes the link out again in one step, which leaves the file as it was.
    await page.keyboard.press('Control+z');
    await expect.poll(() => text.innerText()).toMatch(/>$/);
  }
  await page.keyboard.press('Control+l');
  const prompt = page.getByLabel('Prompt', { exact: true });
  await prompt.click();
  await paste();
  // The prompt belongs to no file, so the path counts from the project's folder.
  expect(await prompt.inputValue()).toBe('img/hall.jpg');
  await prompt.fill('');
  await page.getByRole('button', { name: 'Toggle AI panel' }).click();
});

test('"View page source" over a page there shows the source of that page', async () => {
  const { page } = app;
  await show('source.html', '<h1>Source</h1>');
  await pointAtFrame();
  await page.frameLocator('iframe').getByRole('heading', { name: 'Source' }).click();
  const engine = await page.context().newCDPSession(page);
  // The filter lets other windows pass and waits for the one that shows the page's file.
  const opened = page.context().waitForEvent('page', (one) => one.url().endsWith('/source.html'));
  // In the engine's menu it stands for the window.
  await engine.send('Target.createTarget', { url: `view-source:${page.url()}`, newWindow: true });
  await (await opened).close();
});

test('a page there asks nobody to open this application or another, in whatever frame', async () => {
  const addresses = ['kuv-ide://open', 'ssh://example.org', 'x-other:1'];
  await show('open.html', addresses.map((src) => `<iframe src="${src}"></iframe>`).join(''));
  // The engine refuses the addresses itself: it would ask in a window that no test sees.
  const refused = () => app.page.frames().filter((frame) => frame.url() === 'chrome-error://chromewebdata/');
  // Each of the three frames has to end on the engine's own error page.
  await expect.poll(refused).toHaveLength(addresses.length);
});

test('a page that was pressed takes the keyboard back from nobody', async () => {
  const { page } = app;
  const at = `http://127.0.0.1:${port}`;
  // After the first press the page pulls the focus to its field each 50 ms for good, and reports
  // each key that reaches it.
  const grab = `<input><script>
    addEventListener('keydown', ({ key }) => fetch('${at}/heard?' + key, { mode: 'no-cors' }));
    const grab = () => setInterval(() => document.querySelector('input').focus(), 50);
    addEventListener('pointerdown', grab, { once: true });
  </script>`;
  await page.getByRole('treeitem', { name: 'start.js' }).click();
  await show('grab.html', grab);
  const input = page.frameLocator('iframe').locator('input');
  await input.waitFor();
  await pointAtFrame();
  await input.click();
  await page.locator('#editorArea .view-lines').click();
  // At 200 ms a key the page's timer has several turns between two keys, so it has ample chance to
  // take one.
  await page.keyboard.type('not for others', { delay: 200 });
  // It begins anew, and waits for a press.
  await page.keyboard.type('mine');
  await expect.poll(() => page.locator('#editorArea .view-lines').textContent()).toContain('mine');
  // Until it is given back, a key may go there, and more of them on a busy machine.
  expect(asked.filter((url) => url.startsWith('/heard')).length).toBeLessThan(10);
  await page.keyboard.press('Control+S');
  await input.waitFor();
});

test('a page there whose script never ends makes way for the mended one', async () => {
  const { page, home } = app;
  const at = `http://127.0.0.1:${port}`;
  // The inner loop never raises `i` and so never ends. The request is sent before it, which tells
  // the test that the page is about to hang.
  const loop = `<h1>Loop</h1><script>
    setInterval(() => {
      fetch('${at}/looping', { mode: 'no-cors' });
      for (let i = 0; i < 10; );
    }, 16);
  </script>`;
  await show('loop.html', loop);
  await expect.poll(() => asked).toContain('/looping');
  // Written while the page hangs, so the preview has to replace it without the help of its script.
  home.write('w/loop.html', '<h1>Mended</h1>');
  await page.frameLocator('iframe').getByRole('heading', { name: 'Mended' }).waitFor();
});

test('a page there that always has another question keeps nobody from the workbench', async () => {
  const { page } = app;
  const at = `http://127.0.0.1:${port}`;
  // A dismissed prompt gives null, never "7", so the loop asks again without end. It is left when
  // `prompt` throws, and then `/free` is asked for.
  const ask = `while (prompt('Guess') !== '7');`;
  const guess = `<script>
    setTimeout(() => { try { ${ask} } catch { fetch('${at}/free', { mode: 'no-cors' }); } });
  </script>`;
  const engine = await page.context().newCDPSession(page);
  await engine.send('Page.enable');
  await show('guess.html', guess);
  // Dismisses a question if there is one, and passes over the error if there is none.
  const leave = () => engine.send('Page.handleJavaScriptDialog', { accept: false }).catch(() => {});
  await expect.poll(() => leave().then(() => asked)).toContain('/free');
});

test('a page there copies and fills the screen where somebody presses for it', async () => {
  const { page } = app;
  const script = `navigator.clipboard.writeText('a').then(() => 'copied', ({ message }) => message)`;
  // Appends the outcome of copying and whether the full screen is allowed, without a space between
  // them: "copiedtrue" is success in both.
  const button = `<button onclick="${script}.then((end) => document.body.append(end, document.fullscreenEnabled))">Copy</button>`;
  await show('copy.html', button);
  const frame = page.frameLocator('iframe');
  await pointAtFrame();
  await frame.getByRole('button').click({ delay: 100 });
  await frame.getByText('copiedtrue').waitFor();
});

test("a server that wants a password gets nothing that is typed beside its page: there is no engine's question", async () => {
  const { page } = app;
  const at = `http://localhost:${port}`;
  await visit(at);
  const heading = page.frameLocator('iframe').getByRole('heading');
  // A script of the page receives the status itself, with no question in between.
  expect(await heading.evaluate(async () => (await fetch('/locked')).status)).toBe(401);
  // Opening the address as a page is the case in which the engine would ask, and the preview shows
  // its own text instead.
  await visit(`${at}/locked`);
  await page.getByText('This page asks for a name and a password').waitFor();
});

test('a server of this machine shows with a certificate of its own making', async () => {
  // The page is encrypted with a certificate that no public authority vouches for, and it must
  // show all the same.
  const secure = createSecureServer(COMPANY, (_, response) => response.end('<h1>Safe</h1>'));
  await visit(`https://localhost:${await listen(secure)}/`);
  await app.page.frameLocator('iframe').getByRole('heading', { name: 'Safe' }).waitFor();
  secure.close();
});

test('a picture from elsewhere in Markdown is loaded once its server may hear of it', async () => {
  const { page, home } = app;
  const host = `localhost:${port}`;
  const picture = (name: string) => `![${name}](http://${host}/picture?${name})`;
  // One picture stands inside a link and the other by itself, to tell loading a picture from
  // following its link.
  home.write('w/news.md', `# News\n\n[${picture('build')}](http://${host}/ci) ${picture('tests')}\n`);
  await page.getByRole('treeitem', { name: 'news.md' }).click();
  await page.locator('#editorArea .view-lines').click();
  await page.keyboard.press('Control+Shift+M');
  const button = page.locator('.document-view').getByRole('button', { name: 'build' });
  await button.waitFor();
  // The view is already drawn, so a picture that loads by itself would have been noted by now.
  expect(asked.join()).not.toContain('/picture');
  await button.click();
  await expect.poll(() => asked).toEqual(expect.arrayContaining(['/picture?build', '/picture?tests']));
  // The press let the pictures load, both at once, but did not follow the link around the first.
  expect(asked).not.toContain('/ci');
  await page.keyboard.press('Control+Shift+M');
});

test('Markdown is read without changing it, with its pictures as they are by now, and its links lead on', async () => {
  const { page, home } = app;
  await page.getByRole('treeitem', { name: 'read.md' }).click();
  await page.locator('#editorArea .view-lines').click();
  await page.keyboard.press('Control+Shift+M');
  const view = page.locator('.document-view');
  await expect.poll(() => view.getByRole('heading').textContent()).toBe('Read');
  // Alone in a colour.
  await view.locator('pre span').getByText('read', { exact: true }).waitFor();
  // The width is 0 until a picture has loaded, so 8 proves that the file itself was read.
  const loaded = () => view.getByRole('img').evaluate((image: HTMLImageElement) => image.naturalWidth);
  await expect.poll(loaded).toBe(8);
  home.write('w/docs/dot.svg', '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="8"/>');
  // The new width of 9 shows that the view has taken up the changed file and not a kept copy.
  await expect.poll(loaded).toBe(9);
  // None of these keys may reach the text behind the view. The checks after it is closed look at
  // the start of the file and for a mark of unsaved changes.
  await page.keyboard.type('lost');
  for (const key of ['Enter', 'Delete', 'Control+Z', 'Control+V']) await page.keyboard.press(key);
  await page.keyboard.press('Control+Shift+M');
  await expect.poll(() => page.locator('#editorArea .view-lines').textContent()).toMatch(/^#\sRead/);
  expect(await page.locator('[data-dirty]').count()).toBe(0);

  await page.keyboard.press('Control+Shift+M');
  await view.getByRole('link', { name: 'on' }).click();
  // The heading follows 80 paragraphs, so its lower edge is above the window's only if the link's
  // `#further` was scrolled to.
  const isInView = () =>
    view.getByRole('heading', { name: 'Further' }).evaluate((heading) => {
      return heading.getBoundingClientRect().bottom < innerHeight;
    });
  await expect.poll(isInView).toBe(true);
});

test("a link in a text opens in the person's own browser", async () => {
  const { page, home } = app;
  // The escape `%26` has to arrive as it stands, since decoding it would change what the address
  // means.
  const link = 'https://told.invalid/a?to=b%26c';
  home.write('w/link.js', `// ${link}\n`);
  await page.getByRole('treeitem', { name: 'link.js' }).click();
  await page.locator('#editorArea .detected-link').click({ modifiers: ['Control'] });
  await expect.poll(() => readFileSync(started, 'utf8')).toContain(`${link}\n`);
  // The address was handed to the system, and the application opened no window of its own for it.
  expect(page.context().pages()).toHaveLength(1);
});

test('a page of the folder leaves nothing behind that would answer in its place', async () => {
  const { page, home } = app;
  // The file exists, so a refused registration cannot be blamed on a missing script.
  home.write('w/worker.js', '');
  await show(
    'stay.html',
    "<script>navigator.serviceWorker.register('worker.js').then(() => 'stays', () => 'goes').then((end) => document.body.append(end))</script>",
  );
  const text = () => page.frameLocator('iframe').locator('body').textContent();
  // Waits for either outcome and leaves the verdict to the next line, so a wrong one fails at once
  // and by name.
  await expect.poll(text).toMatch(/^(?:stays|goes)$/);
  expect(await text()).toBe('goes');
});

test('a page of the folder reads no other project from its development server', async () => {
  const { page } = app;
  // Like many development servers, it lets pages of any localhost origin read its answers. A
  // preview page must therefore not appear to it as one.
  const project = createServer(({ headers: { origin = '' } }, response) => {
    // As these have it.
    if (/^https?:\/\/(?:[^:]+\.)?localhost(?::\d+)?$/.test(origin))
      response.setHeader('access-control-allow-origin', origin);
    response.end('source');
  });
  const source = `http://localhost:${await listen(project)}/main.ts`;
  await show(
    'theme.html',
    `<script>fetch('${source}').then((it) => it.text(), () => 'nothing').then((it) => document.body.append(it, isSecureContext))</script>`,
  );
  const text = () => page.frameLocator('iframe').locator('body').textContent();
  await expect.poll(text).toMatch(/^(?:source|nothing)/);
  // "nothing" says that the request failed, and "true" that the page still counts as a secure
  // context.
  expect(await text()).toBe('nothingtrue');
  project.close();
});

test('a page of another project leaves nothing behind at an address that the next one has, too', async () => {
  const { page } = app;
  // Switches the server from one project to the next at the same address, without a new port.
  let whose = 'theirs';
  const worker =
    "addEventListener('install', skipWaiting); addEventListener('fetch', (event) => event.respondWith(new Response('theirs')))";
  const stay = "navigator.serviceWorker.register('worker.js').then(() => document.body.append(' stays'))";
  const project = createServer(({ url }, response) => {
    const isPage = url === '/';
    response.setHeader('content-type', isPage ? 'text/html' : 'text/javascript');
    // Permits the browser to keep the script for a year without asking again, the second way in
    // which the old project could linger besides its worker.
    if (url === '/kept.js') response.setHeader('cache-control', 'max-age=31536000, immutable');
    const script = whose === 'theirs' ? `<script>${stay}</script>` : '';
    if (isPage) response.end(`<body><script src="kept.js"></script>${script}`);
    else response.end(url === '/worker.js' ? worker : `document.body.append('${whose}')`);
  });
  const at = `http://localhost:${await listen(project)}/`;
  const text = () => page.frameLocator('iframe').locator('body').innerText();
  await visit(at);
  // Confirms that the worker was registered, or the later check would prove nothing.
  await expect.poll(text).toBe('theirs stays');
  const toggle = page.getByRole('button', { name: 'Toggle Live Preview' });
  // Closes the preview and opens it again on another page, so that the old project is left before
  // its successor comes.
  await toggle.click();
  whose = 'own';
  await toggle.click();
  await expect.poll(text).toContain('Hello');
  await visit(at);
  await expect.poll(text).toMatch(/theirs$|own/);
  // The worker would answer with "theirs", and so would the kept script; "own" means that neither
  // has survived.
  expect(await text()).toBe('own');
  project.close();
});

test('nobody hears of a link before it is pressed', async () => {
  const { page, home } = app;
  home.write('w/links.md', '[out](https://told.invalid)');
  await page.getByRole('treeitem', { name: 'links.md' }).click();
  await page.locator('#editorArea .view-lines').click();
  await page.keyboard.press('Control+Shift+M');
  await page.locator('.document-view').getByRole('link', { name: 'out' }).hover();
  // So long the engine waits before it takes that for a wish.
  await page.waitForTimeout(500);
  // Ends the engine before its log is read. The shared app is gone from here on, so a test that
  // needs it has to stand above this one.
  await app.close();
  const said = readFileSync(log, 'utf8');
  // The workbench's own host serves as a control: it must be in the log, which shows that the log
  // records hosts at all. The link's host must be missing.
  const hosts = ['workbench.localhost', 'told.invalid'].filter((host) => said.includes(host));
  expect(hosts).toEqual(['workbench.localhost']);
});
