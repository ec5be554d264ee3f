/** What the files of `exports.txt` say, as a person works it out by hand. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { analyze } from './analysis.ts';
import { written } from './notation.ts';

/**
 * A case starts with `=== ` at the beginning of a line. What stands before the first one is
 * dropped, even if it is empty.
 */
const [, ...cases] = readFileSync(join(import.meta.dirname, 'exports.txt'), 'utf8').split(/^=== /m);

// The first line of a case is the title of its test. Skipping its length and one line break leaves
// the file, then a line `---`, then the expected lines.
test.each(cases.map((text) => [text.split('\n', 1)[0]!, text] as const))('%s', (name, text) => {
  const [file = '', expected = ''] = text.slice(name.length + 1).split('\n---\n');
  // A title ending in "(json)", "(tsv)" or "(txt)" sets the format; the others are read as CSV.
  const format = /\((json|tsv|txt)\)$/.exec(name)?.[1] ?? 'csv';
  const found = analyze(file, format as 'csv');
  const { summary } = found;
  // Other systems end their lines with two marks.
  expect(analyze(file.replaceAll('\n', '\r\n'), format as 'csv')).toEqual(found);
  const { rowCount, columns, groupings, questions } = summary!;
  const notes = [...questions.map(({ says }) => says), ...summary!.notes];
  // Durations are shown in the notation of their column and other numbers as bare digits, so
  // 1234.5 is expected as "1234.5". Null is written as a zero of that column.
  const plain = (value: number | null, at: number) =>
    value === null || columns[at]!.kind === 'duration' ? written(value ?? 0, columns[at]!) : String(value);

  // Each expected line is replaced by what the analysis really found, in the same wording. Where
  // they agree the line comes out unchanged; where not, the comparison below shows the real result
  // beside the expected one.
  const lines = expected
    .trim()
    .split('\n')
    .map((line) => {
      // The column name ends at the first colon followed by a space, and a leading "by " is left
      // out: "by Line: L1 4" gives "Line".
      const [, column = '', rest = ''] = /^(?:by )?(.*?): (.*)$/.exec(line) ?? [];
      if (line.startsWith('rows ')) return `rows ${rowCount}`;
      // With no notes the expected line is handed back and passes; otherwise the notes themselves
      // appear in the failure.
      if (line === 'says nothing') return notes.join(' ') || line;
      if (line.startsWith('says '))
        return notes.some((note) => note.includes(line.slice(5))) ? line : notes.join(' ');
      // Only the first question is compared. If it quotes no cell, its first reading stands in for
      // it.
      if (line.startsWith('asks ')) {
        const { cell, readings } = questions[0]!;
        const [first, second] = readings.map(({ text }) => text);
        return `asks ${cell || first}: ${first} or ${second}`;
      }
      if (line.startsWith('by ')) {
        const groups = groupings.find((one) => one.column === column)?.groups ?? [];
        // Shows the first summed column with a figure in at least one of these groups; a column
        // that is null in all of them is passed over.
        const summed = columns.findIndex(
          ({ isSummed }, at) => isSummed && groups.some(({ figures }) => figures[at] !== null),
        );
        return `by ${column}: ${groups.map(({ label, figures }) => `${label} ${plain(figures[summed]!, summed)}`).join(', ')}`;
      }
      const at = columns.findIndex((one) => one.name === column);
      const sum = columns[at]?.sum;
      // Tells a column that was not found, which lists the names there are, from one that is there
      // but has no sum, which reads "none".
      return `${column}: ${sum === undefined ? `not among ${columns.map((one) => one.name)}` : sum === null ? 'none' : plain(sum, at)}${rest && ''}`;
    });
  expect(lines).toEqual(expected.trim().split('\n'));
  // Whatever is asked is asked here.
  expect(questions.length > 0).toBe(/^asks /m.test(expected));
});

// Ergebnis is Umsatz less Kosten, 326,050.84 - 247,112.20 = 78,938.64. Once the answer switches
// the sum of the column off, that row has to stay as a label like the other two.
test('where the person adds nothing up, a result stands beside the other rows', () => {
  const text = 'Position;Dezember\nUmsatz;326.050,84\nKosten;247.112,20\nErgebnis;78.938,64\n';
  const labels = analyze(text, 'csv', { sums: { Dezember: false } }).summary!.groupings[0]!.groups.map(
    ({ label }) => label,
  );
  expect(labels).toEqual(['Umsatz', 'Kosten', 'Ergebnis']);
});

/** What stands before decimals, between thousands and between cells, and what the last row is called. */
const WAYS = [
  [',', '.', ';', 'Summe'],
  [',', '', ';', 'Gesamt'],
  [',', '\u202f', ';', 'Total général'],
  ['.', ',', ',', 'Total'],
  ['.', ',', ';', 'Grand Total'],
  ['.', '', ',', 'Total'],
  ['.', "'", ';', 'Total'],
] as const;
/**
 * Free text with commas, semicolons and digits, a bare number and an empty cell: none of it may
 * move a column or change a sum.
 */
const REMARKS = [
  'Nozzles 3,4 blocked',
  'ok',
  'Belt 2.5 m torn',
  '1,250 bad caps',
  '3',
  'Waiting; no air',
  '',
];

/**
 * The tests below share this state, so their tables are the same in each full run but depend on
 * which draws came before. A test run alone, or one more draw, gives other tables.
 */
let seed = 1;
/**
 * The product stays far below 2^53, so it is exact. The first draw makes the seed 48,271, and
 * `upTo(20)` returns 11: the first table has 13 rows.
 */
