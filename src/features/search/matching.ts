/** Finds words in the lines of a text: for files on disk, and for what was typed and not saved yet. */
import { escapePattern, patternFor } from '../../text.ts';

/** Hits of a search, in all files. */
export const MOST_HITS = 200;
/** Lines of each file that show what a replacement makes of them. */
export const MOST_SNIPPETS = 3;
/** What is shown of a line, in characters. */
const SHOWN = 300;
/** How many of them stand before a word that comes later in its line than that. */
const LEAD = 40;

export interface FoundLine {
  /** 1-based. */
  readonly lineNumber: number;
  /** Where the word begins, 1-based. */
  readonly column: number;
  /** The beginning of the line; of a long one, the part with the word. */
  readonly text: string;
}

interface Look {
  /** Letter case counts. */
  readonly isExact?: boolean;
  /** It is a name: letter case counts, and longer names that hold it do not. */
  readonly isName?: boolean | undefined;
  readonly most: number;
}

const IN_NAME = '[\\p{L}\\p{N}_$-]';

/** The first lines that hold the words, or in which they begin. */
export function linesWith(
  text: string,
  query: string,
  { isName = false, isExact = isName, most }: Look,
): FoundLine[] {
  const words = escapePattern(query);
  const name = `(?<!${IN_NAME})${words}(?!${IN_NAME})`;
  const pattern = isExact ? new RegExp(isName ? name : words, 'gu') : new RegExp(patternFor(query), 'giu');
  const found: FoundLine[] = [];
  let [lineNumber, start, end] = [0, 0, -1];
  for (const { index } of text.matchAll(pattern)) {
    if (index < end) continue;
    for (; end < index; lineNumber++) {
      start = end + 1;
      end = text.indexOf('\n', start);
      if (end < 0) end = text.length;
    }
    const at = index - start;
    const from = at + query.length > SHOWN ? Math.max(0, at - LEAD) : 0;
    const shown = text.slice(start + from, Math.min(end, start + from + SHOWN)).replace(/\r$/, '');
    found.push({ lineNumber, column: at + 1, text: shown });
    if (found.length === most) break;
  }
  return found;
}

/** How often the words stand in a text, in this very letter case; none overlaps another. */
export const countOf = (text: string, query: string): number => text.split(query).length - 1;
