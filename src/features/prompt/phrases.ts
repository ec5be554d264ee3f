/**
 * Patterns built from phrase tables. A table is one text of words and phrases parted by commas, so that it
 * reads and grows as prose does; the builders give sources of regular expressions, to be joined by `phrase`.
 *
 * Every pattern must stay linear on a prompt of 100,000 characters, also when it is one word repeated.
 */

/** Makes a text match itself literally inside a regular expression. */
const escapeRegExpLiteral = (text: string): string => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');

/** One entry of the table as a whole word; a blank in an entry stands for any white space. */
export const oneOf = (table: string): string => wholeWords(table, '\\s+');

/** Like `oneOf`, but a blank in an entry stands for exactly one blank. */
export const oneOfExactly = (table: string): string => wholeWords(table, ' ');

function wholeWords(table: string, blank: string): string {
  const entries = table.split(',').map((entry) => escapeRegExpLiteral(entry.trim()).replace(/\s+/g, blank));
  return `\\b(?:${entries.join('|')})\\b`;
}

/** At most so many characters of the same line. */
export const withinLine = (characters: number): string => `[^\\r\\n]{0,${characters}}?`;

/** The pattern that finds the parts one right after the other, in any letter case. */
export const phrase = (...parts: string[]): RegExp => new RegExp(parts.join(''), 'i');
