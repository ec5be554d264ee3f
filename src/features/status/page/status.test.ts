/*
 * Runs status.ts in a window of a test host and checks its two outlets: the line itself and the
 * list of failures.
 */
import { expect, test } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';

const host = await openHost();
const { diagnostics, isNews, remark, report, showFailure, showStatus, statusText } = await host.openWindow(
  () => import('./status.ts'),
);

test('what nobody has asked for stands back behind what one is to read, and is not read aloud', () => {
  // The rows build on one another: a remark may replace a remark, but not the message that
  // showStatus has left.
  for (const [say, seen, isHeard] of [
    [() => remark('Looking…'), 'Looking…', false],
    [() => remark('Nothing found'), 'Nothing found', false],
    [() => showStatus('The disk is full.'), 'The disk is full.', true],
    [() => remark('Looking…'), 'The disk is full.', true],
  ] as const) {
    say();
    expect([statusText.value, isNews.value]).toEqual([seen, isHeard]);
  }
});

test('what has failed is listed by its name, with the reason, the newest first', () => {
  showFailure('The disk is full.', 'Save failed');
  // Without a reason the fallback becomes the reason, and is not put before itself.
  showFailure(undefined, 'Signing in did not work. Try again.');
  // A cancelled choice leaves no entry, so two remain.
  report({ ok: false, message: 'Selection cancelled' }, { failed: 'Open failed' });
  expect(diagnostics.peek().map(({ message }) => message)).toEqual([
    'Signing in did not work. Try again.',
    'Save failed: The disk is full.',
  ]);
  for (let more = 0; more < 100; more++) showFailure('again');
  // Of 102 failures 80 are kept, and their times differ even within one millisecond.
  expect(new Set(diagnostics.peek().map(({ ts }) => ts)).size).toBe(80);
});
