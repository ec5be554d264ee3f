/** What a file of business data holds: its columns, its rows, and what they say together. */
import { isJsonObject } from '../../json.ts';
import { counted } from '../../text.ts';
import { type Answers, type ColumnCells, lookAt, type Question } from './columns.ts';
import { type Cells, readTables, type Table } from './records.ts';
import { addUp, type Summary } from './summary.ts';

export const SUPPORTED_FORMATS = [
  'csv',
  'tsv',
  'json',
  'xml',
  'xlsx',
  'xls',
  'parquet',
  'sql',
  'txt',
] as const;
export type DatasetFormat = (typeof SUPPORTED_FORMATS)[number];

/** By the name alone; whatever is unknown counts as text. */
export function detectFormat(path: string): DatasetFormat {
  const [, extension = ''] = /[^\\/]\.([^.\\/]*)$/.exec(path) ?? [];
  return SUPPORTED_FORMATS.find((format) => format === extension.toLowerCase()) ?? 'txt';
}

export interface Analysis {
  /** Null where nobody can tell. */
  readonly rowCount: number | null;
  readonly columns: readonly string[];
  /** The first of them. */
  readonly previewRows: readonly unknown[];
  readonly parseWarning: string | null;
  /** What all rows say; null where they cannot be read. */
  readonly summary: Summary | null;
}

const NOTHING: Analysis = {
  rowCount: 0,
  columns: [],
  previewRows: [],
  parseWarning: null,
  summary: null,
};

/** Why nobody sees any rows. */
const NO_TEXT = 'Rows of a workbook cannot be read yet: save it as CSV in your spreadsheet program first.';
const NOT_READ = (format: string) =>
  `The file is kept as it is: rows of ${format.toUpperCase()} cannot be read yet.`;

/** What one who looks for its rows is told in their place. */
export function whyEmpty(
  found: Pick<Analysis, 'rowCount' | 'columns' | 'parseWarning'>,
  format: string,
): string {
  if (found.parseWarning) return found.parseWarning;
  if (format === 'xml')
    return 'Rows of an XML file cannot be shown yet: for charts, import the same data as CSV.';
  if (found.rowCount !== 0) return 'There are no rows to show.';
  return found.columns.length
    ? 'There are headings in this file, but no rows below them.'
    : 'There is nothing in this file.';
}

/** `text`: undefined for what is none. */
export function analyze(
  text: string | undefined,
  format: DatasetFormat,
  answers: Answers = {},
  mostRows = 50,
): Analysis {
  if (text === undefined)
    return { ...NOTHING, rowCount: null, parseWarning: format === 'parquet' ? NOT_READ(format) : NO_TEXT };
  if (!text.trim()) return NOTHING;
  if (format === 'json') return readJson(text, answers, mostRows);
  if (format === 'xml') return readXml(text);
  const table = /^(?:csv|tsv|txt|xlsx?)$/.test(format) && readTable(text, format, answers, mostRows);
  if (table) return table;
  const lines = text.trim().split('\n').length;
  // Those of a workbook or of SQL are no rows.
  const rowCount = format === 'txt' ? Math.max(1, lines - 1) : null;
  return { ...NOTHING, rowCount, parseWarning: /^xls/.test(format) ? NO_TEXT : NOT_READ(format) };
}

function readJson(text: string, answers: Answers, mostRows: number): Analysis {
  let value: unknown;
  try {
    value = JSON.parse(text.trim());
  } catch {
    return { ...NOTHING, parseWarning: 'JSON parse failed' };
  }
  if (typeof value !== 'object' || value === null)
    return { ...NOTHING, rowCount: 1, parseWarning: NOT_READ('json') };
  const rows = Array.isArray(value) ? value : [value];
  const [first] = rows;
  const records = rows.filter(isJsonObject);
  const keys = [...new Set(records.flatMap(Object.keys))];
  const cells = records.map((record) => keys.map((key) => cellOf(record[key])));
  const looked = lookAtAll(keys, cells);
  return {
    rowCount: rows.length,
    columns: typeof first === 'object' && first !== null ? Object.keys(first) : [],
    previewRows: rows.slice(0, mostRows),
    parseWarning: null,
    summary: addUp(looked, cells, ',', answers, []),
  };
}

/** A number of a program leaves nothing open: with a zero more 1.125 is no thousand. */
function cellOf(value: unknown): string {
  if (typeof value === 'number') return String(value).replace(/\.\d{3}$/, '$&0');
  return typeof value === 'object' && value ? JSON.stringify(value) : String(value ?? '');
}

