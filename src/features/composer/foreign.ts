/** Where a prompt has what the person has not written themselves. It is kept with the prompt. */
export type Foreign = readonly (readonly [start: number, end: number])[];

export const readForeign = (kept: unknown): Foreign =>
  (Array.isArray(kept) ? kept : []).flatMap((place: unknown) => {
    const [start, end] = Array.isArray(place) ? place.map(Number) : [];
    return start! < end! ? [[start!, end!] as const] : [];
  });
