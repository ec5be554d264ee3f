/*
 * Checks that a JSON list with two million digits in one entry is still cut down to its column
 * names.
 */
import { expect, test } from 'vitest';
import { partToSend } from './data.ts';

test('a picture within a list, written in digits, holds nobody up', () => {
  // 60 entries have 59 borders between them, above the 50 that make a list.
  const entries = Array.from({ length: 60 }, (_, id) => ({ id, picture: id ? '' : '0f'.repeat(1_000_000) }));
  expect(partToSend('shop.json', JSON.stringify(entries))).toBe('"id", "picture"\n[rows not shown]');
});
