/**
 * Which rows of a table sum up others, as their figures alone tell: whatever they are called, groups have their sums above
 * their parts, as in pivot tables and balance sheets, or below them. Counted once more they would double each figure.
 */
import { digitsOf, type Values } from './alone.ts';

/** Groups within groups within groups, and the total of all. */
const DEEPEST = 4;
export interface Outline {
  /** Each sum stands below its parts; those are the rows of the table. Else the groups are. */
  readonly isBelow: boolean;
  /** By their places. */
  readonly own: ReadonlySet<number>;
  readonly totals: ReadonlySet<number>;
}

/**
 * `steps`: for each figure what rounding may change. `proof`: so many digits agree by no chance. Undefined where the table
 * is no outline.
 */
export function outlineOf(
  rows: readonly Values[],
  steps: readonly number[],
  proof: number,
): Outline | undefined {
  // What has no figures is in nobody's way.
  const places = rows.flatMap((values, at) => (steps.some((_, place) => values[place]) ? at : []));
  const given = places.map((at) => steps.map((_, place) => rows[at]![place] ?? 0));
  const above = readGroups(given, steps, proof);
  const below = above ? undefined : readGroups(given.toReversed(), steps, proof);
  const found = above ? groupsIn(above) : below && partsIn(below);
  if (!found) return undefined;
  const real = (at: number) => places[above ? at : places.length - 1 - at]!;
  return {
    isBelow: !above,
    own: new Set(found.own.map(real)),
    totals: new Set(found.totals.map(real)),
  };
}

type Sum = readonly number[];

/** Where the parts of each row end, on each level; a row without parts ends right below itself. */
interface Groups {
  readonly ends: readonly (readonly number[])[];
  readonly depth: number;
  readonly tops: readonly number[];
  /** The last row sums up all tops. */
  readonly total: number | undefined;
}

const between = (ends: readonly number[], from: number, to: number): number[] => {
  const places: number[] = [];
  for (let at = from; at < to; at = ends[at]!) places.push(at);
  return places;
};

function readGroups(rows: readonly Sum[], steps: Sum, leastProof: number): Groups | undefined {
  function isSum(at: number, sum: Sum): boolean {
    // The first figure rules most of them out.
    for (let place = 0; place < steps.length; place++) {
      if (Math.abs(rows[at]![place]! - sum[place]!) >= steps[place]!) return false;
    }
    return true;
  }
  const sumOf = (places: readonly number[]) =>
    steps.map((_, place) => places.reduce((sum, at) => sum + rows[at]![place]!, 0));

  /** `inner`: where the parts of each part end. */
  function endOf(at: number, inner: readonly number[]): number {
    const sum = steps.map(() => 0);
    for (let next = at + 1; next < rows.length; ) {
      for (const place of sum.keys()) sum[place]! += rows[next]![place]!;
      next = inner[next]!;
      if (isSum(at, sum)) return next;
    }
    return at + 1;
  }

  const ends = [rows.map((_, at) => at + 1)];
  for (const inner of ends) {
    const outer = rows.map((_, at) => endOf(at, inner));
    if (ends.length <= DEEPEST && outer.some((end, at) => end > inner[at]!)) ends.push(outer);
  }
  const all = ends.map((each) => between(each, 0, rows.length));
  const depth = all.reduce((best, places, at) => (places.length < all[best]!.length ? at : best), 0);
  const isGroup = (at: number) => ends[depth]![at]! > at + 1;
  const last = all[depth]!.at(-1)!;
  const others = all[depth]!.slice(0, -1);
  const hasTotal = others.length > 0 && !isGroup(last) && isSum(last, sumOf(others));
  const tops = hasTotal ? others : all[depth]!;
  // Where some have no parts, the total tells that these are the groups.
  if (!depth || (!hasTotal && !tops.every(isGroup))) return undefined;
  let proof = hasTotal ? digitsIn(rows[last]!) : 0;
  const prove = (at: number, level: number): void => {
    const parts = level ? between(ends[level - 1]!, at + 1, ends[level]![at]!) : [];
    if (parts.length > 1) proof += digitsIn(rows[at]!);
    for (const part of parts) prove(part, level - 1);
  };
  for (const at of tops) prove(at, depth);
  return proof < leastProof ? undefined : { ends, depth, tops, total: hasTotal ? last : undefined };
}

/** Prices of few digits agree in many a list. */
function digitsIn(row: Sum): number {
  const count = row.map(digitsOf).join('').length;
  return count > 4 ? count : 0;
}

/** The highest level that has several rows. */
function groupsIn({ ends, depth, tops, total }: Groups) {
  // Sales alone are also costs and profit.
  if (total === undefined && tops.length < 2) return undefined;
  let own = tops;
  for (let level = depth; own.length === 1 && level; level--) {
    own = between(ends[level - 1]!, own[0]! + 1, ends[level]![own[0]!]!);
  }
  return { own, totals: total === undefined ? [] : [total] };
}

/** From the last row up: the rows that have no parts. */
function partsIn({ ends, depth, tops, total }: Groups) {
  // Above all there is no sum of what stands below.
  if (total !== undefined) return undefined;
  const own: number[] = [];
  const totals: number[] = [];
  const add = (at: number, level: number): void => {
    const end = ends[level]![at]!;
    (end > at + 1 ? totals : own).push(at);
    for (const part of end > at + 1 ? between(ends[level - 1]!, at + 1, end) : []) add(part, level - 1);
  };
  for (const at of tops) add(at, depth);
  return { own, totals };
}
