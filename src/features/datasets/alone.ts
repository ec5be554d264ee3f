/**
 * Columns that nobody adds up, since each figure stands for itself: what was measured or rated, the price of a piece,
 * the balance of an account. Their headings tell it, or the figures beside them.
 */
import { type Column, relate } from './related.ts';
import type { Row } from './rows.ts';

/** What the cells of a row say; undefined where that is no figure. */
export type Values = readonly (number | undefined)[];

export const AVERAGE = 'average|avg|mean|mittelwert|durchschnitt|ø|moyenne|promedio';
const IS_AVERAGE = new RegExp(`(?<!\\p{L})(?:${AVERAGE})`, 'iu');
/**
 * What headings plainly say. Of the others the figures tell it, and then the person, so nothing is gained by more words.
 * "VAT 20%" holds amounts, and "KW 12" is a week.
 */
const IS_MEASURE =
  /(?:temperature?|pressure|druck|speed|geschwindigkeit|availability|verfügbarkeit|zählerstand|stundenlohn|unit price|stückpreis)(?!\p{L})|(?<!\p{L})(?:ph|temp|oee|rate|age|priorit(?:y|ät)|reading|peak|max|mm|kw(?! ?\d))(?!\p{L})|(?<!\d\s?)%|pct|percent|prozent|°/iu;
/** "[V]", or what is said of each hour or kilogram: "U/min", "(ct/kWh)". */
const HAS_MEASURING_UNIT = /[[(](?:bar|v)[\])]|[[(\s][^\s/[\]()]{1,4}\/(?:s|min|h|kg|kwh)(?![\p{L}\d])/iu;

export function standsAlone({ name, units }: { name: string; units: ReadonlySet<string> }): boolean {
  const withUnits = [name, ...[...units].map((unit) => `(${unit})`)].join(' ');
  return [IS_MEASURE, HAS_MEASURING_UNIT, IS_AVERAGE].some((form) => form.test(withUnits));
}

/**
 * Headings of what is counted or paid. They only decide where the figures leave a doubt. What is counted stands in the plural:
 * "Defects", "Bestellungen".
 */
export const IS_AMOUNT =
  /amount|total|sum|cost|fee|revenue|scrap|downtime|duration|dauer|q(?:uanti)?ty|(?<!dis)count(?!r)|number of|weight|betrag|summe|gesamt|beitrag|gebühr|umsatz|menge|anzahl|stück|gewicht|fehler|ausschuss|montant|quantité|nombre|importe|cantidad|\p{L}{2}(?:[^\P{L}sui]s|en)(?!\p{L})|(?<!\p{L})(?:t|kg|l|h|m[3³]|[km]wh|pcs|stk|eur|chf|usd|[€$£]|(?<=.)min)(?!\p{L})/iu;

/** More different ones are counts. */
const MOST_RATES = 5;

/** Small figures that come again and again are rates, marks and levels; those that hardly differ were measured. */
export function mayStandAlone(
  { name, decimals }: Column & { readonly name: string },
  values: readonly number[],
): boolean {
  const least = values.reduce((one, other) => Math.min(one, other), Number.POSITIVE_INFINITY);
  const greatest = values.reduce((one, other) => Math.max(one, other), 0);
  if (least < 0 || greatest > 100 || IS_AMOUNT.test(name)) return false;
  const different = new Set(values).size;
  // 10.00 and 50.00 are money.
  const hasCents = decimals === 2 && different > 1;
  return (
    (values.length > 3 && different <= Math.min(MOST_RATES, values.length / 2) && !hasCents) ||
    (decimals > 0 && values.length > 2 && least > greatest / 2) ||
    (!decimals && greatest <= 10 && values.length > Math.max(3, greatest - least + 1))
  );
}

/** Whether columns have sums, as far as their figures tell. `money`: which names the currency, as each has a balance of its own. */
export function findNatures(columns: readonly Column[], rows: readonly Row[], money: number) {
  const amounts = columns.flatMap(({ kind }, at) => (kind === 'amount' ? at : []));
  const carried = amounts.flatMap((end) =>
    amounts.flatMap((start) => (areCarried(rows, end, start) ? [end, start] : [])),
  );
  const balances = amounts.filter(
    (at) => isBalance(rows, at, money, true) || isBalance(rows, at, money, false),
  );
  const natures = relate(columns, rows);
  for (const at of [...carried, ...balances]) natures.set(at, 'alone');
  return natures;
}

/** What an account or a meter says: the figure of the row before, and the amount beside it, or the other way up. */
function isBalance(rows: readonly Row[], at: number, money: number, isUpwards: boolean): boolean {
  const last = new Map<string | undefined, Values>();
  let steps = 0;
  for (const { cells, values } of rows) {
    const before = last.get(cells[money]);
    last.set(cells[money], values);
    if (!before) continue;
    const row = isUpwards ? before : values;
    const isBeside = (wanted: number) =>
      row.some((value, place) => place !== at && Math.abs(Math.abs(value ?? 0) - wanted) < 1e-6);
    // The next customer's begins with the first amount.
    if (row[at] && isBeside(Math.abs(row[at]))) continue;
    const change = Math.abs((values[at] ?? Number.NaN) - (before[at] ?? Number.NaN));
    if (change !== 0 && !isBeside(change)) return false;
    // Small whole ones meet by chance.
    if (change >= 10 || !Number.isInteger(change)) steps++;
  }
  return steps > 2;
}

/** What one row ends with the next begins with: both are what is there then. */
function areCarried(rows: readonly Row[], end: number, start: number): boolean {
  const isSame = ({ values }: Row, at: number) => !at || values[start] === rows[at - 1]!.values[end];
  // What never changes may be a price.
  const isStep = ({ values }: Row, at: number) => at > 0 && values[start] !== rows[at - 1]!.values[start];
  return end !== start && rows.every(isSame) && rows.filter(isStep).length > 1;
}
