/*
 * Measures real time, so the outcome hangs on the clock: the whole line has 1,550,000 characters,
 * far beyond the first beginning tried.
 */
import { expect, test } from 'vitest';
import { endsSoon } from './slow-pattern.ts';

test('a pattern that would look through a long line from each sign on is told from one that goes through it once', () => {
  const line = '{"name":"Höxter","share":48.2},'.repeat(50_000);
  expect(endsSoon(/"share":[\d.]+/giu, line)).toBe(true);
  expect(endsSoon(/.*;/giu, line)).toBe(false);
  // 5,000 characters are fewer than the first beginning of 10,000, so the answer comes without the
  // pattern being run.
  expect(endsSoon(/.*;/giu, line.slice(0, 5_000))).toBe(true);
});
