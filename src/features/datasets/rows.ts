/** Which rows of a table add up to another one, as their figures alone tell. */
import type { Values } from './alone.ts';

export interface Row {
  readonly cells: readonly string[];
  readonly values: Values;
  /** In each column the least difference between two figures. */
  readonly steps: readonly number[];
  /** What all figures of a column are multiples of. */
  readonly units: readonly number[];
  /** What it says beside its figures. */
  readonly texts: readonly string[];
  /** It sums up no others, nor is it a heading. */
  isOwn: boolean;
}

/** What the last rows of a list add up to. */
export interface Sum {
  readonly parts: readonly Row[];
  /** Those of them that sum up the one above. */
  readonly totals: readonly Row[];
  /** The columns in which it is their sum, those in which it lies among them, and what is left. */
  readonly sums: readonly number[];
  readonly averages: readonly number[];
  readonly others: readonly number[];
}

/** Each of many parts may be rounded. */
const ROUNDED = 1.4;

/** Those that tell something: where all are multiples of 50, 1,200 has two. */
export const digitsIn = ({ values, units }: Row, places: readonly number[]): number =>
  places.reduce((count, at) => count + (values[at] ? Math.log10(Math.abs(values[at]) / units[at]!) : 0), 0);

/** So many digits agree by no chance. */
const LEAST_PROOF = 3;
export const isProof = (row: Row, places: readonly number[]): boolean => digitsIn(row, places) > LEAST_PROOF;

export const sumOf = (rows: readonly Row[], at: number): number =>
  rows.reduce((sum, { values }) => sum + (values[at] ?? 0), 0);

export const areAlike = (one: Row, other: Row | undefined, places: readonly number[]): boolean =>
  other !== undefined && places.every((at) => one.values[at] === other.values[at]);

const isSame = ({ values, steps }: Row, at: number, sum: number, most: number): boolean =>
  Math.abs((values[at] ?? 0) - sum) <= most * steps[at]! + Math.abs(sum) * 1e-12;

/** The longest end of a list that adds up to a row, in most of its columns at least. */
export function sumFor(row: Row, list: readonly Row[], places: readonly number[]): Sum | undefined {
  const rounded = isProof(row, places) ? ROUNDED : 0.5;
  const all = row.values.map(() => 0);
  const once = row.values.map(() => 0);
  let hasTwins = false;
  let best = { from: 0, sums: [] as readonly number[], isOnce: false };
  for (let from = list.length - 1; from >= 0; from--) {
    const isTwin = areAlike(list[from]!, list[from + 1], places);
    hasTwins ||= isTwin;
    for (const at of places) {
      const value = list[from]!.values[at] ?? 0;
      all[at]! += value;
      if (!isTwin) once[at]! += value;
    }
    for (const sum of hasTwins ? [all, once] : [all]) {
      const sums = places.filter((at) => isSame(row, at, sum[at]!, rounded));
      // Nothing is the sum of nothing in many a row.
      if (sums.length >= best.sums.length && sums.some((at) => row.values[at]))
        best = { from, sums, isOnce: sum === once };
    }
  }
  const { from, sums, isOnce } = best;
  if (!sums.length) return undefined;
  const parts = list.slice(from);
  const isAmong = (at: number) =>
    parts.some(({ values }) => values[at]! < row.values[at]!) &&
    parts.some(({ values }) => values[at]! > row.values[at]!);
  const others = places.filter((at) => !sums.includes(at));
  return {
    parts,
    totals: isOnce ? parts.filter((part, at) => areAlike(part, parts[at - 1], places)) : [],
    sums,
    averages: others.filter(isAmong),
    others: others.filter((at) => !isAmong(at)),
  };
}

/** A profit is what the rows above it leave of an earlier one. */
export function isRest(row: Row, list: readonly Row[], places: readonly number[]): boolean {
  const below = row.values.map((value) => value ?? 0);
  return list.toReversed().some((one, at) => {
    const isWhole = at > 0 && places.every((place) => isSame(one, place, below[place]!, ROUNDED));
    for (const place of places) below[place]! += one.values[place] ?? 0;
    return isWhole;
  });
}

/** The highest groups of a table that are several, and a total below them. */
export interface Groups {
  readonly own: readonly Row[];
  readonly total?: Row | undefined;
}

/** Where groups stand above their parts, as in pivot tables. */
export function groupsAbove(rows: readonly Row[], places: readonly number[]): Groups | undefined {
  const groups = new Set<Row>();
  let tops: Row[] = [];
  for (const row of rows.toReversed()) {
    const sum = sumFor(row, tops, places);
    // Whether it sums up one row alone, or is just like it, tells what stands above the two.
    if (sum && sum.sums.length === places.length && sum.parts.length > 1) {
      tops = tops.slice(0, -sum.parts.length);
      groups.add(row);
    }
    tops.push(row);
  }
  const proof = [...groups].reduce((count, row) => count + digitsIn(row, places), 0);
  if (proof < LEAST_PROOF) return undefined;
  // Above the groups there may be their total.
  const below = tops.length === 1 ? groupsAbove(rows.slice(1), places) : undefined;
  if (below) return { own: below.own, total: tops[0] };
  const merged = tops.filter((row, at) => {
    const isPart = areAlike(row, tops[at + 1], places);
    if (isPart) groups.add(tops[at + 1]!);
    return !isPart;
  });
  for (const [total, ...own] of [tops, merged]) {
    const isTotal = !groups.has(total!) && places.every((at) => isSame(total!, at, sumOf(own, at), ROUNDED));
    const inner = rows.slice(1, -1);
    if (isTotal) return { total, own: own.length > 1 ? own : (groupsAbove(inner, places)?.own ?? inner) };
  }
  const isWhole = merged.length > 1 && merged.every((row) => groups.has(row));
  return isWhole ? { own: merged } : undefined;
}
