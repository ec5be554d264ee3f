/** Secrets that are known by their own form, whatever stands around them. */

/** A part of a text, from `start` up to `end`. */
export interface Place {
  readonly start: number;
  readonly end: number;
}

/** Letters and digits in no order that anybody would type or name a thing by. */
export function isRandom(text: string): boolean {
  if (text.length < 12 || !/^(?:base64:)?[\w+/=.~-]+$/.test(text) || !/\d[A-Za-z]/.test(text)) return false;
  const turns = text.match(/[a-z](?=[A-Z\d])|[A-Z](?=[a-z\d])|\d(?=[A-Za-z])/g)?.length ?? 0;
  return turns >= 3 && turns >= text.length / 8;
}

/** Each begins where no word goes on, so that none is tried twice on the same long word; or in the address of a bot. */
const KEY = new RegExp(
  `(?:(?<![\\w-])|(?<=/bot))(?:${[
    'sk-[\\w-]{16,}',
    '[rs]k_(?:live|test)_\\w{16,}',
    'AIza[\\w-]{16,}',
    'gh[oprsu]_\\w{20,}',
    'github_pat_\\w{20,}',
    'glpat-[\\w-]{20,}',
    'hf_[A-Za-z]{30,}',
    // Of bots in chats.
    '\\d{8,10}:AA[\\w-]{33}',
    // Private keys whose text is written in base64 once more.
    'LS0tLS1CRUdJTiB(?:QUklW|SU0Eg|FQy|PUEVO|FTkNS)[\\w+/]{16,}={0,2}',
    '[MNO][\\w-]{23,27}\\.[\\w-]{6}\\.[\\w-]{27,}',
    'xox[a-z]-[\\w-]{10,}',
    '(?:AKIA|ASIA)[A-Z\\d]{16}',
    'KUV_KEY_[\\w-]{8,}',
    '(?:SG\\.[\\w-]{16,}\\.|ya29\\.|hvs\\.|r8_)[\\w-]{24,}',
    'eyJ[\\w-]{8,}\\.eyJ[\\w-]{8,}\\.[\\w-]*',
  ].join('|')})(?![\\w-])`,
  'g',
);

/**
 * So most services write their keys: what they are, "-" or "_", and letters and digits in no order. A digest begins the same way,
 * and the number of a thing is shorter.
 */
const MARKED =
  /(?<![\w/.+@$#-]|sha\d{3}=)(?!sha\d)[A-Za-z]{2}[A-Za-z\d]{0,10}[-_][\w-]{28,}(?![\w+/@-]|\.\w+(?![\w-]))/g;
const UUID = /[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/i;

/** Words within a name are longer than what stands together by chance. */
const isWithoutWords = (text: string): boolean =>
  /[a-z]/.test(text) && text.length / text.match(/[A-Z]?[a-z]+|[A-Z]+|\d+/g)!.length < 2.8;

function isMarkedKey(text: string): boolean {
  const own = text.replace(/^[^-_]+|[-_]/g, '');
  return own.length >= 28 && isWithoutWords(own) && /[A-Za-z\d]{16}/.test(text) && !UUID.test(text);
}

/** No sentence does for long without these, and they make no wallet. */
const OF_WALLET = '(?!(?:the|and|for|not|are|was|but|who|with|your|from|which)\\b)[a-z]{3,8}';
/** The 12 or 24 words from which the keys of a wallet are made, quoted or alone in a line. Those of the months are all short. */
const WALLET = new RegExp(
  `(?<=^|["'\`=])(?=[a-z ]*[a-z]{4})${OF_WALLET}(?: ${OF_WALLET}){11}(?:(?: ${OF_WALLET}){12})?(?=["'\`]|$)`,
  'gm',
);

/** Access keys of services, and signed tokens. A class like `sk-loading-spinner` only begins like one. */
export const keysIn = (text: string): Place[] =>
  [
    ...[...text.matchAll(KEY)].filter(
      ([key]) => !key.startsWith('sk-') || /^sk-[A-Za-z\d]+$/.test(key) || isRandom(key),
    ),
    ...[...text.matchAll(MARKED)].filter(([key]) => isMarkedKey(key)),
    ...text.matchAll(WALLET),
  ].map(({ 0: key, index }) => ({ start: index, end: index + key.length }));

const KEY_EDGE = /-----(BEGIN|END) (?:[A-Z\d]+ ){0,3}PRIVATE KEY(?: BLOCK)?-----/g;
/** What follows in the same line where the breaks are written as "\\n". */
const BODY_BESIDE = /(?:\\+[nr]|[A-Za-z\d+/=]){16,}/y;
const REST_OF_LINE = /(?:\\+[nr]|[^\S\n]|["'`+,;\\])*\n/y;
/** A line of the body, with what stands around each line in a diff, a comment or a quoted text. */
const BODY_LINE = /^([\s>|#*"'`+-]*)([A-Za-z\d+/=]+)(?:\\+[nr]|[\s"'`+,;\\])*$/;
const HEADER_LINE = /^[\s>|#*"'`+-]*(?:[A-Z][\w-]+: .{1,80})?$/;
const LONGEST_LINE = 200;

export const holdsPrivateKey = (text: string): boolean => text.search(KEY_EDGE) >= 0;

/** The bodies of private keys, line by line. Of one that is cut off, all that looks like it. */
export function privateKeysIn(text: string): Place[] {
  const places: Place[] = [];
  for (const { 0: edge, 1: kind, index } of text.matchAll(KEY_EDGE)) {
    const after = index + edge.length;
    BODY_BESIDE.lastIndex = after;
    if (kind === 'END') places.push(...bodyBefore(text, index, places.at(-1)?.end ?? 0));
    else if (BODY_BESIDE.test(text)) places.push({ start: after, end: BODY_BESIDE.lastIndex });
    else places.push(...bodyAfter(text, after));
  }
  return places;
}

function bodyAfter(text: string, from: number): Place[] {
  const places: Place[] = [];
  REST_OF_LINE.lastIndex = from;
  let at = REST_OF_LINE.test(text) ? REST_OF_LINE.lastIndex : 0;
  while (at > 0 && at < text.length) {
    const next = text.indexOf('\n', at);
    const end = next < 0 ? text.length : next;
    const place = bodyIn(text, at, end);
    if (!place && !(places.length === 0 && isHeader(text, at, end))) break;
    if (place) places.push(place);
    at = next + 1;
  }
  return places;
}

/** Where the beginning is missing. */
function bodyBefore(text: string, to: number, done: number): Place[] {
  const places: Place[] = [];
  let end = text.lastIndexOf('\n', to);
  if (!/^[\s>|#*"'`+-]*$/.test(text.slice(Math.max(end, to - LONGEST_LINE), to))) return places;
  while (end > done) {
    const at = text.lastIndexOf('\n', end - 1) + 1;
    const place = at > done ? bodyIn(text, at, end) : undefined;
    if (!place) break;
    places.unshift(place);
    end = at - 1;
  }
  return places;
}

const isHeader = (text: string, start: number, end: number): boolean =>
  end - start < LONGEST_LINE && HEADER_LINE.test(text.slice(start, end));

function bodyIn(text: string, start: number, end: number): Place | undefined {
  const [, before = '', body] = (end - start < LONGEST_LINE && BODY_LINE.exec(text.slice(start, end))) || [];
  return body ? { start: start + before.length, end: start + before.length + body.length } : undefined;
}
