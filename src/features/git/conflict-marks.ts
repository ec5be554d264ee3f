/** The marks that git leaves in a file where two sides have changed the same lines. */

/** So many signs, or more where the project's attributes say so. */
const FIRST = /^<{7,}(?= )/m;

const holdsMarks = (text: string): boolean => FIRST.test(text) || /^>{7,} /m.test(text);

/**
 * The text with one side in each place that is in conflict, and all else as it stands. Undefined where there are no marks, or
 * where they could be read in two ways: a heading may be underlined like the middle of a conflict.
 */
export function takeSide(text: string, side: 'ours' | 'theirs'): string | undefined {
  const size = FIRST.exec(text)?.[0].length;
  if (!size) return undefined;
  const conflict = new RegExp(`^<{${size}} [^\\n]*\\n(.*?)^>{${size}} [^\\n]*\\n?`, 'gms');
  const middle = new RegExp(`^={${size}}\\r?\\n`, 'm');
  // Some let git show what both began from, too.
  const beginning = new RegExp(`^\\|{${size}}.*`, 'ms');
  let isClear = true;
  const taken = text.replace(conflict, (_, both: string) => {
    const [ours = '', theirs = '', ...more] = both.split(middle);
    isClear &&= both !== ours && !more.length;
    return side === 'ours' ? ours.replace(beginning, '') : theirs;
  });
  return isClear && !holdsMarks(taken) ? taken : undefined;
}
