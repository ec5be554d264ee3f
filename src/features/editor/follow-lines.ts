import { lineChanges } from './line-changes.ts';

/** The lines (1-based) after a change of their text: what stood on them before stands on them still. */
export function followLines(lines: readonly number[], before: string, after: string): number[] {
  const follow = followerOf(before, after);
  return [...new Set(lines.flatMap((line) => follow(line) ?? []))];
}

/** The same for one line after the other: the texts are compared once. Undefined where a line has gone. */
export function followerOf(before: string, after: string): (line: number) => number | undefined {
  const old = before.split('\n');
  const changes = lineChanges(old, after.split('\n'));
  /** Where it has come again: somebody has moved it among the others. */
  const elsewhere = (text: string): number | undefined => {
    let shift = 0;
    for (const { from, to, put } of changes) {
      const at = put.indexOf(text);
      if (at >= 0) return from + shift + at + 1;
      shift += put.length - (to - from);
    }
    return undefined;
  };
  return (line) => {
    let shift = 0;
    for (const { from, to, put } of changes) {
      if (line <= from) break;
      const first = from + shift;
      if (line <= to)
        return put.length ? Math.min(line + shift, first + put.length) : elsewhere(old[line - 1]!);
      shift += put.length - (to - from);
    }
    return line + shift;
  };
}
