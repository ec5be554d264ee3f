/**
 * The agent sees a file with marks in place of its secrets and e-mail addresses, and makes its changes of that. Here each mark gives way
 * to what it stands for, so that none reaches the file.
 */
import { lineChanges } from '../editor/line-changes.ts';
import {
  API_KEY_MARK,
  EMAIL_MARK,
  redactionsIn,
  replaced,
  SECRET_MARK,
  scrubText,
} from '../secrets/texts.ts';

const MARKS = [SECRET_MARK, API_KEY_MARK, EMAIL_MARK];
const MARK = /\[REDACTED(?:_API_KEY|_EMAIL)?\]/g;

export const holdsMark = (text: string): boolean => MARKS.some((mark) => text.includes(mark));

/** What a mark may have stood for. Where it would be hidden, a mark comes from redaction and is no text of the agent's. */
const SAMPLE = 'hK7gQ2xW9rK4tZ8b';

/**
 * What the agent has made of the scrubbed file. Lines that it has left alone are those of the file; in the others a mark is known by the
 * name before it, in the lines that they take the place of, in the file, or among `others`. Fails when nothing fits, or several texts
 * that differ, and when nothing would tell there any more that a secret is one.
 */
export function restoreRedacted(text: string, file: string, others = ''): string {
  if (!holdsMark(text)) return text;
  const redactions = redactionsIn(file);
  const scrubbed = replaced(file, redactions, ({ mark }) => mark);
  const isOurs = marksMadeBy(file, scrubbed, text);
  const [seen, real, now] = [scrubbed, file, text].map((lines) => lines.split('\n')) as [
    string[],
    string[],
    string[],
  ];
  const [old, keys] = [seen, now].map(keysOf) as [string[], string[]];
  const origins = originsOf(old, keys);
  const unclear = unclearIn(old, real, keys);
  const hidden = hiddenIn(file, redactions);
  const known = [...hidden, ...hiddenIn(others)];
  const restored = now.map((line, at) => {
    const mark = MARKS.find((candidate) => line.includes(candidate) && isOurs(candidate, at));
    if (!mark) return line;
    const { from, to, isKept } = origins[at]!;
    if (isKept && !unclear.has(keys[at]!)) return real[from]!;
    const replaced = isKept ? [] : hidden.filter((one) => one.line >= from && one.line < to);
    return line.replace(MARK, (each, start: number) => {
      const name = nameBefore(line, start);
      const ofKind = (some: readonly Hidden[]) => some.filter((one) => one.mark === each);
      // What takes the place of a single secret means that one, under whatever name.
      const value =
        valueOfName(name, ofKind(replaced)) ??
        valueOfName(name, ofKind(known)) ??
        onlyValue(ofKind(replaced));
      if (value === undefined) throw new Error(failure(each));
      return value;
    });
  });
  // Else the next prompt would take it along.
  const result = restored.join('\n');
  const hiddenNow = hiddenIn(result);
  if (hiddenNow.length + countMarks(result) < countMarks(text)) throw new Error(SHOWS_SECRET);
  const mistaken = mistakenIn(hidden, hiddenNow);
  if (mistaken) throw new Error(failure(mistaken));
  return result;
}

/** A mark whose name has lost one of its texts and still has as many: another stands in its place. */
function mistakenIn(before: readonly Hidden[], after: readonly Hidden[]): string | undefined {
  const texts = new Set(before.map(({ value }) => value));
  const restored = after.filter(({ value }) => texts.has(value));
  const there = new Set(restored.map(({ name, value }) => `${looseName(name)}\n${value}`));
  const [old, now] = [before, restored].map((all) => timesOf(all.map(({ name }) => looseName(name))));
  return before.find(({ name, value }) => {
    const key = looseName(name);
    return !there.has(`${key}\n${value}`) && (now!.get(key) ?? 0) >= old!.get(key)!;
  })?.mark;
}

/** What marks of addresses stand for: by the line that has them, and by the mark alone where there is just one address. */
export type Addresses = Readonly<Record<string, string>>;

/** What a text stands for that has such lines of others, as a new page has the footer: `seen` is all that the agent knows. */
export function addressesFor(text: string, seen: readonly string[]): Addresses {
  const wanted = new Set(text.split('\n').map((line) => line.trim()));
  const found = new Map<string, Set<string>>();
  const add = (key: string, real: string) => found.set(key, (found.get(key) ?? new Set()).add(real));
  for (const other of seen) {
    const redactions = redactionsIn(other).filter(({ mark }) => mark === EMAIL_MARK);
    for (const { start, end } of redactions) add(EMAIL_MARK, other.slice(start, end));
    // What a command has printed is known with its marks alone.
    if (other.includes(EMAIL_MARK)) add(EMAIL_MARK, EMAIL_MARK);
    const real = other.split('\n');
    for (const [at, line] of replaced(other, redactions, ({ mark }) => mark)
      .split('\n')
      .entries())
      if (line.includes(EMAIL_MARK) && wanted.has(line.trim())) add(line.trim(), real[at]!.trim());
  }
  return Object.fromEntries([...found].flatMap(([key, [one, other]]) => (other ? [] : [[key, one!]])));
}

