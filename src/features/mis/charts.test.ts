/*
 * Checks which charts a table gets, and with which labels, figures and order. Small texts run
 * through the real `analyze` and then `buildChartBlocks`, so a change in how columns are read can
 * fail these tests as well as one in the choice of charts. Most results are flattened to one line
 * per chart; totals and `about` are checked on the blocks themselves.
 */
import { expect, test } from 'vitest';
import { analyze } from '../datasets/analysis.ts';
import { getDemoDatasetDefinitions, serializeFormat } from '../datasets/demo-pack.ts';
import { buildChartBlocks } from './charts.ts';

const blocksOf = (text: string) => buildChartBlocks(analyze(text, 'csv').summary!);

/**
 * Lists print with bare commas. For a series chart only the labels show, not the values; a segment
 * reads like "Sales 1280 #38bdf8", which is why patterns end in `\S+` for the colour.
 */
const describeBlocks = (text: string) =>
  blocksOf(text).map((block) =>
    'series' in block
      ? `${block.caption}: ${block.series.map(({ label }) => label)} by ${block.points.map(({ label }) => label).join('/')}`
      : `${block.caption}: ${block.segments.map(({ label, value, color }) => `${label} ${value} ${color}`)}`,
  );

test('a chart takes the first columns of figures, however large others are', () => {
  // Revenue is the fourth figure column and misses the three places for bars, yet the ring takes
  // it, because its name alone matches NUM_COL_HINT.
  const text = 'Region,Orders,Returns,Calls,Revenue\nNorth,52,7,31,91800\nSouth,47,4,28,88150\n';
  expect(describeBlocks(text)).toEqual([
    'Side by side: Orders,Returns,Calls by North/South',
    expect.stringMatching(/^Distribution: North 91800/),
  ]);
});

test('the demo datasets get the charts that tell something', () => {
  const charts = Object.fromEntries(
    getDemoDatasetDefinitions().map((dataset) => [
      dataset.name,
      describeBlocks(serializeFormat('csv', dataset)),
    ]),
  );
  const [sky, green, amber] = ['#38bdf8', '#34d399', '#fbbf24'];
  // Datasets that are not listed go unchecked, but each list must match in length, so an
  // additional chart fails.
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
    ],
    downtime_events: [
      'Trend: downtime hours by Pack Line A/Pack Line B/Module Line 1',
      expect.stringMatching(/^Distribution: Pack Line A 4.2/),
    ],
    // Nobody adds up percentages, but their figures show.
    shift_yield: [
      expect.stringMatching(/^Trend: yield pct/),
      expect.stringMatching(/^Comparison: A 96.4 \S+,B 94.1 \S+,C 95.8/),
    ],
  });
});

test('the total is that of all rows, also of what is below zero and of what has no part of its own', () => {
  // 1200 - 300 + 0 + 80 + 20 = 1000. The trend comes first, so the ring is the second block.
  const [, ring] = blocksOf('Account,Amount\nSales,1200\nReturns,-300\nOther,0\nSales,80\nScrap,20\n');
  expect(ring).toMatchObject({ caption: 'Distribution', about: 'Amount by Account', total: 1000 });
  expect(
    describeBlocks('Account,Amount\nSales,1200\nReturns,-300\nOther,0\nSales,80\nScrap,20\n')[1],
  ).toMatch(/: Sales 1280 \S+,Returns -300 \S+,Scrap 20 \S+$/);

  // Part n has n + 1 in each of ten rows, so Part 99 sums to 1000 and all parts to 10 × 5050 =
  // 50,500. The 23 largest keep their own segments; the other 77 share the 24th.
  const rows = Array.from({ length: 1000 }, (_, at) => `Part ${at % 100},${(at % 100) + 1}\n`).join('');
  const [, many] = blocksOf(`Part,Units\n${rows}`);
  const segments = many && 'segments' in many ? many.segments : [];
  expect(segments).toHaveLength(24);
  expect(segments[0]).toMatchObject({ label: 'Part 99', value: 1000 });
  // 1 to 77, ten times each
  expect(segments.at(-1)).toMatchObject({ label: '77 others', value: 30_030 });
  expect(many).toMatchObject({ total: 50_500 });
});

