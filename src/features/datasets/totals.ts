/**
 * Which rows of a table are its own, and which sum up others: counted once more they would double each sum. A total stands
 * below its parts, or above them as in pivot tables. Its figures tell it, whatever it is called; where these are few or
 * wrong its name does, or that it has fewer names than the other rows.
 */
import { counted } from '../../text.ts';
import { AVERAGE } from './alone.ts';
import { type Form, isDate, isEmpty, readFigure, remembered, written } from './notation.ts';
import type { Nature } from './related.ts';
import {
  areAlike,
  digitsIn,
  type Groups,
  groupsAbove,
  isProof,
  isRest,
  type Row,
  type Sum,
  sumFor,
  sumOf,
} from './rows.ts';

const TOTAL =
  '(?:(?:grand|sub|sous|general)[ -]?)?totals?(?: général| general)?|(?:gesamt|end|zwischen|total)?summen?|gesamt(?:ergebnis)?|insgesamt|ergebnis|sum|somme|suma|totale|totaal|итого|общий итог|всего|toplam|razem|合计|总计|合計';
const IS_TOTAL = new RegExp(`^(?:${TOTAL})[\\s:.]*$`, 'iu');
const MAY_BE_TOTAL = new RegExp(
  `^(?:${TOTAL})(?!\\p{L})|(?:\\s(?:${TOTAL})|\\p{L}(?:summen?|total))[\\s:.]*$`,
  'iu',
);
/** "Max" is somebody's name, too. */
const IS_MEASURE = new RegExp(`^(?:${AVERAGE}|maxim(?:um|alwert)|minim(?:um|alwert))[\\s:.]*$`, 'iu');
/** What an account begins and ends with is no booking. In a statement, with one name in each row, it has its place. */
const IS_BALANCE = /^(?:(?:opening|closing) balance|(?:anfangs|end)(?:saldo|bestand)|kontostand)[\s:.]*$/i;
/** "Total"; "Total June" and "Tagessumme", unless a customer is named so; or what the rows above have on average. */
const readName = remembered((cell) => {
  if (MAY_BE_TOTAL.test(cell)) return IS_TOTAL.test(cell) ? 'total' : 'perhaps';
  return IS_MEASURE.test(cell) ? 'measure' : '';
});

interface Column extends Form {
  readonly name: string;
  /** Somebody may want its sum. */
  readonly isSummed: boolean;
  /** What its figures are multiples of. */
  readonly unit: number;
  read(cell: string): number | undefined;
}

/** So far above a row others may be that it sums up by themselves. */
const MOST_NEAR = 500;

