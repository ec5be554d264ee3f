/*
 * Checks how line numbers follow a change of text, with a bar in the cases standing for a line
 * break. The first table compares two whole texts through `followLines`; the second describes one
 * edit by its range and new text and asks `followEdit`, which sees no more than the head of the
 * first line.
 */
import { expect, test } from 'vitest';
import { followEdit, followLines } from './follow-lines.ts';

test.each([
  ['a line above', 'a|b|c', 'x|a|b|c', [2, 3], [3, 4]],
  ['Enter at the end of the line above', 'a|b|c', 'a||b|c', [2], [3]],
  ['Enter within the line', 'a|bb|c', 'a|b|b|c', [2, 3], [2, 4]],
  ['another text on the line', 'a|b|c', 'a|bx|c', [2], [2]],
  ['the line goes', 'a|b|c', 'a|c', [2, 3], [2]],
  ['all lines around it are written anew', 'a|b|c|d', 'x|y|d', [1, 3, 4], [1, 2, 3]],
  ['a line below', 'a|b', 'a|b|c', [1, 2], [1, 2]],
])('%s', (_, before, after, lines, expected) => {
  expect(followLines(lines, before.replaceAll('|', '\n'), after.replaceAll('|', '\n'))).toEqual(expected);
});

test.each([
  ['a letter', 'ab', [1, 2, 1, 2], 'x', [1, 2], [1, 2]],
  ['Enter at the start of a line', 'a|b|c', [2, 1, 2, 1], '\n', [1, 2, 3], [1, 3, 4]],
  ['Enter within a line', 'a|bb|c', [2, 2, 2, 2], '\n', [1, 2, 3], [1, 2, 4]],
  ['Enter at the end of a line', 'a|b|c', [2, 2, 2, 2], '\n  ', [1, 2, 3], [1, 2, 4]],
  ['Backspace at the start of a line', 'a|b|c', [1, 2, 2, 1], '', [2, 3], [1, 2]],
  ['a line goes', 'a|b|c', [2, 1, 3, 1], '', [1, 2, 3], [1, 2]],
  ['the last line goes', 'a|b|c', [2, 2, 3, 2], '', [2, 3], [2]],
  ['lines are pasted above', 'a|b', [2, 1, 2, 1], 'x\ny\n', [1, 2], [1, 4]],
  ['a line like it comes above', 'a|b1', [2, 2, 2, 2], '0\nb', [1, 2], [1, 3]],
  ['lines are written anew', 'a|b|c|d', [2, 1, 3, 2], 'x\ny', [1, 2, 3, 4], [1, 2, 3, 4]],
] as const)(
  'an edit: %s',
  (_, before, [startLineNumber, startColumn, endLineNumber, endColumn], text, lines, expected) => {
    const range = { startLineNumber, startColumn, endLineNumber, endColumn };
    const head = before.split('|')[startLineNumber - 1]!.slice(0, startColumn - 1);
    expect(followEdit(lines, { range, text }, head)).toEqual(expected);
  },
);
