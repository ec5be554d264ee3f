/** The long work of search and replace, each a loop over many files. It runs in threads of its own (`threads.ts`). */
import { basename } from 'node:path';
import { escapePattern } from '../../../text.ts';
import { wideLetters } from '../../workspace/host/encoding.ts';
import { mayBeText, readBytes, textIn } from '../../workspace/host/reading.ts';
import type { FileLeft, ProjectSearchHit, ReplacePreviewFile } from '../channels.ts';
import { countOf, linesWith, MOST_HITS, MOST_SNIPPETS } from '../matching.ts';

export interface Job {
  readonly paths: readonly string[];
  readonly query: string;
  readonly isName?: boolean | undefined;
  /** Also texts that are left out as a rule, for the time that they take. */
  readonly evenLong?: boolean | undefined;
}

const MAX_SEARCH_FILE_BYTES = 1.5 * 1024 * 1024;

interface Looked {
  readonly hits: readonly ProjectSearchHit[];
  /** Texts that may hold the words, and are too long to be looked through. */
  readonly left: readonly FileLeft[];
}

/** Lines that hold the words in any letter case. */
function search({ paths, query, isName, evenLong }: Job): Looked {
  const mostBytes = evenLong ? MOST_BYTES : MAX_SEARCH_FILE_BYTES;
  const mayHold = quickTest(query);
  const hits: ProjectSearchHit[] = [];
  const left: FileLeft[] = [];
  for (const filePath of paths) {
    const bytes = readBytes(filePath, mostBytes + 1);
    if (!bytes) continue;
    if (bytes.length > mostBytes) {
      if (mayBeText(bytes)) left.push({ path: filePath, message: `"${basename(filePath)}" is too large.` });
      continue;
    }
    if (!mayHold(bytes)) continue;
    const most = isName ? 1 : MOST_HITS - hits.length;
    const lines = linesWith(textIn(bytes) ?? '', query, { isName, most });
    for (const { text: preview, ...place } of lines) hits.push({ filePath, ...place, preview });
    if (hits.length === MOST_HITS) break;
  }
  return { hits, left };
}

/** Blanks and line ends of any kind, and the forms of the letter "i", in UTF-8 or in the letters of older programs. */
const BLANKS = '(?:\\xc2?[\\s\\xa0]|\\xe2\\x80[\\x80-\\xaf])+';
const LETTER_I = '(?:i|\\xc4[\\xb0\\xb1]|[\\xdd\\xfd])';

/** Most files do not hold the words, and reading them as text takes twice as long as this. */
function quickTest(query: string): (bytes: Buffer) => boolean {
  if (!/^[\0-\x7f]*$/.test(query)) return () => true;
  const words = new RegExp(escapePattern(query).replace(/\s+/g, BLANKS).replace(/i/gi, LETTER_I), 'i');
  return (bytes) => wideLetters(bytes) !== undefined || words.test(bytes.toString('latin1'));
}

export interface Found {
  /** The first of them. */
  readonly files: ReplacePreviewFile[];
  totalFiles: number;
  totalMatches: number;
  readonly left: FileLeft[];
  /** Of all files that will change. */
  readonly paths: string[];
}

/** As much as the host keeps of what it has replaced. */
const MOST_BYTES = 200 * 1024 * 1024;
export const MOST_FILES = 200;

/** What a replacement of these very words will change, and which files that hold them it will leave alone. */
function findReplacements({ paths, query, unsaved }: Job & { unsaved: readonly string[] }): Found {
  const isUnsaved = new Set(unsaved);
  const mayHold = quickTest(query);
  const files: ReplacePreviewFile[] = [];
  const left: FileLeft[] = [];
  const changing: string[] = [];
  let totalMatches = 0;
  for (const path of paths) {
    const bytes = readBytes(path, MOST_BYTES + 1);
    if (!bytes) continue;
    const leave = (reason: string) => left.push({ path, message: `"${basename(path)}" ${reason}.` });
    if (!mayBeText(bytes) || !mayHold(bytes)) continue;
    if (bytes.length > MOST_BYTES) {
      leave('is too large');
      continue;
    }
    const text = textIn(bytes);
    if (text === undefined) {
      if (bytes.includes(query)) leave('cannot be read as text');
      continue;
    }
    const matches = countOf(text, query);
    if (!matches) continue;
    if (isUnsaved.has(path)) {
      leave('has unsaved changes');
      continue;
    }
    totalMatches += matches;
    changing.push(path);
    if (files.length === MOST_FILES) continue;
    const lines = linesWith(text, query, { isExact: true, most: MOST_SNIPPETS });
    const snippets = lines.map(({ text: before, ...place }) => ({ ...place, before }));
    files.push({ filePath: path, matches, snippets });
  }
  return { files, totalFiles: changing.length, totalMatches, left, paths: changing };
}

export const jobs = { search, findReplacements };
