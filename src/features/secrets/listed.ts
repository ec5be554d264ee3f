/**
 * Secrets whose name stands elsewhere: at the head of a column, in tables, notes and databases, or above all that a
 * Kubernetes secret or a program's cookies hold.
 */
import { isRandom, type Place } from './forms.ts';
import { isOpen, isSecretText, type Weight, weightOf } from './judge.ts';
import { WORD } from './named.ts';

interface Column {
  readonly at: number;
  readonly weight: Weight;
}

const columnsNamed = (heads: readonly string[]): Column[] =>
  heads.flatMap((head, at) => {
    const weight = weightOf(head.replace(/["'`*\s]+/g, ' ').trim());
    return weight ? [{ at, weight }] : [];
  });

// ── Tables

/** A cell, by what stands between two of them. */
const CELLS = {
  '|': /[^|\n]*/y,
  '\t': /[^\t\n]*/y,
  ';': /"(?:[^"]|"")*"|[^;\n]*/y,
  ',': /"(?:[^"]|"")*"|[^,\n]*/y,
} as const;
type Divider = keyof typeof CELLS;
const DIVIDERS = Object.keys(CELLS) as Divider[];

const LONGEST_HEAD = 600;
/** The head of a column is a name of few words, and no number as rows have; in a sentence a space follows the comma. */
const HEAD = /^(?!.*\d{5})["'`*\s]*[\p{L}\d_]+(?:[ .-][\p{L}\d_]+){0,3}["'`*\s]*$/u;
/** Lines of a diff begin with one. */
const SIGN = /^[+ -]/;
/** Below the head, in Markdown and in what a database prints. */
const LINE = /^[ |:+-]*$/;
/** What the rows of a database dump begin with. */
const COPY = /^([+ -]?)COPY [^\n(]{1,200}\(([^\n()]{1,2000})\) FROM stdin;$/gim;

function inTables(text: string): Place[] {
  const places: Place[] = [];
  const words = new RegExp(WORD);
  for (let word = words.exec(text); word; word = words.exec(text)) {
    const start = text.lastIndexOf('\n', word.index) + 1;
    const next = text.indexOf('\n', word.index);
    words.lastIndex = next < 0 ? text.length : next;
    if (next < 0 || next - start > LONGEST_HEAD) continue;
    const line = text.slice(start, next);
    const divider = DIVIDERS.find((each) => line.includes(each));
    if (!divider || (divider === ',' && line.includes(', '))) continue;
    const hasSign = SIGN.test(line);
    const heads = line.slice(hasSign ? 1 : 0).split(divider);
    // Rows in Markdown begin and end with a bar.
    const named = divider === '|' ? heads.filter((head) => head.trim()) : heads;
    if (named.length < 2 || !named.every((head) => HEAD.test(head))) continue;
    const below = inRows(text, next + 1, { divider, hasSign, columns: columnsNamed(heads) });
    places.push(...below.places);
    words.lastIndex = Math.max(next, below.end - 1);
  }
  for (const { 0: line, 1: sign, 2: heads = '', index } of text.matchAll(COPY)) {
    const table = { divider: '\t', hasSign: sign !== '', columns: columnsNamed(heads.split(',')) } as const;
    places.push(...inRows(text, index + line.length + 1, table).places);
  }
  return places;
}

interface Table {
  readonly divider: Divider;
  readonly hasSign: boolean;
  readonly columns: readonly Column[];
}

/** Up to the first line that is no row. */
function inRows(text: string, start: number, { divider, hasSign, columns }: Table) {
  const places: Place[] = [];
  let end = start;
  while (columns.length && end < text.length) {
    const from = hasSign && SIGN.test(text[end]!) ? end + 1 : end;
    const cells = cellsOf(text, from, divider);
    const next = text.indexOf('\n', cells.at(-1)!.end);
    const lineEnd = next < 0 ? text.length : next;
    if (cells.length < 2 && (lineEnd === from || !LINE.test(text.slice(from, lineEnd)))) break;
    places.push(...secretsAmong(text, cells, columns));
    end = lineEnd + 1;
  }
  return { places, end };
}

function cellsOf(text: string, from: number, divider: Divider): Place[] {
  const cells: Place[] = [];
  for (let start = from; ; start = cells.at(-1)!.end + 1) {
    CELLS[divider].lastIndex = start;
    const [cell = ''] = CELLS[divider].exec(text) ?? [];
    cells.push({ start, end: start + cell.length });
    if (text[start + cell.length] !== divider) return cells;
  }
}

function secretsAmong(text: string, cells: readonly Place[], columns: readonly Column[]): Place[] {
  return columns.flatMap(({ at, weight }) => {
    const { start, end } = cells[at] ?? { start: 0, end: 0 };
    const [, before = '', value = ''] = /^(["'`\s]*)(.*?)["'`\s]*$/s.exec(text.slice(start, end))!;
    if (LINE.test(value) || !isSecretText(value, weight)) return [];
    return [{ start: start + before.length, end: start + before.length + value.length }];
  });
}

// ── `INSERT INTO users (name, password) VALUES ('ann', '…'), …`

const INSERT = /INTO\s{1,9}([^\s(]{1,200})\s{0,9}(?:\(([^()]{1,2000})\)\s{0,9})?VALUES\s{0,9}(?=\()/gi;
/** Backups name the columns there alone: `CREATE TABLE users (name varchar(80), password varchar(80))`. */
const TABLE =
  /CREATE TABLE (?:IF NOT EXISTS )?([^\s(]{1,200})\s{0,9}\(((?:[^()]|\((?:[^()]|\([^()]{0,300}\)){0,300}\)){1,8000})/gi;
const COLUMN = /(?:[^,()]|\([^()]*\))+/g;
const VALUE = /\s*(?:'(?:[^'\\]|\\.|'')*'|[^,()'\n]*(?:\([^()\n]*\))?)\s*/y;
const NEXT_ROW = /\)\s*,[\s+-]*(?=\()/y;

function inInserts(text: string): Place[] {
  const tables = new Map(
    Array.from(text.matchAll(TABLE), ([, name, columns = '']) => [
      name,
      (columns.match(COLUMN) ?? []).map((column) => /\w+/.exec(column)?.[0] ?? ''),
    ]),
  );
  return [...text.matchAll(INSERT)].flatMap(({ 0: head, 1: table, 2: heads, index }) => {
    const columns = columnsNamed(heads?.split(',') ?? tables.get(table) ?? []);
    const places: Place[] = [];
    let at = index + head.length;
    while (columns.length && text[at] === '(') {
      const cells: Place[] = [];
      do {
        VALUE.lastIndex = at + 1;
        VALUE.test(text);
        cells.push({ start: at + 1, end: VALUE.lastIndex });
        at = VALUE.lastIndex;
      } while (text[at] === ',');
      places.push(...secretsAmong(text, cells, columns));
      NEXT_ROW.lastIndex = at;
      if (NEXT_ROW.test(text)) at = NEXT_ROW.lastIndex;
    }
    return places;
  });
}

// ── All that a Kubernetes secret holds, in the clear or in base64

const SECRET_KIND = /^[+ -]*kind: ["']?Secret\b/gm;
const HELD = /^([+ -]*)(?:data|stringData):[ \t]*\n((?:\1[ \t]+[^\n]*(?:\n|$))+)/gm;
const ENTRY = /^([+ -]*[\w.-]+:[ \t]+["']?)([^\s"'|>{[][^\n"']*)/gm;

function inKubernetesSecrets(text: string): Place[] {
  return [...text.matchAll(SECRET_KIND)].flatMap(({ index }) => {
    const start = text.lastIndexOf('\n---', index) + 1;
    const next = text.indexOf('\n---', index);
    const document = text.slice(start, next < 0 ? text.length : next);
    return [...document.matchAll(HELD)].flatMap(({ 0: all, 2: entries = '', index: held }) => {
      const from = start + held + all.length - entries.length;
      return Array.from(entries.matchAll(ENTRY), ({ 1: name = '', 2: value = '', index: at }) => ({
        start: from + at + name.length,
        end: from + at + name.length + value.length,
      })).filter((place) => isOpen(text.slice(place.start, place.end)));
    });
  });
}

// ── Cookies: with those of a browser, a program is signed in as the person

/** Around the word, or in what a browser keeps of one. */
const COOKIES =
  /cookies?["']?[ \t]*[:=][ \t]*\{[^{}]{8,8000}|(?:cookies?|\s-b[ \t])[^\n]{8,8000}|\{(?=[^{}]{0,2000}"httpOnly")[^{}]{1,2000}\}/gi;
const COOKIE = /(?<=[=:,][ \t]{0,9}["']?)[^\s"';,=^]{8,}/g;

const inCookies = (text: string): Place[] =>
  [...text.matchAll(COOKIES)].flatMap(({ 0: all, index }) =>
    Array.from(all.matchAll(COOKIE), ({ 0: value, index: at }) => ({
      start: index + at,
      end: index + at + value.length,
    })).filter(({ start, end }) => isRandom(text.slice(start, end).replaceAll('%', '+'))),
  );

export const listedSecretsIn = (text: string): Place[] => [
  ...inTables(text),
  ...inInserts(text),
  ...inKubernetesSecrets(text),
  ...inCookies(text),
];
