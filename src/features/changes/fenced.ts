/** Finds the blocks between backticks in what somebody wrote as Markdown. */

export interface FencedBlock {
  /** Its first backtick. */
  readonly start: number;
  /** Behind the backticks that open it: its language, if it says one. */
  readonly from: number;
  /** The backticks that close it. */
  readonly close: number;
  readonly end: number;
  /** It is still on its way, or was cut off. */
  readonly isOpen: boolean;
}

interface Ticks {
  readonly start: number;
  readonly end: number;
}

/** From the first to the last; only that one may be open, and then it begins a line. */
export function fencedBlocks(text: string): FencedBlock[] {
  const all: Ticks[] = [...text.matchAll(/`{3,}/g)].map(({ index, 0: { length } }) => ({
    start: index,
    end: index + length,
  }));
  const found: FencedBlock[] = [];
  for (let at = 0; at < all.length; at++) {
    const { start, end: from } = all[at]!;
    const last = closing(text, all, at);
    const isOpen = last === all.length;
    if (isOpen && !beginsLine(text, start)) continue;
    const { start: close, end } = all[last] ?? { start: text.length, end: text.length };
    found.push({ start, from, close, end, isOpen });
    at = last;
  }
  return found;
}

/** The lines of the only block, where the text consists of that. */
export function linesInFence(text: string): string | undefined {
  const [block] = fencedBlocks(text);
  if (!block || block.isOpen || (text.slice(0, block.start) + text.slice(block.end)).trim()) return undefined;
  const lines = text.slice(block.from, block.close);
  return lines.includes('\n') ? lines.slice(lines.indexOf('\n') + 1) : undefined;
}

const MARKDOWN = /(?:md|mdx|markdown)\b/iy;

/** Fewer backticks are text of the block. What is quoted of a Markdown file has blocks of its own, which say their language. */
function closing(text: string, all: readonly Ticks[], opening: number): number {
  const { start, end } = all[opening]!;
  MARKDOWN.lastIndex = end;
  const mayHold = MARKDOWN.test(text);
  // In a line of code they are a part of it.
  const hasLines = beginsLine(text, start) && text.slice(end, all[opening + 1]?.start).includes('\n');
  let isWithin = false;
  for (let at = opening + 1; at < all.length; at++) {
    const ticks = all[at]!;
    if (ticks.end - ticks.start < end - start) continue;
    if (hasLines && !beginsLine(text, ticks.start)) continue;
    if (isWithin) isWithin = false;
    else if (mayHold && /\w/.test(text[ticks.end] ?? '') && beginsLine(text, ticks.start)) isWithin = true;
    else return at;
  }
  return all.length;
}

/** The lines of a block that is indented only because its backticks are, as in a list, from where they begin. */
export const unindented = (lines: readonly string[], indent = ''): readonly string[] =>
  lines.every((line) => !line.trim() || line.startsWith(indent))
    ? lines.map((line) => line.slice(indent.length))
    : lines;

const MOST_INDENT = 40;

/** What stands before a place in its line, if that is only blanks. */
export const indentBefore = (text: string, at: number): string | undefined =>
  /(?:^|\n)([^\S\n]*)$/.exec(text.slice(Math.max(0, at - MOST_INDENT), at))?.[1];
const beginsLine = (text: string, at: number): boolean => indentBefore(text, at) !== undefined;
