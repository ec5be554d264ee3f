/*
 * Runs the platform client against a development platform on this machine, so that requests, moves
 * and broken streams pass through real HTTP. A test scripts the answer for a path, lets the client
 * ask, and then checks what came back and often also which requests the platform recorded. Client
 * and platform are shared by the whole file, so the reset after each test matters: without it,
 * requests of one test would be counted in the next.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, afterEach, expect, test } from 'vitest';
import { type Answer, json, stream } from '../../../../dev/platform/answers.ts';
import { startPlatform } from '../../../../dev/platform/platform.ts';
import { loadConfig } from '../../config/host/config.ts';
import {
  DEFAULT_CONFIG,
  DEFAULT_NETWORK,
  DEFAULT_SERVER,
  DEFAULT_TIMEOUT,
  UNEXPECTED_RESPONSE,
} from '../../messages/messages.ts';
import { type BackendRequestError, buildAiStreamErrorEvent, describeNetworkError } from '../failures.ts';
import { createPlatformClient } from './client.ts';

const platform = await startPlatform();
const path = 'sorvik/ai-chat-stream';

/**
 * The limits are short to keep the tests quick, and the delays below are chosen around them: 4000
 * ms is later than both, and a pause of 1200 ms is longer than the agent's 1000 ms.
 */
const client = createPlatformClient({
  config: loadConfig({
    appFolder: '/nowhere',
    env: {
      APP_URL: platform.url,
      KUV_IDE_SSE_FIRST_RESPONSE_MS: '2000',
      KUV_IDE_SSE_AGENT_FIRST_RESPONSE_MS: '1000',
    },
  }),
  // Both values are awkward on purpose. The spaces around the id must be trimmed away, and the
  // first letter of the address lies outside what a header value may hold, so `sendable` drops
  // that header and keeps the rest.
  account: () => ({ userUuid: ' u-1 ', userEmail: '名@example.org' }),
});
afterEach(() => platform.reset());
afterAll(() => platform.close());

const text = (body: string, status = 200, type = 'text/plain'): Answer => ({
  status,
  type,
  steps: [{ raw: body }],
});

/** Everything that a stream tells, up to its end. */
function listen(answer: Answer): Promise<unknown[]> {
  platform.script(path, answer);
  // A failure resolves the promise too, as the last element, so one comparison shows both the
  // events and the way the stream ended.
  return new Promise((resolve) => {
    const heard: unknown[] = [];
    client.openEventStream(
      `${platform.url}/${path}`,
      { message: 'Hi' },
      {
        onEvent: (event) => heard.push(event),
        onDone: () => resolve([...heard, 'done']),
        onFailure: (error) => resolve([...heard, error]),
      },
    );
  });
}

test('events arrive whole and in order, however they are cut', async () => {
  const final = { type: 'final', response_text: 'Schöne Grüße 👋' };
  // In UTF-8 "ö" takes two bytes and the emoji four, so pieces of one byte cut through characters
  // as well as lines. Decoding each piece by itself would garble the text.
  const heard = await listen(stream({ type: 'status' }, { split: final, bytes: 1 }, { pause: 10 }, final));
  expect(heard).toEqual([{ type: 'status' }, final, final, 'done']);
  expect(platform.requests(path)).toMatchObject([
    { body: { message: 'Hi' }, headers: { accept: 'text/event-stream', 'x-kuv-ide-user-uuid': 'u-1' } },
  ]);
});

test('a header that HTTP cannot carry is left out', () => {
  expect(client.clientHeaders()).not.toHaveProperty('X-KUV-IDE-USER-EMAIL');
});

// A row names just the fields that matter to it. The late answer waits 4000 ms, past the 2000 ms
// that a plain stream is granted, so the time-out comes first.
test.each<[string, Answer, Partial<BackendRequestError>]>([
  ['an empty error', text('', 502), { message: DEFAULT_SERVER, status: 502 }],
  ['an empty record', json({}, 500), { message: DEFAULT_SERVER, status: 500 }],
  ['a login', json({ message: 'Sign in.', requires_login: true }, 401), { message: 'Sign in.', status: 401 }],
  ['field errors', json({ errors: { message: ['Too long.'] } }, 422), { message: 'Too long.' }],
  [
    'a page',
    text('<!DOCTYPE html>', 200, 'text/html'),
    { message: expect.stringMatching(/^A web page came/) },
  ],
  ['the page of a web server in trouble', text('<html>502 Bad Gateway', 502), { message: DEFAULT_SERVER }],
  ['plain text', text('hi'), { message: UNEXPECTED_RESPONSE }],
  ['a broken end', stream({ end: 'broken' }), { message: expect.stringContaining('broke off') }],
  ['no answer in time', { delay: 4_000, steps: [] }, { message: DEFAULT_TIMEOUT, status: 0 }],
])('a stream fails once with %s', async (_, answer, failure) => {
  // The list has exactly one element: no event came before the failure.
  expect(await listen(answer)).toEqual([expect.objectContaining(failure)]);
});

