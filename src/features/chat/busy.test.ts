/*
 * Checks how provider trouble is recognised, how long a retry waits and what the user is told
 * meanwhile.
 */
import { expect, test } from 'vitest';
import { holdBannerMessage, isProviderRateLimitMessage, retryDelayMs, retryStatusMessage } from './busy.ts';

// The number must stand alone: "429" matches, "4290" does not.
test.each([
  ['HTTP 429 from provider', true],
  ['error 4290', false],
  ['Rate Limit reached', true],
  ['Quota exceeded for this project', true],
  ['Trying another model to finish your request…', true],
  ['Connection reset', false],
])('%s: busy %s', (text, busy) => {
  expect(isProviderRateLimitMessage(text)).toBe(busy);
});

// Indexes are clamped to 0 to 2, so -3 waits 1200 and 5 waits 4500; NaN counts as 0.
test('the waits grow and stay within the table', () => {
  expect([-3, 0, 1, 2, 5, Number.NaN].map(retryDelayMs)).toEqual([1200, 1200, 2800, 4500, 4500, 1200]);
});

// Retry indexes count from 0, so index 1 is announced as attempt 2.
test('the user reads which attempt is running and what to do next', () => {
  expect(retryStatusMessage(1)).toBe('Finishing your request (attempt 2 of 3)…');
  expect(holdBannerMessage({ online: false })).toBe('Connection lost. Quorvia is holding your progress…');
  expect(holdBannerMessage({ wasOffline: true })).toContain('You are back online');
  expect(holdBannerMessage()).not.toContain('online');
  expect(holdBannerMessage({ reason: 'provider_busy' })).toContain('tap Retry to send it again');
});
