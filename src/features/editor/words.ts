/** Words of texts that are open, for the editor's completion. */

const LETTER = '[\\p{L}_]';
const SIGN = '[\\p{L}\\p{M}\\d_]';
const LAST_WORD = new RegExp(`(?<!${SIGN})${LETTER}${SIGN}*$`, 'u');
const WORDS = new RegExp(`(?<!${SIGN})${LETTER}${SIGN}{2,}`, 'gu');

/** The identifier that ends at the cursor, in lower case; empty when there is none. */
export const typedPrefix = (lineToCursor: string): string =>
  LAST_WORD.exec(lineToCursor)?.[0].toLowerCase() ?? '';

/** The different identifiers of three letters or more, in the order in which they stand, up to a limit. */
export function collectWords(texts: Iterable<string>, limit: number): string[] {
  const words = new Set<string>();
  for (const text of texts) {
    for (const [word] of text.matchAll(WORDS)) {
      if (words.size === limit) return [...words];
      words.add(word);
    }
  }
  return [...words];
}
