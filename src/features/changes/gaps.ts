/**
 * Models write "# ... existing code ..." where lines are to stay that they do not repeat. Written down as it is, that would take them
 * out of the file. Here they come back, as long as it is clear which are meant.
 */

const COMMENT = '(?:\\/[/*]|#|--|<!--|\\{\\/\\*|[;%*])';
/** Dots alone, or a comment that begins with them. `...rest` within code is none. */
export const LEFT_OUT = new RegExp(`^[^\\S\\n]*(?:${COMMENT}[^\\S\\n]*[([]?(?:\\.{3}|…).*|\\.{3}|…)$`, 'm');

/** "// ... existing code ..." is no comment for a file, also where nothing is left out. */
const STANDS_FOR_CODE =
  /^\s*(?:\/[/*]|#|--|<!--|\{\/\*)\s*(?:\.{3}|…).*\w.*(?:\.{3}|…)\s*(?:\*\/\}?|-->)?\s*$/;

const UNCLEAR =
  'The edit leaves out lines of the file ("..."), and it is not clear which ones. Please regenerate with all lines in full.';

/** The new text for what stands `there`, with the lines that it leaves out. */
export function withLeftOut(text: string, there: string): string {
  // Dots alone in the place of a text are the new one.
  if (!LEFT_OUT.test(text) || text.trim() === '...' || !there.trim()) return text;
  const [now, old] = [text, there].map((lines) => lines.split(/\r?\n/)) as [string[], string[]];
  const kept = linesKept(now, old);
  const result: string[] = [];
  for (let from = 0; from < now.length; ) {
    let to = from;
    while (!kept.has(to)) to++;
    const gone = old.slice(kept.get(from - 1)! + 1, kept.get(to));
    const put = now.slice(from, to);
    const dots = put.flatMap((line, at) => (LEFT_OUT.test(line) ? from + at : []));
    const isBody = dots.length > 0 && dots.every((at) => isBodyAt(now, at));
    if (isBody && !gone.every((line) => HOLDS_NO_CODE.test(line))) throw new Error(UNCLEAR);
    result.push(...(isBody ? put : withGone(put, gone)), ...now.slice(to, to + 1));
    from = to + 1;
  }
  return result.join('\n');
}

/** The lines of a text that stand in another one, by their places: each where it must be, as it or one beside it stands there once. */
function linesKept(now: readonly string[], old: readonly string[]): ReadonlyMap<number, number> {
  const [to, from] = [now, old].map((lines) => lines.map((line) => line.trim())) as [string[], string[]];
  const [here, there] = [to, from].map((lines) => {
    const once = new Map<string, number>();
    for (const [at, line] of lines.entries()) once.set(line, once.has(line) ? NaN : at);
    return once;
  }) as [Map<string, number>, Map<string, number>];
  const both = [...here].flatMap(([line, at]) => {
    const place = there.get(line) ?? NaN;
    return line && at + place >= 0 ? [[at, place] as const] : [];
  });
  const fixed = [[-1, -1] as const, ...both, [to.length, from.length] as const];
  if (fixed.some(([, at], index) => at < (fixed[index - 1]?.[1] ?? -1))) throw new Error(UNCLEAR);
  const kept = new Map(fixed);
  for (const step of [1, -1]) {
    for (let [at, place] of fixed) {
      while (!kept.has((at += step)) && at in to && to[at] === from[(place += step)]) kept.set(at, place);
    }
  }
  return kept;
}

/** In Python dots alone may be the whole body of a function: that, or one that is left out. */
function isBodyAt(lines: readonly string[], at: number): boolean {
  const below = lines.slice(at + 1).find((line) => line.trim()) ?? '';
  const depth = (line: string) => line.search(/\S|$/);
  return (
    /^\s*\.{3}$/.test(lines[at]!) && /:\s*$/.test(lines[at - 1] ?? '') && depth(below) < depth(lines[at]!)
  );
}
const HOLDS_NO_CODE = /:\s*$|^\s*(?:pass|\.{3}|raise NotImplementedError.*)?$/;

/** Lines that came: where dots stand among them, all that would go returns but for what has changed into the others. */
function withGone(put: readonly string[], gone: readonly string[]): readonly string[] {
  const dots = put.filter((line) => LEFT_OUT.test(line));
  if (!gone.length) return put.filter((line) => !STANDS_FOR_CODE.test(line));
  if (!dots.length) return put;
  if (dots.length > 1) throw new Error(UNCLEAR);
  const at = put.indexOf(dots[0]!);
  const above = besideDots(put.slice(0, at), gone);
  const below = besideDots(put.slice(at + 1).toReversed(), gone.toReversed());
  if (above.count + below.count >= gone.length) throw new Error(UNCLEAR);
  return [...above.lines, ...gone.slice(above.count, gone.length - below.count), ...below.lines.toReversed()];
}

const wordsIn = (line: string): string[] => line.match(/[^\W\d]\w*/g) ?? [];

/** Lines up to the dots, and how many of those that would go have changed into them; the others are new. */
function besideDots(
  lines: readonly string[],
  gone: readonly string[],
): { lines: readonly string[]; count: number } {
  const last = lines.findLastIndex((line) => line.trim());
  const full = lines.slice(0, last + 1);
  const shared = (line: string, other: string) =>
    wordsIn(line).filter((word) => wordsIn(other).includes(word)).length;
  const isAlike = (line: string, other = '') => shared(line, other) * 2 >= Math.max(1, wordsIn(line).length);
  const isChanged = (line: string, at: number) =>
    line.trim() === gone[at]?.trim() ||
    (shared(line, gone[at] ?? '') * 2 > wordsIn(line).length &&
      gone.every((other, place) => place === at || shared(line, other) < shared(line, gone[at]!)));
  if (full.every(isChanged)) return { lines: full, count: full.length };
  // Half a block ends in lines that are there already.
  const count = (sign: string) => full.join('').split(sign).length;
  const isWhole = ['{}', '[]', '()'].every(([open, close]) => count(open!) === count(close!));
  if (!isWhole || full.some((line) => gone.some((other) => isAlike(line, other)))) throw new Error(UNCLEAR);
  return { lines, count: 0 };
}
