/** Which charts the rows of a dataset get: decided from the names of its columns and what stands in their cells. */

import { keysOf } from '../datasets/analysis.ts';

export type Row = Readonly<Record<string, unknown>>;

export interface ChartSeries {
  readonly key: string;
  readonly label: string;
  readonly color: string;
}

/** One value for each series. */
interface Point {
  readonly label: string;
  readonly values: readonly number[];
}

export interface ChartSegment {
  readonly label: string;
  readonly value: number;
  readonly color: string;
}

export interface SeriesChart {
  readonly kind: 'grouped' | 'trend';
  readonly series: readonly ChartSeries[];
  readonly points: readonly Point[];
}

export interface SegmentChart {
  readonly kind: 'stacked' | 'donut' | 'bars';
  readonly segments: readonly ChartSegment[];
}

/** A chart under its caption. */
export type ChartBlock = (SeriesChart | SegmentChart) & { readonly caption: string };

/** In this order: sky, green, amber, red, violet, orange, teal, pink. */
const DONUT_COLORS = ['#38bdf8', '#34d399', '#fbbf24', '#f87171', '#a78bfa', '#fb923c', '#2dd4bf', '#e879f9'];
const colorAt = (index: number): string => DONUT_COLORS[index % DONUT_COLORS.length]!;

// A column is meant when its name holds one of these anywhere.
const hint = (words: string) => new RegExp(words.replaceAll(' ', '|'), 'i');
const NUM_COL_HINT = hint(
  'amount pct percent qty units hours count value cr rs rate yield otif revenue cogs variance actual target plan margin',
);
const LABEL_COL_HINT = hint(
  'bucket name label line vendor sku reason shift status severity module alert customer id dispatch',
);
const X_AXIS_HINT = hint('date day week month period shift eta time seq order bucket');

/** "1.6.2026" and "6/1/26": all their digits in a row would be a number in the millions. */
const IS_DATE = /^\s*\d{1,2}([./])\d{1,2}\1(?:\d{4}|\d{2})(?!\d)/;
/** Large numbers, as spreadsheets write them into narrow columns. */
const HAS_EXPONENT = /^\s*-?\d+(?:[.,]\d+)?e[+-]?\d+\s*$/i;
/** "(1,200)" and "1,200-": so books write what is below zero. */
const IS_NEGATIVE = /^[^\p{L}\d]*\([^\p{L}]*\d[^\p{L}]*\)\s*$|^[^\p{L}-]*\d-\s*$/u;

/** The number that a cell begins with, whatever stands around it; of a date that begins with its year that. */
export function parseNumeric(value: unknown): number | undefined {
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined;
  const given = String(value ?? '').replace(/[٠-٩۰-۹]/g, (digit) => `${digit.charCodeAt(0) & 15}`);
  if (IS_DATE.test(given)) return undefined;
  if (HAS_EXPONENT.test(given)) return Number(given.replace(',', '.'));
  // The point of "Rs." is no decimal point, and what follows "/" is another number.
  const text = given.replace(/(?<=\p{L})\./gu, '').replace(/[^\d./-]/g, '');
  const [found] = /^-?(?:\d+\.?\d*|\.\d+)/.exec(text) ?? [];
  if (found === undefined) return undefined;
  return IS_NEGATIVE.test(given) ? 0 - Math.abs(Number(found)) : Number(found);
}

// Where a comma divides, "1.234,50" is what others write as "1234.50". One such cell tells it for the whole table,
// unless another reads "1,234.50".
const HAS_DECIMAL_COMMA = /^\D*(?:\d{1,3}(?:[.\s]\d{3})+|\d+),\d{1,2}\D*$/;
const MAY_HAVE_ONE = /^\D*(?:\d{1,3}(?:[.\s]\d{3})+|\d+)(?:,\d+)?\D*$/;
const HAS_DECIMAL_POINT = /^\D*\d{1,3}(?:,\d{3})+\.\d+\D*$/;

function numberReader(rows: readonly Row[]): typeof parseNumeric {
  const has = (form: RegExp) =>
    rows.some((row) => Object.values(row).some((cell) => typeof cell === 'string' && form.test(cell)));
  if (!has(HAS_DECIMAL_COMMA) || has(HAS_DECIMAL_POINT)) return parseNumeric;
  return (cell) =>
    parseNumeric(
      typeof cell === 'string' && MAY_HAVE_ONE.test(cell)
        ? cell.replace(/\d[\d.,]*/g, (number) => number.replaceAll('.', '').replace(',', '.'))
        : cell,
    );
}

/**
 * By the names that the rows have for them, also where somebody has put another file in the place of the imported one.
 * What is empty in every row says nothing.
 */
export function columnsOf(headings: readonly string[], rows: readonly Row[]): readonly string[] {
  const named = [...keysOf(headings), ...Object.keys(rows[0] ?? {})];
  const isFilled = (column: string) => rows.some((row) => (row[column] ?? '') !== '');
  return [...new Set(named)].filter((column) => !rows.length || isFilled(column));
}