test('the page hears that a login is needed', async () => {
  const [error] = await listen(json({ message: 'Sign in.', requires_login: true }, 401));
  // The flag is read from the failure's `payload`, so a stream that fails must keep the parsed
  // body and not just its message.
  expect(buildAiStreamErrorEvent(error, '')).toMatchObject({ status: 401, requires_login: true });
});

// The pause of 1200 ms exceeds the 1000 ms that `agentStream` selects. The second event still
// arrives, because that limit covers just the wait for the answer to begin.
test('a stream that has begun may stay silent, and nothing comes after it is ended', async () => {
  platform.script(
    path,
    stream({ type: 'one' }, { pause: 1_200 }, { type: 'two' }, { pause: 100 }, { type: 'three' }),
  );
  const heard: unknown[] = [];
  const events = client.openEventStream(
    `${platform.url}/${path}`,
    {},
    {
      onEvent: (event) => {
        heard.push(event);
        // The stream is ended from inside its own listener, while the third event is still 100 ms
        // away.
        if (heard.length === 2) events.destroy();
      },
      onDone: () => heard.push('done'),
      onFailure: (error) => heard.push(error),
    },
    { agentStream: true },
  );
  await expect.poll(() => platform.requests(path)).toMatchObject([{ cancelled: true }]);
  // Twice the pause before the third event, so it would have shown up by now. Ending the stream
  // oneself reports neither 'done' nor a failure.
  await wait(200);
  expect(heard).toEqual([{ type: 'one' }, { type: 'two' }]);
});

// The rows follow the order of choice in `refusalIn`: first field error, message, summary, first
// 500 characters, status. With `{ a: [''] }` the field error is empty, so 'No' is used. The last
// row has status 200 and takes the other way out of `postJson`, since its body is no JSON.
test.each<[string, Answer, unknown]>([
  ['the first field error', json({ message: 'No', errors: { a: ['Bad a'], b: ['Bad b'] } }, 422), 'Bad a'],
  ['the message when that is empty', json({ message: 'No', errors: { a: [''] } }, 422), 'No'],
  ['what a busy model says', json({ message: 'Slow down' }, 429), 'Slow down'],
  ['a busy server', text('', 429), 'Too many requests right now. QAV will try another model.'],
  ['the start of a long text', text('x'.repeat(700), 500), 'x'.repeat(500)],
  ['an empty body', text('', 500), DEFAULT_SERVER],
  ['an empty record', json({}, 403), 'The service did not accept this request (403). Try again.'],
  ['a page in place of JSON', text(' <!DOCTYPE html>'), expect.stringMatching(/^A web page came/)],
])('a post fails with %s', async (_, answer, message) => {
  platform.script('sorvik/ai-chat', answer);
  await expect(client.postJson(`${platform.url}/sorvik/ai-chat`)).rejects.toMatchObject({ message });
});

