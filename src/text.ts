/** What many places do with texts. */

/** Letters that are no others with an accent, and what is written where a keyboard lacks them. */
const WITHOUT_ACCENT: Readonly<Record<string, string>> = {
  ß: 'ss',
  æ: 'ae',
  œ: 'oe',
  ø: 'o',
  ł: 'l',
  đ: 'd',
  ı: 'i',
};

/**
 * In small letters without accents, as one types them on any keyboard. Files from some systems have an "ü" of two characters in
 * their names, and some a "Ｒ" as wide as a Chinese sign.
 */
export const plainLetters = (text: string): string =>
  text
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace(/[ßæœøłđı]/g, (letter) => WITHOUT_ACCENT[letter]!);

/** For patterns: letters of languages that write no blank between a name and what they say of it, as in "a.txtを". */
export const UNPARTED =
  '\\p{scx=Han}\\p{scx=Hira}\\p{scx=Kana}\\p{scx=Hang}\\p{scx=Thai}\\p{scx=Laoo}\\p{scx=Khmr}\\p{scx=Mymr}';

/** A text as a part of a regular expression. */
export const escapePattern = (text: string): string => text.replace(/[$()*+.?[\\\]^{|}]/g, '\\$&');

/**
 * What one key or habit stands for: a field has blanks in place of the line ends and indents that were pasted into it, both letters
 * "i" of Turkish are written in capitals and small, and few type the signs on Arabic letters.
 */
const ALIKE = [/\s+/, /[iıİ]/i, /[اأإآ]/, /[يى]/, /[هة]/];
/** Marks for vowels and signs of direction, which nobody types into a search. */
const MARKS = '[\\p{M}\\u0640\\u200c-\\u200f\\u202a-\\u202e\\u2066-\\u2069]*';
const WITH_MARKS = /[\p{scx=Arab}\p{scx=Hebr}]/u;

function inAnyForm(sign: string): string {
  const parts = sign.normalize('NFD');
  return parts === sign ? escapePattern(sign) : `(?:${sign}|${parts})`;
}

/** A pattern for these very words. What was copied from a PDF or comes from a Mac may have an "ü" of two characters. */
export const wordsInAnyForm = (words: string): string => [...words.normalize('NFC')].map(inAnyForm).join('');

/** Finds words as people search for them: in any letter case, whichever blanks and marks stand in the text. */
export function patternFor(typed: string): RegExp {
  const words = typed.normalize('NFC').replace(/\s+/g, ' ');
  const mayHaveMarks = WITH_MARKS.test(words);
  const bare = (mayHaveMarks && words.replace(new RegExp(MARKS, 'gu'), '')) || words;
  const signs = [...bare].map((sign) => ALIKE.find((alike) => alike.test(sign))?.source ?? inAnyForm(sign));
  return new RegExp(signs.join(mayHaveMarks ? MARKS : ''), 'iu');
}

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

/** The first of many names, and how many more there are. */
export function someOf(names: readonly string[], most = 4): string {
  const more = names.length - most;
  const first = names.slice(0, most).join(', ');
  return more > 0 ? `${first} and ${more} more` : first;
}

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
