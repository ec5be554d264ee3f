/*
 * Checks the aligned diff and its folding against literal results. `drawn` turns each diff line
 * into one string, so that a row of the table states kind, text and marked part at once; folding
 * and very long texts are checked by the number of lines instead.
 */
import { expect, it } from 'vitest';
import { alignedDiff, foldEqualLines } from './aligned-diff.ts';

/**
 * A line without `changed` falls back to the range from 0 to 0, and an empty range draws no
 * brackets.
 */
const drawn = (before: string, after: string) =>
  alignedDiff(before, after).map(({ kind, text, changed: [from, to] = [0, 0] }) => {
    const sign = { same: ' ', removed: '-', added: '+' }[kind];
    return `${sign}${text.slice(0, from)}${to > from ? `[${text.slice(from, to)}]` : ''}${text.slice(to)}`;
  });

it.each<[string, string, string, string[]]>([
  ['an inserted line alone', 'a\nb\n', 'x\na\nb\n', ['+x', ' a', ' b']],
  ['the part of a line that changed', 'let a = 1;\n', 'let a = 22;\n', ['-let a = [1];', '+let a = [22];']],
  [
    'whole words',
    'sum += one.cents;',
    'sum += line.cents;',
    ['-sum += [one].cents;', '+sum += [line].cents;'],
  ],
  [
    'letters where no blanks part the words',
    '移動度を大幅に向上させた。',
    '移動度を二倍に向上させた。',
    ['-移動度を[大幅]に向上させた。', '+移動度を[二倍]に向上させた。'],
  ],
  [
    'them also where only a vowel is new',
    'זה שלום ,יפה',
    'זה שָׁלוֹם ,יפה',
    ['-זה [שלום] ,יפה', '+זה [שָׁלוֹם] ,יפה'],
  ],
  [
    'signs of several parts as one',
    'Welcome, family 👩‍👧!',
    'Welcome, family 👩‍👦!',
    ['-Welcome, family [👩‍👧]!', '+Welcome, family [👩‍👦]!'],
  ],
  ['a part that has grown', 'return sum;', 'return round(sum);', ['-return [sum];', '+return [round(sum)];']],
  ['it also beside a new line', 'let a = 1;', 'new\nlet a = 2;', ['-let a = [1];', '+new', '+let a = [2];']],
  ['what nobody would see', 'a\u202E;\n', 'a;\n', ['-a[[U+202E]];', '+a;']],
  ['no change of line ends', 'a\r\nb', 'a\nb\n', [' a', ' b']],
  ['all lines of a new file', '', 'a\n\n', ['+a', '+']],
])('shows %s', (_name, before, after, lines) => expect(drawn(before, after)).toEqual(lines));

it('folds what is far from a change', () => {
  const text = Array.from({ length: 20 }, (_, at) => `${at}\n`).join('');
  // The replaced line becomes two diff lines, at 10 and 11 of 21 counted from 0. Three lines
  // around them stay in view, 7 to 14, which leaves 7 before and 6 after.
  const parts = foldEqualLines(alignedDiff(text, text.replace('10\n', 'x\n')));
  expect(parts.map(({ isFolded, lines }) => [isFolded, lines.length])).toEqual([
    [true, 7],
    [false, 8],
    [true, 6],
  ]);
});

it('gives up aligning long texts that have nothing in common', () => {
  const lines = (mark: string) => Array.from({ length: 20_000 }, (_, at) => mark + at).join('\n');
  // The marks differ, so the texts share no line: 20,000 removed and 20,000 added.
  expect(alignedDiff(lines('a'), lines('b'))).toHaveLength(40_000);
});