/** As it stands; of what has parts of its own, its JSON. */
export const textOf = (value: unknown, otherwise = ''): string =>
  typeof value === 'object' && value ? JSON.stringify(value) : String(value ?? otherwise);

interface Table {
  readonly rows: readonly Row[];
  readonly columns: readonly string[];
  /** Those of the columns that hold a number somewhere. */
  readonly numeric: readonly string[];
  /** 0 where there is none. */
  numberIn(row: Row, column: string): number;
}

function tableOf(rows: readonly Row[], columns: readonly string[]): Table {
  const read = numberReader(rows);
  return {
    rows,
    columns,
    numeric: columns.filter((column) => rows.some((row) => read(row[column]) !== undefined)),
    numberIn: (row, column) => read(row[column]) ?? 0,
  };
}

function pickLabelColumn({ rows, columns, numeric }: Table, without: readonly string[] = []) {
  const left = columns.filter((column) => !without.includes(column));
  return (
    left.find((column) => LABEL_COL_HINT.test(column) || !numeric.includes(column)) ??
    left.find((column) => typeof rows[0]?.[column] === 'string')
  );
}

const seriesOf = (columns: readonly string[]): ChartSeries[] =>
  columns.map((key, at) => ({ key, label: key.replaceAll('_', ' '), color: colorAt(at) }));

const pointsOf = (
  { rows, numberIn }: Table,
  column: string,
  series: readonly ChartSeries[],
  nameless: string,
) =>
  rows.map((row, at) => ({
    label: textOf(row[column], `${nameless}${at + 1}`),
    values: series.map(({ key }) => numberIn(row, key)),
  }));

function pickGroupedBarChart(table: Table): SeriesChart | undefined {
  const label = table.columns.length < 3 ? undefined : pickLabelColumn(table);
  const numeric = table.numeric.filter((column) => column !== label);
  if (label === undefined || table.rows.length < 2 || numeric.length < 2) return undefined;
  const actual = numeric.find((column) => /actual/i.test(column));
  const target = numeric.find((column) => /target|plan|budget/i.test(column));
  const ordered = [...new Set([actual, target, ...numeric])].filter((column) => column !== undefined);
  const series = seriesOf(ordered.slice(0, 3));
  return { kind: 'grouped', series, points: pointsOf(table, label, series, 'Row ') };
}

function pickLineTrendChart(table: Table): SeriesChart | undefined {
  const { rows, columns, numeric } = table;
  const axis =
    columns.find((column) => X_AXIS_HINT.test(column) && !numeric.includes(column)) ??
    pickLabelColumn(table, numeric);
  if (rows.length < 2 || !numeric.length || axis === undefined) return undefined;
  const series = seriesOf(numeric.slice(0, 2));
  const points = pointsOf(table, axis, series, '');
  const isSomething = points.filter(({ values }) => values.some((value) => value > 0)).length >= 2;
  return isSomething ? { kind: 'trend', series, points } : undefined;
}

/** The figures of a single row, side by side. */
function pickStackedBarChart({ rows, numeric, numberIn }: Table): SegmentChart | undefined {
  const [row] = rows;
  if (!row || rows.length > 1) return undefined;
  const segments = seriesOf(numeric)
    .map(({ key, label, color }) => ({ label, color, value: numberIn(row, key) }))
    .filter(({ value }) => value > 0);
  return segments.length > 1 ? { kind: 'stacked', segments } : undefined;
}

function pickSegments({ rows, columns, numeric, numberIn }: Table): ChartSegment[] {
  const value = numeric.find((column) => NUM_COL_HINT.test(column)) ?? numeric[0];
  const others = columns.filter((column) => column !== value);
  const label =
    others.find((column) => LABEL_COL_HINT.test(column) || !numeric.includes(column)) ?? others[0];
  if (value === undefined || label === undefined) return [];
  return rows
    .map((row, at) => ({
      label: textOf(row[label], `Row ${at + 1}`),
      value: numberIn(row, value),
      color: colorAt(at),
    }))
    .filter((segment) => segment.value > 0);
}

/** At most three; none where a table says more. */
export function buildChartBlocks(rows: readonly Row[], columns: readonly string[]): readonly ChartBlock[] {
  const table = tableOf(rows, columns);
  const blocks: ChartBlock[] = [];
  const grouped = pickGroupedBarChart(table);
  const trend = grouped ? undefined : pickLineTrendChart(table);
  const stacked = pickStackedBarChart(table);
  const segments = pickSegments(table);
  if (grouped) blocks.push({ ...grouped, caption: 'Actual vs target' });
  if (trend) blocks.push({ ...trend, caption: 'Trend' });
  if (stacked) blocks.push({ ...stacked, caption: 'Composition' });
  if (segments.length) {
    blocks.push({ kind: 'donut', segments, caption: 'Distribution' });
    if (!grouped && !trend) blocks.push({ kind: 'bars', segments, caption: 'Comparison' });
  }
  return blocks;
}