const upTo = (most: number) => {
  seed = (seed * 48_271) % 2_147_483_647;
  return seed % most;
};

test('whoever writes a table, its sums are the same', () => {
  for (let round = 0; round < 400; round++) {
    // 400 rounds over seven ways use each at least 57 times.
    const [decimal, group, delimiter, total] = WAYS[round % WAYS.length]!;
    const write = (value: number, decimals: number) => {
      const [whole = '', rest] = value.toFixed(decimals).split('.');
      // Puts the mark wherever a multiple of three digits follows up to the end, but not in front
      // of the number: 1234567 with a point becomes 1.234.567. With no decimals `rest` is
      // undefined and the decimal mark is left out.
      return whole.replace(/\B(?=(?:\d{3})+$)/g, group) + (rest ? decimal + rest : '');
    };
    // Hours are not wrapped at a day, so a total of 1500 minutes is written 25:00.
    const time = (minutes: number) => `${Math.floor(minutes / 60)}:${String(minutes % 60).padStart(2, '0')}`;
    const rows = Array.from({ length: 2 + upTo(20) }, () => [
      300 + upTo(1500),
      upTo(5_000_000) / 100,
      (500 + upTo(499)) / 1000,
      3 + upTo(280),
    ]);
    const sums = [0, 1, 2, 3].map((at) => rows.reduce((sum, row) => sum + row[at]!, 0));
    const cells = ([count, money, share, minutes]: number[]) => [
      write(count!, 0),
      write(money!, 2),
      write(share!, 3),
      time(minutes!),
    ];
    // About one table in three opens with a title and an empty line, and about half end with a
    // total row. The expected sums are the same either way, so a total must be recognised and not
    // added.
    const lines = [
      ...(upTo(3) ? [] : [['Report for June'], []]),
      ['Line', 'Remark', 'Units', 'Cost', 'Weight', 'Lost'],
      ...rows.map((row) => [`L${upTo(5)}`, REMARKS[upTo(REMARKS.length)]!, ...cells(row)]),
      ...(upTo(2) ? [[total, '', ...cells(sums)]] : []),
    ];
    // With a comma as delimiter, `1,250 bad caps` needs quotes to stay one cell. No cell holds a
    // quote itself, so nothing has to be doubled.
    const quoted = (cell: string) => (cell.includes(delimiter) ? `"${cell}"` : cell);
    const text = lines.map((line) => line.map(quoted).join(delimiter)).join('\n');
    const found = analyze(text, 'csv')
      .summary!.columns.slice(2)
      .map(({ sum }) => sum?.toFixed(3));
    // Lost time is written in minutes but summed in seconds, hence the factor 60. Three decimals
    // on both sides hide floating-point noise, and the table is the message of a failure.
    expect(found, text).toEqual([sums[0]!, sums[1]!, sums[2]!, sums[3]! * 60].map((sum) => sum.toFixed(3)));
  }
});

test('wherever groups have their sums, and whatever these are called, each row counts once', () => {
  const sumOf = (rows: readonly number[][]) =>
    [0, 1].map((at) => rows.reduce((sum, row) => sum + row[at]!, 0));
  for (let round = 0; round < 300; round++) {
    // Amounts are whole cents, so the expected sums are exact until the division by 100 at the
    // end.
    const groups = Array.from({ length: 2 + upTo(4) }, () =>
      Array.from({ length: 2 + upTo(4) }, () => [100_001 + upTo(9_000_000), 100_001 + upTo(900_000)]),
    );
    const line = (name: string, row: readonly number[]) =>
      [name, ...row.map((cents) => (cents / 100).toFixed(2))].join(';');
    // Odd rounds put the sum of a group above its parts, even rounds below. Counting it as a row
    // would double the group.
    const lines = groups.flatMap((rows, group) => {
      const parts = rows.map((row, at) => line(`Part ${group}.${at}`, row));
      const sum = line(`Area ${group}`, sumOf(rows));
      return round % 2 ? [sum, ...parts] : [...parts, sum];
    });
    const all = sumOf(groups.flat());
    const text = ['Name;Actual;Plan', ...lines, ...(upTo(2) ? [line('Everything', all)] : [])].join('\n');
    const sums = analyze(text, 'csv').summary!.columns.slice(1);
    expect(
      sums.map(({ sum }) => sum),
      text,
    ).toEqual(all.map((cents) => cents / 100));
  }
});

// Groups have one, two or three rows in turn, so 600 of them make 200 × (1 + 2 + 3) = 1200 rows.
// The 600 sum rows must not be in that count.
test('in a long list each group has its sum below it, also one of a single row', () => {
  const groups = Array.from({ length: 600 }, (_, group) =>
    Array.from({ length: 1 + (group % 3) }, () => 100_001 + upTo(9_000_000)),
  );
  const line = (name: string, cents: number) => `${name};${(cents / 100).toFixed(2)}`;
  // The name `;` leaves area and customer empty on a sum row, so it has no label to be known by.
  const lines = groups.flatMap((rows, group) => [
    ...rows.map((cents) => line(`Area ${group};C${upTo(90)}`, cents)),
    line(';', sumOf(rows)),
  ]);
  const { columns, rowCount } = analyze(['Area;Customer;Amount', ...lines].join('\n'), 'csv').summary!;
  expect([rowCount, columns[2]!.sum]).toEqual([1200, sumOf(groups.flat()) / 100]);
});
/**
 * Declared below the tests that use it, which works because their callbacks run only after the
 * module has been loaded.
 */
const sumOf = (cents: readonly number[]) => cents.reduce((sum, one) => sum + one, 0);
