/**
 * What all the rows of a table say together: sums, counts, least and greatest of each column, and sums for each label.
 * It is made once, when a file comes in. Whoever shows or tells a figure of a dataset takes it from here.
 */
import { type Answers, type ColumnCells, decide, MOST_LABELS, openColumn } from './columns.ts';
import {
  type Form,
  isCode,
  isEmpty,
  type Kind,
  type Mark,
  readFigure,
  readTime,
  remembered,
  written,
} from './notation.ts';

export interface ColumnSummary extends Form {
  readonly name: string;
  /** Of its figures, at most; of durations 1 where they have seconds. */
  readonly decimals: number;
  /** How many cells hold a figure; of texts, how many are filled. */
  readonly count: number;
  /** Null where nobody adds them up, as with percentages and numbers of orders. */
  readonly sum: number | null;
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
    /** For each of the columns the sum; null where there is none. */
    readonly sums: readonly (number | null)[];
  }[];
}

export interface Summary {
  /** Without rows of totals. */
  readonly rowCount: number;
  readonly columns: readonly ColumnSummary[];
  readonly groupings: readonly Grouping[];
  /** What one has to know beside the figures. */
  readonly notes: readonly string[];
}

/** What the rows of the keys of a table say, cell by cell as text. */
export type Cells = readonly string[];

/** Looks at each row once, to learn how the figures are written. */
export function openSurvey(columns: readonly string[]) {
  const cells = columns.map((name, at) => openColumn(name, at === 0));
  let rowCount = 0;
  let longer = 0;
  return {
    columns,
    /** Rows in which something stands to the right of the table. */
    get longer() {
      return longer;
    },
    get rowCount() {
      return rowCount;
    },
    row(row: Cells): void {
      rowCount++;
      if (row.length > cells.length && row.slice(cells.length).some(Boolean)) longer++;
      for (const [at, column] of cells.entries()) column.take(row[at] ?? '');
    },
    /** Whether there is anything to add up. */
    hasFigures: () => cells.some((column) => !/text|number/.test(column.look(false))),
    decide: (delimiter: string, answers: Answers) => decide(cells, delimiter, answers),
    cells,
  };
}
export type Survey = ReturnType<typeof openSurvey>;

const TOTAL =
  '(?:(?:grand|sub|sous|general)[ -]?)?totals?(?: général| general)?|(?:gesamt|end|zwischen|total)?summen?|gesamt(?:ergebnis)?|insgesamt|ergebnis|sum|somme|suma|totale|totaal|итого|общий итог|всего|toplam|razem|合计|总计|合計';
const AVERAGE = 'average|avg|mean|mittelwert|durchschnitt|ø|moyenne|promedio';
const IS_ALONE = new RegExp(`^(?:${TOTAL}|${AVERAGE})[\\s:.]*$`, 'iu');
const IS_WITH_MORE = new RegExp(`^(?:${TOTAL})(?!\\p{L})|\\s(?:${TOTAL})[\\s:.]*$`, 'iu');
/** "Total"; "Total June", unless a customer is named so; or anything else. */
const readName = remembered((cell) =>
  IS_ALONE.test(cell) ? 'total' : IS_WITH_MORE.test(cell) ? 'perhaps' : 'other',
);
const IS_AVERAGE = new RegExp(`^(?:${AVERAGE})`, 'iu');

const MOST_GROUPINGS = 4;

