/** What many places do with texts. */

/** In small letters without accents. Files from some systems have an "ü" of two characters in their names. */
export const plainLetters = (text: string): string =>
  text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase();

/** For patterns: letters of languages that write no blank between a name and what they say of it, as in "a.txtを". */
export const UNPARTED =
  '\\p{scx=Han}\\p{scx=Hira}\\p{scx=Kana}\\p{scx=Hang}\\p{scx=Thai}\\p{scx=Laoo}\\p{scx=Khmr}\\p{scx=Mymr}';

/** Blanks at which no line ends look like any other, and nobody types one into a search: "24 h" is found whichever stands there. */
export const withPlainBlanks = (text: string): string => text.replace(/[\u00a0\u202f\u2009]/g, ' ');

/** What an address or a part of one says. Somebody may have written it without any rules: then as it stands. */
export function decoded(address: string): string {
  try {
    return decodeURIComponent(address);
  } catch {
    return address;
  }
}

/** "1 step", "2 steps". */
export const counted = (count: number | string, thing: string): string =>
  `${count} ${thing}${String(count) === '1' ? '' : 's'}`;

/** A name as a sentence can hold it, without taking a word of it for its own. */
export const asName = (name: string): string =>
  /[^\p{L}\p{M}\p{N}._/\\@+()[\]$~-]/u.test(name) ? `“${name.replace(/[`“”]/g, '')}”` : name;

const ENTITIES: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

/** For the text of an element, and for an attribute in double quotes. */
export const escapeMarkup = (text: string): string => text.replace(/[&<>"]/g, (sign) => ENTITIES[sign]!);

/**
 * Finds the next `sign`, asked for places that only go forward, so that the time grows with the length, whatever the text
 * is; infinity when there is none.
 */
export function finder(text: string, sign: string): (from: number) => number {
  let next = -1;
  return (from) => {
    if (next < from) next = text.indexOf(sign, from);
    if (next < 0) next = Number.POSITIVE_INFINITY;
    return next;
  };
}
