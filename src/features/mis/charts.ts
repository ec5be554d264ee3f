/** Which charts a dataset gets: decided from the names of its columns and what all of its rows say. */
import { isDate, written } from '../datasets/notation.ts';
import type { ColumnSummary, Grouping, Summary } from '../datasets/summary.ts';

/** How its values are written. */
type Form = Pick<ColumnSummary, 'kind' | 'decimals' | 'sign'>;

export interface ChartSeries {
  readonly key: string;
  readonly label: string;
  readonly color: string;
  readonly form: Form;
  /** Of all rows: "total 8,182.40", or "average 1.2" where nobody adds them up. */
  readonly all: string;
}

/** One value for each series. */
interface Point {
  readonly label: string;
  /** Null where there is no figure. */
  readonly values: readonly (number | null)[];
}

export interface ChartSegment {
  readonly label: string;
  readonly value: number;
  readonly color: string;
  readonly form: Form;
}

export interface SeriesChart {
  readonly kind: 'grouped' | 'trend';
  readonly series: readonly ChartSeries[];
  readonly points: readonly Point[];
}

export interface SegmentChart {
  readonly kind: 'stacked' | 'donut' | 'bars';
  /** Whose figures they are, and by what: labels such as 3 and 5 do not tell it. */
  readonly about?: string;
  readonly segments: readonly ChartSegment[];
  /** Of all rows, also where they are below zero. */
  readonly total: number;
}

/** A chart under its caption. */
export type ChartBlock = (SeriesChart | SegmentChart) & { readonly caption: string };

/** In this order: sky, green, amber, red, violet, orange, teal, pink. */
const DONUT_COLORS = ['#38bdf8', '#34d399', '#fbbf24', '#f87171', '#a78bfa', '#fb923c', '#2dd4bf', '#e879f9'];
const colorAt = (index: number): string => DONUT_COLORS[index % DONUT_COLORS.length]!;

// A column is meant when its name holds one of these anywhere; rupees and crores stand alone, and not in "Versandkosten".
const hint = (words: string) => new RegExp(words.replaceAll(' ', '|'), 'i');
const NUM_COL_HINT = hint(
  'amount pct percent qty units hours count value (?<![a-z])(?:cr|rs)(?![a-z]) rate yield otif revenue cogs variance actual target plan margin',
);
const X_AXIS_HINT = hint('date day week month period shift eta time seq order bucket');

/** More nobody can tell apart; of a line there may be more points. */
const MOST_SEGMENTS = 24;
const MOST_BARS = 50;

/** Those of the columns that hold figures, by their places; averages of several rows come last. */
function figuresIn({ columns }: Summary, grouping?: Grouping): number[] {
  const places = columns.flatMap(({ least }, at) =>
    least !== null && (!grouping || grouping.groups.some(({ figures }) => figures[at] !== null)) ? at : [],
  );
  if (!grouping?.groups.some(({ rowCount }) => rowCount > 1)) return places;
  return places.toSorted((a, b) => Number(columns[b]!.isSummed) - Number(columns[a]!.isSummed));
}

const seriesOf = ({ columns }: Summary, places: readonly number[]): ChartSeries[] =>
  places.map((place, at) => ({
    key: String(place),
    label: columns[place]!.name.replaceAll('_', ' '),
    color: colorAt(at),
    form: columns[place]!,
    all: inWords(columns[place]!),
  }));

export function inWords({ sum, average, ...form }: ColumnSummary): string {
  if (sum !== null) return `total ${written(sum, form)}`;
  return average === null ? '' : `average ${written(average, form)}`;
}

const pointsOf = ({ groups }: Grouping, places: readonly number[]): Point[] =>
  groups.map(({ label, figures }) => ({ label, values: places.map((place) => figures[place] ?? null) }));

/** Hours and pieces have no common scale. */
const alike = ({ columns }: Summary, places: readonly number[]) =>
  places.filter((at) => (columns[at]!.kind === 'duration') === (columns[places[0]!]!.kind === 'duration'));

function pickGroupedBarChart(summary: Summary): (SeriesChart & { caption: string }) | undefined {
  const { columns, groupings } = summary;
  const grouping = groupings.find(({ groups }) => groups.length > 1 && groups.length <= MOST_BARS);
  if (columns.length < 3 || !grouping) return undefined;
  const figures = figuresIn(summary, grouping);
  const actual = figures.find((at) => /actual/i.test(columns[at]!.name));
  const target = figures.find((at) => /target|plan|budget/i.test(columns[at]!.name));
  const ordered = [...new Set([actual, target, ...figures])].filter((at) => at !== undefined);
  const places = alike(summary, ordered).slice(0, 3);
  if (places.length < 2) return undefined;
  const isPlanned = actual !== undefined && target !== undefined;
  const caption = isPlanned ? 'Actual vs target' : 'Side by side';
  return { caption, kind: 'grouped', series: seriesOf(summary, places), points: pointsOf(grouping, places) };
}

/** "0-30 days" */
const IS_SPAN = /^\D*\d+\s*[-–]\s*\d+\D*$/;
const isSpan = ({ label }: { label: string }) => IS_SPAN.test(label) && !isDate(label);

