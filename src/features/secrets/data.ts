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

/** Letters, patients, staff, invoices and chats speak of days, in any format; programs hardly ever do. */
const DAYS =
  /(?<![A-Za-z\d./-])(?<!(?:ersion|compatibility_date)\W{0,5})(?:(?:19|20)\d\d(-?)[01]\d\1[0-3]\d|[0-3]?\d[./][01]?\d[./](?:19|20)\d\d|(?:\p{L}{3,12} [0-3]?\d,|[0-3]?\d\.? \p{L}{3,12}) (?:19|20)\d\d)/gu;

/** Here programs keep what they know, beside their settings: one day on so many characters is enough. */
const KEPT = /\.(?:json|ya?ml|xml|html?)$/i;
const NEAR = 1_000;

/** A page with parts of its own, or places to fill in, may announce some concerts; a chat that was exported has more days. */
const isOfSite = (path: string, text: string): boolean =>
  /\.html?$/i.test(path) && /<script|stylesheet|\{[{%]/i.test(text);
const MOST_ANNOUNCED = 40;

/** A name may hold one, too: `Huber_2021-03-01.html`. Notes in Markdown are judged by themselves. */
function tellsOfDays(path: string, text: string): boolean {
  if (/\.md$/i.test(path)) return false;
  const days = `${basename(path)}\n${text}`.match(DAYS)?.length ?? 0;
  if (isOfSite(path, text)) return days > MOST_ANNOUNCED;
  return days >= MANY || (days * NEAR > text.length && KEPT.test(path));
}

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
  // Customers, for example: entries with texts of their own, unlike those of a build.
  [/\.xml$/i, /^/, /<\/(?!dependency|plugin|servlet|[\w-]*mapping)([\w:-]+)>\s*<\1>\s*<[\w:-]+>(?!<\/)/gi],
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
  if (text === undefined) return whole !== undefined;
  if (tellsOfDays(path, text)) return true;
  return whole?.test(text) === true && (text.match(between!)?.length ?? 0) >= MANY;
}

/** As far as its name tells. */
export const mayBeCode = (path: string): boolean =>
  detectLanguage(basename(path)) !== 'plaintext' && !isDataFile(path, '');

/** So many names tell how the others are called. */
const EXAMPLES = 3;

/** What the agent is told of names. Those of many letters and the like say whose they are: it hears of a few. */
export function namesToSend(
  names: readonly string[],
  isCode: (name: string, at: number) => boolean,
): string[] {
  const code = names.map(isCode);
  const others = names.filter((_, at) => !code[at]);
  if (others.length <= MANY) return [...names];
  const more = `… (${others.length - EXAMPLES} more that are no code)`;
  return [...names.filter((_, at) => code[at]), ...others.slice(0, EXAMPLES), more];
}
