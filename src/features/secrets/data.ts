/**
 * What goes to the platform by itself: in a project all texts, but of lists their columns alone. These may hold customers,
 * grades or patients, and code needs no more of them; whoever shows or names one sends it. Where no project lies, only
 * programs go by themselves: the rest are somebody's letters and notes.
 */
import { parseJson, recordOf } from '../../json.ts';

/** However short, and what programs have put out. */
const LISTS = /\.(?:csv|tsv|jsonl|ndjson|vcf|mbox|log|ipynb)$/i;

/** By this an entry is known where no list has a place for it: "1001", "ann@example.org", "Hilde Brandt". Code names nothing so. */
const ID = '"[^"/]*[\\d@ ][^"/]*"\\s*:\\s*';
/** `{"count": 120, "next": null, ` */
const HEAD = '\\{\\s*(?:"[^"]*"\\s*:\\s*(?:"[^"]*"|[\\w.+-]+)\\s*,\\s*)*';

/** Others by the number of their entries: what they look like as a whole, and what stands between two of them. */
const ENTRIES: readonly (readonly [names: RegExp, whole: RegExp, between: RegExp])[] = [
  // Also the lines that PostgreSQL copies.
  [/\.sql$/i, /^/, /(?:\bVALUES|\),)\s*\(\s*['"\d]|^\d+\t/gim],
  // `[{…` and `{"customers": [{…`; a schema or settings begin otherwise.
  [/\.json$/i, new RegExp(`^\\s*(?:${HEAD}"[^"]*"\\s*:\\s*)?\\[\\s*\\{`), /\},\s*\{/g],
  // `{"1001": {…` and `{"users": {"1001": {…`.
  [
    /\.json$/i,
    new RegExp(`^\\s*${HEAD}(?:"[^"]*"\\s*:\\s*\\{\\s*)?${ID}\\{`),
    new RegExp(`\\},\\s*${ID}\\{`, 'g'),
  ],
  // As older programs put them out.
  [/\.txt$/i, /^/, /^[^\n;\t]*(?:[;\t][^\n;\t]*){2,}$/gm],
];
const MANY = 50;

/** Without its text, a file that may be one is one. */
export function isList(path: string, text: string | undefined): boolean {
  const isLong = (whole: RegExp, between: RegExp) =>
    text === undefined || (whole.test(text) && (text.match(between)?.length ?? 0) >= MANY);
  return (
    LISTS.test(path) || ENTRIES.some(([names, whole, between]) => names.test(path) && isLong(whole, between))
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
