/**
 * What all the rows of a table say together: sums, counts, least and greatest of each column, and sums for each label.
 * It is made once, when a file comes in. Whoever shows or tells a figure of a dataset takes it from here.
 */
import { scrubNamed } from '../secrets/texts.ts';
import { findNatures, mayStandAlone, standsAlone } from './alone.ts';
import { type Answers, type ColumnCells, decide, isAddedUp, MOST_LABELS, type Question } from './columns.ts';
import {
  type Form,
  isCode,
  isEmpty,
  type Kind,
  type Mark,
  readFigure,
  readTime,
  written,
} from './notation.ts';
import type { Cells } from './records.ts';
import type { Nature } from './related.ts';
import type { Row } from './rows.ts';
import { findTotals } from './totals.ts';

export interface ColumnSummary extends Form {
  readonly name: string;
  /** Of its figures, at most; of durations 1 where they have seconds. */
  readonly decimals: number;
  /** How many cells hold a figure; of texts, how many are filled. */
  readonly count: number;
  /** Null where nobody adds them up, as with percentages and numbers of orders. */
  readonly sum: number | null;
  /** So it is, unless there are several currencies. */
  readonly isSummed: boolean;
  /** Null as well where there are several currencies. */
  readonly average: number | null;
  readonly least: number | null;
  readonly greatest: number | null;
}

/** The rows put together by what stands in one column. */
export interface Grouping {
  readonly column: string;
  /** In the order of the file. */
  readonly groups: readonly {
    readonly label: string;
    readonly rowCount: number;
    /** For each of the columns the sum, or the average where nobody adds it up; null where neither tells anything. */
    readonly figures: readonly (number | null)[];
  }[];
}

export interface Summary {
  /** What the person may have read in another way. */
  readonly questions: readonly Question[];
  /** Without rows of totals. */
  readonly rowCount: number;
  readonly columns: readonly ColumnSummary[];
  readonly groupings: readonly Grouping[];
  /** What one has to know beside the figures. */
  readonly notes: readonly string[];
  /** What the person may have added up or not: columns, and rows that are left out. Whether it is, by its name. */
  readonly added: Readonly<Record<string, boolean>>;
}

const MOST_GROUPINGS = 4;

/** `looked`: its columns. `notes`: what there is to know of it already. */
export function addUp(
  looked: readonly ColumnCells[],
  rows: readonly Cells[],
  delimiter: string,
  answers: Answers,
  notes: readonly string[],
): Summary {
  const { kinds, marks, questions, notes: unclear } = decide(looked, delimiter, answers);
  const money = looked.findIndex(hasCurrencies);
  const apart = money < 0 ? looked.findIndex(areDebitAndCredit) : money;
  const tellerOf = openTellers(looked, apart);
  const isParted = (at: number) =>
    kinds[at] === 'amount' &&
    // "Amount in EUR" is the same for all.
    !looked[at]!.name.split(/\P{L}+/u).some(isCode) &&
    (looked[tellerOf(at)]?.labels.size ?? 0) > 1;
  const columns = looked.map((cells, at) => {
    const isWanted = isAddedUp(answers, cells.name);
    return readerOf(cells, kinds[at]!, marks[at]!, isParted(at) ? isWanted || undefined : isWanted);
  });
  const found = findTotals(columns, rows, (what) => isAddedUp(answers, what));
  const { own } = found;
  const isCounted = isAddedUp(answers, found.left) === true;
  const natures = new Map([...found.natures, ...findNatures(columns, own, money)]);
  const ended = columns.map((column, at) =>
    figuresIn(column, own, at, found.isStatement ? 'alone' : natures.get(at)),
  );
  const isSigned = [...groupBy(own, apart, false).values()].some(({ sums }) =>
    sums.some((sum, at) => ended[at]!.isSummed && sum < 0),
  );
  /** Francs and euros have no sum, nor have debits and credits unless one of them is below zero, or a total shows that they have. */
  const isAlone = (at: number) =>
    isParted(at) && !columns[at]!.isWanted && (money >= 0 || !(isSigned || found.natures.get(at) === 'part'));
  const together = ended.map((one, at) => (isAlone(at) ? { ...one, sum: null, average: null } : one));
  const labels = labelColumns(looked, kinds);
  // Coins and tax rates, where there are no names.
  const isFew = looked.length > 0 && looked[0]!.labels.size <= MOST_LABELS;
  if (!labels.length && isFew && !ended[0]!.isSummed) labels.push(0);
  const groupings = labels.flatMap((at): Grouping | never[] => {
    const groups = [...groupBy(own, at, !at && looked[at]!.isMerged(rows.length))];
    // What stood above the table has left its column empty.
    if (!groups.some(([label]) => label)) return [];
    const { name } = columns[at]!;
    const isByRow = groups.every(([, { rowCount }]) => rowCount === 1);
    const figureOf = ({ sums, counts }: Group, place: number) => {
      const isTold = isByRow || !isAlone(place) || at === tellerOf(place);
      if (!counts[place] || !isTold) return null;
      return rounded(sums[place]! / (ended[place]!.isSummed ? 1 : counts[place]), ended[place]!);
    };
    return {
      column: name,
      groups: groups.map(([label, group]) => ({
        label: label || `No ${name}`,
        rowCount: group.rowCount,
        figures: columns.map((_, place) => figureOf(group, place)),
      })),
    };
  });
  return {
    questions,
    rowCount: own.length,
    columns: together,
    groupings,
    notes: [
      ...notes,
      found.left && !isCounted ? `Not added up: ${found.left}.` : '',
      ...unclear,
      ...found.notes((at) => together[at]!.sum !== null),
      ...columns.map((column, at) => oddCells(column, own, at)),
      together.some((_, at) => isAlone(at))
        ? `${[...looked[apart]!.labels].join(', ')}: amounts are added up for each alone.`
        : '',
    ].filter(Boolean),
    added: {
      ...Object.fromEntries(
        together.flatMap(({ kind, name, sum }) => (kind === 'text' ? [] : [[name, sum !== null]])),
      ),
      ...(found.left && { [found.left]: isCounted }),
    },
  };
}

