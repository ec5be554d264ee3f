/** Which rows are a table's own: others add them up, and counted once more they would double each sum. */
import { AVERAGE, digitsOf, type Values } from './alone.ts';
import { type Form, isDate, isEmpty, readFigure, remembered, written } from './notation.ts';

const TOTAL =
  '(?:(?:grand|sub|sous|general)[ -]?)?totals?(?: général| general)?|(?:gesamt|end|zwischen|total)?summen?|gesamt(?:ergebnis)?|insgesamt|ergebnis|sum|somme|suma|totale|totaal|итого|общий итог|всего|toplam|razem|合计|总计|合計';
/** What sums nothing up, but the rows above it. "Max" is somebody's name, too. */
const OTHER = `${AVERAGE}|maxim(?:um|alwert)|minim(?:um|alwert)`;
const IS_ALONE = new RegExp(`^(?:${TOTAL}|${OTHER})[\\s:.]*$`, 'iu');
const IS_WITH_MORE = new RegExp(
  `^(?:${TOTAL})(?!\\p{L})|(?:\\s(?:${TOTAL})|\\p{L}(?:summen?|total))[\\s:.]*$`,
  'iu',
);
const IS_OTHER = new RegExp(`^(?:${OTHER})`, 'iu');
/** "Total"; "Total June" and "Tagessumme", unless a customer is named so; or anything else. */
const readName = remembered((cell) =>
  IS_ALONE.test(cell) ? 'total' : IS_WITH_MORE.test(cell) ? 'perhaps' : 'other',
);

interface Column extends Form {
  readonly name: string;
  /** Somebody may want its sum. */
  readonly isSummed: boolean;
  /** Of the table's own rows until now. */
  sum(): number;
  isWithin(value: number): boolean;
  /** Greater than any of them. */
  isAbove(value: number): boolean;
}

/** A row that sums up all above it. */
interface Closing {
  readonly values: Values;
  readonly texts: readonly string[];
  /** Where one with so many names follows, or with a date, the table goes on. */
  readonly fullRow: number;
  /** What the rows below it are called: they are parts of the sum, or what it makes with taxes. */
  readonly below: string[];
}

