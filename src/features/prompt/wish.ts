/**
 * What a prompt wants: work on files or only an answer, which files it names, which it rules out.
 *
 * People write in their own words, so what counts as work is listed nowhere. Only what is plainly a question, a
 * command to run or small talk is told by how it begins; all else is work. What is pasted (logs, quotes, code) is
 * no wish of the person's.
 */

export interface Wish {
  /** False when the whole prompt asks only for an answer or a command. */
  readonly isWork: boolean;
  /** It asks for that work in words which leave no doubt; else it may still be a question in another tongue. */
  readonly isCertain: boolean;
  /** A greeting or thanks, and nothing else. */
  readonly isSmallTalk: boolean;
  /** Words that may name files or folders, as typed. Whether there is such a file is for others to know. */
  readonly files: readonly string[];
  /** Those that it asks to create. */
  readonly created: readonly string[];
  readonly limits: readonly Limit[];
  /** All its words, pasted ones too, in lower case. */
  readonly words: ReadonlySet<string>;
  /** The wish that this one goes on with, when it cannot stand alone ("yes", "the same for c.py"). */
  readonly before: Wish | null;
  /** The earlier work that a bare "continue" or "phase 2" goes on with; empty for a prompt with words of its own. */
  readonly goal: string;
}

export interface Limit {
  /** Whether nothing else may change, or whether just this is to stay as it is. */
  readonly kind: 'only' | 'keep';
  /** Paths as typed; for "only", none stands for all that the prompt names. */
  readonly files: readonly string[];
  /** Words for a kind of file, when no path is given: "tests", "login page". */
  readonly kindOfFile: readonly string[];
  /** What may not be done, where it is not every change. */
  readonly deed: 'any' | 'create' | 'delete' | 'change';
}

// ── From the prompt to its clauses ──────────────────────────────────────────────────────────────────────────

/** One thing that is said, in lower case. Files stand in it as "<0>", several in a row as "<0+1>". */
interface Clause {
  readonly text: string;
  /** What stands before it: "and", "," or the like; empty at the start. */
  readonly joint: string;
  readonly isAsked: boolean;
}