const MOST_TAGS = 12;

function readXml(text: string): Analysis {
  const tags = new Set([...text.matchAll(/<([\w:-]+)(?=[\s>])/g)].map(([, name = '']) => name));
  // What holds them all is often called "rows".
  const records = text.match(/<(?:record|row|item|entry)(?![\w:-])/gi);
  return {
    ...NOTHING,
    rowCount: records?.length ?? null,
    columns: [...tags].slice(0, MOST_TAGS),
    parseWarning: tags.size ? null : NOT_READ('xml'),
  };
}

interface FoundTable extends Table {
  readonly looked: readonly ColumnCells[];
  /** Whether there is anything to add up. */
  readonly hasFigures: boolean;
}

/** Of several tables the largest counts, unless the person has chosen another. */
function readTable(
  text: string,
  format: DatasetFormat,
  answers: Answers,
  mostRows: number,
): Analysis | undefined {
  const { delimiter, isOpen, ...found } = readTables(text, format === 'tsv' ? '\t' : '');
  const tables = found.tables.map((table): FoundTable => {
    const looked = lookAtAll(keysOf(table.columns), table.rows);
    return { ...table, looked, hasFigures: looked.some((column) => !/text|number/.test(column.look(false))) };
  });
  const filled = tables.filter(({ hasFigures }) => hasFigures);
  // Many programs call a table with tabs a text or a workbook; commas stand in sentences and logs as well.
  if (!/^[ct]sv$/.test(format) && !(filled.length && /[\t;|]/.test(delimiter))) return undefined;
  const chosen = tables[Number(answers.table)] ?? largestOf(filled) ?? largestOf(tables);
  if (!chosen) return NOTHING;
  const { columns, looked, rows, isNameless } = chosen;
  const choice = tableChoice(tables, chosen);
  const longer = rows.filter((cells) => cells.slice(columns.length).some(Boolean)).length;
  const notes = [
    isNameless ? 'There are no headings in this file: its first line counts as data.' : '',
    longer ? `${counted(longer, 'row')} with more cells than there are headings: the last are left out.` : '',
  ].filter(Boolean);
  const summary = addUp(looked, rows, delimiter, answers, notes);
  return {
    rowCount: rows.length,
    columns,
    previewRows: rows.slice(0, mostRows).map((cells) => rowOf(cells, columns)),
    parseWarning: isOpen ? 'A quoted cell is never closed: rows may be missing' : null,
    summary: { ...summary, questions: [...choice, ...summary.questions] },
  };
}

const sizeOf = ({ rows, columns }: Table) => rows.length * columns.filter(Boolean).length;
const largestOf = (tables: readonly FoundTable[]) =>
  tables.toSorted((one, other) => sizeOf(other) - sizeOf(one))[0];

const nameOf = ({ title, columns }: Table) => title || columns.filter(Boolean).slice(0, 3).join(', ');

/** What stands above a table, in lines of their own, is none. */
function tableChoice(tables: readonly FoundTable[], chosen: FoundTable): Question[] {
  const others = tables.filter((table) => table !== chosen && table.rows.length > 1 && table.hasFigures);
  const readings = [chosen, ...others].map((table) => ({
    answer: String(tables.indexOf(table)),
    text: `${nameOf(table)} (${counted(table.rows.length, 'row')})`,
  }));
  const rest = readings.slice(1).map(({ text }) => text);
  const says = `Only "${nameOf(chosen)}" is read. The file also holds ${rest.join(', ')}.`;
  return others.length ? [{ about: 'table', says, cell: '', readings }] : [];
}

const lookAtAll = (keys: readonly string[], rows: readonly Cells[]) =>
  keys.map((key, at) =>
    lookAt(
      key,
      at === 0,
      rows.map((cells) => cells[at] ?? ''),
    ),
  );

const rowOf = (cells: Cells, columns: Cells): Record<string, string> =>
  Object.fromEntries(keysOf(columns).map((key, at) => [key, cells[at] ?? '']));

/** What the rows call their cells: of several columns with one heading each has its number. */
export const keysOf = (columns: readonly string[]): string[] =>
  columns.map((name, at) => {
    const before = columns.slice(0, at).filter((one) => one === name).length;
    return name ? name + (before ? ` (${before + 1})` : '') : `col_${at + 1}`;
  });
