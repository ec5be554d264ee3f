/** Vectors of unit length: those that lie near each other speak of the same thing. */

/** Brings an answer of the platform to unit length; what is no number counts as 0. */
export function toUnit(vector: readonly unknown[]): Float32Array {
  const unit = Float32Array.from(vector, (value) => Number(value) || 0);
  const length = Math.sqrt(unit.reduce((sum, value) => sum + value * value, 0)) || 1;
  return unit.map((value) => value / length);
}

/** The `most` of all that have a vector and are nearest to one, the nearest first, each with the cosine between the two. */
export const nearest = <T>(
  all: readonly T[],
  vectorOf: (one: T) => Float32Array | undefined,
  wanted: Float32Array,
  most: number,
): (readonly [T, score: number])[] =>
  all
    .flatMap((one) => {
      const vector = vectorOf(one);
      return vector ? [[one, cosine(vector, wanted)] as const] : [];
    })
    .sort(([, a], [, b]) => b - a)
    .slice(0, most);

function cosine(a: Float32Array, b: Float32Array): number {
  let sum = 0;
  for (let at = 0; at < a.length; at++) sum += a[at]! * b[at]!;
  return sum;
}