/** Adds up what the survey has understood; the rows come once more. */
export function openSummary(survey: Survey, delimiter: string, answers: Answers, notes: readonly string[]) {
  const { kinds, marks, examples, leftOut } = survey.decide(delimiter, answers);
  const columns = survey.cells.map((cells, at) => openSums(cells, kinds[at]!, marks[at]!));
  const isSummed = columns.map(({ isFigures }, at) => isFigures && !survey.cells[at]!.standsAlone());
  const groupings = labelColumns(survey.cells, kinds).map((at) => ({
    at,
    groups: new Map<string, Group>(),
    /** Under the label above where a cell is empty, as merged cells leave it. */
    merged: new Map<string, Group>(),
    above: '',
  }));
  const prices = openPrices(survey.cells, columns);
  let rowCount = 0;
  /** With rows of totals. */
  let taken = 0;
  /** Since the last row of totals. */
  let part = columns.map(() => 0);
  let partRows = 0;
  /** A row of totals has fewer names than any other. */
  let leastTexts = Number.POSITIVE_INFINITY;
  let valuesBefore: Values = [];
  /** Those that no word tells to be such. */
  const totals: string[] = [];
  /** What they say that is not the sum; above the rows that is known at the end alone. */
  const stated: { name: string; at: number; value: number; cell: string; sum: number | undefined }[] = [];
  const averages = new Set<number>();
  const odd = new Map<number, { count: number; cell: string }>();

  /** Whether a row adds up others; then it says what it has to say. */
  function isTotals(row: Cells, values: Values): boolean {
    const texts = row.filter((cell, at) => values[at] === undefined && !isEmpty(cell));
    const name = texts.find((cell) => readName(cell) !== 'other') ?? '';
    const isAlone = name !== '' && name === texts[0] && readName(name) === 'total';
    const given = values.flatMap((value, at) => (value !== undefined && isSummed[at] ? { at, value } : []));
    // What is left at the end of a statement has a name like the other rows, and is their sum in each column.
    const isResult = ++taken === survey.rowCount && rowCount > 2 && given.length > 1;
    const isSparse = isResult || (texts.length < leastTexts && rowCount > 1);
    if (!name && !isSparse) return false;
    // Without a word for it, one row alone is no sum.
    const isPart = name !== '' || partRows > 1;
    const fitting = given.filter(({ at, value }) =>
      [columns[at]!.sum(), ...(isPart ? [part[at]!] : [])].some((sum) =>
        isSame(value, sum, row[at]!, columns[at]!.kind),
      ),
    );
    // Nothing is the sum of nothing in many a row.
    const hasSum = fitting.some(({ value }) => value !== 0);
    const isSum = hasSum && fitting.length === given.length;
    if (!isAlone && !(name && hasSum) && !(isSparse && isSum)) return false;
    if (!name) totals.push(texts[0] ?? '');
    if (IS_AVERAGE.test(name)) return true;
    for (const { at, value } of given.filter((one) => !fitting.includes(one))) {
      // Beside sums, what lies among its rows is their average.
      if (hasSum && columns[at]!.isWithin(value)) averages.add(at);
      else
        stated.push({
          name: texts[0] ?? '',
          at,
          value,
          cell: row[at]!,
          sum: partRows ? part[at] : undefined,
        });
    }
    part = columns.map(() => 0);
    partRows = 0;
    return true;
  }

  function row(cells: Cells): void {
    const values = columns.map((column, at) => column.read(cells[at] ?? ''));
    if (isTotals(cells, values)) return;
    // A heading within the table, or what was printed below it.
    const isBare =
      columns.length > 2 && isSummed.includes(true) && !values.some((value) => value !== undefined);
    if (isBare && cells.filter((cell) => !isEmpty(cell)).length < 2) return;
    rowCount++;
    partRows++;
    leastTexts = Math.min(
      leastTexts,
      cells.filter((cell, at) => values[at] === undefined && !isEmpty(cell)).length,
    );
    for (const [at, value] of values.entries()) {
      if (value !== undefined) {
        columns[at]!.add(value);
        part[at]! += value;
      } else if (columns[at]!.isFigures && !isEmpty(cells[at] ?? '')) {
        const known = odd.get(at);
        odd.set(at, { count: (known?.count ?? 0) + 1, cell: known?.cell ?? cells[at]! });
      } else if (!isEmpty(cells[at] ?? '')) columns[at]!.add(undefined);
    }
    for (const grouping of groupings) {
      const { at, groups, merged } = grouping;
      const label = isEmpty(cells[at] ?? '') ? '' : cells[at]!;
      addTo(groups, label, values);
      if (at) continue;
      grouping.above = label || grouping.above;
      addTo(merged, grouping.above, values);
    }
    for (const [at, column] of columns.entries()) column.follow(at, values, valuesBefore);
    prices.follow(values);
    valuesBefore = values;
  }

  function end(): Summary {
    const money = survey.cells.findIndex(hasCurrencies);
    const found = prices.end();
    const ended = columns.map((column, at) => column.end(found.has(at) || averages.has(at)));
    /** Francs and euros have no sum. */
    const isMixed = ({ kind }: ColumnSummary) => money >= 0 && kind === 'amount';
    const byLabel = groupings.map(({ at, groups, merged }) => {
      const all = [...(isMerged(groups) ? merged : groups)];
      // What is no sum can only be told where each label has one row.
      const isByRow = all.every(([, { rowCount }]) => rowCount === 1);
      const isTold = ended.map(
        (column) => isByRow || (column.sum !== null && (at === money || !isMixed(column))),
      );
      return {
        column: columns[at]!.name,
        groups: all.map(([label, group]) => ({
          label: label || `No ${columns[at]!.name}`,
          rowCount: group.rowCount,
          sums: group.sums.map((sum, place) =>
            sum === null || !isTold[place] ? null : columns[place]!.round(sum),
          ),
        })),
      };
    });
    const show = (value: number, at: number) => written(value, columns[at]!);
    const nameOf = (at: number) => columns[at]!.name;
    const levels = ended.filter(({ least, sum, sign }) => least !== null && sum === null && !sign);
    const alone = [...leftOut, ...levels.map(({ name }) => name)];
    const isWrong = ({ at }: { at: number }) => ended[at]!.sum !== null;
    const wrong = stated.filter(isWrong).map(({ name, at, value, cell, sum }) => {
      const found = sum ?? columns[at]!.sum();
      return isSame(value, found, cell, columns[at]!.kind)
        ? ''
        : `"${name}" says ${show(value, at)} for ${nameOf(at)}, the rows add up to ${show(found, at)}.`;
    });
    return {
      rowCount,
      columns: ended.map((column) => (isMixed(column) ? { ...column, sum: null } : column)),
      groupings: byLabel,
      notes: [
        ...notes,
        ...examples,
        totalsNote(totals),
        ...wrong,
        ...[...odd].map(
          ([at, { count, cell }]) =>
            `${nameOf(at)}: ${count === 1 ? '1 cell' : `${count.toLocaleString()} cells`} without a figure ("${cell.slice(0, 40)}").`,
        ),
        money < 0
          ? ''
          : `${[...survey.cells[money]!.labels].join(', ')}: amounts are added up for each alone.`,
        alone.length ? `Not added up: ${alone.join(', ')}`.replace(/\.?$/, '.') : '',
      ].filter(Boolean),
    };
  }

  return { row, end };
}

