/** Where two texts differ, line by line. */
import { diffArrays } from 'diff/lib/diff/array.js';
import type { TextChange } from './drafts.ts';

/** The old lines `from` to before `to`, counted from 0, gave way to others; either side may be empty. */
export interface LineChange {
  readonly from: number;
  readonly to: number;
  readonly put: readonly string[];
}

/** Longer searches give way to one change from the first line that differs to the last. In ms. */
const PATIENCE = 150;

export function lineChanges(old: readonly string[], now: readonly string[]): LineChange[] {
  const shorter = Math.min(old.length, now.length);
  let above = 0;
  while (above < shorter && old[above] === now[above]) above++;
  let below = 0;
  while (below < shorter - above && old.at(-1 - below) === now.at(-1 - below)) below++;
  const [gone, come] = [old, now].map((lines) => lines.slice(above, lines.length - below));
  if (!gone!.length && !come!.length) return [];
  const whole = { from: above, to: above + gone!.length, put: come! };
  if (!gone!.length || !come!.length) return [whole];
  const runs = diffArrays([...gone!], [...come!], { timeout: PATIENCE });
  if (!runs) return [whole];
  const changes: LineChange[] = [];
  let at = above;
  for (const { value, added, removed } of runs) {
    const last = changes.at(-1);
    const next = { from: at, to: at + (added ? 0 : value.length), put: added ? value : [] };
    if (!added) at = next.to;
    if (!added && !removed) continue;
    if (last?.to === next.from)
      changes.splice(-1, 1, { from: last.from, to: next.to, put: [...last.put, ...next.put] });
    else changes.push(next);
  }
  return changes;
}

/** What makes one text of the other, by places in the old one: each stretch as short as it can be. */
export function textChanges(old: string, now: string): TextChange[] {
  const lines = old.split('\n');
  const starts = [0];
  for (const line of lines) starts.push(starts.at(-1)! + line.length + 1);
  return lineChanges(lines, now.split('\n')).map(({ from, to, put }) => {
    const [start, end] = [starts[from]!, starts[to]!];
    const text = put.map((line) => `${line}\n`).join('');
    if (end <= old.length) return shortest(old.slice(start, end), text, start);
    // The last line has no break of its own: where it comes or goes, the break before it does.
    if (start < end && text) return shortest(old.slice(start), text.slice(0, -1), start);
    return { at: start - 1, length: end - start, text: text && `\n${text.slice(0, -1)}` };
  });
}

/** It never begins or ends within a surrogate pair, which the editor would replace whole. */
function shortest(old: string, now: string, at: number): TextChange {
  const shorter = Math.min(old.length, now.length);
  let start = 0;
  while (start < shorter && old.charCodeAt(start) === now.charCodeAt(start)) start++;
  if (/[\uD800-\uDBFF]/.test(old.charAt(start - 1))) start--;
  let end = 0;
  while (end < shorter - start && old.at(-1 - end) === now.at(-1 - end)) end++;
  if (/[\uDC00-\uDFFF]/.test(old.charAt(old.length - end))) end--;
  return { at: at + start, length: old.length - end - start, text: now.slice(start, now.length - end) };
}
