/*
 * Checks placesIn against lines as compilers, languages and shells print them, and against one
 * very long word. Each table row gives a line with the path, line and column expected of the first
 * place found in it. The folder's name holds a space, so the rows also cover paths that a split at
 * blanks would break.
 */
import { expect, test } from 'vitest';
import { placesIn } from './links.ts';

test.each([
  ['    at main (/w/My Shop/src/cart.js:10:13)', '/w/My Shop/src/cart.js', 10, 13],
  ['    at file:///w/My%20Shop/a.mjs:3:7', '///w/My%20Shop/a.mjs', 3, 7],
  ['  File "/w/My Shop/main.py", line 4, in <module>', '/w/My Shop/main.py', 4, 1],
  ['/w/My Shop/a.c:2:5: error: expected', '/w/My Shop/a.c', 2, 5],
  ['[error] /w/My Shop/Sheet 7 (C)/a.c:2:5: error', '/w/My Shop/Sheet 7 (C)/a.c', 2, 5],
  ['src/a.ts(3,15): error TS2322', 'src/a.ts', 3, 15],
  ['[ERROR] /w/My Shop/src/Main.java:[6,32] cannot find symbol', '/w/My Shop/src/Main.java', 6, 32],
  ['\tat Main.main(Main.java:5)', 'Main.java', 5, 1],
  ['PHP Fatal error: no in /w/My Shop/a.php on line 7', '/w/My Shop/a.php', 7, 1],
  ["a.rb:3:in 'greet': no (RuntimeError)", 'a.rb', 3, 1],
  ['scripts/seed.sh: line 4: 1: usage: seed.sh FILE', 'scripts/seed.sh', 4, 1],
  ['Died at bin/load.pl line 3.', 'bin/load.pl', 3, 1],
  ['  in "config/shop.yaml", line 4, column 3', 'config/shop.yaml', 4, 3],
  ['make: *** [Makefile:10: test] Error 1', 'Makefile', 10, 1],
  ['  Local: http://localhost:5173/ at 12:30:15', undefined, 0, 0],
])('%s', (line, path, row, column) => {
  const [place] = placesIn(line, '/w/My Shop');
  expect(place?.path).toBe(path);
  // Skipped for the row that expects no place. Where one is missing by mistake, the path above has
  // already failed.
  if (place) expect([place.line, place.column]).toEqual([row, column]);
});

test('a word of many thousand letters is soon read', () => {
  // The word has 100,000 characters and no dot. A search that began anew at each of them would
  // read the rest of the word every time.
  expect(placesIn(`${'0a'.repeat(50_000)} a.js:3`, '/w/My Shop')).toMatchObject([{ path: 'a.js', line: 3 }]);
});