test('a platform that has moved is followed on its own host; to another one goes nothing of the person', async () => {
  let target = '';
  const server = createServer((asked, answer) => {
    // `target` is read anew for each request, so assigning it later redirects the same server
    // elsewhere.
    answer.writeHead(301, { location: target + asked.url }).end();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const old = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const hear = (url: string) =>
    new Promise<unknown>((resolve) => {
      const heard: unknown[] = [];
      const onEvent = (event: unknown) => heard.push(event);
      client.openEventStream(url, { a: 1 }, { onEvent, onDone: () => resolve(heard), onFailure: resolve });
    });

  // Only the port differs, and `moveIn` compares host names, so this counts as the same host. The
  // path stays the same too, which is why even a 301 has the body posted again.
  target = platform.url;
  platform.script('sorvik/ai-chat', json({ reply: 'Hi' }));
  platform.script(path, stream({ type: 'final' }));
  expect(await client.postJson(`${old}/sorvik/ai-chat`, { a: 1 })).toEqual({ reply: 'Hi' });
  expect(await hear(`${old}/${path}`)).toEqual([{ type: 'final' }]);
  expect(platform.requests().map(({ body }) => body)).toEqual([{ a: 1 }, { a: 1 }]);

  platform.reset();
  // The same machine under another name is already elsewhere. The three calls that speak for a
  // person must fail before anything is sent there, hence the empty list of requests.
  target = platform.url.replace('127.0.0.1', 'localhost');
  const why = { message: expect.stringMatching(/^Not the service but "localhost:\d+" answered/) };
  await expect(client.postJson(`${old}/sorvik/ai-chat`)).rejects.toMatchObject(why);
  await expect(client.getJsonWithHeaders(`${old}/x`, { Authorization: 'Bearer t' })).rejects.toMatchObject(
    why,
  );
  expect(await hear(`${old}/${path}`)).toMatchObject(why);
  expect(platform.requests()).toEqual([]);
  platform.script('download/manifest.json', json({ version: '2' }));
  expect(await client.getJson(`${old}/download/manifest.json`)).toEqual({ version: '2' });
  // `getJson` is public and may follow, but `fetchFollowing` replaces its headers with a bare
  // `Accept` on the way.
  expect(platform.requests()[0]!.headers).not.toHaveProperty('x-kuv-ide-user-uuid');

  // Each move lengthens the path, from /x to /again/x to /again/again/x, and never arrives. A post
  // gives up after six requests: the first and `MOST_MOVES` more.
  target = `${old}/again`;
  await expect(client.postJson(`${old}/x`)).rejects.toMatchObject({ message: UNEXPECTED_RESPONSE });
  expect(await hear(`${old}/x`)).toMatchObject({ message: UNEXPECTED_RESPONSE });
  server.close();
});

test('an empty answer to a post is an empty object', async () => {
  platform.script('sorvik/ai-chat', text(''));
  expect(await client.postJson(`${platform.url}/sorvik/ai-chat`, { a: 'ä' })).toEqual({});
  expect(platform.requests()).toMatchObject([{ body: { a: 'ä' } }]);
});

// The fourth column is the time limit: 50 ms against an answer delayed by 4000 ms. The wording of
// a JSON error belongs to the engine, so just its beginning is compared.
test.each<[string, Answer, unknown, number?]>([
  ['is missing', text('gone', 404), 'Manifest request failed: HTTP 404'],
  ['is no JSON', text('{'), expect.stringMatching(/^Invalid manifest JSON: ./)],
  ['is late', { delay: 4_000, steps: [] }, 'Manifest request timed out after 50ms', 50],
])('a document that %s', async (_, answer, message, patience = 30_000) => {
  platform.script('download/manifest.json', answer);
  const document = client.getJson(`${platform.url}/download/manifest.json`, patience);
  await expect(document).rejects.toMatchObject({ message });
});

// These fail before any request goes out, and `shapeNetworkError` passes them on unchanged instead
// of describing them as network trouble.
test.each([
  ['ftp://a.example', 'AI endpoint must use http:// or https://'],
  ['nowhere', 'Invalid AI endpoint URL: nowhere'],
  ['  ', 'AI endpoint URL is empty.'],
])('the address "%s" is refused', async (url, message) => {
  await expect(client.postJson(url)).rejects.toMatchObject({ message, isTransientNetwork: false });
});

// ETIMEDOUT counts as a network that is away, while ERR_TIMED_OUT is a slow answer and not
// transient. The last row also contains "certificate", so it gets the advice about the clock only
// because that test stands earlier in `NETWORK_MESSAGES`.
test.each([
  ['connect ECONNREFUSED', 'https://a.example', /^The service cannot be reached/, true],
  ['connect ECONNREFUSED', 'http://LOCALHOST:8000', /local account server cannot be reached/, true],
  ['getaddrinfo ENOTFOUND', 'https://a.example', /^No internet connection/, true],
  ['socket hang up', 'https://a.example', DEFAULT_NETWORK, true],
  ['read ETIMEDOUT', 'https://a.example', DEFAULT_NETWORK, true],
  ['net::ERR_TIMED_OUT', 'https://a.example', DEFAULT_TIMEOUT, false],
  ['self-signed certificate in certificate chain', 'https://a.example', /no secure connection/, false],
  ['certificate is not yet valid', 'https://a.example', /the date on this computer/, false],
])('"%s" from %s', (raw, endpoint, message, isTransientNetwork) => {
  const error = describeNetworkError(new Error(raw), endpoint);
  expect(error.message).toMatch(message);
  expect(error).toMatchObject({ isTransientNetwork, devDetail: `${endpoint} · ${raw}` });
});

test('a call for the account that finds no platform speaks of no prompt to send again', async () => {
  // Names under .invalid are reserved and never resolve. The text given by `getJsonWithHeaders`
  // then outranks the usual one for an unknown host.
  const url = 'http://nowhere.invalid/api/user-profile';
  await expect(client.getJsonWithHeaders(url, {})).rejects.toMatchObject({ message: DEFAULT_CONFIG });
});

test('an unreachable platform is told the same way by posts and streams', async () => {
  const gone = await startPlatform();
  await gone.close();
  // A platform started and closed again leaves a port where nobody listens. Under "localhost"
  // Node.js may try several addresses and report an error with a code but no message, which
  // `causeText` falls back to.
  const url = gone.url.replace('127.0.0.1', 'localhost');
  const posted = await client.postJson(url).catch((error) => error);
  const streamed = await new Promise((onFailure) => {
    client.openEventStream(url, {}, { onEvent() {}, onDone() {}, onFailure });
  });
  const refused = { isTransientNetwork: true, message: expect.stringContaining('cannot be reached') };
  expect(posted).toMatchObject(refused);
  expect(streamed).toMatchObject(refused);
});