/** What the cells of a row say; undefined where that is no figure. */
type Values = readonly (number | undefined)[];

interface Group {
  rowCount: number;
  sums: (number | null)[];
}

function addTo(groups: Map<string, Group>, label: string, values: Values): void {
  let group = groups.get(label);
  if (!group) groups.set(label, (group = { rowCount: 0, sums: values.map(() => null) }));
  group.rowCount++;
  for (const [at, value] of values.entries()) {
    if (value !== undefined) group.sums[at] = (group.sums[at] ?? 0) + value;
  }
}

/** Each label stands once, and below most of them others have none. */
const isMerged = (groups: ReadonlyMap<string, Group>): boolean => {
  const { rowCount = 0 } = groups.get('') ?? {};
  const labels = groups.size - 1;
  return rowCount >= labels && [...groups].every(([label, group]) => !label || group.rowCount === 1);
};

function totalsNote(totals: readonly string[]): string {
  const [name] = totals;
  if (name === undefined) return '';
  if (totals.length > 1) return `${totals.length} rows are not counted: they sum up the others.`;
  return name
    ? `The row "${name}" is not counted: it sums up the others.`
    : 'A row without a name is not counted: it sums up the others.';
}

/** A total may be rounded to fewer decimals than what it adds up. */
function isSame(value: number, sum: number, cell: string, kind: Kind): boolean {
  const decimals = kind === 'duration' ? 0 : (readFigure(cell)?.decimals ?? 0);
  return Math.abs(value - sum) <= 0.5 * 10 ** -decimals + Math.abs(sum) * 1e-12;
}

/** What is longer is a remark: nobody looks for its sum. */
const LONGEST_LABEL = 80;

const hasCurrencies = ({ labels }: ColumnCells) => labels.size > 1 && [...labels].every(isCode);

/** Names first: what numbers things, or tells the time, only where there is nothing better. */
function labelColumns(columns: readonly ColumnCells[], kinds: readonly Kind[]): number[] {
  const usable = columns.flatMap(({ labels }, at) => {
    const isFew = labels.size > 0 && labels.size <= MOST_LABELS;
    const isName = isFew && [...labels].every((label) => label.length <= LONGEST_LABEL);
    return isName && !/amount|duration/.test(kinds[at]!) ? at : [];
  });
  const rank = (at: number) =>
    hasCurrencies(columns[at]!)
      ? -1
      : (columns[at]!.labels.size > 1 ? 0 : 2) + (kinds[at] === 'text' ? 0 : 1);
  return usable.sort((a, b) => rank(a) - rank(b) || a - b).slice(0, MOST_GROUPINGS);
}

