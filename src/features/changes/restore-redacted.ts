/**
 * The agent sees a file with marks in place of its secrets and e-mail addresses, and writes them back in its
 * edits. Here each mark gives way to what it stands for, so that none reaches the file.
 */
import { API_KEY_MARK, EMAIL_MARK, redactionsIn, SECRET_MARK, scrubText } from '../secrets/texts.ts';

const MARKS = [SECRET_MARK, API_KEY_MARK, EMAIL_MARK];
const MARK = /\[REDACTED(?:_API_KEY|_EMAIL)?\]/g;

/** What a mark may have stood for. Where it would be hidden, a mark comes from redaction and is no text of the agent's. */
const SAMPLE = 'hK7gQ2xW9rK4tZ8b';

/** All that a text becomes part of, with it in its place. */
export type Around = (part: string) => string;

/**
 * Puts the file's own text back into a search text or a new text. A line with marks is known by the line of the file that
 * looks the same, wherever it stands now; of several by the lines around it. In a line that the agent has changed, a mark
 * is known by the name before it, else by how the line begins. `replaced` is the part of the file that a new text takes the place of: that comes first.
 * Fails when nothing fits, or several texts that differ. A new text says what is `around` it, and fails also when nothing would
 * tell there any more that a secret is one.
 */
export function restoreRedacted(text: string, file: string, replaced = '', around?: Around): string {
  if (!MARKS.some((mark) => text.includes(mark))) return text;
  const scrubbed = scrubText(file);
  const isOurs = marksMadeBy(file, scrubbed, text);
  const lines = text.split('\n');
  const seen = lines.map((line) => line.trim());
  const times = new Map<string, number>();
  for (const line of seen) times.set(line, (times.get(line) ?? 0) + 1);
  const sources = [
    ...(replaced ? [readHidden(replaced, scrubText(replaced), true)] : []),
    readHidden(file, scrubbed),
  ];
  const restored = lines
    .map((line, at) => {
      const mark = MARKS.find((candidate) => line.includes(candidate) && isOurs(candidate, at));
      if (!mark) return line;
      let matches = 0;
      for (const source of sources) {
        const found = originalsOf(seen, at, source, times.get(seen[at]!)!);
        if (found.size === 1) return line.replace(seen[at]!, () => [...found][0]!);
        matches ||= found.size;
      }
      const changed = sources
        .map((source) => restoreValues(line, source))
        .find((restored) => restored !== undefined);
      if (changed !== undefined) return changed;
      throw new Error(failure(mark, matches));
    })
    .join('\n');
  // Else the next prompt would take it along.
  if (around && secretsIn(around(restored)) < secretsIn(around(text))) throw new Error(SHOWS_SECRET);
  return restored;
}

/** The lines with secrets that the next text no longer has: an answer may move them into another file. */
export function secretsTaken(before: string, after: string): string {
  const taken = redactionsIn(before).filter(({ start, end }) => !after.includes(before.slice(start, end)));
  const lines = taken.map(({ start, end }) => {
    const [rest = ''] = before.slice(end).split('\n', 1);
    return before.slice(before.lastIndexOf('\n', start - 1) + 1, end) + rest;
  });
  return lines.join('\n');
}

const secretsIn = (text: string): number => scrubText(text).split(SECRET_MARK).length;
const SHOWS_SECRET =
  'The edit puts a secret where nothing tells any more that it is one. Nothing was changed: make this edit by hand.';

/**
 * Tells whether a mark in a line stands for something hidden. One that the file itself holds is text like any other, as
 * long as scrubbing the file makes no more of its kind.
 */
function marksMadeBy(file: string, scrubbed: string, text: string): (mark: string, line: number) => boolean {
  const held = new Map(MARKS.map((mark) => [mark, occurrences(file, mark)]));
  const made = new Set(MARKS.filter((mark) => occurrences(scrubbed, mark) > held.get(mark)!));
  let sampled: string[] | undefined;
  const isHidden = (mark: string, line: number) => {
    sampled ??= scrubText(text.replaceAll(SECRET_MARK, SAMPLE)).split('\n');
    return mark !== SECRET_MARK || !sampled[line]!.includes(SAMPLE);
  };
  return (mark, line) => made.has(mark) || (held.get(mark) === 0 && isHidden(mark, line));
}

const occurrences = (text: string, part: string): number => text.split(part).length - 1;

// ── What a text hides

interface Hidden {
  /** The lines without their indentation: as the agent sees them, and as they are. */
  readonly seen: readonly string[];
  readonly original: readonly string[];
  /** The lines with marks, by how they look. */
  readonly alike: ReadonlyMap<
    string,
    { readonly places: readonly number[]; readonly originals: ReadonlySet<string> }
  >;
  /** By the name before it, with the kind of its mark. */
  readonly values: () => ReadonlyMap<string, ReadonlySet<string>>;
}

