/** What the model is asked for the text at the cursor, and which of its answers are fit to stand there. */
import { HIDING } from '../../unseen.ts';

export interface Cursor {
  readonly language: string;
  readonly fileName: string;
  /** The text on both sides of it. */
  readonly before: string;
  readonly after: string;
}

const MOST_BEFORE = 1800;
const MOST_AFTER = 400;

export const buildNextSuggestPrompt = ({ language, fileName, before, after }: Cursor): string =>
  [
    'You are a code completion engine. Your answer is shown as ghost text at the cursor of an editor.',
    `Complete the next characters inside ${fileName || 'file'} (${language || 'plaintext'}).`,
    'Output ONLY the insert text that belongs at the cursor.',
    'Examples of good output:',
    '- finishing `function greet(` → `name) {\\n  return "Hello, " + name;\\n}`',
    '- finishing `const x = ` → `items.map((item) => item.id)`',
    '- finishing `color: ` in CSS → `#2563eb;`',
    '- finishing `public void ` in Java → `run() {\\n}`',
    'Never output JSON plans, Ask mode messages, file trees, markdown essays, or FILE_ACTION blocks.',
    'Max 20 lines. No preamble.',
    '',
    'BEFORE:',
    before.slice(-MOST_BEFORE),
    '<CURSOR>',
    'AFTER:',
    after.slice(0, MOST_AFTER),
  ].join('\n');

/** The code in a reply: its first fenced block, else what is left without the words that lead up to it. */
export function extractCodeBlock(reply: string): string {
  const block = /```[\w+-]*\s*?\r?\n([\s\S]*?)```/.exec(reply);
  if (block) return block[1]!.trim();
  return reply
    .trim()
    .replace(/^Here(?:'s| is).*[\r\n]+/i, '')
    .replace(/^Sure.*[\r\n]+/i, '')
    .trim();
}

/** Whether the code in a reply begins a line of its own: behind the end of a statement, and not in the middle of one. */
export function beginsLine(reply: string, before: string): boolean {
  const [, text = reply] = /```[\w+-]*[^\S\n]*\n([\s\S]*)```/.exec(reply) ?? [];
  return /^[^\S\n]*\n/.test(text) && /[^\s([{=+*/.,&|?<-][^\S\n]*$/.test(before);
}

const LONGEST = 2500;
const LONGEST_HELP = 160;
const MOST_WORDS = 18;

/** What belongs into a chat, a plan or a file tree, never into code. */
const OUT_OF_PLACE: readonly RegExp[] = [
  /files_to_create|files_to_modify|env_updates/i,
  /ask mode|can(?:'t|not) edit your files|switch to \*\*agent\*\*/i,
  /\[\[file_action:|###\s*plan\b/i,
  /^\s*\{[\s\S]*"[\s\S]*files_to_/i,
  /project tree|├──|└──/i,
  /^#\s*project/im,
  /^\s*create (?:an? |the )?(?:new )?project/i,
  // What nobody sees would be taken along.
  HIDING,
];
const CODE = /[{};=()[\]<>]|\b(?:def|function|return|const|let|class|import|color|display|margin)\b/;

export function isPlausibleInlineCompletion(reply: string, language: string): boolean {
  const text = reply.trim();
  const headings = text.match(/^#\s/gm)?.length ?? 0;
  if (!text || text.length > LONGEST || OUT_OF_PLACE.some((words) => words.test(text))) return false;
  if (headings >= 4 && /readme|app\/|tests\//i.test(text)) return false;
  if (text.length > LONGEST_HELP && /i can help you|i'll help you|i will help you/i.test(text)) return false;
  if (!CODE.test(text) && text.split(/\s+/).length > MOST_WORDS) return false;
  return !isOfAnotherLanguage(text, language);
}

function isOfAnotherLanguage(text: string, language: string): boolean {
  if (language === 'javascript' || language === 'typescript') {
    return /\bdef\s+\w+\s*\(|\bprint\s*\(/.test(text) && !/\b(?:function|const|let|return|name)\b/.test(text);
  }
  if (language !== 'python') return false;
  return /\bfunction\s+\w+\s*\(|\bconsole\.log\b/.test(text) && !/\b(?:def|print|self)\b/.test(text);
}

const OPENERS: Readonly<Record<string, string>> = {
  ')': '(',
  ']': '[',
  '}': '{',
  '"': '"',
  "'": "'",
  '`': '`',
};

const count = (text: string, letter: string) => text.split(letter).length - 1;

/**
 * The suggestion without its last line where the one below the cursor closes the same: after "{" and Enter the editor has
 * written that by itself.
 */
export function withoutClosing(suggestion: string, below: string): string {
  const [, closing = ''] = /^(\s*[)\]}]+)[;,]?\s*$/.exec(below) ?? [];
  const end = suggestion.lastIndexOf('\n');
  const last = suggestion.slice(end + 1);
  const closer = closing.trim()[0];
  if (!closer || end < 0 || !/^\s*[)\]}]+[;,]?$/.test(last) || !last.startsWith(closing)) return suggestion;
  const isOwn = count(suggestion, closer) <= count(suggestion, OPENERS[closer]!);
  return isOwn ? suggestion : suggestion.slice(0, end);
}

/**
 * How many characters behind the cursor a suggestion brings along: the editor closes brackets and quotes by itself, and
 * whoever takes `name) {` behind `greet(` wants one ")".
 */
export function closedAlready(suggestion: string, behind: string): number {
  let at = 0;
  for (const [index, letter] of [...behind].entries()) {
    const opener = OPENERS[letter];
    if (!opener) return index;
    const closed = count(suggestion, letter);
    const unopened = opener === letter ? closed % 2 : closed - count(suggestion, opener);
    at = suggestion.indexOf(letter, at) + 1;
    if (!at || unopened <= count(behind.slice(0, index), letter)) return index;
  }
  return behind.length;
}
