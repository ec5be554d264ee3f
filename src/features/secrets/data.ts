/**
 * What of a folder goes along by itself: its program. Whatever else lies there may speak of anybody: letters, notes, and
 * lists of customers, grades and patients. These are no secrets, and whoever shows or names one sends it.
 */
import { detectLanguage } from '../editor/language.ts';
import { basename } from '../workspace/paths.ts';

/** What no language is known for is no code. */
export const isCode = (path: string, text: string): boolean =>
  detectLanguage(basename(path), text) !== 'plaintext' && !isDataFile(path, text) && !isNote(path, text);

/** What tells of a program has code in it, or goes by a name in capitals: `README.md`. Else many keep a diary in Markdown. */
const isNote = (path: string, text: string): boolean =>
  /\.md$/i.test(path) && !text.includes('`') && !/^(?:readme|[A-Z_-]{3,}\.)/.test(basename(path));

/** Always lists, however short, and what programs have put out. */
const LISTS = /\.(?:csv|tsv|jsonl|ndjson|vcf|mbox|log|ipynb)$/i;

/** Letters and CVs name themselves so: `\documentclass[12pt]{scrlttr2}`. */
const LETTER = /\\documentclass(?:\[[^\]]*\])?\{[\w-]*(?:letter|lttr|brief|cv|resume)/i;

/** Else the number of entries tells: a few stand in any project. */
const MANY = 10;

/** By the file's ending: what a list looks like as a whole, and what stands between two of its entries. */
const ENTRIES: readonly (readonly [names: RegExp, whole: RegExp, between: RegExp])[] = [
  // Also the lines that PostgreSQL copies.
  [/\.sql$/i, /^/, /(?:\bVALUES|\),)\s*\(\s*['"\d]|^\d+\t/gim],
  // `[{…` and `{"customers": [{…`; a schema or settings begin otherwise.
  [/\.json$/i, /^\s*(?:\{\s*"[^"]*"\s*:\s*)?\[\s*\{/, /\},\s*\{/g],
  // A page of a program has scripts and styles of its own, or places to fill in.
  [/\.html?$/i, /^(?![\s\S]*(?:<script|<style|stylesheet|\{[{%]))/i, /<\/tr>\s*<tr/gi],
  // Invoices, salaries and bank statements: sums and days. Customers: entries with texts of their own, unlike those of a build.
  [
    /\.xml$/i,
    /^/,
    /<\/(?!dependency|plugin|servlet|[\w-]*mapping)([\w:-]+)>\s*<\1>\s*<[\w:-]+>(?!<\/)|(?<!version)>\s*-?(?:\d[\d.,']*[.,]\d\d|\d{4}-\d\d-\d\d(?:T[^<\s]*)?|\d\d?\.\d\d?\.\d{4})\s*</gi,
  ],
];

/** What of a table goes along by itself: the names of its columns, by which the agent can work with it. */
export function columnsOf(path: string, text: string): string {
  const tables = text.match(/^CREATE TABLE[^;]*;/gim);
  const [line = ''] = text.split('\n', 1);
  const isHead = /\.[ct]sv$/i.test(path) && /[,;\t]/.test(line) && !/[\d{]|\bVALUES\b/i.test(line);
  const columns = tables?.join('\n') ?? (isHead ? line.trim() : '');
  return columns && `${columns}\n[rows not shown]`;
}

/** Without its text, a file that may be a list is one. */
export function isDataFile(path: string, text: string | undefined): boolean {
  if (LISTS.test(path) || (/\.tex$/i.test(path) && LETTER.test(text ?? ''))) return true;
  const [, whole, between] = ENTRIES.find(([names]) => names.test(path)) ?? [];
  if (!whole || !between || text === undefined) return whole !== undefined;
  return whole.test(text) && (text.match(between)?.length ?? 0) >= MANY;
}
