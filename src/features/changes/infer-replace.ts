/**
 * Reads a plain request such as "change Welcome to Hello" as an edit of a file's text, for a turn that ends
 * without a usable change from the model.
 */
import type { FileActionEdit, FileActionRecord } from './actions.ts';

export interface ReplacementPair {
  before: string;
  after: string;
}

/**
 * The replacements that a prompt asks for, in the order in which they apply. `selection` is the text selected
 * in the editor: what "change this heading ..." is about.
 */
export function gatherPromptReplacementPairs(prompt: string, selection = ''): ReplacementPair[] {
  const text = prompt.trim();
  const pairs: ReplacementPair[] = [];
  if (/\b(?:do not|don't|dont|never)\s+(?:change|replace|update|rename)\b/i.test(text)) return pairs;
  for (const rule of [quotedPair, changePair, fromPair, renamePair, yearPair, identifierPair]) {
    addPair(pairs, rule(text));
  }
  addPair(pairs, selectionPair(text, selection));
  return pairs;
}

type Found = readonly [before: string | undefined, after: string | undefined] | null;

function addPair(pairs: ReplacementPair[], found: Found): void {
  const [before, after] = (found ?? []).map((text) => text?.trim());
  if (!before || !after || before === after) return;
  if (!pairs.some((pair) => pair.before === before && pair.after === after)) pairs.push({ before, after });
}

/** "Closed" to "Open"; two quotes with other words between them are two things. */
const quotedPair = (text: string): Found =>
  groups(/["'`]([^"'`]+)["'`]\s*(?:to|with|by|into|→|->)\s*["'`]([^"'`]+)["'`]/i, text);

const changePair = (text: string): Found =>
  verbPair(text, /(?:change|replace|update)\s+(section\s+)?(title\s+)?/gi, /(?<!\s)\s+(?:to|with)\s+/gi);
const fromPair = (text: string): Found => verbPair(text, /from\s+/gi, /(?<!\s)\s+to\s+/gi);
const renamePair = (text: string): Found => verbPair(text, /rename\s+/gi, /(?<!\s)\s+to\s+/gi);

/**
 * Verb, old text, "to", new text up to the end of the prompt; neither text holds a line break. The first verb
 * that fits counts, with the first "to" after it. Written as one pattern, this takes minutes on a long prompt
 * that repeats the verb.
 */
function verbPair(text: string, verb: RegExp, to: RegExp): Found {
  const lastLine = text.lastIndexOf('\n') + 1;
  const joints = [...text.matchAll(to)].filter(({ 0: { length }, index }) => index + length >= lastLine);
  let next = 0;
  for (const { 0: match, 1: section = '', 2: title = '', index } of text.matchAll(verb)) {
    const end = index + match.length;
    // "section" and "title" may be the old text themselves.
    for (const start of new Set([end, end - title.length, end - title.length - section.length])) {
      while (next > 0 && joints[next - 1]!.index > start) next -= 1;
      while (next < joints.length && joints[next]!.index <= start) next += 1;
      const joint = joints[next];
      if (!joint) continue;
      const lineStart = joint.index >= lastLine ? lastLine : text.lastIndexOf('\n', joint.index - 1) + 1;
      if (start < lineStart) continue;
      const before = text.slice(start, joint.index);
      const after = text.slice(joint.index + joint[0].length);
      return [withoutEnd(unquoted(before)), withoutEnd(unquoted(after))];
    }
  }
  return null;
}

const unquoted = (text: string): string => text.replace(/^["'`](?=.)/s, '').replace(/(?<=.)["'`]$/s, '');

/** Without the punctuation that ends the sentence. */
const withoutEnd = (text: string): string => text.replace(/(?<![.,;:!?])[.,;:!?]+$/, '');

const YEAR = '\\b((?:19|20)\\d\\d)\\b';
const FIRST_YEAR = new RegExp(YEAR);
const YEAR_TO_YEAR = new RegExp(`${YEAR}\\s*(?:to|→|->)\\s*${YEAR}`, 'i');

const yearPair = (text: string): Found => groups(YEAR_TO_YEAR, text);

const identifierPair = (text: string): Found =>
  groups(/\b([A-Z][a-z]+[A-Z][A-Za-z0-9]+)\s+to\s+([A-Za-z][A-Za-z0-9]*)/, text);

function groups(pattern: RegExp, text: string): Found {
  const match = pattern.exec(text);
  return match && [match[1], match[2]];
}

function selectionPair(text: string, selection: string): Found {
  if (/\bto\s/i.test(text)) return null;
  const lastLine = text.slice(text.lastIndexOf('\n') + 1);
  const request = /change\s+(?:this\s+)?(?:text|title|heading|label)\s+/i.exec(lastLine);
  return request && [selection, withoutEnd(unquoted(lastLine.slice(request.index + request[0].length)))];
}

/** "Set the copyright year to 2026" names only the new year; the old one stands in the file. */
function tryInferFooterYearTargetOnlyPair(prompt: string, lines: readonly string[]): ReplacementPair | null {
  if (!/\b(?:footer|copyright|copy|&copy;|©|year\b)/i.test(prompt)) return null;
  const target = /\b(?:to|→|->)\s*((?:19|20)\d\d)\b/.exec(prompt)?.[1];
  if (!target) return null;
  for (const line of lines) {
    const year = /\b(?:footer|copyright|&copy;|©)/i.test(line) ? FIRST_YEAR.exec(line)?.[1] : undefined;
    if (year && year !== target) return { before: year, after: target };
  }
  return null;
}

/** The edit that a prompt asks for, over the text of the file it is about; null when there is none. */
export function buildPlainEnglishReplaceActionFromSource(
  prompt: string,
  source: string,
  filePath: string,
  selection = '',
): FileActionRecord | null {
  const file = filePath.trim();
  if (!prompt.trim() || !file || !source) return null;
  const lines = source.split(/\r?\n/);
  const pairs = gatherPromptReplacementPairs(prompt, selection);
  if (pairs.length === 0) {
    const pair = tryInferFooterYearTargetOnlyPair(prompt, lines);
    if (pair) pairs.push(pair);
  }
  const wantsAll = /\breplace\s+all\b|\ball\s+occurrences\b/i.test(prompt);
  const edits = wantsAll ? editsOfAll(lines, pairs) : editsOfFirst(lines, pairs);
  if (edits.length === 0) return null;
  return { type: 'apply_edit', file, edits, meta: { inferred: true, reason: 'plain_english_replace' } };
}

const editsOfAll = (lines: readonly string[], pairs: readonly ReplacementPair[]): FileActionEdit[] =>
  lines.flatMap((line, index) =>
    lineEdit(
      index,
      line,
      pairs.reduce((text, { before, after }) => text.replaceAll(before, () => after), line),
    ),
  );

/** From the bottom up, so that no edit moves the lines of the next. */
function editsOfFirst(lines: readonly string[], pairs: readonly ReplacementPair[]): FileActionEdit[] {
  const found = new Set(pairs.map(({ before }) => lines.findIndex((line) => line.includes(before))));
  found.delete(-1);
  return [...found]
    .sort((a, b) => b - a)
    .flatMap((index) => {
      const line = lines[index]!;
      return lineEdit(
        index,
        line,
        pairs.reduce((text, { before, after }) => text.replace(before, () => after), line),
      );
    });
}

const lineEdit = (index: number, line: string, text: string): FileActionEdit[] =>
  text === line ? [] : [{ range: { start_line: index + 1, end_line: index + 1 }, new_text: text }];
