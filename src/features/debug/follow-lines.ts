import { lineChanges } from '../editor/line-changes.ts';

/** The lines (1-based) after a change of their text: what stood on them before stands on them still. */
export function followLines(lines: readonly number[], before: string, after: string): number[] {
  return [...new Set(lines.flatMap(followerOf(before, after)))];
}

/** The same for one line after the other: the texts are compared once. None where a line has gone. */
export function followerOf(before: string, after: string): (line: number) => number | [] {
  const changes = lineChanges(before.split('\n'), after.split('\n'));
  return (line) => {
    let shift = 0;
    for (const { from, to, put } of changes) {
      if (line <= from) break;
      const first = from + shift;
      if (line <= to) return put.length ? Math.min(line + shift, first + put.length) : [];
      shift += put.length - (to - from);
    }
    return line + shift;
  };
}

/** A stretch of text that gave way to another; lines and columns begin at 1. */
export interface Edit {
  readonly range: {
    readonly startLineNumber: number;
    readonly startColumn: number;
    readonly endLineNumber: number;
    readonly endColumn: number;
  };
  readonly text: string;
}

/** The same after one edit, without a look at the whole text. `head` is what stands before it on its first line. */
export function followEdit(lines: readonly number[], { range, text }: Edit, head: string): number[] {
  const { startLineNumber: first, endLineNumber: last, startColumn, endColumn } = range;
  const put = text.split('\n');
  const added = put.length - 1;
  if (!added && first === last) return [...lines];
  /** The last line stays whole: text that came before its end came, just as well, before the line. */
  const isWhole = endColumn === startColumn && (added ? put.at(-1) === head : !text);
  const moved = lines.flatMap((line) => {
    if (line < first) return line;
    if (line > last || (line === last && isWhole)) return line + added - last + first;
    if (added) return Math.min(line, first + added - (isWhole ? 1 : 0));
    if (line === first) return startColumn > 1 || !isWhole ? line : [];
    return line === last && endColumn === 1 ? first : [];
  });
  return [...new Set(moved)];
}
