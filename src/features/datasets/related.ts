/**
 * What columns make of each other in all rows: net amounts and taxes make gross ones, counts times prices amounts. So whatever
 * their headings say, it tells which of them have sums: parts of a sum do, and of a product all but the price or rate.
 */
import type { Form } from './notation.ts';
import type { Row } from './rows.ts';

export interface Column extends Form {
  /** Different cells, of which a few suffice. */
  readonly labels: ReadonlySet<string>;
  /** Its heading names no price, rate or the like. */
  readonly isSummed: boolean;
}

interface Relation {
  readonly whole: number;
  readonly parts: readonly number[];
  readonly make: (figures: readonly number[]) => number;
}

const sum = (figures: readonly number[]) => figures.reduce((all, figure) => all + figure, 0);
const product = ([one = 0, other = 0]: readonly number[]) => one * other;
const share = (figures: readonly number[]) => product(figures) / 100;

/** More columns are days or months beside each other. */
const MOST_RELATED = 40;

/** What others make together is the figure to look at first. What stands alone has no sum. */
export type Nature = 'whole' | 'part' | 'alone';

/** Those that tell nothing about each other are left out. */
export function relate(columns: readonly Column[], rows: readonly Row[]): Map<number, Nature> {
  const filledIn = ({ values }: Row) => values.filter(Boolean).length;
  const fullest = rows.reduce((best, row) => (filledIn(row) > filledIn(best) ? row : best), rows[0]!);
  const places = columns.flatMap((_, at) => (fullest?.values[at] ? at : [])).slice(0, MOST_RELATED);

  /** How many digits of a row it tells; undefined where it does not hold. */
  function digitsOf({ values }: Row, { whole, parts, make }: Relation): number | undefined {
    const figures = parts.map((at) => values[at] ?? 0);
    const made = make(figures);
    // What was rounded moves the result. Counts are whole by themselves.
    const moved = parts.map((at, part) => {
      const { decimals } = columns[at]!;
      return decimals ? make(figures.with(part, figures[part]! + 0.5 * 10 ** -decimals)) - made : 0;
    });
    const room = moved.reduce((all, one) => all + Math.abs(one), 0.5 * 10 ** -columns[whole]!.decimals);
    if (Math.abs((values[whole] ?? 0) - made) > room * 1.0001) return undefined;
    return figures.includes(made) ? 0 : Math.max(0, Math.log10(Math.abs(made) / room / 2));
  }

  function isProven(relation: Relation): boolean {
    let proof = 0;
    // One row in fifty somebody may have corrected by hand.
    let rest = rows.length / 50;
    for (const row of rows) {
      const digits = digitsOf(row, relation);
      if (digits === undefined && --rest < 0) return false;
      proof += digits ?? 0;
    }
    // The more columns are tried, the more agree by chance.
    return proof > 2.5 + 3 * Math.log10(places.length);
  }

  const pairs = places.flatMap((one, at) => places.slice(at + 1).map((other) => [one, other]));
  const runs = places.flatMap((_, at) =>
    places.slice(at + 3).map((_, end) => places.slice(at, at + end + 3)),
  );
  const related = (all: readonly (readonly number[])[], make: Relation['make']) =>
    all.flatMap((parts) =>
      places
        .filter((whole) => !parts.includes(whole))
        .map((whole) => ({ whole, parts, make }))
        .filter((relation) => digitsOf(fullest!, relation) !== undefined && isProven(relation)),
    );
  const natures = new Map<number, Nature>();
  const hasSum = (at: number) => /whole|part/.test(natures.get(at) ?? '');
  const sums = related([...pairs, ...runs], sum);
  const products = [product, share].flatMap((make) => related(pairs, make));
  for (const { whole } of [...sums, ...products]) natures.set(whole, 'whole');
  for (const { parts } of sums) for (const at of parts) natures.set(at, 'part');
  for (const relation of products) {
    const rate = rateIn(relation);
    const base = rate === undefined ? undefined : relation.parts.find((at) => at !== rate);
    // What share of a price is taken is a price again.
    if (base !== undefined && natures.get(base) === 'alone') natures.set(relation.whole, 'alone');
    for (const at of relation.parts) if (!natures.has(at)) natures.set(at, at === base ? 'part' : 'alone');
  }
  return natures;

  /** Which of two factors is the price or the rate. Where the signs for it tell different things, nobody knows. */
  function rateIn({ whole, parts, make }: Relation): number | undefined {
    const [one = 0, other = 0] = parts;
    if (hasSum(one) || hasSum(other)) return hasSum(one) ? other : one;
    const [first, second] = [columns[one]!, columns[other]!];
    if (first.isSummed !== second.isSummed) return first.isSummed ? other : one;
    if (first.labels.size === 1 || second.labels.size === 1) return first.labels.size === 1 ? one : other;
    if (make === share) {
      const most = (at: number) => rows.reduce((most, { values }) => Math.max(most, values[at] ?? 0), 0);
      return most(one) < most(other) ? one : other;
    }
    // Pieces are counted, and prices have cents.
    if (!first.decimals && second.decimals > 1) return other;
    if (!second.decimals && first.decimals > 1) return one;
    const near = Math.abs(whole - one) < Math.abs(whole - other) ? one : other;
    const far = near === one ? other : one;
    return columns[near]!.labels.size <= columns[far]!.labels.size ? near : undefined;
  }
}
