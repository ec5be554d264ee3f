/**
 * What goes to the platform by itself: in a project all texts, but of lists their columns alone. These may hold customers,
 * grades or patients, and code needs no more of them; whoever shows or names one sends it. Where no project lies, only
 * programs go by themselves: the rest are somebody's letters and notes.
 */
import { parseJson, recordOf } from '../../json.ts';
import { detectLanguage } from '../workspace/language.ts';
import { basename } from '../workspace/paths.ts';

/** However short, and what programs have put out. */
const LISTS = /\.(?:csv|tsv|xls|jsonl|ndjson|vcf|ics|eml|mbox|log|ipynb)$/i;

/** What programs and people put behind the name of an earlier state. */
const COPY = /(?:\.(?:bak|old|orig)|~)$/i;

/** By this an entry is known where no list has a place for it: "1001", "ann@example.org", "Hilde Brandt". Code names nothing so. */
const ID = '"(?=[^"/]*[\\d@ ])[^"/]*"\\s*:\\s*';
/** `{"count": 120, "next": null, ` */
const HEAD = '\\{\\s*(?:"[^"]*"\\s*:\\s*(?:"[^"]*"|[\\w.+-]+)\\s*,\\s*)*';

/**
 * Others by the number of their entries: what they look like as a whole, and what each of these has. A file in no language
 * that is known may be any of them: a backup, the log of a server, or what an older program has put out.
 */
const ENTRIES: readonly (readonly [language: string, whole: RegExp, entry: RegExp])[] = [
  // Also the lines that PostgreSQL copies.
  ['sql', /^/, /(?:\bVALUES|\),)\s*\(\s*['"\d]|^\d+\t/gim],
  // `[{…` and `{"customers": [{…`; a schema or settings begin otherwise.
  ['json', new RegExp(`^\\s*(?:${HEAD}"[^"]*"\\s*:\\s*)?\\[\\s*\\{`), /\},\s*\{/g],
  // `{"1001": {…` and `{"users": {"1001": {…`.
  [
    'json',
    new RegExp(`^\\s*${HEAD}(?:"[^"]*"\\s*:\\s*\\{\\s*)?${ID}\\{`),
    new RegExp(`\\},\\s*${ID}\\{`, 'g'),
  ],
  // Rows, from the first line on.
  ['plaintext', /^[^\n;\t]+[;\t][^\n;\t]*[;\t]/, /^[^\n;\t]+[;\t][^\n;\t]*[;\t]/gm],
  // What was said or done at a time, or by an address.
  [
    'plaintext',
    /^/,
    /^\W?(?:\d{1,4}[-./ ](?:\d\d?|[A-Z][a-z]{2})[-./ ]\d{2,4}\b|[A-Z][a-z]{2} [ \d]\d \d\d:|\d\d:\d\d:|\d+\.\d+\.\d+\.\d+ )/gm,
  ],
];
const MANY = 50;

/** Without its text, a file that may be one is one. */
export function isList(path: string, text: string | undefined): boolean {
  const name = path.replace(COPY, '');
  const language = detectLanguage(basename(name));
  const isLong = (whole: RegExp, entry: RegExp) =>
    text === undefined || (whole.test(text) && (text.match(entry)?.length ?? 0) >= MANY);
  return (
    LISTS.test(name) ||
    ENTRIES.some(([of, ...forms]) => [of, 'plaintext'].includes(language) && isLong(...forms))
  );
}

/** What goes along of a text: all of it, or the names of a list's columns, by which the agent can work with it. */
export function partToSend(path: string, text: string): string {
  if (!isList(path, text)) return text;
  if (/\.ipynb$/i.test(path)) return cellsOf(text);
  const columns = columnsOf(path, text);
  return columns && `${columns}\n[rows not shown]`;
}

const NEXT = new RegExp(`\\}\\s*,?\\s*(?:${ID})?\\{`);
const COLUMN = new RegExp(`(?!${ID}\\{)"[^"]*"(?=\\s*:)`, 'g');

function columnsOf(path: string, text: string): string {
  if (/\.sql$/i.test(path)) return text.match(/^CREATE TABLE[^;]*;/gim)?.join('\n') ?? '';
  if (/\.(?:json|jsonl|ndjson)$/i.test(path)) {
    const [entry = ''] = text.split(NEXT, 1);
    return [...new Set(entry.match(COLUMN))].join(', ');
  }
  const [line = ''] = text.split('\n', 1);
  // Numbers stand in rows: "12", "2024-05-01" or "Main St 4", but not "q1".
  return /\.(?:[ct]sv|txt)$/i.test(path) && !/(?<![\p{L}\d_])\d|\{/u.test(line) ? line.trim() : '';
}

/** A notebook without what its cells have put out: pictures, and rows of the data. */
function cellsOf(text: string): string {
  const { cells } = recordOf(parseJson(text));
  const sources = Array.isArray(cells) ? cells.map((cell) => [recordOf(cell).source].flat().join('')) : [];
  return sources.join('\n\n');
}
