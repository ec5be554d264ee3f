/*
 * Checks where line numbers, counted from 1, end up after a change of the text; "|" stands for a
 * line break in the table.
 */
import { expect, test } from 'vitest';
import { followLines } from './follow-lines.ts';

// A line that is gone yields no number, so the result may be shorter. In a rewritten stretch a
// number stops at its last new line: of three lines that become two, the third leads to 2.
test.each([
  ['a line above', 'a|b|c', 'x|a|b|c', [2, 3], [3, 4]],
  ['Enter at the end of the line above', 'a|b|c', 'a||b|c', [2], [3]],
  ['Enter within the line', 'a|bb|c', 'a|b|b|c', [2, 3], [2, 4]],
  ['another text on the line', 'a|b|c', 'a|bx|c', [2], [2]],
  ['the line goes', 'a|b|c', 'a|c', [2, 3], [2]],
  ['all lines around it are written anew', 'a|b|c|d', 'x|y|d', [1, 3, 4], [1, 2, 3]],
  ['the line moves up', 'a|b|c|d', 'a|c|b|d', [3], [2]],
  ['the line moves down', 'a|b|c|d', 'a|c|b|d', [2], [3]],
  ['a line like it comes above', 'a|b1', 'a|b0|b1', [1, 2], [1, 3]],
  ['a line below', 'a|b', 'a|b|c', [1, 2], [1, 2]],
])('%s', (_, before, after, lines, expected) => {
  expect(followLines(lines, before.replaceAll('|', '\n'), after.replaceAll('|', '\n'))).toEqual(expected);
});
