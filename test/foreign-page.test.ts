/** What a page of some website, open in the person's ordinary browser, gets from the servers that run on this machine. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { buildScaffoldFiles } from '../src/features/inspection-projects/host/files.ts';
import { openBrowser, startApp } from './app.ts';
import { freePort, startProject } from './demo-project.ts';

/**
 * What has to be ended after the tests, in the order it was begun. It is worked off from the back,
 * so whatever is pushed later ends earlier.
 */
const ends: (() => unknown)[] = [];
afterAll(async () => {
  for (const end of ends.reverse()) await end();
});

let page: Page;
beforeAll(async () => {
  // A server with its own port is an origin of its own, so the browser treats the page like that
  // of any other website.
  const website = createServer((_, response) => response.setHeader('content-type', 'text/html').end('<p>'));
  await once(website.listen(0, '127.0.0.1'), 'listening');
  const context = await (await openBrowser()).newContext();
  ends.push(
    () => context.close(),
    () => website.close(),
  );
  page = await context.newPage();
  await page.goto(`http://127.0.0.1:${(website.address() as AddressInfo).port}/`);
});

async function startGateway(): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'gateway-'));
  const result = { summary: 'First', safety: { status: 'watch', hazards: [] } };
  for (const { path, content } of buildScaffoldFiles({ template: 'edge', plantName: 'Plant', result })) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
  }
  const port = await freePort();
  const gateway = spawn(process.execPath, ['server.js'], {
    cwd: folder,
    env: { ...process.env, PORT: String(port) },
  });
  // From the back this means that the gateway is killed first and its folder removed afterwards.
  ends.push(
    () => rmSync(folder, { recursive: true, force: true }),
    () => gateway.kill('SIGKILL'),
  );
  // The first output counts as the sign that the server listens. Requests sent before that would
  // fail for the wrong reason.
  await once(gateway.stdout, 'data');
  return `http://127.0.0.1:${port}`;
}

/** All the ways in which a page may load what is not its own; gives back those that brought it something. */
const tryAll = (url: string) =>
  page.evaluate(async (address) => {
    // The first of the two events decides. If neither comes, the promise stays open and the test
    // runs into its timeout.
    const ended = (target: EventTarget, good: string) =>
      new Promise<boolean>((resolve) => {
        target.addEventListener(good, () => resolve(true));
        target.addEventListener('error', () => resolve(false));
      });
    const element = (name: string, about: object) => {
      const made = Object.assign(document.createElement(name), about);
      document.body.append(made);
      return ended(made, 'load');
    };
    const ways = {
      script: () => element('script', { src: address }),
      style: () => element('link', { rel: 'stylesheet', href: address }),
      picture: () => element('img', { src: address }),
      text: () => fetch(address).then(() => true),
      // With `no-cors` the promise is fulfilled for any answer the browser lets through, even for
      // an error status. To stay off the list, the answer itself has to be withheld from the page.
      unread: () => fetch(address, { mode: 'no-cors' }).then(() => true),
      events: () => ended(new EventSource(address), 'message'),
      socket: () => ended(new WebSocket(address.replace('http', 'ws')), 'open'),
    };
    const got: string[] = [];
    // One way after the other; a call that throws or is rejected counts as having brought nothing.
    for (const [way, run] of Object.entries(ways)) if (await run().catch(() => false)) got.push(way);
    return got;
  }, url);

/** What a form could send as well: no browser asks the server first. */
const post = (url: string) =>
  page.evaluate(async (address) => {
    // The page cannot read the answer, so the outcome is swallowed here. Whether the request did
    // anything is asked of the server afterwards.
    await fetch(address, { method: 'POST', mode: 'no-cors', body: '{"summary":"Forged"}' }).catch(() => {});
  }, url);

test('reads no inspection from a gateway, and gives it none', async () => {
  const gateway = await startGateway();
  for (const path of ['/data.js', '/data/result.json', '/api/result', '/styles.css']) {
    // The path stands on both sides so that a failure names it.
    expect([path, await tryAll(gateway + path)]).toEqual([path, []]);
  }
  await post(`${gateway}/api/inspect`);
  // Asked from Node, where the browser's rules for origins do not apply. The summary must still be
  // the one the gateway started with.
  expect(await (await fetch(`${gateway}/api/result`)).json()).toMatchObject({ result: { summary: 'First' } });
});

test('reads nothing of a demo, and presses none of its buttons', async () => {
  const demo = await startProject('launch');
  for (const path of ['/js/dashboard.js', '/api/launch', '/api/stream', '/assets/launchpad/rocket.png']) {
    expect([path, await tryAll(demo.url + path)]).toEqual([path, []]);
  }
  await post(`${demo.url}/api/abort`);
  // The countdown still holds, so the button for aborting was not pressed from outside.
  expect(await demo.get('/api/launch')).toMatchObject({ countdown: { phase: 'HOLD' } });
});

test('reaches neither the host of the workbench nor its page', async () => {
  const app = await startApp();
  ends.push(() => app.close());
  const workbench = new URL(app.page.url()).origin;
  for (const path of ['/', '/bridge']) expect([path, await tryAll(workbench + path)]).toEqual([path, []]);
  // A frame is a further way to get at the page, as the person could be led to click in it. It
  // shows a notice in place of the workbench.
  await page.evaluate((src) => {
    document.body.append(Object.assign(document.createElement('iframe'), { src }));
  }, workbench);
  await page.frameLocator('iframe').getByText('This address belongs to a running workbench').waitFor();
});
