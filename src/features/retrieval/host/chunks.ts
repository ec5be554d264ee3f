/**
 * Cuts a source file into what the search index finds: classes, functions and methods where the language is known,
 * and sections of all else. Symbols are found by text patterns, not by a parser: an index stays true to
 * its file through unfinished code, and its chunks are those that earlier indexes hold.
 */
import { createHash } from 'node:crypto';
import { scrubText } from '../../secrets/texts.ts';

export interface Chunk {
  /** Tells this text at this place from all others. */
  readonly id: string;
  /** As seen from the open folder, with forward slashes. */
  readonly path: string;
  readonly kind: 'class' | 'function' | 'method' | 'file' | 'file_section';
  readonly name: string;
  readonly language: string;
  /** From 1, the last one included. */
  readonly startLine: number;
  readonly endLine: number;
  readonly content: string;
  readonly contentHash: string;
}

const MAX_CHUNK_CHARS = 12_000;
/** Larger files are in no index; also in characters. */
export const MAX_FILE_BYTES = 1.5 * 1024 * 1024;
const LINES_IN_SECTION = 100;
/** Of a longer text the vector tells of the beginning alone. */
const MOST_TOLD = 5_500;
const MOST_IN_MAP = 1_200;

const LANGUAGES = new Map(
  Object.entries({
    javascript: 'js mjs cjs jsx',
    typescript: 'ts tsx',
    php: 'php',
    python: 'py',
    java: 'java',
    go: 'go',
    ruby: 'rb',
    rust: 'rs',
    vue: 'vue',
    html: 'html',
    css: 'css',
    scss: 'scss',
    sql: 'sql',
    json: 'json',
    markdown: 'md',
  }).flatMap(([language, extensions]) => extensions.split(' ').map((extension) => [extension, language])),
);

const baseName = (path: string): string => path.slice(path.lastIndexOf('/') + 1);

const detectLanguage = (path: string): string =>
  LANGUAGES.get(/[^/]\.([^./]*)$/.exec(path)?.[1]?.toLowerCase() ?? '') ?? 'text';

const sha256 = (text: string): string => createHash('sha256').update(text).digest('hex');

type Place = Pick<Chunk, 'kind' | 'name' | 'startLine' | 'endLine' | 'content'>;
type FindSymbols = (text: string) => Iterable<Place>;

const SYMBOLS: Readonly<Record<string, FindSymbols>> = {
  javascript: symbolsOfScript,
  typescript: symbolsOfScript,
  vue: symbolsOfScript,
  php: symbolsOfPhp,
  python: symbolsOfPython,
};

/** Whether the file's language is one whose symbols are found, in a text that people wrote. */
export const mayHaveSymbols = (path: string): boolean =>
  detectLanguage(path) in SYMBOLS && !/\.min\.\w+$/i.test(path);

export function parseFileIntoChunks(path: string, whole: string): Chunk[] {
  if (!whole.trim() || whole.length > MAX_FILE_BYTES) return [];
  // A part alone may not tell that a word in it is a password.
  const text = scrubText(whole);
  const language = detectLanguage(path);
  const chunkAt = (place: Place): Chunk => {
    const { kind, name, startLine, content } = place;
    const id = sha256([path, kind, name, startLine, content].join('|')).slice(0, 24);
    return { id, path, language, ...place, contentHash: sha256(content) };
  };
  const symbols = new Map<string, Place>();
  for (const symbol of (mayHaveSymbols(path) && SYMBOLS[language]?.(text)) || []) {
    const { kind, name, startLine, endLine } = symbol;
    const key = [kind, name, startLine, endLine].join(':');
    if (!symbols.has(key)) symbols.set(key, symbol);
  }
  const found = [...symbols.values()];
  return [...found, ...sectionsOf(baseName(path), text, found)].map((place) => {
    const { content } = place;
    const isLong = content.length > MAX_CHUNK_CHARS;
    return chunkAt({
      ...place,
      content: isLong ? `${content.slice(0, MAX_CHUNK_CHARS)}\n/* … truncated */` : content,
    });
  });
}

/**
 * What stands in no symbol, like the routes of a server or its settings, and what lies so far down in a long one that its vector
 * does not tell of it.
 */
function sectionsOf(name: string, text: string, symbols: readonly Place[]): Place[] {
  const lines = text.split('\n');
  const known = new Set<number>();
  for (const { startLine, content } of symbols) {
    const { length } = content.slice(0, MOST_TOLD).split('\n');
    for (let line = startLine; line < startLine + length; line++) known.add(line);
  }
  /** Line numbers. Blank lines between two symbols are nothing. */
  const left: number[] = [];
  for (const [before, line] of lines.entries()) {
    if (!known.has(before + 1) && (line.trim() || left.at(-1) === before)) left.push(before + 1);
  }
  const sections: Place[] = [];
  for (let start = 0; start < left.length; start += LINES_IN_SECTION) {
    const own = left.slice(start, start + LINES_IN_SECTION);
    const [startLine, endLine] = [own[0]!, own.at(-1)!];
    const content = own
      .map((line, at) => `${at && own[at - 1] !== line - 1 ? '…\n' : ''}${lines[line - 1]}`)
      .join('\n');
    if (!/[\p{L}\d]/u.test(content)) continue;
    sections.push({
      ...(own.length === lines.length
        ? { kind: 'file', name }
        : { kind: 'file_section', name: `${name}:${startLine}-${endLine}` }),
      startLine,
      endLine,
      content,
    });
  }
  return sections;
}

