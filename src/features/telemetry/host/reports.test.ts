/*
 * Checks failure reporting from the call to the body that arrives, against one local platform that
 * is started for the whole run and reset after each test. Every test opens its own reports, and
 * with them a new throttle, so a failure sent in one test is not held back in the next. Sending is
 * not awaited by the reporting calls, which is why the tests poll for the expected number of
 * bodies before they compare them.
 */
import { readFileSync } from 'node:fs';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { json } from '../../../../dev/platform/answers.ts';
import { startPlatform } from '../../../../dev/platform/platform.ts';
import { loadConfig } from '../../config/host/config.ts';
import { createPlatformClient } from '../../platform/host/client.ts';
import { scrubText } from '../../secrets/texts.ts';
import { createReports, type TrackingService } from './reports.ts';
import { createThrottle } from './throttle.ts';

const platform = await startPlatform();
afterEach(() => platform.reset());
afterAll(() => platform.close());

/**
 * The environment chooses the ways out: a client error token opens the one to the platform, a DSN
 * the one to the tracking service. The loader is used only with a DSN.
 */
function open(env: Record<string, string>, loadService?: () => Promise<TrackingService>) {
  const config = loadConfig({ appFolder: '/nowhere', env: { APP_URL: platform.url, ...env } });
  const client = createPlatformClient({ config, account: () => ({ userUuid: '', userEmail: '' }) });
  return createReports({ config, platform: client, scrubText, ...(loadService && { loadService }) });
}

/** What the platform's intake got, once there is as much as expected. */
async function intake(count: number): Promise<unknown[]> {
  const bodies = () => platform.requests('api/ide/client-errors').map(({ body }) => body);
  await expect.poll(bodies).toHaveLength(count);
  return bodies();
}

test('a failure reaches the platform once, cut to what its intake takes', async () => {
  const reports = open({ KUV_IDE_CLIENT_ERROR_TOKEN: 'secret' });
  const context: Record<string, unknown> = { kind: 'k'.repeat(100) };
  // A context that contains itself makes JSON.stringify throw, which leads to the
  // "context_not_serializable" replacement.
  context.itself = context;
  reports.reportMessage('Broken', { level: 'l'.repeat(30), context, stack: 's'.repeat(70_000) });
  // Dropped as a repeat: layer, kind and message match the first report, and the missing level and
  // stack are no part of the fingerprint.
  reports.reportMessage('Broken', { context });
  reports.reportMessage('  ');
  // The empty wrapper takes 11 characters, so 19,989 more make the context exactly 20,000 long.
  // That is above the limit of 14,000, and the size is sent in its place.
  reports.reportError('plain text', { note: 'x'.repeat(20_000 - '{"note":""}'.length) });
  expect(await intake(2)).toEqual([
    expect.objectContaining({
      token: 'secret',
      layer: 'main',
      message: 'Broken',
      level: 'l'.repeat(24),
      kind: 'k'.repeat(64),
      stack: 's'.repeat(65_000),
      context: { trimmed: true, reason: 'context_not_serializable' },
    }),
    expect.objectContaining({ message: 'plain text', context: { trimmed: true, approx_bytes: 20_000 } }),
  ]);
});

test('a failure tells no secret, and nothing of what it quotes', async () => {
  const reports = open({ KUV_IDE_CLIENT_ERROR_TOKEN: 'secret' });
  const rows = 'Hilde;88888\nAda;77777';
  // The parser's message quotes the start of its input, and the file error quotes a path. The
  // apostrophe in that path must not end the quotation: a letter follows it, so the match runs on
  // to the last quote.
  const failures = [
    () => JSON.parse(rows),
    () => readFileSync("/nowhere/Hilde's will.txt"),
    () => {
      throw new Error('“Hilde Ott.pdf” has DB_PASSWORD=hunter22-and-more');
    },
  ];
  for (const fail of failures) {
    try {
      fail();
    } catch (error) {
      reports.reportError(error);
      // The same error may go out twice because the layer, "main" or "renderer", is part of the
      // fingerprint. Three failures thus give six bodies.
      reports.reportPageFailure(error as Error);
    }
  }
  const told = JSON.stringify(await intake(6));
  expect(told).toMatch(/is not valid JSON.*ENOENT: no such file or directory.*DB_PASSWORD=\[REDACTED\]/);
  // Removing quotations must leave the stack's own frames readable.
  expect(told).toContain('reports.test.ts:');
  expect(told).not.toMatch(/Hilde|Ada|will|hunter/);
});