/** Scrubbing never adds or removes a line break, so the lines of both texts go together. */
function readHidden(text: string, scrubbed: string, isReplaced = false): Hidden {
  const seen = scrubbed.split('\n').map((line) => line.trim());
  const original = text.split('\n').map((line) => line.trim());
  const alike = new Map<string, { places: number[]; originals: Set<string> }>();
  for (const [at, line] of seen.entries()) {
    if (line === original[at]) continue;
    const group = alike.get(line) ?? { places: [], originals: new Set() };
    alike.set(line, group);
    group.places.push(at);
    group.originals.add(original[at]!);
  }
  let values: ReturnType<Hidden['values']> | undefined;
  return { seen, original, alike, values: () => (values ??= valuesIn(text, isReplaced)) };
}

function valuesIn(text: string, isReplaced: boolean): Map<string, Set<string>> {
  const values = new Map<string, Set<string>>();
  for (const { start, end, mark } of redactionsIn(text)) {
    // What takes the place of a single secret means that one, under whatever name.
    const own = nameBefore(text, start);
    for (const name of new Set([own, looseName(own), ...(isReplaced ? [''] : [])])) {
      const key = `${name} ${mark}`;
      if (name || isReplaced) values.set(key, (values.get(key) ?? new Set()).add(text.slice(start, end)));
    }
  }
  return values;
}

/** "apiKey" is "API_KEY" in another file. */
const looseName = (name: string): string => name.replace(/[-_]/g, '').toLowerCase();

const GLUE = /["'`\]]*[ \t]*(?::=|=>|[:=])[ \t]*["'`]?$/;

/** The name to which a value belongs; without one all that stands before it in its line, as in a row of a table. */
function nameBefore(text: string, at: number): string {
  const before = text.slice(Math.max(0, at - 100), at);
  let start = before.search(GLUE);
  const end = start;
  while (start > 0 && /[\w$-]/.test(before[start - 1]!)) start -= 1;
  return end < 0 ? before.slice(before.lastIndexOf('\n') + 1).trimStart() : before.slice(start, end);
}

// ── Which of it a line stands for

/** Beyond that many lines that look the same, none is told from the others. */
const MOST_ALIKE = 1_000;

/** What the line may have been; it stands there so many times. */
function originalsOf(
  lines: readonly string[],
  at: number,
  hidden: Hidden,
  times: number,
): ReadonlySet<string> {
  const line = lines[at]!;
  const group = hidden.alike.get(line);
  if (!group) return at === 0 || at === lines.length - 1 ? partsLike(line, hidden) : new Set();
  const { places, originals } = group;
  if (originals.size === 1 || places.length > MOST_ALIKE) return originals;
  // One that is new may stand for any of them.
  if (times > places.length) return originals;
  const shared = places.map((place) => sharedLines(lines, at, hidden.seen, place));
  const most = Math.max(...shared);
  if (most === 0) return originals;
  return new Set(places.filter((_, index) => shared[index] === most).map((place) => hidden.original[place]!));
}

const MOST_SHARED = 200;
const holdsWords = (line: string): boolean => /\w/.test(line.replace(MARK, ''));

/**
 * How many lines with words are the same around both places. In a private key the lines are nothing but marks: one counts
 * only with all of the others, between what stands before and after them.
 */
function sharedLines(a: readonly string[], atA: number, b: readonly string[], atB: number): number {
  const towards = (step: 1 | -1): number => {
    let words = 0;
    for (let away = step; Math.abs(away) <= MOST_SHARED; away += step) {
      const line = a[atA + away];
      if (line === undefined || line !== b[atB + away]) break;
      if (holdsWords(line)) words += 1;
    }
    return words;
  };
  const [before, after] = [towards(-1), towards(1)];
  return holdsWords(a[atA]!) || (before && after) ? before + after : 0;
}

/** A search text often begins and ends within a line. */
function partsLike(part: string, { seen, original, alike }: Hidden): ReadonlySet<string> {
  const found = [...alike.values()]
    .flatMap(({ places }) => places)
    .flatMap((place) => {
      const [line, whole] = [seen[place]!, original[place]!];
      const at = line.indexOf(part);
      const before = line.slice(0, Math.max(at, 0));
      const after = line.slice(at + part.length);
      const end = whole.length - after.length;
      const fits = at >= 0 && end >= at && whole.startsWith(before) && whole.endsWith(after);
      return fits ? whole.slice(at, end) : [];
    });
  return new Set(found);
}

/** The line with each mark replaced by the one value that goes by the name before it; undefined when one has none. */
function restoreValues(line: string, { values }: Hidden): string | undefined {
  let isKnown = true;
  const restored = line.replace(MARK, (mark, at: number) => {
    const known = values();
    const name = nameBefore(line, at);
    const [value, other] =
      [name, looseName(name), ''].map((each) => known.get(`${each} ${mark}`)).find(Boolean) ?? [];
    if (value === undefined || other !== undefined) isKnown = false;
    return value ?? mark;
  });
  return isKnown ? restored : undefined;
}

const failure = (mark: string, matches: number): string =>
  `The edit holds ${mark}, which stands for text that is hidden from the AI, and ${
    matches === 0 ? 'no line of the file fits it' : 'several lines of the file fit it'
  }. Nothing was changed: edit around that text, or change it by hand.`;
