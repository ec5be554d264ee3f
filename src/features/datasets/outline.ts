/**
 * Tables whose groups stand above their parts, as pivot tables and balance sheets have them: "North 27, Bolts 21, Nuts 6,
 * South 22, …". Whoever added up all rows would count each part once for itself and once for every group above it.
 */
import { digitsOf, type Values } from './alone.ts';

/** Groups within groups within groups. */
const DEEPEST = 3;
/** So many digits agree by no chance. */
const A_PROOF = 6;

/**
 * The places of the groups, and of a row that sums them up; those of the parts where one group holds all. Undefined where
 * the rows are no groups. `steps`: for each figure what rounding may change.
 */
export function groupsOf(rows: readonly Values[], steps: readonly number[]): ReadonlySet<number> | undefined {
  const isSum = (at: number, sum: readonly number[]) => {
    // The first figure rules most of them out.
    for (let place = 0; place < steps.length; place++) {
      if (Math.abs((rows[at]![place] ?? 0) - sum[place]!) >= steps[place]!) return false;
    }
    return true;
  };
  const none = steps.map(() => 0);
  const sumOf = (places: readonly number[]) =>
    steps.map((_, place) => places.reduce((sum, at) => sum + (rows[at]![place] ?? 0), 0));

  /** Where the parts of a row end, or right below it where it has none; `inner`: the same for each of them. */
  function endOf(at: number, inner: readonly number[]): number {
    if (isSum(at, none)) return at + 1;
    const sum = [...none];
    for (let next = at + 1; next < rows.length; ) {
      for (const place of sum.keys()) sum[place]! += rows[next]![place] ?? 0;
      next = inner[next]!;
      if (!isSum(at, sum)) continue;
      while (next < rows.length && isSum(next, none)) next++;
      return next;
    }
    return at + 1;
  }

  // A list and its total.
  if (rows.length > 1 && isSum(rows.length - 1, sumOf([...rows.keys()].slice(0, -1)))) return undefined;
  const ends = [rows.map((_, at) => at + 1)];
  for (const inner of ends) {
    const outer = rows.map((_, at) => endOf(at, inner));
    if (ends.length <= DEEPEST && outer.some((end, at) => end > inner[at]!)) ends.push(outer);
  }
  const between = (from: number, to: number, depth: number): number[] => {
    const places: number[] = [];
    for (let at = from; at < to; at = ends[depth]![at]!) places.push(at);
    return places;
  };
  const partsOf = (at: number, depth: number) => between(at + 1, ends[depth]![at]!, depth - 1);

  const all = ends.map((_, depth) => between(0, rows.length, depth));
  let depth = all.reduce((best, places, at) => (places.length < all[best]!.length ? at : best), 0);
  const isGroup = (at: number) => ends[depth]![at]! > at + 1;
  const total = all[depth]!.at(-1)!;
  const others = all[depth]!.slice(0, -1);
  const hasTotal = others.length > 0 && !isGroup(total) && isSum(total, sumOf(others));
  let groups = hasTotal ? others : all[depth]!;
  // Where some have no parts, the total tells that these are the groups. Sales alone are also costs and profit.
  if (!hasTotal && (groups.length < 2 || !groups.every(isGroup))) return undefined;
  const hasParts = (at: number) => partsOf(at, depth).filter((part) => !isSum(part, none)).length > 1;
  const proof = hasTotal ? [total] : groups.filter(hasParts);
  if (proof.flatMap((at) => rows[at]!.map((value) => digitsOf(value ?? 0))).join('').length < A_PROOF)
    return undefined;
  while (groups.length === 1 && depth) groups = partsOf(groups[0]!, depth--);
  return new Set(hasTotal ? [...groups, total] : groups);
}
