/**
 * What in a text is a secret: what its own form says (`forms.ts`), like a private key, and what the name before it says
 * (`named.ts`), like `DB_PASSWORD=…`, or the head above it (`listed.ts`). Whatever leaves the machine passes `scrubText`; which files never do, `files.ts` says.
 *
 * The rule is held by everyday examples in `texts.txt`. It runs while one types: its time grows with the length alone.
 */
import { keysIn, type Place, privateKeysIn } from './forms.ts';
import { isSecretName } from './judge.ts';
import { listedSecretsIn } from './listed.ts';
import { loginsIn, namedSecretsIn } from './named.ts';

export const SECRET_MARK = '[REDACTED]';
export const API_KEY_MARK = '[REDACTED_API_KEY]';
export const EMAIL_MARK = '[REDACTED_EMAIL]';

export interface Redactions {
  /** How many marks were put into texts. */
  totalRedactions: number;
}

type Mark = typeof SECRET_MARK | typeof API_KEY_MARK | typeof EMAIL_MARK;

interface Redaction extends Place {
  readonly mark: Mark;
}

/** Replaces what is a secret or an e-mail address. A text scrubbed before comes back unchanged, and no line moves. */
export const scrubText = (text: string, counts?: Redactions): string =>
  scrubPart(text, 0, text.length, counts);

/** What nobody else may know; an address is no secret. */
const secretsIn = (text: string) => redactionsIn(text).filter(({ mark }) => mark !== EMAIL_MARK);

export const holdsSecret = (text: string): boolean => secretsIn(text).length > 0;

/** Replaces secrets alone, and no address. */
export const hideSecrets = (text: string): string => replaced(text, secretsIn(text), ({ mark }) => mark);

/** `places` are in their order, and apart. */
export function replaced<P extends Place>(
  text: string,
  places: readonly P[],
  by: (place: P) => string,
): string {
  let done = 0;
  const parts = places.map((place) => {
    const before = text.slice(done, place.start);
    done = place.end;
    return before + by(place);
  });
  return parts.join('') + text.slice(done);
}

/** How far around a part of a text, in characters, something may tell that it is a password. */
const AROUND = 50_000;

/** Only the part from `from` to `to`, judged by what stands around it: a value alone does not tell that it is a password. */
export function scrubPart(text: string, from: number, to: number, counts?: Redactions): string {
  if (from === to) return '';
  const begin = Math.max(from - AROUND, 0);
  const places = redactionsIn(text.slice(begin, to + AROUND)).flatMap(({ start, end, mark }) => {
    const place = {
      start: Math.max(begin + start, from) - from,
      end: Math.min(begin + end, to) - from,
      mark,
    };
    return place.start < place.end ? place : [];
  });
  if (counts) counts.totalRedactions += places.length;
  return replaced(text.slice(from, to), places, ({ mark }) => mark);
}

/**
 * The text in pieces, cut at some places. Undefined where one of these lies within a secret: it would leave in halves that nobody
 * recognises.
 */
export function scrubPieces(text: string, ...cuts: readonly number[]): string[] | undefined {
  const isCut = redactionsIn(text).some(({ start, end }) => cuts.some((cut) => start < cut && cut < end));
  const ends = [...cuts, text.length];
  return isCut ? undefined : [0, ...cuts].map((from, piece) => scrubPart(text, from, ends[piece]!));
}