// ── Symbols in braces ───────────────────────────────────────────────────────────────────────────────────────

interface Found {
  readonly name: string;
  /** The first letter of the symbol. */
  readonly start: number;
}

const NAME = '([A-Za-z_$][\\w$]*)';
const EXPORTED = '(?:export\\s+default\\s+)?(?:export\\s+)?';
const SCRIPT_CLASS = new RegExp(`${EXPORTED}(?:abstract\\s+)?class\\s+${NAME}`, 'g');
const SCRIPT_FUNCTIONS = [
  new RegExp(`${EXPORTED}async\\s+function\\s+${NAME}\\s*\\(`, 'g'),
  new RegExp(`${EXPORTED}function\\s+${NAME}\\s*\\(`, 'g'),
];
const SCRIPT_METHOD = new RegExp(`(?<![^\\n])[^\\S\\n]*(?:async\\s+)?${NAME}\\s*\\(`, 'g');
const ARROW = new RegExp(`(?:const|let|var)\\s+${NAME}\\s*=\\s*(?:async\\s*)?\\(`, 'g');
const FUNCTION_VALUE = new RegExp(`(?:const|let|var)\\s+${NAME}\\s*=\\s*(?:async\\s+)?function\\s*\\(`, 'g');
/** These look like methods. */
const STATEMENTS = ['if', 'for', 'while', 'switch'];

