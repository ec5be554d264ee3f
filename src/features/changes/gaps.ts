/**
 * Models write "# ... existing code ..." where lines are to stay that they do not repeat. Written down as it is, that would take them
 * out of the file. Here they come back, as long as it is clear which are meant.
 */
import { type LineChange, lineChanges } from '../editor/line-changes.ts';

const COMMENT = '(?:\\/[/*]|#|--|<!--|\\{\\/\\*|[;%])';
/** Dots alone, or a comment that begins with them. `...rest` within code is none. */
export const LEFT_OUT = new RegExp(`^[^\\S\\n]*(?:${COMMENT}[^\\S\\n]*[([]?(?:\\.{3}|…).*|\\.{3}|…)$`, 'm');

/** "// ... existing code ..." is no comment for a file, also where nothing is left out. */
const STANDS_FOR_CODE =
  /^\s*(?:\/[/*]|#|--|<!--|\{\/\*)\s*(?:\.{3}|…).*\w.*(?:\.{3}|…)\s*(?:\*\/\}?|-->)?\s*$/;

const UNCLEAR =
  'The edit leaves out lines of the file ("..."), and it is not clear which ones. Please regenerate with all lines in full.';

/** The new text for what stands `there`, with the lines that it leaves out. */
export function withLeftOut(text: string, there: string): string {
  const [now, old] = [text, there].map((lines) => lines.split(/\r?\n/)) as [string[], string[]];
  const isDots = (line: string, at: number) => LEFT_OUT.test(line) && !isStub(now, at, there);
  // Dots alone in the place of a text are the new one.
  if (!now.some(isDots) || text.trim() === '...' || !there.trim()) return text;
  const [from, to] = [keysOf(old), keysOf(now)];
  const changes = lineChanges(from, to);
  // What fits in several places comes out otherwise from the end on.
  const backwards = lineChanges(from.toReversed(), to.toReversed()).toReversed();
  const hasDots = ({ put }: LineChange) => put.some((line) => LEFT_OUT.test(line));
  // Those that stand there already stand for nothing.
  if (![...changes, ...backwards].some(hasDots)) return text;
  const isClear = changes.every(
    (change, at) =>
      // Where nothing goes, no line was left out.
      change.from === change.to ||
      (backwards[at]?.from === old.length - change.to && backwards[at].to === old.length - change.from),
  );
  // Dots that stand for nothing, while other lines go, have been misread.
  const isIdle = changes.some((change) => hasDots(change) && change.from === change.to);
  const takesOut = changes.some((change) => !hasDots(change) && change.from < change.to);
  if (!isClear || (isIdle && takesOut)) throw new Error(UNCLEAR);

  let [at, place] = [0, 0];
  const lines = changes.flatMap((change) => {
    const start = at + change.from - place;
    const kept = now.slice(at, start);
    [at, place] = [start + change.put.length, change.to];
    return [...kept, ...withGone(now.slice(start, at), old.slice(change.from, change.to))];
  });
  return [...lines, ...now.slice(at)].join('\n');
}

/** A blank line is known by the one above it. */
const keysOf = (lines: readonly string[]): string[] =>
  lines.map((line, at) => line.trim() || `${lines[at - 1]?.trim()}\n`);

/** All of a Python function or class before its first line, with what it says of itself; `name` is a pattern. */
const headOf = (name: string): string =>
  String.raw`\b(?:def|class) (${name})\b(?:\([^]*?\))?[^\n:]*:\s*\n(?:\s*(?:"""[^]*?"""|'''[^]*?''')\s*\n)?`;
const HEAD = new RegExp(`^${headOf('\\w+')}$`);
const BEGINS = /\b(?:def|class) \w/g;

/** In Python dots alone are the whole body of a new function; one that is there may have that, or keep its own. */
function isStub(lines: readonly string[], at: number, there: string): boolean {
  if (!/^\s*\.{3}$/.test(lines[at]!)) return false;
  const above = `${lines.slice(0, at).join('\n')}\n`;
  const begins = [...above.matchAll(BEGINS)].at(-1)?.index;
  const [, name] = (begins !== undefined && HEAD.exec(above.slice(begins))) || [];
  if (!name) return false;
  const [whole = '', , body = ''] = new RegExp(`${headOf(name)}(.*)`).exec(there) ?? [];
  // Another class may have one of that name, which stays.
  const isFree =
    /^\s*(?:pass|\.{3}|raise NotImplementedError.*)?$/.test(body) || lines.join('\n').includes(whole);
  if (!isFree) throw new Error(UNCLEAR);
  return true;
}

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
