/** Vectors of unit length, one behind the other: a search is one pass over them. */
export interface Vectors {
  /** How many numbers each has; 0 while there is none. */
  readonly size: number;
  readonly numbers: Float32Array<ArrayBuffer>;
}

export interface Near {
  /** Which vector it is. */
  readonly at: number;
  /** The cosine between the two: 1 at most. */
  readonly score: number;
}

/** The `most` vectors that count and are nearest to one of the same size, the nearest first; of equally near ones the first. */
export function nearest(
  { size, numbers }: Vectors,
  wanted: Float32Array,
  most: number,
  counts: (at: number) => boolean = () => true,
): Near[] {
  const best: Near[] = [];
  for (let at = 0, start = 0; start < numbers.length; at++, start += size) {
    let score = 0;
    for (let place = 0; place < size; place++) score += numbers[start + place]! * wanted[place]!;
    if ((best.length === most && score <= best[most - 1]!.score) || !counts(at)) continue;
    let rank = best.length;
    while (rank > 0 && best[rank - 1]!.score < score) rank -= 1;
    best.splice(rank, 0, { at, score });
    if (best.length > most) best.pop();
  }
  return best;
}

/** Brings an answer of the platform to unit length; what is no number counts as 0. */
export function toUnit(vector: readonly unknown[]): Float32Array {
  const unit = Float32Array.from(vector, (value) => Number(value) || 0);
  const length = Math.sqrt(unit.reduce((sum, value) => sum + value * value, 0)) || 1;
  return unit.map((value) => value / length);
}

export function joined(vectors: readonly Float32Array[]): Vectors {
  const size = vectors[0]?.length ?? 0;
  const numbers = new Float32Array(vectors.length * size);
  for (const [at, vector] of vectors.entries()) numbers.set(vector, at * size);
  return { size, numbers };
}
