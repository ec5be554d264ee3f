/** In characters. */
const BEGINNING = 10_000;
/** In ms. */
const PATIENCE = 500;

/**
 * Whether a pattern gets through a long line while somebody waits, as its beginnings tell. From each sign one like ".*;" looks on to
 * the end: in a line of megabytes that takes hours, and nothing could stop it.
 */
export function endsSoon(pattern: RegExp, line: string): boolean {
  for (let length = BEGINNING; length < line.length; length *= 2) {
    const start = Date.now();
    line.slice(0, length).replace(pattern, '');
    if (Date.now() - start > PATIENCE) return false;
  }
  return true;
}
