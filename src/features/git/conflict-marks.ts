/** The marks that git leaves in a file where two sides have changed the same lines. */

export const holdsMarks = (text: string): boolean => /^[<>]{7} /m.test(text);

const CONFLICT = /^<{7} [^\n]*\n(.*?)^>{7} [^\n]*\n?/gms;
const MIDDLE = /^={7}\r?\n/m;
/** Some let git show what both began from, too. */
const BEGINNING = /^\|{7}.*/ms;

/**
 * The text with one side in each place that is in conflict, and all else as it stands. Undefined where there are no marks, or
 * where they could be read in two ways: a heading may be underlined like the middle of a conflict.
 */
export function takeSide(text: string, side: 'ours' | 'theirs'): string | undefined {
  let isClear = holdsMarks(text);
  const taken = text.replace(CONFLICT, (_, both: string) => {
    const [ours = '', theirs = '', ...more] = both.split(MIDDLE);
    isClear &&= both !== ours && !more.length;
    return side === 'ours' ? ours.replace(BEGINNING, '') : theirs;
  });
  return isClear && !holdsMarks(taken) ? taken : undefined;
}
