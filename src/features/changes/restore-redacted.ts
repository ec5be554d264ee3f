/**
 * The agent sees a file with marks in place of its secrets and e-mail addresses, and writes them back in its
 * edits. Here each mark gives way to what it stands for, so that none reaches the file.
 */
import { API_KEY_MARK, EMAIL_MARK, SECRET_MARK, scrubText } from '../context/redact.ts';

const MARKS = [SECRET_MARK, API_KEY_MARK, EMAIL_MARK];

/** Text of this form comes from redaction even when the file at hand hides nothing. */
const SECRET_AFTER_KEY = /(?:key|token|secret|password|passwd)\s*[:=]\s*["'`]?\[REDACTED\]/i;

/** A line of the file without its indentation, as the agent saw it and as it is. */
interface Line {
  seen: string;
  original: string;
}

/**
 * Puts the file's own text back into those lines of a search text or a new text that redaction had changed.
 * A line is known by the line of the file that looks the same once scrubbed; how far it is indented does not
 * matter, and the first and the last may be parts of lines, as search texts often begin and end within one.
 * Fails when no line fits, or when several fit that differ.
 */
export function restoreRedacted(text: string, file: string): string {
  if (!MARKS.some((mark) => text.includes(mark))) return text;

  const scrubbed = scrubText(file);
  const lines = pairLines(file, scrubbed);
  const linesWithMarks = lines.filter(({ seen }) => MARKS.some((mark) => seen.includes(mark)));
  const originals = new Map<string, Set<string>>();
  for (const { seen, original } of lines) {
    originals.set(seen, (originals.get(seen) ?? new Set()).add(original));
  }
  const isOurs = marksMadeBy(file, scrubbed);

  const restore = (line: string, isAtEdge: boolean): string => {
    const whole = [...(originals.get(line) ?? [])];
    const mark = MARKS.find((candidate) => line.includes(candidate) && isOurs(candidate, line));
    if (!mark) return whole.length === 1 ? whole[0]! : line;
    const found = whole.length === 0 && isAtEdge ? partsThatLookLike(line, linesWithMarks) : whole;
    if (found.length !== 1) throw new Error(failure(mark, found.length));
    return found[0]!;
  };

  return text
    .split('\n')
    .map((line, index, all) => {
      const bare = line.trim();
      return line.replace(bare, () => restore(bare, index === 0 || index === all.length - 1));
    })
    .join('\n');
}

/** Scrubbing never adds or removes a line break, so the lines of both texts go together. */
function pairLines(file: string, scrubbed: string): Line[] {
  const originals = file.split('\n');
  return scrubbed
    .split('\n')
    .map((seen, index) => ({ seen: seen.trim(), original: originals[index]!.trim() }));
}

/**
 * Tells whether a mark in a line stands for something hidden. One that the file itself holds is text like any
 * other, as long as scrubbing the file makes no more of its kind.
 */
function marksMadeBy(file: string, scrubbed: string): (mark: string, line: string) => boolean {
  const held = new Map(MARKS.map((mark) => [mark, occurrences(file, mark)]));
  const made = new Set(MARKS.filter((mark) => occurrences(scrubbed, mark) > held.get(mark)!));
  return (mark, line) =>
    made.has(mark) || (held.get(mark) === 0 && (mark !== SECRET_MARK || SECRET_AFTER_KEY.test(line)));
}

const occurrences = (text: string, part: string): number => text.split(part).length - 1;

function partsThatLookLike(part: string, lines: readonly Line[]): string[] {
  const found = lines.flatMap(({ seen, original }) => {
    const at = seen.indexOf(part);
    const before = seen.slice(0, Math.max(at, 0));
    const after = seen.slice(at + part.length);
    const end = original.length - after.length;
    const fits = at >= 0 && end >= at && original.startsWith(before) && original.endsWith(after);
    return fits ? original.slice(at, end) : [];
  });
  return [...new Set(found)];
}

const failure = (mark: string, matches: number): string =>
  `The edit holds ${mark}, which stands for text that is hidden from the AI, and ${
    matches === 0 ? 'no line of the file fits it' : 'several lines of the file fit it'
  }. Nothing was changed: edit around that text, or change it by hand.`;
