/**
 * Fits what a model writes into a file. Models write blanks by habit, forget the indentation of the first line or that of all, and
 * begin anew what stands there already. The agent's changes, inline edits and ghost text all come through here.
 */

/** Where a new text goes. */
export interface Spot {
  /** What stands before it in its line. */
  readonly before: string;
  /** What it takes the place of; empty where it comes in between. */
  readonly there: string;
  /** The rest of the file. */
  readonly after: string;
}

/** The text as it has to stand there. `step` is one step of the file's indentation, where that is known. */
export function fitted(text: string, { before, there, after }: Spot, step?: string): string {
  if (isBlank(text)) return text;
  const own = step ? inStepsOf(step, text) : text;
  // White space around what goes stays, unless the text brings its own.
  const gone = isBlank(there) ? there.replace(/\n$/, '') : there.trimEnd();
  const below = there.slice(gone.length);
  const above = blankLinesOf(own) || blankLinesOf(gone);
  const start = above ? '' : before;
  const old = gone.slice(blankLinesOf(gone).length);
  const lines = own.slice(blankLinesOf(own).length).trimEnd();
  const end = own.slice(own.trimEnd().length);
  // Models end their lines with a break, which may stand there already.
  const isBroken = !below && after.startsWith('\n');
  return (
    above + atDepth(lines, start, old, below + after) + ((isBroken ? end.replace('\n', '') : end) || below)
  );
}

const blankLinesOf = (text: string): string => /^(?:[^\S\n]*\n)*/.exec(text)![0];

/** What goes on behind `line`: many models begin that anew, or the word in which it ends. */
function withoutRepeated(line: string, text: string, old: string): string {
  const begun = [...line.matchAll(/(?<!\w)\S/g)]
    .map(({ index }) => line.slice(index))
    .find((part, at) => text.startsWith(part) && (/\w{2}/.test(part) || (at === 0 && !old)));
  return (indentOf(text) ? '' : indentOf(old)) + text.slice(begun?.length ?? 0);
}

/**
 * The text with its lines as deep as they belong behind `start`, in the place of the `old` ones. They move as one: so far that one of
 * them comes to stand where it did before, or the outermost as deep as that of the old ones. The first may have lost its indentation
 * alone. Of all these ways that is taken against which the fewest signs speak.
 */
function atDepth(text: string, start: string, old: string, after: string): string {
  const isBehind = !isBlank(start);
  const [first = '', ...rest] = (isBehind ? withoutRepeated(start, text, old) : text).split('\n');
  const there = (start + old).split('\n');
  const indent = indentOf(there[0]!);
  if (!indent) return [first, ...rest].join('\n');

  const outer = Math.min(indent.length, outermost(there));
  const depths = new Map(there.map((line) => [line.trim(), depthOf(line)]));
  const stood = new Set(there.filter((line) => !isBlank(line)));
  const isFurtherOut = !isBehind && ENDS_BLOCK.test(first) && !ENDS_BLOCK.test(there[0]!);
  const signsAgainst = (lines: readonly string[], by: number): number => {
    // Behind a blank line may come the next part of the file, where the one around it ends.
    const out = lines.findIndex((line) => !isBlank(line) && depthOf(line) < outer);
    const isNextPart = out > 0 && isBlank(lines[out - 1]!) && depthBelow(after) < outer;
    const leaves = by === 0 && (isFurtherOut || isNextPart);
    const isInPlace = indentOf(lines[0]!) === indent && !isFurtherOut;
    return [
      outermost(lines) !== outer && !leaves,
      !isInPlace && !lines.some((line) => stood.has(line)),
      isOdd(lines),
    ].filter(Boolean).length;
  };

  const moving = (isBehind ? rest : [first, ...rest]).filter((line) => !isBlank(line));
  const ways = [0, ...moving.map((line) => (depths.get(line.trim()) ?? depthOf(line)) - depthOf(line))];
  // In a text of several lines, blanks are a part of it.
  const opensText = (first.match(/`|"""|'''/g) ?? []).length % 2 === 1;
  if (!opensText && (isBehind || outermost(moving) === 0)) ways.push(outer);
  // Who begins as deep as the old lines has lost nothing.
  const [best] = (indentOf(first) === indent ? [0] : [...new Set(ways)])
    .flatMap((by) => {
      const heads = [isBehind ? start + first : moved(first, by, indent[0])];
      if (!isBehind && !indentOf(first) && !isFurtherOut) heads.unshift(indent + first);
      const others = rest.map((line) => moved(line, by, indent[0]));
      return heads.map((head) => ({ lines: [head, ...others], signs: signsAgainst([head, ...others], by) }));
    })
    .toSorted((one, other) => one.signs - other.signs);
  const put = best!.lines.join('\n');
  return put.startsWith(start) ? put.slice(start.length) : put.trimStart();
}

/** By so many blanks or tabs; a negative number leads outwards. */
export const moved = (line: string, by: number, blank = ' '): string =>
  isBlank(line) ? line : by > 0 ? blank.repeat(by) + line : line.slice(Math.min(-by, depthOf(line)));

const isBlank = (line: string): boolean => !line.trim();
export const indentOf = (line: string): string => /^[^\S\n]*/.exec(line)![0];
const depthOf = (line: string): number => indentOf(line).length;
const depthBelow = (text: string): number => /\n([^\S\n]*)\S/.exec(text)?.[1]?.length ?? 0;
const outermost = (lines: readonly string[]): number =>
  lines.reduce((least, line) => (isBlank(line) ? least : Math.min(least, depthOf(line))), Infinity);

/** These stand less deep than what they follow. */
const ENDS_BLOCK = /^\s*(?:[)\]}]|(?:else|elif|except|finally)\b)/;

/** Whether the second line is deeper than it can be below the first, or not as deep as it has to be. */
function isOdd(lines: readonly string[]): boolean {
  const [first = '', next = ''] = lines.filter((line) => !isBlank(line));
  const isDeeper = depthOf(next) > depthOf(first);
  return /[:{([]$/.test(first)
    ? !isDeeper && !/^\s*(?:[)\]}]|- |$)/.test(next)
    : isDeeper && /[;}]$/.test(first);
}

/** `step` is that of the file: a tab or some blanks. The text may have its own `size` of them. */
export function inStepsOf(step: string, text: string, size?: number): string {
  const own = size || (step === '\t' ? sizeIn(text) || 4 : step.length);
  return text.replace(/^[\t ]+/gm, (indent) => {
    const blanks = indent.replaceAll('\t', '').length;
    return step.repeat(indent.length - blanks + Math.floor(blanks / own)) + ' '.repeat(blanks % own);
  });
}

/** The step of all lines of a text; undefined where they have none, or several. */
export function stepOf(text: string): string | undefined {
  const [hasTabs, hasBlanks] = [/^\t/m.test(text), /^ {2}/m.test(text)];
  if (hasTabs === hasBlanks) return undefined;
  return hasTabs ? '\t' : ' '.repeat(sizeIn(text) || 4);
}

/** By how most blocks begin: some lines stand below the bracket that they go on behind. 0 where none does. */
function sizeIn(text: string): number {
  const indents = [...text.matchAll(/^ *(?=\S)/gm)].map(([{ length }]) => length);
  const count = (size: number) => indents.filter((indent, at) => indent - indents[at - 1]! === size).length;
  return count(2) > count(4) ? 2 : count(4) && 4;
}
