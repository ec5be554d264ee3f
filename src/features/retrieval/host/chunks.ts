/**
 * Cuts a source file into what the search index finds: classes, functions and methods where the language is known,
 * and sections of all else. Their first lines tell symbols, and how the code is indented where they end: an index stays true to
 * its file through unfinished code.
 */
import { createHash } from 'node:crypto';
import { scrubText } from '../../secrets/texts.ts';
import { detectLanguage } from '../../workspace/language.ts';
import { basename } from '../../workspace/paths.ts';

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

const sha256 = (text: string): string => createHash('sha256').update(text).digest('hex');

type Place = Pick<Chunk, 'kind' | 'name' | 'startLine' | 'endLine' | 'content'>;

const WITH_SYMBOLS = /(?<!\.min)\.(?:[cm]?[jt]sx?|vue|php|py)$/i;
/** Whether the file's language is one whose symbols are found, in a text that people wrote. */
export const mayHaveSymbols = (path: string): boolean => WITH_SYMBOLS.test(path);

export function parseFileIntoChunks(path: string, whole: string): Chunk[] {
  if (!whole.trim() || whole.length > MAX_FILE_BYTES) return [];
  // A part alone may not tell that a word in it is a password.
  const text = scrubText(whole);
  const language = detectLanguage(basename(path));
  const found = mayHaveSymbols(path) ? symbolsIn(text) : [];
  return [...found, ...sectionsOf(basename(path), text, found)].map((place) => {
    const { kind, name, startLine } = place;
    const isLong = place.content.length > MAX_CHUNK_CHARS;
    const content = isLong ? `${place.content.slice(0, MAX_CHUNK_CHARS)}\n/* … truncated */` : place.content;
    const id = sha256([path, kind, name, startLine, content].join('|')).slice(0, 24);
    return { ...place, id, path, language, content, contentHash: sha256(content) };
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

const NAME = '([A-Za-z_$][\\w$]*)';
const PARAMETERS = '\\([^()]{0,500}\\)';
const MODIFIERS = '(?:export|default|abstract|final|public|private|protected|static|async)';
const SYMBOL = new RegExp(
  `^[^\\S\\n]*(?:${MODIFIERS}[^\\S\\n]+)*(?:${[
    `(class|function|def)\\s+${NAME}`,
    `(?:const|let|var)\\s+${NAME}\\s*=\\s*(?:async\\s*)?(?:function\\b|${PARAMETERS}\\s*=>\\s*\\{)`,
    `(?!(?:if|for|foreach|while|switch|catch)\\b)${NAME}\\s*${PARAMETERS}\\s*\\{`,
  ].join('|')})`,
  'gm',
);

const indentOf = (line: string): number => line.length - line.trimStart().length;

/** People and their tools indent what belongs to a symbol. Where they do not, the rest of it stands in the sections. */
function symbolsIn(text: string): Place[] {
  const lines = text.split('\n');
  let [start, passed] = [0, 0];
  return Array.from(text.matchAll(SYMBOL), ({ 1: word, 2: declared, 3: assigned, 4: method, index }) => {
    for (; passed + lines[start]!.length < index; start++) passed += lines[start]!.length + 1;
    const end = endOf(lines, start);
    return {
      kind: word === 'class' ? 'class' : method ? 'method' : 'function',
      name: declared ?? assigned ?? method!,
      startLine: start + 1,
      endLine: end + 1,
      content: lines.slice(start, end + 1).join('\n'),
    };
  });
}

/** The last line of what begins in this one. */
function endOf(lines: readonly string[], start: number): number {
  const indent = indentOf(lines[start]!);
  let end = start;
  for (let at = start + 1; at < lines.length; at++) {
    const line = lines[at]!;
    if (!line.trim()) continue;
    // Its brackets stand below its first letter.
    const isBracket = indentOf(line) === indent && /^\s*[(){}[\]]/.test(line);
    if (indentOf(line) <= indent && !isBracket) break;
    end = at;
    if (isBracket && !/[({]\s*$/.test(line)) break;
  }
  return end;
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
