/** What a file of business data holds: its columns, how many rows, and the first of them. */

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
}

/** Takes a file's text piece by piece. */
export interface Reader {
  /** Whoever wants only the first rows may stop once there are enough. */
  readonly hasRows: boolean;
  take(text: string): void;
  end(): Analysis;
}

const NOTHING: Analysis = { rowCount: 0, columns: [], previewRows: [], parseWarning: null };

export function readerOf(format: DatasetFormat, mostRows: number): Reader {
  if (format === 'csv' || format === 'tsv') return tableReader(format === 'tsv' ? '\t' : '', mostRows);
  if (format === 'json') return wholeReader((text) => readJson(text, mostRows));
  if (format === 'xml') return wholeReader(readXml);
  return lineReader(format);
}

/** For small texts, and for tests. */
export function analyzeText(text: string, format: DatasetFormat, mostRows = 5): Analysis {
  const reader = readerOf(format, mostRows);
  reader.take(text);
  return reader.end();
}

function wholeReader(read: (text: string) => Analysis): Reader {
  const pieces: string[] = [];
  return {
    hasRows: false,
    take: (text) => void pieces.push(text),
    end() {
      const text = pieces.join('').trim();
      return text ? read(text) : NOTHING;
    },
  };
}

function readJson(text: string, mostRows: number): Analysis {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return { ...NOTHING, parseWarning: 'JSON parse failed' };
  }
  if (typeof value !== 'object' || value === null)
    return { ...NOTHING, rowCount: 1, parseWarning: STORED('json') };
  const rows = Array.isArray(value) ? value : [value];
  const [first] = rows;
  return {
    rowCount: rows.length,
    columns: typeof first === 'object' && first !== null ? Object.keys(first) : [],
    previewRows: rows.slice(0, mostRows),
    parseWarning: null,
  };
}

/** What holds tables but is no text. */
export const NO_TEXT =
  'Rows of a workbook cannot be read yet: save it as CSV in your spreadsheet program first.';

const MOST_TAGS = 12;

function readXml(text: string): Analysis {
  const tags = new Set([...text.matchAll(/<([\w:-]+)(?=[\s>])/g)].map(([, name = '']) => name));
  const records = text.match(/<(?:record|row|item|entry)/gi);
  return {
    rowCount: records?.length ?? null,
    columns: [...tags].slice(0, MOST_TAGS),
    previewRows: [],
    parseWarning: tags.size ? null : 'XML stored; structured preview coming soon',
  };
}

const STORED = (format: string) => `${format.toUpperCase()} stored locally; advanced parsing coming soon`;

/** Of other files the lines count, the first as a heading. */
function lineReader(format: DatasetFormat): Reader {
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
    hasRows: false,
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
      return { ...NOTHING, rowCount: Math.max(1, lines - 1), parseWarning: STORED(format) };
    },
  };
}

/**
 * A table as spreadsheets write it: a cell in double quotes may hold the delimiter, line breaks and, doubled, the quote
 * itself. Without a delimiter given the heading tells it.
 */
function tableReader(delimiter: string, mostRows: number): Reader {
  let columns: string[] | undefined;
  /** They may be a title above the headings. */
  let isTitled = false;
  let rowCount = 0;
  const previewRows: Record<string, string>[] = [];
  /** The record on its way, across pieces. */
  let record = '';
  let isQuoted = false;
  /** Where a quote opens a quoted cell. */
  let isAtStart = true;
  /** The mark before was the end of a quoted cell, unless another quote follows. */
  let hasClosed = false;

  function endRecord(): void {
    const [, named] = (!columns && NAMED_DELIMITER.exec(record)) || [];
    if (named) delimiter = named;
    else if (HOLDS_SOMETHING.test(record)) {
      delimiter ||= delimiterIn(record);
      if (!columns || (isTitled && !isTitle(cellsOf(record, delimiter)))) {
        columns = cellsOf(record, delimiter);
        isTitled = isTitle(columns);
        rowCount = 0;
        previewRows.length = 0;
      } else {
        rowCount++;
        if (previewRows.length < mostRows) previewRows.push(rowOf(cellsOf(record, delimiter), columns));
      }
    }
    record = '';
    isAtStart = true;
  }

  return {
    get hasRows() {
      return previewRows.length === mostRows;
    },
    take(text) {
      let from = 0;
      for (let at = 0; at < text.length; at++) {
        const mark = text[at]!;
        const isDoubled = hasClosed && mark === '"';
        hasClosed = isQuoted && mark === '"';
        if (isQuoted) isQuoted = !hasClosed;
        else if (mark === '"') {
          isQuoted = isAtStart || isDoubled;
          isAtStart = false;
        } else if (mark === '\n' || mark === '\r') {
          record += text.slice(from, at);
          from = at + 1;
          endRecord();
        } else if (mark === delimiter || (!delimiter && DELIMITERS.includes(mark))) isAtStart = true;
        else if (isAtStart && mark.trim()) isAtStart = false;
      }
      record += text.slice(from);
    },
    end() {
      const isOpen = isQuoted;
      endRecord();
      if (!columns) return NOTHING;
      const parseWarning = isOpen ? 'A quoted cell is never closed: rows may be missing' : null;
      return { rowCount, columns, previewRows, parseWarning };
    },
  };
}

const DELIMITERS = [',', ';', '\t'];
/** Some spreadsheets say it in a line of its own, above the headings. */
const NAMED_DELIMITER = /^\uFEFF?sep=(.)$/i;
/** Below a table spreadsheets often write rows of empty cells. */
const HOLDS_SOMETHING = /[^\s,;"]/;

/** Above a table they leave lines like "Sales in June,,,": the headings follow. */
const isTitle = (cells: readonly string[]) => cells.length > 2 && cells.filter(Boolean).length === 1;

/** The mark that stands most often between the heading's cells. */
function delimiterIn(heading: string): string {
  const bare = heading.replace(/"(?:[^"]|"")*"/g, '');
  const counts = DELIMITERS.map((mark) => bare.split(mark).length);
  return DELIMITERS[counts.indexOf(Math.max(...counts))]!;
}

function cellsOf(record: string, delimiter: string): string[] {
  const cells: string[] = [];
  let from = 0;
  let isQuoted = false;
  for (let at = 0; at <= record.length; at++) {
    const mark = record[at];
    // Of two quotes within a cell the first ends it and the second opens it again.
    if (mark === '"') isQuoted = !isQuoted && (record[at - 1] === '"' || !record.slice(from, at).trim());
    else if (mark === undefined || (mark === delimiter && !isQuoted)) {
      cells.push(textOf(record.slice(from, at).trim()));
      from = at + 1;
    }
  }
  return cells;
}

const textOf = (cell: string): string =>
  cell.length > 1 && cell.startsWith('"') && cell.endsWith('"')
    ? cell.slice(1, -1).replaceAll('""', '"')
    : cell;

/** The last of two columns of one name counts. */
const rowOf = (cells: readonly string[], columns: readonly string[]): Record<string, string> =>
  Object.fromEntries(keysOf(columns).map((key, at) => [key, cells[at] ?? '']));

/** What the rows call their cells. */
export const keysOf = (columns: readonly string[]): string[] =>
  columns.map((name, at) => name || `col_${at + 1}`);
