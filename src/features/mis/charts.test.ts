import { expect, test } from 'vitest';
import { analyzeText } from '../datasets/analysis.ts';
import { getDemoDatasetDefinitions, serializeFormat } from '../datasets/demo-pack.ts';
import { buildChartBlocks, columnsOf, parseNumeric, type Row } from './charts.ts';

const CELLS: readonly (readonly [unknown, number | undefined])[] = [
  ['₹12.5 Cr', 12.5],
  ['1,234', 1234],
  ['12%', 12],
  ['2026-06-01', 2026],
  ['Module Line 1', 1],
  ['PL-01', -1],
  ['1.2.3', 1.2],
  ['Rs. 1200', 1200],
  ['Rs.450', 450],
  ['.5', 0.5],
  ['($1,200.50)', -1200.5],
  ['1,200-', -1200],
  ['(0)', 0],
  ['Line (2)', 2],
  ['1.2E+05', 120_000],
  ['2026/06/01', 2026],
  ['١٢٠٠', 1200],
  ['450/500 units', 450],
  [7, 7],
  ...['Pack Line A', '-', '—', true, '', '01/06/2026', '1.6.26', null, undefined, Number.NaN].map(
    (value) => [value, undefined] as const,
  ),
];
test.each(CELLS)('%s is %s', (value, number) => {
  expect(parseNumeric(value)).toBe(number);
});

const describeBlocks = (rows: readonly Row[], columns: readonly string[]) =>
  buildChartBlocks(rows, columns).map((block) =>
    'series' in block
      ? `${block.caption}: ${block.series.map(({ label }) => label)} by ${block.points.map(({ label }) => label).join('/')}`
      : `${block.caption}: ${block.segments.map(({ label, value, color }) => `${label} ${value} ${color}`)}`,
  );

test('the demo datasets get the charts that tell something', () => {
  const charts = Object.fromEntries(
    getDemoDatasetDefinitions().map((dataset) => {
      const { previewRows, columns } = analyzeText(serializeFormat('csv', dataset), 'csv', 50);
      return [dataset.name, describeBlocks(previewRows as Row[], columns)];
    }),
  );
  const [sky, green, amber] = ['#38bdf8', '#34d399', '#fbbf24'];
  expect(charts).toMatchObject({
    production_daily_output: [
      'Actual vs target: units actual,units target,variance pct by Pack Line A/Pack Line B/Module Line 1/Charger Assy',
      expect.stringMatching(/^Distribution: Pack Line A 428/),
    ],
    ar_ageing: [
      `Distribution: 0-30 days 8.2 ${sky},31-60 days 2.1 ${green},61-90 days 0.6 ${amber}`,
      expect.stringMatching(/^Comparison: 0-30 days/),
    ],
    finance_snapshot: [
      `Composition: revenue cr 42.8 ${sky},cogs cr 34.9 ${green},gross margin pct 18.6 ${amber}`,
      `Distribution: 34.9 42.8 ${sky}`,
      `Comparison: 34.9 42.8 ${sky}`,
    ],
    downtime_events: [
      'Trend: line,downtime hours by Cell welding calibration/BMS firmware flash timeout/Conveyor jam — end-of-line',
      expect.stringMatching(/^Distribution: Pack Line A 4.2/),
    ],
  });
});

test('a table whose commas divide is read so as a whole', () => {
  const rows = [
    { region: 'St. Gallen 0,5', sales: '1.234,50', plan: '1.100' },
    { region: 'Bern', sales: '€ 12,5', plan: '900' },
  ];
  const points = (given: readonly Row[]) =>
    buildChartBlocks(given, ['region', 'sales', 'plan']).flatMap((block) =>
      'points' in block ? block.points : [],
    );
  expect(points(rows)).toEqual([
    { label: 'St. Gallen 0,5', values: [1100, 1234.5] },
    { label: 'Bern', values: [900, 12.5] },
  ]);
  const french = [
    { region: 'Provence', sales: '12\u202f980,10 €', plan: '13 000' },
    { region: 'Bretagne', sales: '980,00', plan: '-1 000' },
  ];
  expect(points(french).map(({ values }) => values)).toEqual([
    [13_000, 12_980.1],
    [-1000, 980],
  ]);
  const english = [
    { region: 'sizes 10,12', sales: '1,234.50', plan: '1.5' },
    { region: 'b', sales: '1,200', plan: '2' },
  ];
  expect(points(english).map(({ values }) => values)).toEqual([
    [1.5, 1234.5],
    [2, 1200],
  ]);
});

test('columns are those that say something, by the names that rows have for them', () => {
  const rows = [{ col_1: '1', region: 'a', col_3: '' }];
  expect(columnsOf(['', 'region', ''], rows)).toEqual(['col_1', 'region']);
  expect(columnsOf(['a', 'a'], [])).toEqual(['a']);
  expect(columnsOf(['old'], rows)).toEqual(['col_1', 'region']);
});

test('texts alone and zeros alone get a table, unless a third column makes bars of them', () => {
  const zeros = [
    { a: 'x', b: 0, c: '0' },
    { a: 'y', b: 0, c: null },
  ];
  expect(buildChartBlocks([{ severity: 'high', text: 'late' }], ['severity', 'text'])).toEqual([]);
  expect(buildChartBlocks(zeros, ['a', 'b'])).toEqual([]);
  expect(buildChartBlocks(zeros, ['a', 'b', 'c'])).toMatchObject([{ caption: 'Actual vs target' }]);
  expect(buildChartBlocks([], ['a'])).toEqual([]);
});