/** The value of a variable whose name stands elsewhere. */
export function scrubNamed(name: string, value: string, counts?: Redactions): string {
  const quote = /^["'`]/.test(value) ? '' : '"';
  const before = `${name}=${quote}`;
  const scrubbed = scrubText(before + value + quote, counts);
  return scrubbed.startsWith(before)
    ? scrubbed.slice(before.length, scrubbed.length - quote.length)
    : SECRET_MARK;
}

const COLOUR = /\x1b\[[\d;]*[A-Za-z]/g;

/** Other words may come between a question and its answer: a board goes on telling what it does. */
const LINES_TO_ANSWER = 3;

/** Whether somebody who answers this now tells a secret: "[sudo] password for ann: ". */
export const asksForSecret = (said: string): boolean =>
  said
    .replace(COLOUR, '')
    .split(/\s*[\r\n]\s*/)
    .filter(Boolean)
    .slice(-LINES_TO_ANSWER)
    .some((line) => {
      const words = line.replace(/\([^)]*\)|\s(?:for|of)\s.*/g, '').split(/[:?>]/);
      return isSecretName(words.findLast((part) => part.trim()) ?? '');
    });

/** A difference holds two texts, and each is judged by itself: behind one name stand the old password and the new one. */
const IS_DIFFERENCE = /^@@ -\d/m;
const SIDES = ['-', '[+]'].map((sign) => new RegExp(`${COLOUR.source}|^${sign}.*(?:\\n|$)`, 'gm'));

/** What has to be replaced in a text, in its order. */
export const redactionsIn = (text: string): Redaction[] =>
  IS_DIFFERENCE.test(text)
    ? apart(SIDES.flatMap((other) => redactionsBeside(other, text)))
    : redactionsBeside(COLOUR, text);

/** Judges the text without some parts of it. Logs have colours, which may part a name from its value. */
function redactionsBeside(parts: RegExp, text: string): Redaction[] {
  const left = [...text.matchAll(parts)];
  let [passed, next] = [0, 0];
  const placeOf = (at: number) => {
    while (next < left.length && left[next]!.index - passed <= at) passed += left[next++]![0].length;
    return at + passed;
  };
  return redactionsInPlain(left.length ? text.replace(parts, '') : text).map(({ start, end, mark }) => {
    const from = placeOf(start);
    return { start: from, end: placeOf(end - 1) + 1, mark };
  });
}

function redactionsInPlain(text: string): Redaction[] {
  const as = (mark: Mark, places: readonly Place[]) => places.map((place) => ({ ...place, mark }));
  const secrets = apart([
    ...as(SECRET_MARK, privateKeysIn(text)),
    ...as(SECRET_MARK, loginsIn(text)),
    ...as(SECRET_MARK, namedSecretsIn(text)),
    ...as(SECRET_MARK, listedSecretsIn(text)),
    ...as(API_KEY_MARK, keysIn(text)),
  ]);
  return apart([...secrets, ...as(EMAIL_MARK, emailsBeside(secrets, text))]);
}

/** In their order. Where two overlap, the second has what the first leaves of it. */
function apart(found: readonly Redaction[]): Redaction[] {
  let done = 0;
  return [...found]
    .sort((a, b) => a.start - b.start)
    .flatMap(({ start, end, mark }) => {
      if (end <= done) return [];
      const from = Math.max(start, done);
      done = end;
      return { start: from, end, mark };
    });
}

/** Hides keys that their form gives away, and nothing else: for what only the person sees. */
export const maskKeys = (text: string): string =>
  replaced(text, keysIn(text), ({ start, end }) =>
    text.slice(start, end).replace(BEHIND_BEGINNING, '$1********'),
  );

const BEHIND_BEGINNING = /^(KUV_KEY_.{4}|sk-.{6}|.{10}).*$/;

const LOCAL_PART = /[\w.%+-]/;

/** Whoever signs in at a server names it as in a mail: `git@github.com:ann/shop.git`, `ssh ann@example.org`. */
const isServer = (text: string, at: number): boolean =>
  text.startsWith('git@', at) ||
  /\b(?:ssh|scp|sftp|rsync)[ \t][^\n|;&]*$/.test(text.slice(Math.max(0, at - 120), at));

/** "logo@2x.png" is a picture, and "d3@7.min.js" a package. */
const FILE = /@[\w.~-]*\.(?:png|jpe?g|gif|webp|svg|avif|tgz|m?js|css)(?!\w)/iy;

function isFile(text: string, at: number): boolean {
  FILE.lastIndex = at;
  return FILE.test(text);
}

/** Goes from "@" to "@" and looks back for the name: a pattern that begins with the name takes far too long. */
function emailsBeside(secrets: readonly Place[], text: string): Place[] {
  const places: Place[] = [];
  let done = 0;
  let next = 0;
  for (const domain of text.matchAll(/@[a-z0-9.-]+\.[a-z]{2,}(?!\w)/gi)) {
    while (next < secrets.length && secrets[next]!.start < domain.index)
      done = Math.max(done, secrets[next++]!.end);
    let start = domain.index;
    while (start > done && LOCAL_PART.test(text[start - 1]!)) start -= 1;
    if (start === domain.index || isServer(text, start) || isFile(text, domain.index)) continue;
    done = domain.index + domain[0].length;
    places.push({ start, end: done });
  }
  return places;
}
