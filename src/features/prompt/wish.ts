/**
 * What a prompt lets the agent do by itself, read from a few small words (`words.ts`). They are crude: what they hold back
 * shows, and a click brings it.
 */
import { isCode } from '../workspace/language.ts';
import { WORDS } from './words.ts';

export interface Wish {
  /** It wants an answer, a talk or a command, and no work on files. */
  readonly isQuestion: boolean;
  /** It is a question or holds something back. */
  readonly isInDoubt: boolean;
  /** Some of it may be somebody else's words. */
  readonly isMixed: boolean;
  readonly parts: readonly Part[];
  /** What the prompt before this one wished. */
  readonly before: Wish | null;
  /** The earlier order that a bare "continue" goes on with; empty for one with words of its own, and after a question. */
  readonly goal: string;
}

/** Part of a sentence. */
export type Part = Readonly<ReturnType<typeof partAt>>;

const FENCED = /```[\s\S]*?(?:```|$)/g;
/** Lines of a log, of a stack, of somebody's mail. */
const PASTED_LINE =
  /^[^\S\n]*(?:>|at\s|File "|Traceback\b|npm ERR!).*$|\b\w*(?:Error|Exception|ERR!):.*$|^.*:\d+:\d+.*$/gm;
const QUOTED = /"[^"\n]*"|“[^”\n]*”|„[^“”\n]*[“”]|«[^»\n]*»|`[^`\n]*`|(?<![\p{L}\d])'[^'\n]*'(?![\p{L}\d])/gu;

/** A name may have blanks, "Start page.html"; what is longer is a sentence. */
const QUOTED_FILE = /^.(?:[\p{L}\d_-]+ ){0,2}\S+\.\w+.$/u;

/** No addresses, and no "e.g." */
const FILE =
  /(?<![\w.@/\\-])@?(?!w\/o\b|\/\/|www\.|\p{L}\.\p{L}(?!\w))(?:[\p{sc=Latn}\p{sc=Cyrl}\d_$./\\-]*\.[a-z]\w*|[\w.-]+[\\/][\w.\\/-]*)/giu;
/** Words that may name files or folders, also behind an "@". */
export const filesNamedIn = (text: string): string[] =>
  Array.from(text.matchAll(FILE), ([name]) => name.replace('@', ''));

/** In small letters, without accents and apostrophes, each word between blanks. */
export const plain = (text: string): string =>
  ` ${text
    .normalize('NFD')
    .replace(/[\u0300-\u036f\u0591-\u05c7\u064b-\u0652'’]/g, '')
    .normalize('NFC')
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\d@]+/gu, ' ')
    .trim()} `;

/** Those words of a plain text that may name a thing; the plural counts as the word itself. */
export const wordsIn = (text: string): string[] =>
  (text.match(/[^ ]{3,}/g) ?? []).map((word) => word.replace(/s$/, ''));

type Kind = keyof typeof WORDS;
const phrasesOf = (kind: Kind): string[] =>
  (kind === 'work' ? `${WORDS.work}, ${WORDS.remove}` : WORDS[kind])
    .trim()
    .replaceAll('*', '[^ ]*')
    .split(/,\s+/);
const isUnparted = (phrase: string): boolean => /[\u3040-\u9fff\uac00-\ud7af]/.test(phrase);

/** Finds a phrase of the kind in a plain text: whole words, but in scripts that part none. */
function anyOf(kind: Kind, start = ' '): string {
  const unparted = phrasesOf(kind).filter(isUnparted);
  const parted = phrasesOf(kind).filter((phrase) => !isUnparted(phrase));
  return `(?:${[`${start}(?:${parted.join('|')})(?= )`, ...unparted].join('|')})`;
}
const finds = (kind: Kind, start?: string) => new RegExp(anyOf(kind, start));

const [KEEP, WORK, READ, REMOVE] = [finds('keep'), finds('work'), finds('read'), finds('remove')];
const [ONLY, REST, WHY, SECRET] = [finds('only'), finds('rest'), finds('why'), finds('secret')];
const [ASKS, TALK, GOES_ON] = [finds('asks', '^ '), finds('talk', '^ '), finds('on', '^ ')];
const AND = '(?:and|or|then|now|und|oder|et|ou|y|o|e|и)';
const ORDERS = finds('work', '^ ');
/** "Explain the bug and fix it" */
const ORDERS_TOO = finds('work', `(?:^| ${AND}) `);
const IDLE = new RegExp(anyOf('idle'), 'g');

