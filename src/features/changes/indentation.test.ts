/*
 * Checks that an answer's indentation becomes the file's own, and how that step is read from a
 * file.
 */
import { expect, it } from 'vitest';
import { inStepsOf, stepOf } from './indentation.ts';

// In the fourth row steps of 2 and 4 tie at two each and 4 wins, so 6 blanks become a tab and 2
// blanks.
it.each([
  ['\t', 'if a:\n    if b:\n        c()', 'if a:\n\tif b:\n\t\tc()'],
  ['\t', '{\n  a: {\n    b,\n  },\n}', '{\n\ta: {\n\t\tb,\n\t},\n}'],
  ['\t', '    /**\n     * Adds.\n     */', '\t/**\n\t * Adds.\n\t */'],
  ['\t', 'if a:\n    b(1,\n      2)\n    if c:\n        d()', 'if a:\n\tb(1,\n\t  2)\n\tif c:\n\t\td()'],
  [
    '\t',
    'if a:\n    bc = d(1,\n           2)\n    e(f(1,\n          2))',
    'if a:\n\tbc = d(1,\n\t\t   2)\n\te(f(1,\n\t\t  2))',
  ],
  ['    ', 'if a:\n\tb("\t")', 'if a:\n    b("\t")'],
])('where a file is indented by %j, so is an answer', (step, answer, expected) =>
  expect(inStepsOf(step, answer)).toBe(expected),
);

// The indents 0, 4, 14, 4, 8 differ by 4 twice and never by 2.
it('knows the steps of a file by what most lines do: some stand below a bracket', () => {
  const file = 'if a:\n    b = c(d(1,\n              2))\n    if e:\n        f()\n';
  expect(stepOf(file)).toBe('    ');
});
