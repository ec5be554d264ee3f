/*
 * Checks how readStack groups calls, with each group reduced to its path, or to its length if
 * folded.
 */
import { expect, test } from 'vitest';
import { readStack } from './stack.ts';

test('calls within libraries are folded, except one alone and where the program stands', () => {
  const read = (...paths: string[]) =>
    readStack(
      paths.map((path) => ({ name: 'f', path, line: 1 })),
      '/w',
    ).map(({ frames, isFolded }) => (isFolded ? frames.length : frames[0]!.path));
  const library = '/w/node_modules/a/b.js';
  expect(read('/w/a.js', library, '/usr/lib/x.py', '/w/b.js', library, '/w/c.js')).toEqual([
    '/w/a.js',
    2,
    '/w/b.js',
    library,
    '/w/c.js',
  ]);
  // The first frame stands alone even in a library, so only the other two fold.
  expect(read(library, library, library)).toEqual([library, 2]);
  expect(read('', '', '')).toEqual(['', 2]);
});
