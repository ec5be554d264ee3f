/**
 * What a prompt lets the agent do by itself, read from a few small words (`words.ts`). They only tell where a person
 * has to look once more: whether a doubt is one, a click of theirs decides.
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
export interface Part {
  /** As it was typed. */
  readonly text: string;
  /** Whether it rules out what it speaks of, or all else. */
  readonly rulesOut: 'this' | 'else' | '';
  /** It holds the agent's work back, or a part of it. "Without the legend" says what the work is. */
  readonly isBan: boolean;
  /** It speaks of a change of files, and not of what a program does. */
  readonly isOfFiles: boolean;
  /** It wants an answer: a "not" in it may say what fails. */
  readonly isAsked: boolean;
  /** Whether it says that the agent is not to see what it speaks of. */
  readonly isHidden: boolean;
  /** Words that may name files or folders, as typed. Whether there is such a file is for others to know. */
  readonly files: readonly string[];
  /** Its other words, in the form of `wordsIn`. */
  readonly words: ReadonlySet<string>;
}

const FENCED = /```[\s\S]*?(?:```|$)/g;
/** Lines of a log, of a stack, of somebody's mail. */
const PASTED_LINE =
  /^[^\S\n]*(?:>|at\s|File "|Traceback\b|npm ERR!).*$|\b\w*(?:Error|Exception|ERR!):.*$|^.*:\d+:\d+.*$/gm;
const QUOTED = /"[^"\n]*"|“[^”\n]*”|„[^“”\n]*[“”]|«[^»\n]*»|`[^`\n]*`|(?<![\p{L}\d])'[^'\n]*'(?![\p{L}\d])/gu;

/** A name may have blanks, "Start page.html"; what is longer is a sentence. */
const QUOTED_FILE = /^.(?:[\p{L}\d_-]+ ){0,2}\S+\.\w+.$/u;

/** No addresses, and no "e.g." */
const FILE =
  /(?<![\w.@/\\-])(?!w\/o\b|\/\/|www\.|\p{L}\.\p{L}(?!\w))(?:[\p{sc=Latn}\p{sc=Cyrl}\d_$./\\-]*\.[a-z]\w*|[\w.-]+[\\/][\w.\\/-]*)/giu;
