/*
 * Starts one real server on a folder with a bare page and speaks to it mostly over plain sockets,
 * so that requests no ordinary client would form go out as written. `beforeAll` sets the `server`
 * and `host` that the helpers read, and the tests share them. The helpers give back only the first
 * line: a status, `taken` for an accepted upgrade, or nothing.
 */
import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PageServer, startPageServer } from './server.ts';

const folder = mkdtempSync(join(tmpdir(), 'page-'));
let server: PageServer;
let host: string;
beforeAll(async () => {
  // The literal `<head>` matters: `sendKey` puts the key behind it, and the last test reads it
  // from there.
  writeFileSync(join(folder, 'index.html'), '<html><head></head></html>');
  server = await startPageServer(folder, folder);
  host = `127.0.0.1:${server.port}`;
  server.onSocket((_, socket) => socket.end('taken'));
});
afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true });
});

/** Sends it as it stands, and gives back the first line of the answer: empty when the server hangs up. */
const send = (request: string): Promise<string> =>
  new Promise((resolve, reject) => {
    let answer = '';
    const socket = connect(server.port, '127.0.0.1', () => socket.write(request, 'latin1'));
    socket.on('data', (data) => {
      answer += data;
    });
    socket.on('close', () => resolve(answer.split('\r\n')[0]!));
    socket.on('error', reject);
  });
/**
 * `Connection: close` makes the server hang up after its answer, which `send` waits for.
 */
const get = (path: string) => send(`GET ${path} HTTP/1.1\r\nHost: ${host}\r\nConnection: close\r\n\r\n`);
const upgrade = (path: string, ...headers: string[]) =>
  send(
    [`GET ${path} HTTP/1.1`, 'Connection: Upgrade', 'Upgrade: websocket', ...headers, '\r\n'].join('\r\n'),
  );

// `/..%2f..%2fetc%2fpasswd` decodes to `/../../etc/passwd`: a well-formed path, but outside the
// page folder once joined, hence 404 and not 400.
test.each([
  ['//', 400],
  ['//elsewhere.example/', 400],
  ['/%', 400],
  ['/%00', 400],
  ['*', 400],
  ['http://[', 400],
  ['/..%2f..%2fetc%2fpasswd', 404],
  ['/assets', 404],
  ['/open/', 403],
  ['/open/guess', 403],
])('a request for %s is answered with %i', async (path, status) => {
  expect(await get(path)).toContain(` ${status} `);
});

// Starting a process under another uid takes root, and the server looks up a socket's owner on
// Linux only. The refusal must not use the address up: the owner is checked before the path is
// deleted, so the second fetch gets 200.
test.runIf(process.platform === 'linux' && process.getuid?.() === 0)(
  'a one-time address opens for nobody else on this machine',
  async () => {
    const address = `http://${host}${server.oneTimePath()}`;
    const asked = `fetch('${address}').then(({ status }) => console.log(status))`;
    const run = promisify(execFile);
    const { stdout } = await run(process.execPath, ['-e', asked], { uid: 65_534 });
    expect(stdout).toBe('403\n');
    expect((await fetch(address)).status).toBe(200);
  },
);

test('nothing that comes in ends the server or holds it up', async () => {
  const key = /content="(.+?)"/.exec(
    await (await fetch(`http://${host}${server.oneTimePath()}`)).text(),
  )![1]!;
  const own = [`Host: ${host}`, `Origin: http://${host}`];
  expect(await upgrade('/bridge', ...own, `Sec-WebSocket-Protocol: ${key}`)).toBe('taken');
  // The key has 32 characters. As many `é` arrive as 32 Latin-1 bytes but make 64 in UTF-8, and
  // `timingSafeEqual` throws on unequal lengths unless they are compared first. In the last entry
  // origin and host agree, so the host check must refuse it.
  for (const [path, ...headers] of [
    ['//', ...own],
    ['/bridge', ...own, `Sec-WebSocket-Protocol: ${'é'.repeat(key.length)}`],
    ['/bridge', ...own, `Cookie: key=${key}`],
    ['/bridge', `Host: ${host}`, 'Origin: http://127.0.0.1:1', `Sec-WebSocket-Protocol: ${key}`],
    [
      '/bridge',
      'Host: elsewhere.example',
      'Origin: http://elsewhere.example',
      `Sec-WebSocket-Protocol: ${key}`,
    ],
  ] as const) {
    expect(await upgrade(path, ...headers)).toBe('');
  }
  expect(await send('\0\x16\x03\r\n\r\n')).toContain(' 400 ');
  expect(await send(`GET / HTTP/1.1\r\nHost: elsewhere.example\r\nConnection: close\r\n\r\n`)).toContain(
    ' 421 ',
  );

  // Some say nothing to the end, and some hang up in the middle.
  const silent = connect(server.port, '127.0.0.1', () => silent.write('GET / HT'));
  for (const request of [
    'GET / HTTP/1.1\r\nHost: x\r\n\r\n',
    'GET /bridge HTTP/1.1\r\nUpgrade: websocket\r\n',
  ]) {
    const rude = connect(server.port, '127.0.0.1', () => {
      rude.write(request);
      rude.resetAndDestroy();
    });
  }
  // Gives the server time to meet the broken connections; `silent` stays open until the page has
  // been served.
  await sleep(50);
  expect(await get('/')).toContain(' 200 ');
  silent.destroy();
});