test('what the page reports keeps its layer, whatever it sends', async () => {
  const reports = open({ KUV_IDE_CLIENT_ERROR_TOKEN: 'secret' });
  reports.reportPageFailure({});
  // The page's own scope and kind are overwritten: the scope in the context decides the layer, so
  // "main" must not get through from here.
  reports.reportPageFailure({
    message: ' x ',
    kind: 'hard_crash',
    context: { scope: 'main', kind: 'no', line: 3 },
  });
  expect(await intake(2)).toEqual([
    expect.objectContaining({
      layer: 'renderer',
      level: 'error',
      message: 'Renderer error reported',
      kind: '',
    }),
    expect.objectContaining({
      layer: 'renderer',
      message: 'x',
      context: { scope: 'renderer', kind: 'hard_crash', line: 3 },
    }),
  ]);
});

test('the same failure goes through once in two minutes, and the oldest are forgotten', () => {
  vi.useFakeTimers({ now: 1_000_000 });
  try {
    const isThrottled = createThrottle();
    const passes: boolean[] = [];
    // The calls fall at 0, 119,999 and 120,000 ms. The refused one in the middle does not restart
    // the wait, or the third would be refused too.
    for (const ms of [0, 119_999, 1]) {
      vi.advanceTimersByTime(ms);
      passes.push(!isThrottled('a'));
    }
    expect(passes).toEqual([true, false, true]);
    // With "a" there are 301 fingerprints, one above the limit, so the oldest 80 go: "a" and 1 to
    // 79. Hence "79" passes again while "80" is still held back.
    for (let n = 1; n <= 300; n++) isThrottled(String(n));
    expect([isThrottled('79'), isThrottled('80')]).toEqual([false, true]);
  } finally {
    vi.useRealTimers();
  }
});

test('the tracking service gets failures with their context and says which event it made', async () => {
  const told: unknown[] = [];
  const service: TrackingService = {
    init: (options) => told.push(options),
    withScope: (run) => run({ setExtra: (...extra) => told.push(extra), setTag: (...tag) => told.push(tag) }),
    // The id is the length of the list after the push, which ties it to the order of calls: the
    // self-test's message is the seventh entry, hence "7".
    captureException: ({ message }) => `${told.push(message)}`,
    captureMessage: (message, level) => `${told.push([message, level])}`,
  };
  const reports = open({ KUV_IDE_SENTRY_DSN: 'https://key@tracking.example/1' }, async () => service);
  reports.reportError(new Error('The request timed out'), { line: 3 });
  expect(await reports.testService({ message: 'Hello' })).toEqual({ eventId: '7', mode: 'message' });
  expect(told).toEqual([
    expect.objectContaining({
      dsn: 'https://key@tracking.example/1',
      release: 'quorvia@0.0.0',
      defaultIntegrations: false,
    }),
    ['line', 3],
    ['error_kind', 'ai_timeout'],
    'The request timed out',
    ['mode', 'message'],
    ['kind', 'sentry_self_test'],
    ['Hello', 'info'],
  ]);
  expect(platform.requests()).toEqual([]);
});

test('the self-tests say what is missing or refused', async () => {
  // A loader that rejects leaves no service, and as the address is set, the message names the
  // package and not the variable.
  const absent = () => Promise.reject(new Error('not installed'));
  const reports = open({ KUV_IDE_SENTRY_DSN: 'https://key@tracking.example/1' }, absent);
  await expect(reports.testService({})).rejects.toThrow('the package @sentry/node is missing');
  await expect(reports.testPlatform({})).rejects.toThrow('KUV_IDE_SENTRY_TEST_TOKEN');
  platform.script('api/sentry/test', json({ ok: false, message: 'Wrong token' }));
  await expect(reports.testPlatform({ token: 'x' })).rejects.toThrow('Wrong token');
  expect(await reports.testPlatform({ token: 'x', mode: 'exception' })).toEqual({
    eventId: 'local',
    mode: 'exception',
  });
});