/** `isWanted`: whether the person has what is left out counted all the same. */
export function findTotals(
  columns: readonly Column[],
  table: readonly (readonly string[])[],
  isWanted: (what: string) => boolean | undefined,
) {
  const summed = columns.flatMap(({ isSummed }, at) => (isSummed ? at : []));
  const steps = columns.map(({ decimals }) => 10 ** -decimals);
  const units = columns.map(({ unit }) => unit);
  const isLong = table.length > 2 * MOST_NEAR;
  let rowCount = 0;
  /** A row of totals has fewer names than any other. */
  let leastTexts = Number.POSITIVE_INFINITY;
  /** Rows that no total has taken up yet. */
  let siblings: Row[] = [];
  /** So many digits tell that rows are what others leave. */
  let restProof = 0;
  /** Totals that no word tells to be such. */
  const nameless: string[] = [];
  /** What totals say that is not the sum; above the rows that is known at the end alone. */
  const stated: { row: Row; at: number; sum: number | undefined }[] = [];
  /** Whether the total of a column is its sum. Where others have one and it has none, nobody adds it up. */
  const natures = new Map<number, Nature>();

  /** Whether a row sums up others. Then it takes their place among its siblings. */
  function isTotal(row: Row): boolean {
    const { texts, values } = row;
    const name = readName(texts[0] ?? '');
    if (name === 'measure') return true;
    if (columns.length > summed.length + 1 && texts.some((text) => IS_BALANCE.test(text))) return true;
    const given = summed.filter((at) => values[at] !== undefined);
    if (!given.length) return name === 'total' && summed.length > 0;
    const isNamed = texts.some((text) => /total|perhaps/.test(readName(text)));
    // The rows of a long list are alike.
    if (isLong && !isNamed && texts.length >= leastTexts) return false;

    const sum = sumFor(row, siblings, given);
    if (!sum && isProof(row, given) && isRest(row, siblings, given)) {
      restProof += digitsIn(row, given);
      return false;
    }
    // The same once more: what stands between the two are parts of it.
    const isRepeated = siblings.some((one) => !one.isOwn && areAlike(one, row, given));
    if (isNamed && isRepeated) return true;
    if (name !== 'total' && !(sum && isEvident(row, sum, isNamed))) return false;

    const found = sum?.totals.filter(({ isOwn }) => isOwn) ?? [];
    for (const total of found) total.isOwn = false;
    for (const total of isNamed ? found : [...found, row]) nameless.push(total.texts[0] ?? '');
    if (sum) for (const at of summed) if (!given.includes(at) && !natures.has(at)) natures.set(at, 'alone');
    for (const at of sum?.averages ?? []) natures.set(at, 'alone');
    for (const at of sum?.sums ?? []) natures.set(at, 'part');
    const last = siblings.findLastIndex(({ isOwn }) => !isOwn) + 1;
    const parts = sum?.parts ?? siblings.slice(last < siblings.length ? last : 0);
    for (const at of sum?.others ?? given)
      stated.push({ row, at, sum: parts.length ? sumOf(parts, at) : undefined });
    if (parts.length) siblings = [...siblings.slice(0, -parts.length), row];
    return true;
  }

  /** Where no word says it alone. */
  function isEvident(row: Row, { parts, sums, others }: Sum, isNamed: boolean): boolean {
    /** It begins where another one ends. */
    const isGroup = !siblings[siblings.length - parts.length - 1]?.isOwn;
    if (isNamed) return isGroup || parts.length > 1;
    const isSparse = row.texts.length < leastTexts;
    // One row alone is summed up by what says nothing else.
    const isMarked =
      parts.length > 1
        ? isSparse || isProof(row, sums)
        : isSparse && row.texts.every((text) => parts[0]!.texts.includes(text));
    return isGroup && !others.length && isMarked;
  }

  /** Rows far above are known by their sum alone. */
  function joinFirst(): void {
    const far = siblings.splice(0, siblings.length - MOST_NEAR);
    const last = far.findLastIndex(({ isOwn }) => !isOwn) + 1;
    for (const rows of [far.slice(last), far.slice(0, last)]) {
      const values = columns.map((_, at) => sumOf(rows, at));
      if (rows.length) siblings.unshift({ ...rows.at(-1)!, values });
    }
  }

  /** The sum of all, and what stands below it: parts of it, or taxes and what it makes with them. */
  function endOf(rows: readonly Row[]): readonly Row[] {
    const filledIn = ({ texts, values }: Row) =>
      texts.length + values.filter((value) => value !== undefined).length;
    const first = rows.findIndex(({ isOwn, values }) => !isOwn && values.some(Boolean));
    const least = rows
      .slice(0, first)
      .reduce((least, row) => Math.min(least, filledIn(row)), Number.POSITIVE_INFINITY);
    const after = rows.slice(first).filter(({ isOwn }, at) => !at || isOwn);
    if (first > 0 && after.every((row) => filledIn(row) < least)) return after;
    const [total, ...below] = siblings;
    if (!total || total.isOwn || !rows.includes(total)) return [];
    // Where one with more names follows, or with a date, the table goes on.
    const goesOn = ({ texts, isOwn }: Row) =>
      !isOwn || texts.length > total.texts.length || (texts.some(isDate) && !total.texts.some(isDate));
    return below.some(goesOn) ? [] : siblings;
  }

  function groupsIn(rows: readonly Row[]): Groups | undefined {
    // The rows of one booking are no groups: they begin alike, and are as full.
    const [first, second] = rows;
    if (!second || (first!.texts[0] === second.texts[0] && first!.texts.length >= second.texts.length))
      return undefined;
    // Not every column adds up: beside amounts there may be numbers of customers.
    for (const places of [summed, ...summed.map((at) => [at])]) {
      const given = rows.filter(({ values }) => places.some((at) => values[at]));
      const groups = groupsAbove(given, places);
      if (groups) return groups;
    }
    return undefined;
  }

  function notes(isTold: (at: number) => boolean): string[] {
    const wrong = stated.flatMap(({ row, at, sum = sumOf(own, at) }) => {
      const column = columns[at]!;
      // A total may be rounded to fewer decimals than what it adds up.
      const decimals = Math.min(column.decimals, readFigure(row.cells[at]!)?.decimals ?? 0);
      const isSum = Math.abs(row.values[at]! - sum) <= 0.5 * 10 ** -decimals + Math.abs(sum) * 1e-12;
      const [said, right] = [row.values[at]!, sum].map((one) => written(one, column));
      return !isTold(at) || isSum
        ? []
        : `"${row.texts[0] ?? ''}" says ${said} for ${column.name}, the rows add up to ${right}.`;
    });
    return [...leftOut(nameless), ...wrong];
  }

  const rows = table.map((cells): Row => {
    const values = columns.map((column, at) => column.read(cells[at] ?? ''));
    const isShare = (cell: string, at: number) => columns[at]?.kind === 'amount' && readFigure(cell);
    const texts = cells.filter(
      (cell, at) => values[at] === undefined && !isEmpty(cell) && !isShare(cell, at),
    );
    const row = { cells, values, steps, units, texts, isOwn: true };
    const hasFigures = values.some((value) => value !== undefined);
    const isHeading = !hasFigures && columns.length > 2 && summed.length > 0 && texts.length < 2;
    row.isOwn = !isTotal(row) && !isHeading;
    if (row.isOwn) {
      rowCount++;
      leastTexts = Math.min(leastTexts, texts.length);
      if (hasFigures) siblings.push(row);
    }
    if (siblings.length > 2 * MOST_NEAR) joinFirst();
    return row;
  });
  const groups = isLong ? undefined : groupsIn(rows);
  const isStatement = !groups && restProof > 4 + rowCount / 4;
  if (groups?.total) groups.total.isOwn = false;
  if (isStatement) for (const row of rows) row.isOwn ||= row.values.some((value) => value !== undefined);
  const end = groups || isStatement ? [] : endOf(rows);
  const left = groups
    ? rows.filter((row) => row !== groups.total && !groups.own.includes(row))
    : end.slice(1);
  const which = groups ? 'that are parts or sums of others' : `below ${namesOf(end)}`;
  const what = left.length ? `${counted(left.length, 'row')} ${which}` : '';
  if (!isWanted(what)) {
    for (const row of left) row.isOwn = false;
    for (const row of groups?.own ?? []) row.isOwn = true;
  }
  const own = rows.filter(({ isOwn }) => isOwn);
  return { own, left: what, natures, isStatement, notes: groups || isStatement ? () => [] : notes };
}

/** "Total" (Rice, Soap, Oil, …) */
function namesOf(rows: readonly Row[]): string {
  const [total, ...names] = rows.map(({ texts }) => texts[0] ?? '');
  return `"${total}" (${names.slice(0, 3).join(', ')}${names.length > 3 ? ', …' : ''})`;
}

function leftOut(names: readonly string[]): string[] {
  if (names.length > 1) return [`${names.length} rows are not counted: they sum up the others.`];
  return names.map((name) => {
    const row = name ? `The row "${name}"` : 'A row without a name';
    return `${row} is not counted: it sums up the others.`;
  });
}
