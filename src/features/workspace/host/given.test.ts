/*
 * Checks that existing names and file addresses become absolute paths, while options, malformed
 * addresses and names of nothing pass through unchanged.
 */
import { resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { withWholePaths } from './given.ts';

test('a start takes whole paths, whatever else it is given', () => {
  const shop = resolve('my shop');
  const others = ['--trace', 'file:///srv/50%.txt', 'no such file'];
  expect(withWholePaths(['src', pathToFileURL(shop).href, ...others])).toEqual([
    resolve('src'),
    shop,
    ...others,
  ]);
});