const NO = `(?:${anyOf('not')}|${anyOf('behind')})`;
const NOT = new RegExp(NO);
/** "Don't touch a.py", "a.py nicht ändern", "without a.py" */
const NOT_WORK = new RegExp(
  `(?:${NO}.{0,60}| non?)${anyOf('work')}|${anyOf('work')}.{0,60}${anyOf('behind')}`,
);
const NOT_FILE = new RegExp(`${NO} (?:[^ ]+ )?@ `);
/** "Don't look at a.py": that it "does not open", or that no "console.log" is to be left there, is no reason to hide code. */
const NOT_READ = new RegExp(
  `${NO}(?: [^ ]+){0,3}?(?! leave )${anyOf('read')}(?: [^ ]+)? @ |^ @${NO}${anyOf('read')} $|${anyOf('read')}.{0,12}${anyOf('behind')}`,
);
/** "Price.js holds our margins, don't read it", and not "don't open it at the start". */
const THIS = / (?:it|them|sie|es|ihn|la|le|lo|las|les|los|het|его|ее|их) $/;
/** "No emojis in notes.md" */
const WITHIN = / (?:in|into|from|of|en|dans|de|em|no) @ /;
/** "A.py is fine, don't touch it", "a.py is done, hands off" */
const OF_BEFORE = / (?:it(?! is)|them|sie|es|la|le|lo|las|les|los|het|его|ее|их) |^(?: [^ ]+){1,2} $/;
/** "Members.csv holds salaries", of which the next part may say "don't read it". */
const TELLS = /^ (?:(?:in|the|my|die|der|en|dans|в) ){0,2}@ /;

const isUnread = (said: string): boolean => (NOT.test(said) || / non? /.test(said)) && READ.test(said);
/** Whether the agent is not to see the text that this speaks of. Doubtful ones stay here: the person sees that, and a click sends them. */
const hides = (said: string): boolean =>
  isUnread(said) ||
  (KEEP.test(said) || SECRET.test(said)
    ? !WORK.test(said)
    : NOT.test(said) && !NOT_WORK.test(said) && !WITHIN.test(said));

const NAME = String.raw`\S+(?:\.\w+|/)`;

/** Ends a part of a sentence. */
const END = new RegExp(
  [
    String.raw`[.!?;:]+(?=\s|$)|[\n()。！？；：，、]+|\s[–—-]\s`,
    // Not in "don't touch a.py, b.py or c.py", nor in "ich will nicht, dass"; "not a.html, b.html" names another.
    String.raw`,(?!\s(?:dass|dat|że|что|чтобы)\s|(?<!^not \S{1,80},)\s(?:${AND}\s)?${NAME}(?:,|[.!?]*$|\s${AND}\s${NAME}))`,
    String.raw`(?<!thing|all|files?|works)\s(?=(?:${phrasesOf('but').join('|')})\s)`,
  ].join('|'),
  'imu',
);

const BUT = /^(?:but|and|aber|und|mais|pero|mas|ma|maar|ale|но)\s/i;

/** Whether one word is only said to be polite. */
export const isPolite = (word: string): boolean => TALK.test(plain(word));

const ONLY_ON = new RegExp(`^${anyOf('on', ' ')} $`);
/** "Continue" or "try again" alone. */
export const onlyGoesOn = (prompt: string): boolean => ONLY_ON.test(plain(prompt));

/** "Hello!", "thanks" or "continue" speaks of no file; "summarize" does. */
export const isLone = (prompt: string): boolean =>
  (/^ \S+ $/.test(plain(prompt)) && isPolite(prompt)) || onlyGoesOn(prompt);

/** Whoever pastes an issue, a mail or a log sends several lines. */
export const mayQuote = (prompt: string): boolean => prompt.trim().includes('\n');

/** So many prompts are looked back at. */
const FARTHEST = 20;
/** In characters. What is longer says something by itself, unlike "yes please" or "thanks, looks good". */
const SHORT = 30;