function openSums({ name, figures, times, units, standsAlone }: ColumnCells, kind: Kind, mark: Mark) {
  const isFigures = kind === 'amount' || kind === 'duration';
  const decimals =
    kind === 'duration' ? Number(times.hasSeconds) : Math.max(figures.decimals, figures.open[mark] ? 3 : 0);
  let count = 0;
  let sum = 0;
  let least = Number.POSITIVE_INFINITY;
  let greatest = Number.NEGATIVE_INFINITY;
  /** What an account or a meter says: each figure is the one before and the amount beside it, or upwards. */
  let isLevel = kind === 'amount';
  let isUpwards = isLevel;
  let steps = 0;
  const round = (value: number) =>
    decimals > 15 ? value : Number(value.toFixed(kind === 'duration' ? 0 : decimals));
  return {
    name,
    kind,
    decimals,
    isFigures,
    round,
    read: (cell: string): number | undefined => {
      if (!isFigures || isEmpty(cell)) return undefined;
      return kind === 'duration' ? readTime(cell)?.seconds : readFigure(cell)?.value[mark];
    },
    add(value: number | undefined): void {
      count++;
      if (value === undefined) return;
      sum += value;
      least = Math.min(least, value);
      greatest = Math.max(greatest, value);
    },
    sum: () => sum,
    isWithin: (value: number) => least < value && value < greatest,
    follow(at: number, values: Values, before: Values): void {
      if (!(isLevel || isUpwards) || !before.length) return;
      const change = Math.abs((values[at] ?? Number.NaN) - (before[at] ?? Number.NaN));
      const isBeside = (row: Values) =>
        change === 0 ||
        row.some((value, other) => other !== at && Math.abs(Math.abs(value ?? 0) - change) < 1e-6);
      isLevel &&= isBeside(values);
      isUpwards &&= isBeside(before);
      // Smaller ones meet by chance.
      if (change >= 10) steps++;
    },
    end(isPrice: boolean): ColumnSummary {
      const isKnown = isFigures && count > 0;
      const isSummed = isKnown && !isPrice && !((isLevel || isUpwards) && steps > 2) && !standsAlone();
      return {
        name,
        kind,
        decimals,
        sign: units.size === 1 && units.has('%') ? '%' : '',
        count,
        sum: isSummed ? round(sum) : null,
        least: isKnown ? least : null,
        greatest: isKnown ? greatest : null,
      };
    },
  };
}

/** Finds what one piece costs or weighs: times a count it is, in each row, what a later column says. */
function openPrices(cells: readonly ColumnCells[], columns: readonly Pick<Form, 'kind' | 'decimals'>[]) {
  const amounts = columns.flatMap(({ kind }, at) => (kind === 'amount' ? at : []));
  // Twelve months of a salary in every row make no price of it.
  const counts = amounts.filter((at) => !columns[at]!.decimals && cells[at]!.labels.size > 3);
  const parted = amounts.filter((at) => columns[at]!.decimals);
  const half = columns.map(({ decimals }) => 0.5 * 10 ** -decimals);
  type Product = readonly [count: number, price: number, total: number];
  const fits = (values: Values, [count, price, total]: Product) => {
    const pieces = values[count] ?? Number.NaN;
    const difference = pieces * (values[price] ?? Number.NaN) - (values[total] ?? Number.NaN);
    return Math.abs(difference) <= half[price]! * Math.abs(pieces) + half[total]!;
  };
  let products: readonly Product[] | undefined;
  return {
    follow(values: Values): void {
      products =
        products?.filter((product) => fits(values, product)) ??
        counts.flatMap((count) =>
          parted.flatMap((price) =>
            amounts.flatMap((total) =>
              total > price && fits(values, [count, price, total]) ? [[count, price, total] as const] : [],
            ),
          ),
        );
    },
    end: () => new Set(products?.map(([, price]) => price)),
  };
}

/** So many labels of a column are told. */
const MOST_TOLD = 60;

/** For whoever answers questions about a table: plain numbers, and durations as they are written. */
export function sumsToTell({ rowCount, columns, groupings, notes }: Summary): object {
  const tell = (value: number | null, column: ColumnSummary) =>
    value !== null && column.kind === 'duration' ? written(value, column) : value;
  const first = columns.findIndex(({ sum }) => sum !== null);
  const largest = (groups: Grouping['groups']) =>
    groups.toSorted((a, b) => (b.sums[first] ?? 0) - (a.sums[first] ?? 0)).slice(0, MOST_TOLD);
  return {
    row_count: rowCount,
    columns: columns.map((column) => ({
      name: column.name,
      filled_cells: column.count,
      ...(column.least !== null && {
        sum: tell(column.sum, column) ?? 'not a figure that adds up',
        least: tell(column.least, column),
        greatest: tell(column.greatest, column),
      }),
    })),
    sums_by_label: groupings.map(({ column, groups }) => ({
      column,
      labels: (groups.length > MOST_TOLD ? largest(groups) : groups).map(({ label, rowCount, sums }) => ({
        label,
        rows: rowCount,
        ...Object.fromEntries(
          sums.flatMap((sum, at) => (sum === null ? [] : [[columns[at]!.name, tell(sum, columns[at]!)]])),
        ),
      })),
      ...(groups.length > MOST_TOLD && { labels_not_sent: groups.length - MOST_TOLD }),
    })),
    notes,
  };
}