test('debits and credits stand side by side, and no line leads from one to the other', () => {
  const rows = ['2026-12-01,850.50,D', '2026-12-02,1200,C', '2026-12-03,95,D', '2026-12-04,300,C'];
  expect(describeBlocks(`Date,Amount,D/C\n${rows.join('\n')}\n`)).toEqual([
    expect.stringMatching(/^Comparison: D 945.5 \S+,C 1500 \S+$/),
  ]);
});

test('a statement shows its figures, and a trend runs along the dates, whatever they are called', () => {
  const statement = [
    'Sales;3260,51',
    'Materials;1412,20',
    'Gross profit;1848,31',
    'Wages;982,12',
    'Profit;866,19',
  ];
  expect(describeBlocks(`Account;December\n${statement.join('\n')}\n`)).toEqual([
    expect.stringMatching(/^Comparison: Sales 3260.51 .*,Profit 866.19 \S+$/),
  ]);
  // "Belegdatum" matches no word of X_AXIS_HINT; the dates among its labels make it the axis.
  const items = ['Acme;01.12.2026;12,50', 'Bolt;02.12.2026;8,25', 'Acme;09.12.2026;7,00'];
  expect(describeBlocks(`Lieferant;Belegdatum;Betrag\n${items.join('\n')}\n`)[0]).toBe(
    'Trend: Betrag by 01.12.2026/02.12.2026/09.12.2026',
  );
});

test('the first amount is the one that is parted, unless a heading says more', () => {
  const partsOf = (headings: string) =>
    blocksOf(`Kunde;${headings}\nAcme;100,50;5,90\nBolt;80,25;4,90\n`).find((block) => 'about' in block);
  // The "rs" inside "Versandkosten" stands between letters and is no hint, so the first figure
  // column wins. Below, "revenue" is a hint and beats the earlier Porto.
  expect(partsOf('Umsatz;Versandkosten')).toMatchObject({ about: 'Umsatz by Kunde' });
  expect(partsOf('Porto;revenue_cr')).toMatchObject({ about: 'revenue cr by Kunde' });
});

test('texts alone, zeros alone and thousands of labels get a table', () => {
  expect(blocksOf('severity,text\nhigh,late\n')).toEqual([]);
  expect(blocksOf('a,b\nx,0\ny,0\n')).toEqual([]);
  // Grouped bars depend on the number of columns and groups, not on the size of the figures, so
  // zeros still get them.
  expect(blocksOf('a,b,c\nx,0,0\ny,0,\n')).toMatchObject([{ caption: 'Side by side' }]);
  const labels = Array.from({ length: 3000 }, (_, at) => `Part ${at},1\n`).join('');
  expect(blocksOf(`Part,Units\n${labels}`)).toEqual([]);
});

// Days come first unless a second number above 12, or the file's order, speaks for months. In the
// third row 11/05, 11/09, 12/01 run in order only as month and day. Two-digit years get "20" in
// front, and labels without dates keep their places.
test.each([
  ['02.01.2027 05.12.2026 30.11.2026', '30.11.2026 05.12.2026 02.01.2027'],
  ['12/31/2026 12/05/2026 01/07/2026', '01/07/2026 12/05/2026 12/31/2026'],
  ['11/05/2026 11/09/2026 12/01/2026 01/04/2027', '11/05/2026 11/09/2026 12/01/2026 01/04/2027'],
  ['2026-12-02 2026-12-01 2026-12-03', '2026-12-01 2026-12-02 2026-12-03'],
  ['01/2027 12/2026 11/2026', '11/2026 12/2026 01/2027'],
  ['03/06/26 2026-06-02 01.06.2026', '01.06.2026 2026-06-02 03/06/26'],
  ['Tea Honey Cups', 'Tea Honey Cups'],
])('a trend runs on in time, whichever way the file does: %s', (written, shown) => {
  // Figures count up from 1 because a trend needs at least two points above zero.
  const rows = written.split(' ').map((label, at) => `${label};${at + 1}\n`);
  expect(describeBlocks(`Day;Sales\n${rows.join('')}`)[0]).toBe(
    `Trend: Sales by ${shown.replaceAll(' ', '/')}`,
  );
});
