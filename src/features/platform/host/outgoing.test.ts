/** The host behind a company's proxy, which alone lets requests out. */
import { createServer, type IncomingMessage, request, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import { type AddressInfo, connect } from 'node:net';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { WebSocket, WebSocketServer } from 'ws';
import { json, stream } from '../../../../dev/platform/answers.ts';
import { type Platform, startPlatform } from '../../../../dev/platform/platform.ts';
import { COMPANY } from '../../../../test/certificate.ts';
import { loadConfig } from '../../config/host/config.ts';
import { createPlatformClient, type PlatformClient } from './client.ts';
import { agentFor } from './outgoing.ts';

let platform: Platform;
let client: PlatformClient;
let proxyAddress: string;
/** What the proxy was asked for, and by whom. */
const asked: string[] = [];
/**
 * Filled as the servers start and run in `afterAll`, so a server has its closer registered once it
 * listens.
 */
const ends: (() => void)[] = [];
/**
 * The password holds an "@", which a proxy address can carry only as "p%40ss". The header matches
 * only if the client decodes it before the Base64 step.
 */
const DIGEST = `Basic ${Buffer.from('ada:p@ss').toString('base64')}`;

beforeAll(async () => {
  platform = await startPlatform();
  const config = loadConfig({ appFolder: '/nowhere', env: { APP_URL: platform.url } });
  client = createPlatformClient({ config, account: () => ({ userUuid: 'u-1', userEmail: '' }) });
  // Keeps the path and sends it to the test platform, so "company.test" never has to resolve.
  // Through a plain proxy `url` is the full address, inside a tunnel just the path; `new URL` with
  // a base reads both as "/sorvik/ai-chat".
  const forward = ({ url = '', method, headers }: IncomingMessage & { url?: string }, to: ServerResponse) => {
    const { pathname } = new URL(url, platform.url);
    return request(platform.url + pathname, { method, headers }, (answer) => {
      to.writeHead(answer.statusCode!, answer.headers);
      answer.pipe(to);
    });
  };
  // The far end of each tunnel: TLS ends here, and the decrypted request goes on to the platform.
  const secure = createSecureServer(COMPANY, (from, to) => void from.pipe(forward(from, to)));
  new WebSocketServer({ server: secure }).on('connection', (socket) => socket.send('ready'));
  // Plain HTTP arrives here with its full address. The credentials are noted but not demanded,
  // unlike for CONNECT below.
  const proxy = createServer((from, to) => {
    asked.push(`${from.url} ${from.headers['proxy-authorization'] === DIGEST}`);
    from.pipe(forward(from, to));
  });
  // Node.js hands CONNECT to this event and not to the request handler. `url` is a host and port
  // such as "company.test:443"; whatever it names, the line leads to `secure`.
  proxy.on('connect', ({ url, headers }, socket) => {
    const isKnown = headers['proxy-authorization'] === DIGEST;
    asked.push(`${url} ${isKnown}`);
    if (!isKnown) return socket.end('HTTP/1.1 407 Who are you?\r\n\r\n');
    // The 200 waits until the far side is connected, because the client starts its TLS handshake
    // as soon as it reads it.
    const there = connect((secure.address() as AddressInfo).port, '127.0.0.1', () => {
      socket.write('HTTP/1.1 200 OK\r\n\r\n');
      socket.pipe(there).pipe(socket);
    });
    // A socket error without a listener would end the process, and either side may be cut off
    // while the other still writes.
    for (const each of [there, socket]) each.on('error', () => {});
  });
  for (const server of [secure, proxy]) {
    // Port 0 lets the system choose a free one, so the address can be read only after listening
    // has begun.
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    ends.push(() => server.close());
  }
  proxyAddress = `127.0.0.1:${(proxy.address() as AddressInfo).port}`;
});
afterAll(async () => {
  for (const end of ends) end();
  await platform.close();
});
afterEach(() => {
  vi.unstubAllEnvs();
  // Emptied in place, since the proxy's handlers hold this same array.
  asked.length = 0;
});

/**
 * Resolves at either end of the stream: with the events heard, or with the failure's message as
 * the one element. A test can therefore compare both outcomes the same way.
 */
const listen = (url: string) =>
  new Promise<unknown[]>((resolve) => {
    const heard: unknown[] = [];
    client.openEventStream(
      url,
      { message: 'Hi' },
      {
        onEvent: (event) => heard.push(event),
        onDone: () => resolve(heard),
        onFailure: (error) => resolve([error.message]),
      },
    );
  });

test.each(['https', 'http'])('over %s, prompts and other requests go through the proxy', async (scheme) => {
  // The certificate is nobody's.
  vi.stubEnv('NODE_TLS_REJECT_UNAUTHORIZED', '0');
  vi.stubEnv(`${scheme}_proxy`, `http://ada:p%40ss@${proxyAddress}`);
  platform.script('sorvik/ai-chat', json({ reply: 'Hello' }));
  platform.script('sorvik/ai-chat-stream', stream({ type: 'final' }));
  const at = `${scheme}://company.test`;
  expect(await client.postJson(`${at}/sorvik/ai-chat`, { a: 'ä' })).toEqual({ reply: 'Hello' });
  expect(platform.requests('sorvik/ai-chat').at(-1)!.body).toEqual({ a: 'ä' });
  expect(await listen(`${at}/sorvik/ai-chat-stream`)).toEqual([{ type: 'final' }]);
  // Over HTTPS the proxy learns the host and port alone, once per request, as each opens its own
  // tunnel. Over HTTP it sees the whole address.
  expect(asked).toEqual(
    scheme === 'https'
      ? ['company.test:443 true', 'company.test:443 true']
      : [`${at}/sorvik/ai-chat true`, `${at}/sorvik/ai-chat-stream true`],
  );

  // This machine needs none.
  platform.script('sorvik/ai-chat', json({ reply: 'Near' }));
  // In the "http" round `http_proxy` is still set, so it is the check for near addresses that
  // keeps the count at two.
  expect(await client.postJson(`${platform.url}/sorvik/ai-chat`)).toEqual({ reply: 'Near' });
  expect(asked).toHaveLength(2);
});

test('a socket to a live service goes through it as well', async () => {
  vi.stubEnv('NODE_TLS_REJECT_UNAUTHORIZED', '0');
  vi.stubEnv('https_proxy', `http://ada:p%40ss@${proxyAddress}`);
  const url = new URL('wss://company.test/live');
  // `agentFor` treats "wss:" like "https:", so `https_proxy` applies and the socket's handshake
  // runs inside the tunnel.
  const socket = new WebSocket(url, { agent: agentFor(url) });
  const heard = await new Promise((resolve, reject) => {
    socket.on('message', (data) => resolve(String(data)));
    socket.on('error', reject);
  });
  socket.close();
  expect([heard, asked]).toEqual(['ready', ['company.test:443 true']]);
});

test('a proxy that wants a password is named', async () => {
  // Upper case and without a scheme, both of which must work. It names no user, so no credentials
  // are sent and the proxy answers 407.
  vi.stubEnv('HTTPS_PROXY', proxyAddress);
  const why = /^The proxy on the way asks for a user name and a password/;
  // The same refusal has to reach both kinds of caller: through `onFailure` for a stream, as a
  // rejection for a plain request.
  expect(await listen('https://company.test/x')).toEqual([expect.stringMatching(why)]);
  await expect(client.postJson('https://company.test/x')).rejects.toThrow(why);
});

test.each([
  ['https://a.example', '', true],
  ['https://a.example', '*', false],
  ['https://a.example', 'b.example, a.example', false],
  ['https://api.a.example', '.a.example', false],
  ['https://bad-a.example', 'a.example', true],
  ['https://a.example', 'a.example:8443', true],
  ['https://a.example:8443', 'a.example:8443', false],
  ['https://10.1.2.3', '10.0.0.0/8', false],
  ['https://11.1.2.3', '10.0.0.0/8 192.168.0.0/16', true],
  ['https://localhost:8443', '', false],
  ['https://127.0.0.2', '', false],
  ['https://[::1]', '', false],
  ['wss://live.example', '', true],
])('%s with NO_PROXY "%s" goes through the proxy: %s', (url, others, isProxied) => {
  vi.stubEnv('HTTPS_PROXY', 'http://proxy.example:3128');
  vi.stubEnv('NO_PROXY', others);
  // Only the choice is tested. Building the agent opens no connection, so the proxy named here
  // need not exist.
  expect(agentFor(new URL(url)) !== undefined).toBe(isProxied);
});
