/** What hides in a text: signs that show nothing or turn the writing direction, and empty room that pushes the rest away. */

/** Between letters of some scripts, and in emoji, they belong to the writing. */
const OF_WRITING = String.raw`(?<=[^\0-\x7F\p{DI}]\uFE0F?)[\u200C\u200D\uFE0F]`;
const UNSEEN = String.raw`(?:(?!${OF_WRITING})(?!\r?\n|\t)[\p{DI}\p{Cc}\p{Zl}\p{Zp}])+`;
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

/** For a text that counts as the person's own words: they have agreed to what they see. */
export const withoutUnseen = (text: string): string => text.replace(ALL, '');

/** U+2800 draws nothing either, and counts as a letter. */
const SPACES = String.raw`(?:[^\S\n]|\u2800){40,}`;
const EMPTY_LINES = String.raw`(?<=\n)(?:[^\S\n]{0,39}\n){3,}`;
export const HIDING = new RegExp(`(${UNSEEN}|${SPACES}|${EMPTY_LINES})`, 'u');

/** For a line that shows only the end of what is pasted into it: the beginning is no further away than it has to be. */
export const closedUp = (text: string): string => text.replace(new RegExp(SPACES, 'g'), ' ');

/** For where no marks can show: in a field and at a shell's prompt. */
export const withoutHidden = (text: string): string =>
  text
    .split(HIDING)
    .filter((_, at) => at % 2 === 0)
    .join(' ');
