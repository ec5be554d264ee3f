/** What the files of `exports.txt` say, as a person works it out by hand. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { analyzeText } from './analysis.ts';
import { written } from './notation.ts';

const [, ...cases] = readFileSync(join(import.meta.dirname, 'exports.txt'), 'utf8').split(/^=== /m);

test.each(cases.map((text) => [text.split('\n', 1)[0]!, text] as const))('%s', (name, text) => {
  const [file = '', expected = ''] = text.slice(name.length + 1).split('\n---\n');
  const format = /\((json|tsv)\)$/.exec(name)?.[1] ?? 'csv';
  const { summary, questions = [] } = analyzeText(file, format as 'csv');
  const { rowCount, columns, groupings, notes } = summary!;
  const plain = (value: number | null, at: number) =>
    value === null || columns[at]!.kind === 'duration' ? written(value ?? 0, columns[at]!) : String(value);
  const summed = columns.findIndex(({ sum }) => sum !== null);

  const found = expected
    .trim()
    .split('\n')
    .map((line) => {
      const [, column = '', rest = ''] = /^(?:by )?(.*?): (.*)$/.exec(line) ?? [];
      if (line.startsWith('rows ')) return `rows ${rowCount}`;
      if (line.startsWith('says '))
        return notes.some((note) => note.includes(line.slice(5))) ? line : notes.join(' ');
      if (line.startsWith('asks ')) {
        const { cell, readings } = questions[0]!;
        const [first, second] = readings.map(({ text }) => text);
        return `asks ${cell || first}: ${first} or ${second}`;
      }
      if (line.startsWith('by ')) {
        const groups = groupings.find((one) => one.column === column)?.groups ?? [];
        return `by ${column}: ${groups.map(({ label, sums }) => `${label} ${plain(sums[summed]!, summed)}`).join(', ')}`;
      }
      const at = columns.findIndex((one) => one.name === column);
      const sum = columns[at]?.sum;
      return `${column}: ${sum === undefined ? `not among ${columns.map((one) => one.name)}` : sum === null ? 'none' : plain(sum, at)}${rest && ''}`;
    });
  expect(found).toEqual(expected.trim().split('\n'));
  // Whatever is asked is asked here.
  expect(questions.length > 0).toBe(/^asks /m.test(expected));
});