export const withAddresses = (text: string, addresses: Addresses): string =>
  text
    .split('\n')
    .map((line) => {
      const key = [line.trim(), EMAIL_MARK].find((one) => line.includes(EMAIL_MARK) && addresses[one]);
      return key ? line.replaceAll(key, () => addresses[key]!) : line;
    })
    .join('\n');

const countMarks = (text: string): number => text.match(MARK)?.length ?? 0;

/** The lines with secrets that the next text no longer has: an answer may move them into another file. */
export function secretsTaken(before: string, after: string): string {
  const taken = redactionsIn(before).filter(({ start, end }) => !after.includes(before.slice(start, end)));
  const lines = taken.map(({ start, end }) => {
    const [rest = ''] = before.slice(end).split('\n', 1);
    return before.slice(before.lastIndexOf('\n', start - 1) + 1, end) + rest;
  });
  return lines.join('\n');
}

const SHOWS_SECRET =
  'The edit puts a secret where nothing tells any more that it is one. Nothing was changed: make this edit by hand.';

const failure = (mark: string): string =>
  `The edit holds ${mark}, which stands for text that is hidden from the AI, and it is not clear which. Nothing was changed: edit around that text, or change it by hand.`;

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

/** Lines with marks may look the same below different headings: the last line above that stands there once tells them apart. */
function keysOf(lines: readonly string[]): string[] {
  const times = timesOf(lines);
  let heading = '';
  return lines.map((line) => {
    if (holdsMark(line)) return `${line}\n${heading}`;
    if (times.get(line) === 1) heading = line;
    return line;
  });
}

function timesOf(lines: readonly string[]): Map<string, number> {
  const times = new Map<string, number>();
  for (const line of lines) times.set(line, (times.get(line) ?? 0) + 1);
  return times;
}

/** Of lines that only look the same, as those of a private key do, all have to be there: else nobody knows which have gone. */
function unclearIn(old: readonly string[], real: readonly string[], now: readonly string[]): Set<string> {
  const firsts = new Map<string, string>();
  const several = new Set<string>();
  for (const [at, key] of old.entries()) {
    if (!firsts.has(key)) firsts.set(key, real[at]!);
    else if (firsts.get(key) !== real[at]) several.add(key);
  }
  const [before, after] = [old, now].map(timesOf) as [Map<string, number>, Map<string, number>];
  return new Set([...several].filter((key) => before.get(key) !== after.get(key)));
}

/** The lines from which one comes: itself, or those that it has taken the place of. */
interface Origin {
  readonly from: number;
  readonly to: number;
  readonly isKept: boolean;
}

function originsOf(old: readonly string[], now: readonly string[]): Origin[] {
  const origins: Origin[] = [];
  let at = 0;
  const keepUntil = (end: number) => {
    for (; at < end; at++) origins.push({ from: at, to: at + 1, isKept: true });
  };
  for (const { from, to, put } of lineChanges(old, now)) {
    keepUntil(from);
    origins.push(...put.map(() => ({ from, to, isKept: false })));
    at = to;
  }
  keepUntil(old.length);
  return origins;
}

interface Hidden {
  readonly line: number;
  readonly name: string;
  readonly mark: string;
  readonly value: string;
}

function hiddenIn(text: string, redactions = redactionsIn(text)): Hidden[] {
  let [line, done] = [0, 0];
  return redactions.map(({ start, end, mark }) => {
    line += text.slice(done, start).split('\n').length - 1;
    done = start;
    return { line, name: nameBefore(text, start), mark, value: text.slice(start, end) };
  });
}

/** Undefined where nothing goes by that name, or several. */
function valueOfName(name: string, hidden: readonly Hidden[]): string | undefined {
  const same = hidden.filter((one) => one.name === name);
  const alike = hidden.filter((one) => looseName(one.name) === looseName(name));
  return name ? onlyValue(same.length ? same : alike) : undefined;
}

function onlyValue(hidden: readonly Hidden[]): string | undefined {
  const values = new Set(hidden.map(({ value }) => value));
  return values.size === 1 ? hidden[0]!.value : undefined;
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