interface Group {
  rowCount: number;
  /** Of each column, and how many figures it has. */
  readonly sums: number[];
  readonly counts: number[];
}

/** `isMerged`: below a label the next rows are its own, too. */
function groupBy(rows: readonly Row[], at: number, isMerged: boolean): Map<string, Group> {
  const groups = new Map<string, Group>();
  let label = '';
  for (const { cells, values } of rows) {
    label = labelIn(cells[at]) || (isMerged ? label : '');
    let group = groups.get(label);
    if (!group) {
      group = { rowCount: 0, sums: values.map(() => 0), counts: values.map(() => 0) };
      groups.set(label, group);
    }
    group.rowCount++;
    for (const [place, value] of values.entries()) {
      group.sums[place]! += value ?? 0;
      if (value !== undefined) group.counts[place]!++;
    }
  }
  return groups;
}

const labelIn = (cell = '') => (isEmpty(cell) ? '' : cell);

/** What is longer is a remark: nobody looks for its sum. */
const LONGEST_LABEL = 80;

const hasCurrencies = ({ labels }: ColumnCells) => labels.size > 1 && [...labels].every(isCode);

const IS_SIDE =
  /^(?:s|soll|h|haben|dr|cr|deb[ei]t|[ck]redit|débit|crédit|debe|haber|dare|avere|af|bij|wn|ma)\.?$/i;
/** Lines may be called C and D, too. */
const areDebitAndCredit = ({ name, labels }: ColumnCells) =>
  labels.size === 2 &&
  [...labels].every(
    (label) => IS_SIDE.test(label) || (/^[cd]$/i.test(label) && /d.*\/ ?c|c.*\/ ?d/i.test(name)),
  );

/** Which column tells the currency or the side of an amount: the one right after it, or else the same for all. */
function openTellers(columns: readonly ColumnCells[], common: number) {
  const known = columns[common];
  const isTeller = ({ labels }: ColumnCells) =>
    labels.size > 0 &&
    [...labels].every((label) => (hasCurrencies(known!) ? isCode(label) : known!.labels.has(label)));
  const tellers = columns.map((column) => known !== undefined && isTeller(column));
  return (at: number): number => (tellers[at + 1] ? at + 1 : common);
}

/** Names first: what numbers things, or tells the time, only where there is nothing better. */
function labelColumns(columns: readonly ColumnCells[], kinds: readonly Kind[]): number[] {
  const usable = columns.flatMap(({ labels }, at) => {
    const isFew = labels.size > 0 && labels.size <= MOST_LABELS;
    const isName = isFew && [...labels].every((label) => label.length <= LONGEST_LABEL);
    return isName && !/amount|duration/.test(kinds[at]!) ? at : [];
  });
  const rank = (at: number) =>
    hasCurrencies(columns[at]!) || areDebitAndCredit(columns[at]!)
      ? -1
      : (columns[at]!.labels.size > 1 ? 0 : 2) + (kinds[at] === 'text' ? 0 : 1);
  return usable.sort((a, b) => rank(a) - rank(b) || a - b).slice(0, MOST_GROUPINGS);
}

