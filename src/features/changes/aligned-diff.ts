/** The difference of two texts as people read it: lines aligned, what is equal folded away. */
import { UNPARTED } from '../../text.ts';
import { withNumbers } from '../../unseen.ts';
import { lineChanges } from '../editor/line-changes.ts';
import { linesOf } from './new-text.ts';

export interface DiffLine {
  readonly kind: 'same' | 'removed' | 'added';
  /** Counted from 1; undefined on the side where the line is not. */
  readonly oldNumber?: number;
  readonly newNumber?: number;
  /** With what nobody would see in it named. */
  readonly text: string;
  /** The part that differs from the line's counterpart, as offsets. */
  readonly changed?: readonly [from: number, to: number];
}

export function alignedDiff(before: string, after: string): DiffLine[] {
  const old = linesOf(before);
  const lines: DiffLine[] = [];
  let [oldNumber, newNumber] = [0, 0];
  const keepUntil = (end: number) => {
    for (const text of old.slice(oldNumber, end).map(withNumbers))
      lines.push({ kind: 'same', oldNumber: ++oldNumber, newNumber: ++newNumber, text });
  };
  for (const { from, to, put } of lineChanges(old, linesOf(after))) {
    keepUntil(from);
    const gone = old.slice(from, to).map(withNumbers);
    const come = put.map(withNumbers);
    for (const [at, text] of gone.entries())
      lines.push({ kind: 'removed', oldNumber: ++oldNumber, text, ...changedIn(gone, at, come) });
    for (const [at, text] of come.entries())
      lines.push({ kind: 'added', newNumber: ++newNumber, text, ...changedIn(come, at, gone) });
  }
  keepUntil(old.length);
  return lines;
}

/** A line's counterpart stands as far from the first one that has changed, or from the last. */
function changedIn(lines: readonly string[], at: number, others: readonly string[]) {
  const text = lines[at]!;
  const changed =
    changedPart(text, others[at]) ?? changedPart(text, others[at + others.length - lines.length]);
  return changed && { changed };
}

/** Whole words. Undefined when the lines have too little in common for a part to stand out, in both or in neither. */
function changedPart(text: string, other: string | undefined): [number, number] | undefined {
  if (other === undefined) return undefined;
  const shorter = Math.min(text.length, other.length);
  let from = 0;
  while (from < shorter && text[from] === other[from]) from += 1;
  while (isInWord(text, from) || isInWord(other, from)) from -= 1;
  let end = 0;
  while (end < shorter - from && text.at(-1 - end) === other.at(-1 - end)) end += 1;
  while (isInWord(text, text.length - end) || isInWord(other, other.length - end)) end -= 1;
  const common = (text.slice(0, from) + text.slice(text.length - end)).trim().length;
  return common * 2 >= Math.min(text.trim().length, other.trim().length)
    ? [from, text.length - end]
    : undefined;
}

/**
 * Where no blanks part the words, each letter stands for itself: a whole sentence would be marked. No sign is cut in two, nor
 * from the marks that belong to it.
 */
const IN_WORD = new RegExp(
  `^(?:(?:(?![${UNPARTED}])[\\p{L}\\p{M}\\p{N}_]){2}|.[\\p{M}\\u200d]|\\u200d.|[^\\0-\\uffff])$`,
  'su',
);
const isInWord = (text: string, at: number): boolean => IN_WORD.test(text.slice(at - 1, at + 1));

export function countChangedLines(lines: readonly DiffLine[]): { plus: number; minus: number } {
  const count = (kind: DiffLine['kind']) => lines.filter((line) => line.kind === kind).length;
  return { plus: count('added'), minus: count('removed') };
}

/** In the newer text, 1-based. */
export const firstChangedLine = (lines: readonly DiffLine[]): number =>
  Math.max(lines.findIndex(({ kind }) => kind !== 'same') + 1, 1);

/** Lines that stay in view around a change. */
const CONTEXT = 3;

/** A stretch of lines that shows, or one of equal lines that is folded away. */
export interface DiffPart {
  readonly isFolded: boolean;
  readonly lines: readonly DiffLine[];
}

export function foldEqualLines(lines: readonly DiffLine[]): DiffPart[] {
  const isNear = new Uint8Array(lines.length);
  for (const [at, { kind }] of lines.entries()) {
    if (kind !== 'same') isNear.fill(1, Math.max(0, at - CONTEXT), at + CONTEXT + 1);
  }
  const parts: { isFolded: boolean; lines: DiffLine[] }[] = [];
  for (const [at, line] of lines.entries()) {
    const isFolded = !isNear[at];
    if (parts.at(-1)?.isFolded !== isFolded) parts.push({ isFolded, lines: [] });
    parts.at(-1)!.lines.push(line);
  }
  // A fold takes a line itself.
  return parts.map((part) => (part.lines.length === 1 ? { ...part, isFolded: false } : part));
}