const END =
  /[.!?;:]+(?=\s|$)|,(?!\s(?:dass|dat|że|что|чтобы)\s)|[\n()。！？；：，、]+|\s(?:[–—-]|Punkt)\s|(?<!thing|all)\s(?:but|aber|sondern|mais|pero|sino|maar|но|lekin)(?=\s)|(?<!works|\bn(?:e |['’])\S{1,20}(?: \S{1,20})?)\s(?=(?:without|except|ohne|außer|sans|sauf|sin|salvo|sem|senza|tranne|zonder|behalve|bez|без|кроме)\s|(?:not|nicht|pas|non|niet|nie|не)\s(?:\S+\.\w|(?:the|die|der|den|das)\s))/iu;

/** Words that may name files or folders. */
export const filesNamedIn = (text: string): string[] => text.match(FILE) ?? [];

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

/** All phrases of a kind but those with this mark: whole words, except in scripts that part none. */
function phrases(kind: string, but = '-', start = '(?<= )'): string {
  const all = [...WORDS.matchAll(new RegExp(`^.. ${kind} +(.+)$`, 'gm'))]
    .flatMap(([, line]) => line!.replaceAll('*', '[^ ]*').split(', '))
    .filter((phrase) => !phrase.startsWith(but));
  const those = (form: RegExp) =>
    all.flatMap((phrase) => (form.test(phrase) ? phrase.replace(/^(?:… |[@~])/, '') : [])).join('|') ||
    '(?!)';
  const [unparted, anywhere] = [those(/[\u3040-\u9fff\uac00-\ud7af]/), those(/^… /)];
  return `${start}(?:${those(/^(?!… )/)})(?= )|(?<= )(?:${anywhere})(?= )|${unparted}`;
}

const [ONLY, REST] = [new RegExp(phrases('only')), new RegExp(phrases('rest'))];
const [BACK, TOUCH] = [new RegExp(phrases('back')), new RegExp(phrases('touch'))];
const [ORDER, TALK] = [new RegExp(phrases('order')), new RegExp(phrases('talk', '-', '^ '))];
const [ASKS, RUNS] = [new RegExp(phrases('asks', '-', '^ ')), new RegExp(phrases('runs', '-', '^ '))];
const [WORK, WAIT] = [new RegExp(phrases('work')), new RegExp(phrases('wait'))];
const GOES_ON = new RegExp(phrases('on', '-', '^ '));
const [HIDES, SEE] = [new RegExp(phrases('hide')), new RegExp(phrases('see'))];
const MAY = new RegExp(phrases('may'), 'g');
const BESIDE_FILES = { no: new RegExp(phrases('no')), fault: new RegExp(phrases('fault', '~'), 'g') };
const ELSEWHERE = { no: new RegExp(phrases('no', '@')), fault: new RegExp(phrases('fault'), 'g') };

/** "Never load members.csv" is an order about the file itself, and "no emojis in notes.md" one about what stands in it. */
const FORBIDS = [
  `^(?: [^ ]{1,6}){0,2} (?:${phrases('dont')}) (?!${phrases('touch')})(?:[^ ]+ ){0,5}(?<!(?<!anything) (?:in|into|to|from|of|en|dans|de|a|w|do|в|из) )@`,
  // As in German: "Lade members.csv nicht hoch", "members.csv nicht lesen".
  `^ (?!${phrases('touch')})(?:[^ ]+ )?@ (?:nicht|nie|niemals|niet|nooit) (?!${phrases('touch')})(?:[^ ]+ )?$`,
].map((form) => new RegExp(form));
/** "Write a parser without looking at it" */
const UNSEEN = new RegExp(`(?:${phrases('dont')}) (?:[^ ]+ ){0,4}(?:${phrases('see')})`);
const forbids = (text: string): boolean => FORBIDS.some((form) => form.test(text));
const hides = (text: string): boolean => HIDES.test(text) || UNSEEN.test(text) || forbids(text);

/** Whether one word is only said to be polite. */
export const isPolite = (word: string): boolean => TALK.test(plain(word));

/** "Hello!", "thanks" or "continue" speaks of no file; "summarize" does. */
export const isLone = (prompt: string): boolean =>
  /^ \S+ $/.test(plain(prompt)) && (isPolite(prompt) || GOES_ON.test(plain(prompt)));

/** "members.csv holds patients, so don't read it": its second part speaks of the first. */
const TELLS = /^ (?:in |the |die )?@ /;
const IT = / (?:it|them|sie|es|la|le|lo|las|les|los|het|его|ее|их) /;
const OF_IT = new RegExp(`${IT.source}|^(?: \\S+){1,3} $`);

/** "It is 14, not 15" */
const CORRECTS = /^ \p{L}+ [\d ]+$/u;

/** Whoever pastes an issue, a mail or a log sends several lines. */
export const mayQuote = (prompt: string): boolean => prompt.trim().includes('\n');

/** So many prompts are looked back at. */
const FARTHEST = 20;
/** In characters. What is longer says something by itself, unlike "yes please" or "so leave it alone". */
const SHORT = 24;

/** `earlier` are the prompts of the chat so far, the newest first: of these only the files still count. */
export function readWish(prompt: string, earlier: readonly string[] = [], isEarlier = false): Wish {
  const own = prompt
    .replace(FENCED, '\n')
    .replace(PASTED_LINE, '')
    .replace(QUOTED, (quote) => (QUOTED_FILE.test(quote) ? quote.slice(1, -1) : '…'));
  const texts = partsOf(own);
  const said = texts.map((text) => plain(text.replace(FILE, ' @ ')));
  const orders = said.map((text) => text.replace(MAY, '').replace(/ +/g, ' '));
  const isRequest = orders.some((text, at) => text !== said[at]);
  const isQuestion =
    ((!isRequest && /[?？؟](?=\s|$)/.test(own)) ||
      orders.some((text) => ASKS.test(text)) ||
      RUNS.test(orders.find((_, at) => !TALK.test(said[at]!)) ?? '') ||
      (said.length > 0 && said.every((text) => TALK.test(text)))) &&
    !orders.some((text) => ORDER.test(text) && !text.includes(' how '));

  const parts = texts.map((text, at): Part => {
    let files = filesNamedIn(text);
    const isOfRest = !files.length && REST.test(said[at]!);
    const { no, fault } = files.length || isOfRest ? BESIDE_FILES : ELSEWHERE;
    const meant = orders[at]!.replace(fault, '');
    const isNo = no.test(files.length ? nearFiles(meant) : meant) && !CORRECTS.test(meant);
    const rulesOut = ONLY.test(meant) || (isNo && isOfRest) ? 'else' : isNo ? 'this' : '';
    const words = new Set(isNo && isOfRest ? [] : wordsIn(said[at]!));
    // "app.py is fine, don't touch it"
    if (rulesOut === 'this' && !files.length && at > 0 && BACK.test(meant)) {
      files = filesNamedIn(texts[at - 1]!);
      for (const word of wordsIn(said[at - 1]!)) words.add(word);
    }
    const isAsked = ASKS.test(orders[at]!) || /^\s*[?？؟]/.test(own.slice(own.indexOf(text) + text.length));
    // "Not app.js" does, too.
    const isOfFiles = words.size < 2 || TOUCH.test(meant);
    const next = orders[at + 1] ?? '';
    const isOfIt = TELLS.test(meant) && OF_IT.test(next) && hides(`${next.replace(IT, ' @ ')}@ `);
    // "Do not load cart.js twice" is no reason to hide code.
    const isHidden =
      !isAsked &&
      (files.length > 0 && files.every(isCode)
        ? forbids(orders[at]!) && SEE.test(orders[at]!)
        : hides(meant) || forbids(orders[at]!) || isOfIt);
    // "Do not read members.csv" keeps that from the agent, and holds no work back.
    const isOfWork =
      isOfFiles || WORK.test(said[at]!) || (files.length > 0 && !(isHidden && SEE.test(meant)));
    const isBan = WAIT.test(said[at]!) || (isNo && isOfWork);
    return { text, rulesOut, isBan, isOfFiles, isAsked, isHidden, files, words };
  });

  const goesOn = own.length < SHORT && GOES_ON.test(said[0] ?? '');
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

/** What goes on with a list of files: after "don't touch a.py", "b.py or c.py". */
const LISTED = /^(?:(?:and|or|und|oder|et|ou|y|o|e) )?\S+\.\w+(?:\s\p{L}{1,4}\s\S+\.\w+)?$/u;

/** So many words away. */
const NEAR = 8;
/** In a long sentence without a comma "not" speaks of a file only where it stands near the name. */
function nearFiles(text: string): string {
  const words = text.split(' ');
  const isNear = (at: number) => words.slice(Math.max(0, at - NEAR), at + NEAR + 1).includes('@');
  return words.map((word, at) => (!word || isNear(at) ? word : '…')).join(' ');
}

/** After "not a.html" another name stands in its place, after "don't touch a.html" it is one more. */
const beginsList = (part: string): boolean =>
  /\s\S+\s/.test(part) || (/\s/.test(part) && !BESIDE_FILES.no.test(plain(part.replace(FILE, ' @ '))));

/** The parts of its sentences. */
const partsOf = (text: string): string[] =>
  text.split(END).reduce<string[]>((parts, next) => {
    const part = next.trim();
    if (LISTED.test(part) && beginsList(parts.at(-1) ?? '')) parts.push(`${parts.pop()}, ${part}`);
    else if (/[\p{L}\d]/u.test(part)) parts.push(part);
    return parts;
  }, []);