function* symbolsOfScript(text: string): Iterable<Place> {
  const place = placesIn(text);
  yield* place('class', all(text, SCRIPT_CLASS));
  for (const pattern of SCRIPT_FUNCTIONS) yield* place('function', all(text, pattern));
  yield* place('method', methods(text));
  yield* place('function', withParameters(text, ARROW, /\s*=>\s*\{/y));
  yield* place('function', all(text, FUNCTION_VALUE));
}

function* symbolsOfPhp(text: string): Iterable<Place> {
  const place = placesIn(text);
  yield* place('class', all(text, /(?:abstract\s+)?class\s+([A-Za-z_]\w*)/g));
  yield* place('function', phpFunctions(text));
}

function* all(text: string, pattern: RegExp): Iterable<Found> {
  for (const { 1: name, index: start } of text.matchAll(pattern)) yield { name: name!, start };
}

/**
 * Matches of `pattern`, which ends with "(", whose parameters are followed by `behind`. The pattern alone could not
 * hold the parameters: on a long text without a ")" it would take for ever.
 */
function* withParameters(text: string, pattern: RegExp, behind: RegExp): Iterable<Found> {
  const head = new RegExp(pattern);
  let close = 0;
  for (let match = head.exec(text); match; match = head.exec(text)) {
    if (close < head.lastIndex) close = text.indexOf(')', head.lastIndex);
    if (close < 0) return;
    behind.lastIndex = close + 1;
    if (!behind.test(text)) continue;
    head.lastIndex = behind.lastIndex;
    yield { name: match[1]!, start: match.index };
  }
}

/** A method begins with the blank lines before it. */
function* methods(text: string): Iterable<Found> {
  for (const { name, start } of withParameters(text, SCRIPT_METHOD, /\s*\{/y)) {
    let end = start;
    while (end > 0 && isBlank(text[end - 1]!)) end -= 1;
    yield { name, start: end && text.indexOf('\n', end) + 1 };
  }
}

const MODIFIERS = ['public', 'private', 'protected', 'static'];

/** A function begins behind the code before it: with white space and the words that say who may call it. */
function* phpFunctions(text: string): Iterable<Found> {
  for (const { name, start: keyword } of all(text, /function\s+([A-Za-z_]\w*)\s*\(/g)) {
    let start = keyword;
    while (start > 0) {
      const word = MODIFIERS.find((modifier) => text.endsWith(modifier, start));
      if (!word && !isBlank(text[start - 1]!)) break;
      start -= word?.length ?? 1;
    }
    yield { name, start };
  }
}

const isBlank = (letter: string): boolean => /\s/.test(letter);

/** Gives each symbol the block that begins at its first opening brace; one without a whole block is dropped. */
function placesIn(text: string) {
  const endOf = blocksIn(text);
  const lineOf = linesIn(text);
  return function* (kind: Place['kind'], found: Iterable<Found>): Iterable<Place> {
    for (const { name, start } of found) {
      if (STATEMENTS.includes(name)) continue;
      const open = text.indexOf('{', start);
      if (open < 0) return;
      const end = endOf(open);
      if (end < 0) continue;
      const content = text.slice(start, end + 1);
      yield { kind, name, startLine: lineOf(start), endLine: lineOf(end), content };
    }
  };
}

/**
 * What is to be looked at on the way to a closing brace. A pattern goes as a whole: quotes and braces in it are none. It begins
 * where a value does; any other "/" divides, or closes a tag.
 */
const SIGNS =
  /["'`{}]|\/[/*]|\/(?<=(?:[(,=:[!&|?{+]|=>|\breturn)\s*\/)(?:\\.|\[(?:\\.|[^\]\\\n]){0,200}\]|[^/\\[\n]){1,1000}\//g;

/** The closing brace for an opening one; -1 when the text ends first. What one search passes it remembers. */
function blocksIn(text: string): (open: number) => number {
  const ends = new Map<number, number>();
  const endOfQuote = quotesIn(text);
  return (first) => {
    const open: number[] = [];
    const sign = new RegExp(SIGNS);
    sign.lastIndex = first;
    while (!ends.has(first)) {
      const match = sign.exec(text);
      const at = match?.index ?? -1;
      const known = ends.get(at);
      if (!match || known === -1) for (const brace of open) ends.set(brace, -1);
      else if (known !== undefined) sign.lastIndex = known + 1;
      else if (match[0] === '{') open.push(at);
      else if (match[0] === '}') ends.set(open.pop()!, at);
      else if (match[0].length < 3) sign.lastIndex = endOfQuote(at, match[0]);
    }
    return ends.get(first)!;
  };
}

/** Where code goes on behind a string or a comment that begins with this sign. */
function quotesIn(text: string): (start: number, sign: string) => number {
  /** By closing sign, where it was looked for last and where it stood: a search can run through the whole text. */
  const found = new Map<string, { from: number; at: number }>();
  const next = (end: string, from: number): number => {
    const last = found.get(end);
    if (last && last.from <= from && from <= last.at) return last.at;
    const at = text.indexOf(end, from);
    found.set(end, { from, at: at < 0 ? text.length : at });
    return found.get(end)!.at;
  };
  const isEscaped = (at: number) => {
    let slashes = 0;
    while (text[at - 1 - slashes] === '\\') slashes += 1;
    return slashes % 2 === 1;
  };
  return (start, sign) => {
    const end = sign === '//' ? '\n' : sign === '/*' ? '*/' : sign;
    let at = next(end, start + sign.length);
    while (sign === end && at < text.length && isEscaped(at)) at = next(end, at + 1);
    return at + end.length;
  };
}

/** The number of the line that holds a position. */
function linesIn(text: string): (position: number) => number {
  const ends: number[] = [];
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) ends.push(at);
  return (position) => {
    let [low, high] = [0, ends.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (ends[middle]! < position) low = middle + 1;
      else high = middle;
    }
    return low + 1;
  };
}

// ── Symbols by indentation ──────────────────────────────────────────────────────────────────────────────────

const indentOf = (line: string): number => line.length - line.trimStart().length;

/** Methods belong to their class; what stands between two symbols belongs to the first. */
function* symbolsOfPython(text: string): Iterable<Place> {
  const lines = text.split('\n');
  for (let start = 0; start < lines.length; start++) {
    const line = lines[start]!;
    const className = /^\s*class\s+([A-Za-z_]\w*)\s*[:(]/.exec(line)?.[1];
    const name = className ?? /^\s*(?:async\s+)?def\s+([A-Za-z_]\w*)\s*\(/.exec(line)?.[1];
    if (!name) continue;
    const indent = indentOf(line);
    const isNext = (other: string) => /^\s*(?:(?:class|def)\s|@)/.test(other) && indentOf(other) <= indent;
    let end = start + 1;
    while (end < lines.length && !isNext(lines[end]!)) end += 1;
    yield {
      kind: className ? 'class' : 'function',
      name,
      startLine: start + 1,
      endLine: end,
      content: lines.slice(start, end).join('\n'),
    };
    start = end - 1;
  }
}

// ── Chunks as text ──────────────────────────────────────────────────────────────────────────────────────────

export const buildChunkEmbedText = ({ path, name, kind, language, ...chunk }: Chunk): string =>
  [
    `File: ${path}`,
    `Symbol: ${name} (${kind})`,
    `Language: ${language}`,
    `Lines: ${chunk.startLine}-${chunk.endLine}`,
    '',
    chunk.content.trim(),
  ].join('\n');

export function buildSymbolMapText(chunks: readonly Chunk[]): string {
  if (!chunks.length) return '';
  // A section has no name of its own.
  const named = chunks.filter(({ kind }) => kind !== 'file_section');
  const listed = named.slice(0, MOST_IN_MAP);
  const left = named.length - listed.length;
  return [
    '# Codebase symbol map (functions, classes, methods)',
    '# path | kind | name | lines',
    ...listed.map(
      ({ path, kind, name, startLine, endLine }) => `${path} | ${kind} | ${name} | ${startLine}-${endLine}`,
    ),
    ...(left ? [`# … ${left} more symbols omitted`] : []),
  ].join('\n');
}
