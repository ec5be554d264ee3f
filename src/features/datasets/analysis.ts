/** What a file of business data holds: its columns, its rows, and what they say together. */
import { isJsonObject, type JsonObject } from '../../json.ts';
import { counted } from '../../text.ts';
import type { Answers, Question } from './columns.ts';
import { readFigure, readTime } from './notation.ts';
import { recordReader, type TableListener } from './records.ts';
import { type Cells, openSummary, openSurvey, type Summary, type Survey } from './summary.ts';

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
  readonly previewRows: readonly unknown[];
  readonly parseWarning: string | null;
  /** Of several tables the one that these are of. */
  readonly table?: string;
  /** What the person may choose before the import. */
  readonly questions?: readonly Question[];
  /** Begins to add up the rows, for which it takes the whole text once more. */
  readonly sums?: () => Pass<Summary>;
}

/** Takes a file's text piece by piece. */
export interface Pass<T> {
  /** Whoever wants only the first rows may stop once there are enough. */
  readonly hasRows?: boolean;
  take(text: string): void;
  end(): T;
}

const NOTHING: Analysis = { rowCount: 0, columns: [], previewRows: [], parseWarning: null };

export function readerOf(format: DatasetFormat, mostRows: number, answers: Answers = {}): Pass<Analysis> {
  if (format === 'csv' || format === 'tsv')
    return tableReader(format === 'tsv' ? '\t' : '', mostRows, answers);
  if (format === 'json') return wholeReader((text) => readJson(text, mostRows, answers));
  if (format === 'xml') return wholeReader(readXml);
  if (format === 'txt') return textReader(mostRows, answers);
  return lineReader(format);
}

/** For small texts, and for tests. */
export function analyzeText(text: string, format: DatasetFormat, mostRows = 5) {
  const reader = readerOf(format, mostRows, {});
  reader.take(text);
  const { sums, ...found } = reader.end();
  const adding = sums?.();
  adding?.take(text);
  return { ...found, summary: adding?.end() ?? null };
}

function wholeReader(read: (text: string) => Analysis): Pass<Analysis> {
  const pieces: string[] = [];
  return {
    take: (text) => void pieces.push(text),
    end() {
      const text = pieces.join('').trim();
      return text ? read(text) : NOTHING;
    },
  };
}

function readJson(text: string, mostRows: number, answers: Answers): Analysis {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return { ...NOTHING, parseWarning: 'JSON parse failed' };
  }
  if (typeof value !== 'object' || value === null)
    return { ...NOTHING, rowCount: 1, parseWarning: CANNOT_READ('json') };
  const rows = Array.isArray(value) ? value : [value];
  const [first] = rows;
  const records = rows.filter(isJsonObject);
  const keys = [...new Set(records.flatMap(Object.keys))];
  const survey = openSurvey(keys);
  const cellsIn = (record: JsonObject) => keys.map((key) => cellOf(record[key]));
  for (const record of records) survey.row(cellsIn(record));
  return {
    rowCount: rows.length,
    columns: typeof first === 'object' && first !== null ? Object.keys(first) : [],
    previewRows: rows.slice(0, mostRows),
    parseWarning: null,
    questions: survey.decide(',', {}).questions,
    sums: () => {
      const summary = openSummary(survey, ',', answers, []);
      for (const record of records) summary.row(cellsIn(record));
      return { take() {}, end: summary.end };
    },
  };
}

/** A number of a program leaves nothing open: with a zero more 1.125 is no thousand. */
function cellOf(value: unknown): string {
  if (typeof value === 'number') return String(value).replace(/\.\d{3}$/, '$&0');
  return typeof value === 'object' && value ? JSON.stringify(value) : String(value ?? '');
}

/** What holds tables but is no text. */
export const NO_TEXT =
  'Rows of a workbook cannot be read yet: save it as CSV in your spreadsheet program first.';

const MOST_TAGS = 12;

function readXml(text: string): Analysis {
  const tags = new Set([...text.matchAll(/<([\w:-]+)(?=[\s>])/g)].map(([, name = '']) => name));
  // What holds them all is often called "rows".
  const records = text.match(/<(?:record|row|item|entry)(?![\w:-])/gi);
  return {
    rowCount: records?.length ?? null,
    columns: [...tags].slice(0, MOST_TAGS),
    previewRows: [],
    parseWarning: tags.size ? null : CANNOT_READ('xml'),
  };
}

const CANNOT_READ = (format: string) =>
  `The file is kept as it is: rows of ${format.toUpperCase()} cannot be read yet.`;

/** Of other files the lines count, the first as a heading. */
function lineReader(format: DatasetFormat): Pass<Analysis> {
  let lines = 0;
  /** Blank lines that end the text do not count, nor do those before it begins. */
  let blank = 0;
  let line = '';
  const endLine = () => {
    if (line.trim()) {
      lines += lines ? blank + 1 : 1;
      blank = 0;
    } else blank++;
    line = '';
  };
  return {
    take(text) {
      const parts = text.split('\n');
      for (const [at, part] of parts.entries()) {
        if (at) endLine();
        // What makes a line a blank one or not is all that counts of it.
        if (!line.trim()) line = part;
      }
    },
    end() {
      endLine();
      if (!lines) return NOTHING;
      // The lines of a workbook or of SQL are no rows.
      const rowCount = format === 'txt' ? Math.max(1, lines - 1) : null;
      return { ...NOTHING, rowCount, parseWarning: CANNOT_READ(format) };
    },
  };
}

