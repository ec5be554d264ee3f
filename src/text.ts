/** Reading long texts: every search goes forward only, so that the time grows with the length, whatever the text is. */

/** Finds the next `sign`, asked for places that only go forward; infinity when there is none. */
export function finder(text: string, sign: string): (from: number) => number {
  let next = -1;
  return (from) => {
    if (next < from) next = text.indexOf(sign, from);
    if (next < 0) next = Number.POSITIVE_INFINITY;
    return next;
  };
}
