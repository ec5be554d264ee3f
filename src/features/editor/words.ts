/** Words of texts that are open, for the editor's completion. */

/** The identifier that ends at the cursor, in lower case; empty when there is none. */
export const typedPrefix = (lineToCursor: string): string =>
  /(?<!\w)[a-z_]\w*$/i.exec(lineToCursor)?.[0].toLowerCase() ?? '';

/** The different identifiers of three letters or more, in the order in which they stand, up to a limit. */
export function collectWords(texts: Iterable<string>, limit: number): string[] {
  const words = new Set<string>();
  for (const text of texts) {
    for (const [word] of text.matchAll(/\b[a-z_]\w{2,}\b/gi)) {
      if (words.size === limit) return [...words];
      words.add(word);
    }
  }
  return [...words];
}
