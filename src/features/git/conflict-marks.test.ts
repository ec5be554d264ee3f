/*
 * Runs takeSide over small texts in conflict: a row of the table gives a text and what either side
 * must yield, undefined where the text must not be touched.
 */
import { expect, test } from 'vitest';
import { takeSide } from './conflict-marks.ts';

/**
 * A part brings its own line end, or the next mark would not begin a line.
 */
const conflict = (ours: string, theirs: string, base = '') =>
  `<<<<<<< HEAD\n${ours}${base && `||||||| 1a2b3c\n${base}`}=======\n${theirs}>>>>>>> side\n`;

test.each([
  ['each place', `a\n${conflict('1\n', '2\n')}b\n${conflict('3\n', '')}c`, 'a\n1\nb\n3\nc', 'a\n2\nb\nc'],
  ['beside what both began from', conflict('1\n', '2\n', '0\n'), '1\n', '2\n'],
  ['lines of Windows', conflict('1\n', '2\n').replaceAll('\n', '\r\n'), '1\r\n', '2\r\n'],
  ['an underlined heading', conflict('Title\n=======\n', 'Name\n'), undefined, undefined],
  ['a mark of which the other has gone', 'a\n>>>>>>> side\n', undefined, undefined],
  ['no marks', 'a\n=======\nb\n', undefined, undefined],
])('of a text in conflict one side is taken: %s', (_, text, ours, theirs) => {
  expect([takeSide(text, 'ours'), takeSide(text, 'theirs')]).toEqual([ours, theirs]);
});