/** `orders` are the parts of a prompt as plain words, without what says nothing. */
function partAt(at: number, texts: readonly string[], orders: readonly string[]) {
  const text = texts[at]!;
  const order = orders[at]!;
  const next = orders[at + 1] ?? '@';
  const isBan = KEEP.test(order) || NOT_WORK.test(order) || (NOT_FILE.test(order) && !READ.test(order));
  const isOfRest = NOT.test(order) && REST.test(order);
  const isOfBefore = isBan && !order.includes('@') && (OF_BEFORE.test(order) || orders[at - 1] === ' @ ');
  const about = isOfBefore ? `${texts[at - 1] ?? ''} ${text}` : text;
  const files = filesNamedIn(about);

  const hidesIt = !next.includes('@') && (isUnread(next) || (TELLS.test(order) && hides(`${next}@ `)));
  const isUnseen = NOT_READ.test(order) || (!next.includes('@') && NOT_READ.test(next.replace(THIS, ' @ ')));
  const isHidden = files.some(isCode) ? isUnseen : hides(order) || hidesIt;
  const isPlain = (said: string) => isUnread(said) || SECRET.test(said);
  return {
    /** As it was typed. */
    text,
    /** Whether it rules out changes of what it speaks of, or of all else. */
    rulesOut: isOfRest || ONLY.test(order) ? ('else' as const) : isBan ? ('this' as const) : '',
    /** It holds the agent's work back, or a part of it. */
    isBan,
    /** Whether it wants something gone. */
    removes: REMOVE.test(order),
    /** Whether it says that the agent is not to see what it speaks of. */
    isHidden,
    /** The same in words that leave no doubt where it speaks of code. */
    isUnseen,
    /** It says so plainly, and so means later prompts as well. */
    isPrivate: isHidden && (isPlain(order) || (hidesIt && isPlain(next))),
    /** Words that may name files or folders, as typed. Whether there is such a file is for others to know. */
    files,
    /** Its other words, in the form of `wordsIn`. */
    words: new Set(isOfRest ? [] : wordsIn(plain(about.replace(FILE, ' ')))),
  };
}

/** `earlier` are the prompts of the chat so far, the newest first: of these only the files still count. */
export function readWish(prompt: string, earlier: readonly string[] = [], isEarlier = false): Wish {
  const own = prompt
    .replace(FENCED, '\n')
    .replace(PASTED_LINE, '')
    .replace(QUOTED, (quote) => (QUOTED_FILE.test(quote) ? quote.slice(1, -1) : '…'));
  const texts = own
    .split(END)
    .flatMap((text) => (/[\p{L}\d]/u.test(text) ? text.trim().replace(BUT, '') : []));
  const said = texts.map((text) => plain(text.replace(FILE, ' @ ')));
  const orders = said.map((text) => text.replace(IDLE, '').replace(/^ ?/, ' '));
  const isShort = own.length < SHORT;

  const isRequest = orders.some((text, at) => text !== said[at]);
  const isMarked = !isRequest && /[?？؟](?=\s|$)/.test(own);
  const isAsked =
    isMarked ||
    orders.some((text) => WHY.test(text)) ||
    ASKS.test(orders[0] ?? '') ||
    (isShort && TALK.test(said[0] ?? ''));
  // "How do I add and remove one?" orders nothing.
  const isQuestion = isAsked && !orders.some((text) => (isMarked ? ORDERS : ORDERS_TOO).test(text));

  const parts = texts.map((_, at) => partAt(at, texts, orders));
  const goesOn = isShort && GOES_ON.test(said[0] ?? '');
  const [last, ...others] = earlier.slice(0, FARTHEST);
  const before = last === undefined ? null : readWish(last, others, true);
  return {
    isQuestion,
    isInDoubt: isQuestion || parts.some(({ isBan }) => isBan),
    isMixed: mayQuote(prompt),
    parts: isEarlier ? parts.flatMap(namesAlone) : parts,
    before,
    goal: (goesOn && (before?.goal || (!before?.isQuestion && last))) || '',
  };
}

const namesAlone = (part: Part): Part | [] =>
  part.files.length && part.rulesOut !== 'else' ? { ...part, words: new Set() } : [];