/** `isWanted`: what the person says of its sum. */
function readerOf(cells: ColumnCells, kind: Kind, mark: Mark, isWanted: boolean | undefined) {
  const { name, figures, times, units, labels } = cells;
  const isFigures = kind === 'amount' || kind === 'duration';
  const decimals =
    kind === 'duration' ? Number(times.hasSeconds) : Math.max(figures.decimals, figures.open[mark] ? 3 : 0);
  return {
    name,
    kind,
    decimals,
    labels,
    isWanted,
    isFigures,
    isSummed: isFigures && (isWanted ?? !standsAlone(cells)),
    sign: units.size === 1 && units.has('%') ? ('%' as const) : ('' as const),
    unit: kind === 'duration' ? 60 : figures.unit[mark] / 1000,
    read(cell: string): number | undefined {
      if (!isFigures || isEmpty(cell)) return undefined;
      if (kind === 'duration') return readTime(cell)?.seconds;
      const figure = readFigure(cell);
      return figure?.unit === '%' && !units.has('%') ? undefined : figure?.value[mark];
    },
  };
}
type Column = ReturnType<typeof readerOf>;

function figuresIn(column: Column, rows: readonly Row[], at: number, nature?: Nature): ColumnSummary {
  const { name, kind, sign, isFigures, isWanted, isSummed } = column;
  const values = rows.flatMap(({ values }) => values[at] ?? []);
  const isKnown = values.length > 0;
  const total = values.reduce((sum, value) => sum + value, 0);
  const hasSum = isWanted ?? (nature ? nature !== 'alone' : isSummed && !mayStandAlone(column, values));
  // Of whole numbers the average is none.
  const decimals = hasSum || kind !== 'amount' ? column.decimals : Math.max(column.decimals, 1);
  return {
    name,
    kind,
    decimals,
    sign,
    count: isFigures ? values.length : rows.filter(({ cells }) => labelIn(cells[at])).length,
    sum: isKnown && hasSum ? rounded(total, column) : null,
    average: isKnown ? rounded(total / values.length, { decimals }) : null,
    isSummed: isKnown && hasSum,
    least: isKnown ? values.reduce((least, value) => Math.min(least, value)) : null,
    greatest: isKnown ? values.reduce((greatest, value) => Math.max(greatest, value)) : null,
  };
}

const rounded = (value: number, { decimals }: Pick<Form, 'decimals'>) =>
  decimals > 15 ? value : Number(value.toFixed(decimals));

/** Among its figures. */
function oddCells({ name, isFigures }: Column, rows: readonly Row[], at: number): string {
  const odd = rows.filter(({ cells, values }) => isFigures && values[at] === undefined && labelIn(cells[at]));
  const cells = odd.length === 1 ? '1 cell' : `${odd.length.toLocaleString()} cells`;
  return odd[0] ? `${name}: ${cells} without a figure ("${odd[0].cells[at]!.slice(0, 40)}").` : '';
}

/** So many labels of a column are told. */
const MOST_TOLD = 60;

/** For whoever answers questions about a table: plain numbers, and durations as they are written. */
export function sumsToTell({ rowCount, columns, groupings, notes, questions }: Summary): object {
  const tell = (value: number | null, column: ColumnSummary) =>
    value !== null && column.kind === 'duration' ? written(value, column) : value;
  const first = columns.findIndex(({ sum }) => sum !== null);
  const largest = (groups: Grouping['groups']) =>
    groups.toSorted((a, b) => (b.figures[first] ?? 0) - (a.figures[first] ?? 0)).slice(0, MOST_TOLD);
  return {
    row_count: rowCount,
    columns: columns.map((column) => ({
      name: column.name,
      filled_cells: column.count,
      ...(column.least !== null && {
        sum: tell(column.sum, column) ?? 'not a figure that adds up',
        average: tell(column.average, column),
        least: tell(column.least, column),
        greatest: tell(column.greatest, column),
      }),
    })),
    sums_by_label: groupings.map(({ column, groups }) => ({
      column,
      labels: (groups.length > MOST_TOLD ? largest(groups) : groups).map(({ label, rowCount, figures }) => ({
        label: scrubNamed(column, label),
        rows: rowCount,
        ...Object.fromEntries(
          figures.flatMap((figure, at) => {
            const { name, isSummed } = columns[at]!;
            return figure === null
              ? []
              : [[isSummed ? name : `${name} (average)`, tell(figure, columns[at]!)]];
          }),
        ),
      })),
      ...(groups.length > MOST_TOLD && { labels_not_sent: groups.length - MOST_TOLD }),
    })),
    notes: [...questions.map(({ says }) => says), ...notes],
  };
}