/** `mostRows`: so many will come, with those that are not the table's own. */
export function openTotals(columns: readonly Column[], mostRows: number) {
  const hasSums = columns.length > 2 && columns.some(({ isSummed }) => isSummed);
  let taken = 0;
  let rowCount = 0;
  /** Since the last row of totals. */
  let part = columns.map(() => 0);
  let partRows = 0;
  /** A row of totals has fewer names than any other. */
  let leastTexts = Number.POSITIVE_INFINITY;
  /** Those that no word tells to be such, and how many of each: one that adds up once does it again. */
  const nameless = new Map<string, number>();
  /** What they say that is not the sum; above the rows that is known at the end alone. */
  const stated: { name: string; at: number; value: number; cell: string; sum: number | undefined }[] = [];
  const averages = new Set<number>();
  const sums = new Set<number>();
  let closing: Closing | undefined;

  /** A total may be rounded to fewer decimals than what it adds up. */
  function isSame(value: number, sum: number, cell: string, { kind }: Form): boolean {
    const decimals = kind === 'duration' ? 0 : (readFigure(cell)?.decimals ?? 0);
    return Math.abs(value - sum) <= 0.5 * 10 ** -decimals + Math.abs(sum) * 1e-12;
  }

  /** Whether a row adds up others; then it says what it has to say. */
  function isTotals(
    row: readonly string[],
    values: Values,
    texts: readonly string[],
    isKnown: boolean | undefined,
  ): boolean {
    if (isKnown === false) return false;
    const name = texts.find((cell) => readName(cell) !== 'other' || nameless.has(cell)) ?? '';
    // Where nothing is added up, a result stands like any other row.
    const sumsUp = columns.some(({ isSummed }) => isSummed) || IS_OTHER.test(name);
    const isAlone = isKnown || (sumsUp && name !== '' && name === texts[0] && readName(name) === 'total');
    const given = values.flatMap((value, at) =>
      value !== undefined && columns[at]!.isSummed ? { at, value } : [],
    );
    // What is left at the end of a statement has a name like the other rows, and is their sum in each column.
    const isResult = taken === mostRows && rowCount > 2 && given.length > 1;
    // Whatever the row is called: so many digits agree by no chance.
    const isProven =
      rowCount > 2 &&
      given.every(({ at, value }) => columns[at]!.isAbove(value)) &&
      given.map(({ value }) => digitsOf(value)).join('').length > 4;
    // Without a word for it, only what says nothing else is the sum of one row alone.
    const leastRows = texts.length ? 2 : 1;
    const isSparse = isResult || isProven || (texts.length < leastTexts && rowCount >= leastRows);
    if (!isKnown && !name && !isSparse) return false;
    const isPart = isKnown || name !== '' || partRows >= leastRows;
    const others = given.filter(({ at, value }) => {
      const column = columns[at]!;
      const sums = isPart ? [column.sum(), part[at]!] : [column.sum()];
      return !sums.some((sum) => isSame(value, sum, row[at]!, column));
    });
    // Nothing is the sum of nothing in many a row.
    const hasSum = given.some((one) => one.value !== 0 && !others.includes(one));
    // Beside several sums there may be averages.
    const areSums =
      given.length > others.length + 1
        ? others.every(({ at, value }) => columns[at]!.isWithin(value))
        : !others.length;
    if (!isAlone && !(name && hasSum) && !(isSparse && hasSum && areSums)) return false;
    if (readName(name) === 'other') {
      const [label = ''] = texts;
      nameless.set(label, (nameless.get(label) ?? 0) + 1);
    }
    if (IS_OTHER.test(name)) return true;
    // The same once more: what stands between the two are parts of it.
    if (!isKnown && hasSum && !given.every(({ at, value }) => value === closing?.values[at])) {
      const isOfAll = given.some(
        ({ at, value }) => value && isSame(value, columns[at]!.sum(), row[at]!, columns[at]!),
      );
      closing = isOfAll
        ? { values, texts, fullRow: Math.max(leastTexts, texts.length + 1), below: [] }
        : undefined;
    }
    for (const one of given) if (one.value && !others.includes(one)) sums.add(one.at);
    for (const { at, value } of others) {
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

  return {
    /** `isKnown`: whether it is a row of totals, where somebody knows it. */
    isOwn(row: readonly string[], values: Values, isKnown?: boolean): boolean {
      taken++;
      const isShare = (cell: string, at: number) => columns[at]?.kind === 'amount' && readFigure(cell);
      const texts = row.filter(
        (cell, at) => values[at] === undefined && !isEmpty(cell) && !isShare(cell, at),
      );
      if (isTotals(row, values, texts, isKnown)) return false;
      // A heading within the table, or what was printed below it.
      if (hasSums && texts.length < 2 && values.every((value) => value === undefined)) return false;
      if (closing && (texts.length >= closing.fullRow || (texts.some(isDate) && !closing.texts.some(isDate))))
        closing = undefined;
      if (values.some((value) => value !== undefined)) closing?.below.push(texts[0] ?? '');
      rowCount++;
      partRows++;
      leastTexts = Math.min(leastTexts, texts.length);
      for (const [at, value] of values.entries()) part[at]! += value ?? 0;
      return true;
    },
    closing: () => closing,
    /** Columns whose total is the average, and those where it is the sum. */
    averages,
    sums,
    notes(isSummed: (at: number) => boolean): string[] {
      const wrong = stated.flatMap(({ name, at, value, cell, sum }) => {
        const column = columns[at]!;
        const found = sum ?? column.sum();
        const [said, right] = [value, found].map((one) => written(one, column));
        return !isSummed(at) || isSame(value, found, cell, column)
          ? []
          : `"${name}" says ${said} for ${column.name}, the rows add up to ${right}.`;
      });
      return [...leftOut(nameless), ...wrong];
    },
  };
}

function leftOut(rows: ReadonlyMap<string, number>): string[] {
  const [name] = rows.keys();
  if (name === undefined) return [];
  const count = [...rows.values()].reduce((sum, one) => sum + one);
  if (count > 1) return [`${count} rows are not counted: they sum up the others.`];
  const row = name ? `The row "${name}"` : 'A row without a name';
  return [`${row} is not counted: it sums up the others.`];
}