/** Many programs call a table with tabs a text. */
function textReader(mostRows: number, answers: Answers): Pass<Analysis> {
  const table = tableReader('', mostRows, answers);
  const lines = lineReader('txt');
  const hasFigure = (row: unknown) =>
    Object.values(row as Record<string, string>).some((cell) => readFigure(cell) ?? readTime(cell));
  return {
    get hasRows() {
      return table.hasRows;
    },
    take(text) {
      table.take(text);
      lines.take(text);
    },
    end() {
      const found = table.end();
      // Commas stand in sentences and logs as well.
      const isTable = /[\t;|]/.test(table.delimiter) && found.previewRows.some(hasFigure);
      return isTable ? found : lines.end();
    },
  };
}

/** Of several tables the largest counts, unless the person has chosen another. */
function tableReader(delimiter: string, mostRows: number, answers: Answers) {
  const tables: FoundTable[] = [];
  const listener: TableListener = {
    begin(columns, title, isNameless) {
      tables.push({ title, columns, isNameless, survey: openSurvey(keysOf(columns)), rows: [] });
    },
    row(cells) {
      const { survey, rows } = tables.at(-1)!;
      survey.row(cells);
      if (rows.length < mostRows) rows.push(cells);
    },
  };
  const reader = recordReader(delimiter, listener);
  return {
    get delimiter() {
      return reader.delimiter;
    },
    get hasRows() {
      return tables[Number(answers.table ?? 0)]?.rows.length === mostRows;
    },
    take: reader.take,
    end(): Analysis {
      const isOpen = reader.end();
      const chosen =
        tables[Number(answers.table)] ??
        largestOf(tables.filter(({ survey }) => survey.hasFigures())) ??
        largestOf(tables);
      if (!chosen) return NOTHING;
      const { columns, survey, rows } = chosen;
      const parseWarning = isOpen ? 'A quoted cell is never closed: rows may be missing' : null;
      const choice = tableChoice(tables, chosen);
      const notes = [
        choice ? `Only "${nameOf(chosen)}" is read. The file also holds ${othersOf(choice)}.` : '',
        chosen.isNameless ? 'There are no headings in this file: its first line counts as data.' : '',
        survey.longer
          ? `${counted(survey.longer, 'row')} with more cells than there are headings: the last are left out.`
          : '',
      ].filter(Boolean);
      return {
        rowCount: survey.rowCount,
        columns,
        previewRows: rows.map((cells) => rowOf(cells, columns)),
        parseWarning,
        table: String(tables.indexOf(chosen)),
        questions: [...(choice ? [choice] : []), ...survey.decide(reader.delimiter, {}).questions],
        sums: () => {
          const summary = openSummary(survey, reader.delimiter, answers, notes);
          let at = -1;
          const again = recordReader(reader.delimiter, {
            begin: () => void at++,
            row: (cells) => tables[at] === chosen && summary.row(cells),
          });
          return {
            take: again.take,
            end() {
              again.end();
              return summary.end();
            },
          };
        },
      };
    },
  };
}

interface FoundTable {
  readonly title: string;
  readonly columns: readonly string[];
  /** Its first line is data already. */
  readonly isNameless: boolean;
  readonly survey: Survey;
  /** The first of them. */
  readonly rows: Cells[];
}

const sizeOf = ({ survey, columns }: FoundTable) => survey.rowCount * columns.filter(Boolean).length;
const largestOf = (tables: readonly FoundTable[]) =>
  tables.reduce<FoundTable | undefined>(
    (best, one) => (best && sizeOf(best) >= sizeOf(one) ? best : one),
    undefined,
  );

const nameOf = ({ title, columns }: FoundTable) => title || columns.filter(Boolean).slice(0, 3).join(', ');

const othersOf = ({ readings }: Question) =>
  readings
    .slice(1)
    .map(({ text }) => text)
    .join(', ');

/** What stands above a table, in lines of their own, is none. */
function tableChoice(tables: readonly FoundTable[], chosen: FoundTable): Question | undefined {
  const real = tables.filter(
    (table) => table === chosen || (table.survey.rowCount > 1 && table.survey.hasFigures()),
  );
  const inOrder = [chosen, ...real.filter((table) => table !== chosen)];
  const textOf = (table: FoundTable) => `${nameOf(table)} (${counted(table.survey.rowCount, 'row')})`;
  const readings = inOrder.map((table) => ({ answer: String(tables.indexOf(table)), text: textOf(table) }));
  return real.length > 1 ? { about: 'table', cell: '', readings } : undefined;
}

const rowOf = (cells: readonly string[], columns: readonly string[]): Record<string, string> =>
  Object.fromEntries(keysOf(columns).map((key, at) => [key, cells[at] ?? '']));

/** What the rows call their cells: of several columns with one heading each has its number. */
export const keysOf = (columns: readonly string[]): string[] =>
  columns.map((name, at) => {
    const before = columns.slice(0, at).filter((one) => one === name).length;
    return name ? name + (before ? ` (${before + 1})` : '') : `col_${at + 1}`;
  });