/** From left to right; banks write the newest first. What has no date stands at the end. */
function inTime(points: readonly Point[]): readonly Point[] {
  if (!isDate(points[0]!.label)) return points;
  const numbers = points.map(({ label }) => (isDate(label) ? label.match(/\d+/g)! : ['9999']));
  const daysOf = (isMonthFirst: boolean) =>
    numbers.map(([first = '', second = '', third = '']) => {
      const year = third.padStart(4, '20');
      const rest = isMonthFirst ? [year, first, second] : [year, second, first];
      const parts = first.length > 2 ? [first, second, third] : second.length > 2 ? [second, first] : rest;
      return parts.map((part) => part.padStart(2, '0')).join('');
    });
  const isInOrder = (days: readonly string[]) =>
    [days, days.toReversed()].some((all) => all.every((day, at) => !at || day >= all[at - 1]!));
  // 12/31/2026, and 12/08/2026 where the file is in order only so.
  const isMonthFirst =
    numbers.some(([, second]) => Number(second) > 12 && second!.length < 3) ||
    (!isInOrder(daysOf(false)) && isInOrder(daysOf(true)));
  const days = daysOf(isMonthFirst);
  const places = [...points.keys()];
  // Within a day the file's own way holds.
  if (days[0]! > days.at(-1)!) places.reverse();
  return places.sort((a, b) => days[a]!.localeCompare(days[b]!)).map((at) => points[at]!);
}

/** Francs and euros, or debits and credits: each has a sum, all together have none, and no line leads through them. */
const isParted = ({ columns, groupings: [first] }: Summary) =>
  first?.groups.some(
    ({ rowCount, figures }) =>
      rowCount > 1 &&
      columns.some(({ sum, isSummed }, at) => isSummed && sum === null && figures[at] !== null),
  );

function pickLineTrendChart(summary: Summary): SeriesChart | undefined {
  const usable = summary.groupings.filter(({ groups }) => groups.length > 1 && !groups.some(isSpan));
  const timed = usable.find(
    ({ column, groups }) => X_AXIS_HINT.test(column) || groups.some(({ label }) => isDate(label)),
  );
  const axis = timed ?? usable[0];
  if (!axis) return undefined;
  const places = alike(summary, figuresIn(summary, axis)).slice(0, 2);
  // The rows of a statement, or what was measured here and there: a line would hide the figures.
  const hasBars = axis.groups.length <= MOST_BARS;
  if (!timed && hasBars && places.every((at) => summary.columns[at]!.sum === null)) return undefined;
  const points = inTime(pointsOf(axis, places));
  const isSomething = points.filter(({ values }) => values.some((value) => value! > 0)).length >= 2;
  return isSomething ? { kind: 'trend', series: seriesOf(summary, places), points } : undefined;
}

const addUp = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0);

/** The figures of a single row, side by side. */
function pickStackedBarChart(summary: Summary): SegmentChart | undefined {
  if (summary.rowCount !== 1) return undefined;
  const segments = seriesOf(summary, alike(summary, figuresIn(summary)))
    .map((series) => ({ ...series, value: summary.columns[Number(series.key)]!.least! }))
    .filter(({ value }) => value > 0);
  const total = addUp(segments.map(({ value }) => value));
  return segments.length > 1 ? { kind: 'stacked', segments, total } : undefined;
}

function pickSegments(summary: Summary): Omit<SegmentChart, 'kind'> | undefined {
  const { columns, groupings } = summary;
  const grouping = groupings.find(({ groups }) => groups.length <= MOST_SEGMENTS) ?? groupings[0];
  if (!grouping) return undefined;
  const figures = figuresIn(summary, grouping);
  const summed = figures.filter((at) => columns[at]!.sum !== null);
  const places = summed.length ? summed : figures;
  const place = places.find((at) => NUM_COL_HINT.test(columns[at]!.name)) ?? places[0];
  if (place === undefined) return undefined;
  const form = columns[place]!;
  const all = grouping.groups
    .map(({ label, figures }, at) => ({ label, value: figures[place] ?? 0, color: colorAt(at), form }))
    .filter(({ value }) => value !== 0);
  const segments = all.length > MOST_SEGMENTS && form.sum !== null ? withOthers(all) : all;
  if (!segments.some(({ value }) => value > 0)) return undefined;
  const about = `${form.isSummed ? '' : 'average '}${form.name} by ${grouping.column}`.replaceAll('_', ' ');
  return { about, segments, total: form.sum ?? Number.NaN };
}

/** The largest by themselves, and all the others together. */
function withOthers(all: readonly ChartSegment[]): ChartSegment[] {
  const inOrder = all.toSorted((a, b) => b.value - a.value);
  const others = inOrder.splice(MOST_SEGMENTS - 1);
  const value = addUp(others.map((one) => one.value));
  return [...inOrder, { ...others[0]!, label: `${others.length} others`, value }].map((segment, at) => ({
    ...segment,
    color: colorAt(at),
  }));
}

/** At most three; none where a table says more. */
export function buildChartBlocks(summary: Summary): readonly ChartBlock[] {
  const blocks: ChartBlock[] = [];
  const grouped = pickGroupedBarChart(summary);
  const trend = grouped || isParted(summary) ? undefined : pickLineTrendChart(summary);
  const stacked = pickStackedBarChart(summary);
  const parts = pickSegments(summary);
  if (grouped) blocks.push(grouped);
  if (trend) blocks.push({ ...trend, caption: 'Trend' });
  if (stacked) blocks.push({ ...stacked, caption: 'Composition' });
  const hasTotal = parts && !Number.isNaN(parts.total);
  if (hasTotal) blocks.push({ ...parts, kind: 'donut', caption: 'Distribution' });
  // Beside a line alone no figure would stand.
  const needsBars = !trend || (!hasTotal && parts && parts.segments.length <= MOST_BARS);
  if (parts && !grouped && needsBars) blocks.push({ ...parts, kind: 'bars', caption: 'Comparison' });
  return blocks;
}
