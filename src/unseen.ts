/** Signs in a text that show nothing or turn the writing direction: who reads it reads something else. */

/** Between letters of some scripts, and in emoji, they belong to the writing. */
const OF_WRITING = String.raw`(?<=[^\0-\x7F\p{DI}]\uFE0F?)[\u200C\u200D\uFE0F]`;
/** A run of them, for a pattern with the flag "u". */
export const UNSEEN = String.raw`(?:(?!${OF_WRITING})(?!\r?\n|\t)[\p{DI}\p{Cc}\p{Zl}\p{Zp}])+`;
const ALL = new RegExp(UNSEEN, 'gu');

export const hasUnseen = (text: string): boolean => text.search(ALL) >= 0;

/** "U+200B ×3 U+202E" */
export const numbersOf = (signs: string): string =>
  (signs.match(/(.)\1*/gsu) ?? [])
    .map((same) => {
      const [sign] = same;
      const count = same.length / sign!.length;
      const number = sign!.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0');
      return `U+${number}${count > 1 ? ` ×${count}` : ''}`;
    })
    .join(' ');

/** For a text of many colours: "is[U+200B]Admin". */
export const withNumbers = (text: string): string => text.replace(ALL, (signs) => `[${numbersOf(signs)}]`);