const FENCED = /```[\s\S]*?(?:```|$)/g;
/** Lines of a log, of a stack, of somebody's mail. */
const PASTED_LINE =
  /^[^\S\n]*(?:>|at\s|File "|Traceback\b|npm ERR!).*$|\b\w*(?:Error|Exception|ERR!):.*$|^.*:\d+:\d+.*$/gm;
const QUOTED = `"([^"\\n]*)"|“([^”\\n]*)”|\`([^\`\\n]*)\`|(?<![\\p{L}\\d])'([^'\\n]*)'(?![\\p{L}\\d])`;
const PIECE = new RegExp(`${QUOTED}|[^\\s,;:!?()[\\]{}<>"“”\`]+`, 'gu');

const mayBeFile = (word: string): boolean =>
  /\p{L}/u.test(word) &&
  !/^\/\/|:|\.\.\./.test(word) &&
  (/^\.[a-z]|[^\s.]\.[a-z]\w*$/i.test(word) || /^\S*\/\S*$/.test(word));

const FILES = '<([\\d+]+)>';
const JOINT =
  /([.!?;:]+(?=\s|$)|[\n,()]|(?<!\b(?:nothing|anything|everything|all|files?))\sbut(?=\s)|\s(?:and|then|&|–|—|-)(?=\s))/;

/** What is said in more characters than this is no longer read to its end. */
const LONGEST_CLAUSE = 500;

function readClauses(prompt: string): { clauses: Clause[]; files: string[] } {
  const files: string[] = [];
  const own = prompt
    .replace(FENCED, '\n')
    .replace(PASTED_LINE, '')
    .replaceAll('’', "'")
    .replace(PIECE, (piece, ...groups: (string | undefined)[]) => {
      const quoted = groups.slice(0, 4).find((text) => text !== undefined);
      const word = quoted ?? piece.replace(/(?:'s)?\.*$/i, '');
      if (!mayBeFile(word)) return quoted === undefined ? corrected(piece.toLowerCase()) : '…';
      files.push(word.trim().replace(/^@/, ''));
      return `<${files.length - 1}>${quoted === undefined ? piece.slice(word.length).replace(/^'s/i, '') : ''}`;
    })
    .replace(/>(?:\s*(?:,|\b(?:and|or|nor)\b|&)){1,2}\s*(?:the\s+)?<(?=\d)/g, '+');
  const clauses: Clause[] = [];
  const parts = own.split(JOINT);
  for (let at = 0; at < parts.length; at += 2) {
    const text = parts[at]!.slice(0, LONGEST_CLAUSE).replace(/\s+/g, ' ').trim();
    const joint = clauses.length ? (parts[at - 1] ?? '').trim() : '';
    if (/[\p{L}\d$]/u.test(text))
      clauses.push({ text, joint, isAsked: parts[at + 1]?.includes('?') ?? false });
  }
  return { clauses, files };
}

/** Words on which much depends, so that a slip of the finger must not change what they say. */
const KEY_WORDS =
  'explain describe summarize review compare change touch modify delete remove create rename update without leave please only'.split(
    ' ',
  );

/** The key word that somebody meant, else the word itself. */
function corrected(word: string): string {
  if (word.length < 4 || KEY_WORDS.includes(word)) return word;
  return KEY_WORDS.find((key) => key[0] === word[0] && isSlip(word, key)) ?? word;
}

/** Whether one letter is missing or doubled, or two neighbours have changed places. */
function isSlip(word: string, key: string): boolean {
  let at = 0;
  while (word[at] === key[at] && at < key.length) at += 1;
  const [typed, meant] = [word.slice(at), key.slice(at)];
  if (word.length === key.length) return typed === `${meant[1]}${meant[0]}${meant.slice(2)}`;
  if (word.length < key.length) return typed === meant.slice(1);
  return typed.slice(1) === meant && typed[0] === word[at - 1];
}

// ── What a clause is ────────────────────────────────────────────────────────────────────────────────────────

/**
 * A `wish` for work, a `question`, an `order` to tell or to run something, a `fact` of which either may follow, a
 * `link` to what was said before, small `talk`, a `limit` to the work.
 */
type Sort = 'wish' | 'question' | 'order' | 'fact' | 'link' | 'talk' | 'limit';

const POLITE =
  /^(?:(?:please|pls|plz|hey|hi|hello|so|well|now|then|just|first|next|also|and|but|or|ok|okay|yes|yeah|yep|sure|no|quickly|kindly|maybe|possibly|oh|btw|finally|go ahead|do it|go on|proceed|continue|if (?:not|so|possible|needed))(?=\s|$)\s*)+/;
/** Beginnings of a sentence that ask for what follows. */
const REQUEST =
  /^(?:(?:can|could|would|will) (?:you|u|we)|(?:can|could|may) i (?:have|get)(?= (?:an?|it|that|this|some)\b)|why (?:don't|dont|not)(?: you| we)?|(?:would|do) you mind|(?:i|we) (?:want|need|would like|'d like)(?: you)? to|(?:i'd|we'd) like(?: you)? to|let's|lets|let us|help me(?: to)?|try to|make sure(?: to)?)(?=\s|$)\s*/;
const ANSWER =
  /^(?:explain|describe|summari[sz]e|review|compare|suggest|discuss|list|analy[sz]e|know|understand|learn|find|recommend|clarify|let me know|(?:tell|show|teach) (?:me|us))\b/;
/** Turns to a thing before saying what is to be done with it. */
const LOOK = /^(?:(?:have|take) a (?:quick |close )?look|look|check|read|see|open)\b/;
const COMMAND =
  /^\$|^(?:(?:re)?run|execute|start(?! (?:with|by|from|using)))(?=\s|$)|^(?:npm|npx|yarn|pnpm|git)(?: run)? [\w:-]+(?: -.*)?$/;
const QUESTION =
  /^(?:what|why|how|who|which)(?:'?s|'re)?\b(?! about\b)|^where (?:is|are|do|does|did)\b|^(?:is|are|was|were|does|did|has|can|could|should|shall|would|will|do|have) (?:i|you|we|they|there|this|these|those|that|any)\b|^any idea\b|^(?:thoughts|opinions|ideas)$/;
const ASKED =
  /^(?:where|when|is|are|was|were|does|did|has|can|could|should|shall|would|will|do(?! it\b)|have|may|might)\b(?! be\b)|\b(?:what|why|how|who|which|where)\b/;
/** How a sentence begins that states something instead of asking for it. */
const STATEMENT =
  /^(?:the|an?|this|that|these|those|it|its|it's|i|i'm|im|i've|we|my|our|your|you|he|she|they|there|here|in|on|at|for|from|with|because|since|if|when|before|after|once|where|as|not|some|all|every|everything|nothing|nobody|still)\b|^</;
const WANTED =
  /\b(?:please|should|must|needs?|want|wants|like|ha(?:s|ve) to|instead)\b|^if\b.*(?<!'ll| to| i) fix (?:it|them)\b/;
const TALK =
  /^(?:(?:hi|hello|hey|thanks|thank you|thx|ty|bye|good|morning|afternoon|evening|night|day|great|nice|perfect|cool|awesome|that|this|looks?|is|it|works?|very|so|much|really|a|lot|all|everyone|there|again|man|how are you|what's up|ok|okay|now|well done|love|never mind|no|nope)(?:\s|$))+$/;

function sortOf(
  { text, joint, isAsked }: Clause,
  before: Clause | undefined,
  sortBefore: Sort | undefined,
): Sort {
  if (TALK.test(text) && !/^(?:ok|okay|now|again|that|this|it|all|a|there)$/.test(text)) return 'talk';
  let rest = text.replace(POLITE, '');
  if (!rest) return 'link';
  const isRequest = REQUEST.test(rest);
  rest = withoutRequest(rest);
  if (ANSWER.test(rest) || COMMAND.test(rest)) return 'order';
  if (LOOK.test(rest) || /^(?:what|how) about\b|^again$/.test(rest)) return 'fact';
  if (isRequest) return 'wish';
  if (QUESTION.test(rest) || (isAsked && ASKED.test(rest))) return 'question';
  // "What is the difference between a and b?", "explain how to add and remove items"
  const isHow = joint === 'and' && /\bhow (?:to|do|does|can|could|would|should)\b/.test(before?.text ?? '');
  if (isHow || (isAsked && sortBefore === 'question')) return 'question';
  // "Explain the login, key logic, and possible risks", but not "explain the error, and solve it"
  const isListed = joint === ',' || (joint === 'and' && before?.joint === ',');
  const isBareNoun = !/\b(?:the|an?|it|them|this|that|these|those|my|your|our|all|any|every\w*)\b|</.test(
    text,
  );
  if (isListed && sortBefore === 'order' && isBareNoun && !asksForDeed(text)) return 'order';
  return STATEMENT.test(rest) && !WANTED.test(text) ? 'fact' : 'wish';
}

const withoutRequest = (text: string) =>
  text.replace(POLITE, '').replace(REQUEST, '').replace(POLITE, '').replace(REQUEST, '');

const withoutOnly = (text: string) => withoutRequest(text).replace(/^only /, '');

// ── What is ruled out ───────────────────────────────────────────────────────────────────────────────────────

/** Stands for every file. */
export const ALL = '*';
/** Stands for what was spoken of just before: "it", "them". */
const THAT = '^';

const DEED =
  '(?:touch|chang|modif|edit|alter|updat|(?:over|re)?writ|fix|refactor|delet|remov|renam|mov|creat|add|mess|mak)\\w*(?: with| up)?';
const SPARED =
  '(?:alone|untouched|unchanged|intact|(?:(?:fine|good|ok|exactly|just) )?(?:as|how|like|the way) (?:it|they|is|are)\\b)';

const HAS_DEED = new RegExp(`\\b${DEED}(?: |$)`);

/** Every way to rule something out: "don't touch …", "leave … alone". The user of a program may also "not edit". */
const BANS = [
  `(?:^|\\b(?:i|you|sure|careful|and|please) |(?=\\bwithout\\b))(?:do not|don't|dont|never|not to|stop|without|(?<=\\byou )(?:must|should|may|can)(?: not|n't))(?: ever| also| want you to| (?:yo)?u dare)? (?<deed>${DEED})(?:(?: or|,) ${DEED})*(?: (?<what>.*))?$`,
  `\\b(?:leave|keep) (?<what>.+?) ${SPARED}`,
  '\\bleave (?<what>.+?) (?:for now|for later|out of (?:it|this))$',
  `^(?<what>.+?) (?:(?:(?:must|should|may)(?: not|n't)(?: be)?|(?:is|are)(?: not|n't) to be) ${DEED}$|(?:(?:has|have|needs?) to )?(?:stays?|remains?|is|are) (?:${SPARED}|off[- ]limits|read[- ]only))`,
  `\\b(?:do not|don't|dont) want (?<what><\\S+) (?:to )?(?:be )?${DEED}$`,
  '\\b(?:hands off|(?:stay|keep) (?:away from|out of)) (?<what>.+)',
  '^(?:and |but )?ignore (?<what><.+)',
  '^not (?:in )?(?<what><.+)',
  '^(?<deed>keep) (?<what><[^ ]+)$',
  // "change nothing" in other tongues
  '\\b(?:nichts (?:ver)?ändern|(?:ver)?ändere nichts|no cambies nada|ne change[rz]? rien|non cambiare (?:niente|nulla)|kuch mat badl?o)$',
].map((form) => new RegExp(form));
/** "Fix all files except …", but not "all tests pass except …". */
const EXCEPT =
  /\b(?:except|apart from|besides|excluding|(?<=all |everything |files )but)(?: for| in)? (?<what>.+)/;
const NONE =
  /^(?:(?:please|and|but) )?(?:no (?=(?:new |more |other )*(?:files?|(?:file |code )?changes?|edits?)\b)|(?:touch|change|edit|modify) (?=nothing\b)|(?=nothing (?:else|but)\b))(?<what>.+)$/;

const ONLY = [
  `\\b(?:${DEED} only|only ${DEED}) (?:(?:in|the|files?) )*${FILES}`,
  `\\bonly (?:(?:in|to|the|files?) )*${FILES}(?: please)?$`,
  `^${FILES} only\\b(?! \\w)`,
  `^(?:just|only) in ${FILES}$`,
  `\\b(?:limit|restrict) (?:yourself|(?:your |the )?changes) to ${FILES}`,
  `\\bonly want you to ${DEED} ${FILES}`,
].map((form) => new RegExp(form));
const ONLY_KIND =
  /\b(?:only|just) (?:(?:in|to|on|touch|change|edit) )*the (\w+)(?: files?| folder| code)?(?: please)?$/;

/** What may stand between a deed and the files that it is about. */
const FRAME =
  /^(?:(?:the|my|our|your|any|all|of|in|to|single|existing|new|more|other|else|files?|folders?|code|contents?|anything|everything|nothing|something|changes?|edits?|\w+ files? (?:in|of|under)(?= <))(?=\s|$)\s*)*/;
const BESIDES = new RegExp(`\\b(?:but|except|other than|besides|apart from)(?: for| in)? (?:the )?${FILES}`);
const BESIDES_THAT = /\b(?:except|other than|besides|apart from) (?:that|this|it|those|them)$/;
const WHOLE = /\b(?:files?|code|anything|everything|nothing|changes?|edits?)\b/;
const NO_KIND =
  /^(?:files?|folders?|pages?|code|parts?|modules?|scripts?|components?|stuff|things?|the|my|our|your|of|all)$/;
/** Ends the words for a thing. */
const END =
  '(?:in|on|for|to|from|while|when|until|unless|so|yet|please|now|just|here|that|which|with|at|as)\\b';
const THING = new RegExp(`^(?!${END})[\\p{L}\\d -]+?(?=\\s${END}|[^\\p{L}\\d -]|$)`, 'u');

/** What is to stay as it is; null when the words are about no file. */
function limitOn(object: string, deed = ''): Limit | null {
  const [frame = ''] = FRAME.exec(object) ?? [];
  const rest = object.slice(frame.length);
  const limit = (files: readonly string[], kindOfFile: readonly string[] = []): Limit => ({
    kind: 'keep',
    files,
    kindOfFile,
    deed: deedOf(`${deed} ${frame}`),
  });
  const only = (files: readonly string[]): Limit => ({ kind: 'only', files, kindOfFile: [], deed: 'any' });

  const [, besides] = BESIDES.exec(object) ?? [];
  if (besides) return only([besides]);
  if (BESIDES_THAT.test(object)) return only([]);
  const [, named] = new RegExp(`^${FILES}`).exec(rest) ?? [];
  if (named) return deed.startsWith('mak') ? null : limit([named]);
  if (/^(?:(?:that|this|these|those)(?: alone)?$|(?:it|them)\b)/.test(rest)) return limit([THAT]);
  const [thing = ''] = THING.exec(rest) ?? [];
  if (!thing && WHOLE.test(frame)) {
    return /\b(?:other|else)\b/.test(frame) ? only([]) : limit([ALL]);
  }
  const words = WHOLE.test(frame) ? [] : thing.split(/[\s-]+/).filter((word) => word && !NO_KIND.test(word));
  return words.length ? limit([], words) : null;
}

/**
 * "The tests are fine, don't touch them", "look at a.py but leave it alone": what "it" is, from the clauses up to
 * there. Beside other work only that stays as it is; a prompt without any means everything.
 */
function limitOnThat(clauses: readonly Clause[], isWork: boolean): Omit<Limit, 'kind'> {
  const isOne = !/\b(?:them|these|those)\b/.test(clauses.at(-1)!.text);
  for (const { text } of clauses.slice(-3).reverse()) {
    const [, files] = new RegExp(`.*${FILES}`).exec(text) ?? [];
    const [, thing] = /\b(?:the|my|our) ([\p{L}\d]+)/u.exec(text) ?? [];
    const isAmongOthers = isWork || clauses.some((other) => other.text !== text && other.text.includes('<'));
    if (files && isAmongOthers) {
      return { files: [isOne ? files.replace(/.*\+/, '') : files], kindOfFile: [], deed: 'change' };
    }
    if (thing && isWork && !NO_KIND.test(thing)) return { files: [], kindOfFile: [thing], deed: 'change' };
  }
  return { files: [ALL], kindOfFile: [], deed: 'any' };
}

function deedOf(words: string): Limit['deed'] {
  if (/^(?:delet|remov|renam|mov|keep)/.test(words)) return 'delete';
  if (/^(?:creat|add)|\bnew\b/.test(words)) return 'create';
  return /\bexisting\b/.test(words) ? 'change' : 'any';
}

/** The limit that a clause sets, and whether it says nothing else. */
function limitIn(text: string, sort: Sort): { limit: Limit; isAll: boolean } | null {
  const rest = text.replace(POLITE, '');
  const only = (files: string[], kindOfFile: string[] = []) => ({
    limit: { kind: 'only', files, kindOfFile, deed: 'any' } as const,
    isAll: false,
  });
  const [files] = ONLY.flatMap((form) => (form.exec(rest) ?? form.exec(text))?.[1] ?? []);
  if (files) return only([files]);
  const mayExcept = sort === 'wish' || HAS_DEED.test(rest);
  for (const form of [...BANS, ...(mayExcept ? [EXCEPT] : []), NONE]) {
    const ban = form.exec(form === NONE ? text : rest);
    const { what = 'anything', deed } = ban?.groups ?? {};
    const limit = ban && limitOn(what, deed);
    if (limit) return { limit, isAll: ban.index === 0 };
  }
  const [, kind] = ONLY_KIND.exec(text) ?? [];
  return kind ? only([], [kind]) : null;
}

// ── What it all comes to ────────────────────────────────────────────────────────────────────────────────────

const CREATE =
  /^(?:create|creat\w*|add|write|generate|build|scaffold|make(?= an?\b| me\b| new\b| the\b| file\b))\b(?:(?!\b(?:in|to|of|from|like|with|into|for|at|on|by|than|as|using|that|which|so)\b).)*?<([\d+]+)>(?! to\b)/;

/** What cannot be understood without what was said before. */
const REFERS =
  /^(?:and|or|but|no ,|also|still|again|what about|how about|phase|next|implement phase|continue)\b|\bthe same\b|\b(?:as well|too|again|that one|other one|else)$|^(?:\S+ ){0,2}(?:it|that|them|those)(?: \S+)?$/;
/** So many prompts are looked back at. */
const FARTHEST = 8;

/** `earlier` are the prompts of the chat so far, the newest first. */
export function readWish(prompt: string, earlier: readonly string[] = []): Wish {
  const { clauses, files } = readClauses(prompt);
  const pathsOf = (group: string) => group.split('+').map((at) => files[Number(at)]!);
  const named = (texts: readonly string[]) => texts.flatMap((text) => (text === ALL ? [ALL] : pathsOf(text)));

  const found: (Limit | undefined)[] = [];
  const created: string[] = [];
  const sorts: Sort[] = [];
  for (const [at, clause] of clauses.entries()) {
    // "Hmm, …", "Anna, …"
    const isCall = at === 0 && clauses[1]?.joint === ',' && /^\p{L}+$/u.test(clause.text);
    const sort = isCall ? 'link' : sortOf(clause, clauses[at - 1], sorts[at - 1]);
    const limit = limitIn(clause.text, sort);
    found.push(limit?.limit);
    const isList = /^<[\d+]+>$/.test(clause.text) && clause.joint === ':';
    const made = CREATE.exec(withoutOnly(clause.text))?.[1] ?? (isList ? clause.text.slice(1, -1) : '');
    if (made && sort === 'wish' && limit?.limit.kind !== 'keep') created.push(...pathsOf(made));
    sorts.push(limit?.isAll ? 'limit' : sort);
  }
  const is = (...any: Sort[]) => sorts.some((sort) => any.includes(sort));
  const limits = found.flatMap((limit, at) => {
    if (!limit) return [];
    const isThat = limit.files[0] === THAT;
    const whole = isThat ? { ...limit, ...limitOnThat(clauses.slice(0, at + 1), is('wish')) } : limit;
    return { ...whole, files: named(whole.files) };
  });
  const isSmallTalk = is('talk') && !is('wish', 'question', 'order', 'fact', 'link', 'limit');
  const isBare = (is('link') && !is('wish', 'question', 'order', 'fact', 'limit')) || PHASE.test(prompt);
  const refers =
    isBare || REFERS.test(clauses[0]?.text ?? '') || clauses.every(({ text }) => REFERS.test(text));
  const before =
    refers && !isSmallTalk && earlier[0] ? readWish(earlier[0], earlier.slice(1, FARTHEST)) : null;

  const isCertain = clauses.some(({ text }, at) => sorts[at] === 'wish' && asksForDeed(text));
  const isWork = is('wish') || !is('question', 'order');
  const isOpen = !is('wish', 'link', 'question', 'order');
  const kept = limits.flatMap((limit) => (limit.kind === 'keep' ? limit.files : []));
  return {
    isWork: !isSmallTalk && (isOpen && before ? before.isWork : isWork),
    isCertain: isCertain || (before?.isCertain ?? false),
    isSmallTalk,
    files: files.filter((file) => !kept.includes(file)),
    created,
    limits,
    words: new Set(prompt.toLowerCase().match(/[\p{L}\d]+/gu)),
    before,
    goal: isBare && before?.isWork ? before.goal || earlier[0]! : '',
  };
}

const CHANGES =
  /^(?:fix|chang|modif|edit|alter|updat|(?:over|re)writ|refactor|delet|remov|renam|mov|add|bump|scaffold|implement|replac|insert|set|put|clean|port|migrat|improv|optimi[sz]|split|merge|extract|simplif|repair|finish|complet|styl|increas|decreas|swap|switch|turn|tidy|correct|cent(?:er|re)|get rid|speed up|mak\w* (?!an?\b|me\b|up\b|some\b))/;
/** What is made may also be a poem, a letter or a list, which belongs into the reply. */
const MAKES =
  /^(?:creat|writ|generat|build|mak|giv|new\b|get an?\b|(?:(?:i|we)(?:'d| would)? )?(?:need|want|like) an?\b|design|draw|cod|document|convert|translat|format|sort)/;
const OF_A_PROJECT =
  /^(?:(?! (?:for|of|about|to|that|which|with|on|from) ).)*\b(?:files?|folder|project|page|(?:web)?site|app|application|form|component|function|class|module|script|program|tool|bot|game|api|endpoint|server|route|database|schema|model|tests?|button|menu|header|footer|style ?sheet|theme|login|dashboard|widget|shop|store|readme|dockerfile|config)\b/;

function asksForDeed(text: string): boolean {
  const rest = withoutOnly(text);
  return CHANGES.test(rest) || (MAKES.test(rest) && (rest.includes('<') || OF_A_PROJECT.test(rest)));
}

const PHASE = /^\W*(?:(?:implement|start|do|build|the|next) )*phase\s*\d*\W*$/i;
