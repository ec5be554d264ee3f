/**
 * Finds the tables in a text as spreadsheets and other programs export them. A cell in double quotes may hold the
 * delimiter, line breaks and, doubled, the quote itself. Above a table there may be titles, and below it another one.
 */
import { escapePattern } from '../../text.ts';
import { isDate, isEmpty, readFigure, readTime, remembered } from './notation.ts';

export type Cells = readonly string[];

export interface Table {
  /** From the lines above it. */
  readonly title: string;
  readonly columns: Cells;
  /** Its first line is data already. */
  readonly isNameless: boolean;
  readonly rows: Cells[];
}

/** So much of a text tells its delimiter. */
const SAMPLE = 2 ** 16;

/** Without a delimiter given the first lines tell it. `isOpen`: the last cell's quotes never end. */
export function readTables(text: string, given = '') {
  const [line = '', named = ''] = NAMED_DELIMITER.exec(text) ?? [];
  const rest = text.slice(line.length);
  const delimiter = given || named || delimiterOf(rest.slice(0, SAMPLE));
  const { lines, isOpen } = linesOf(rest, delimiter);
  return { tables: tablesIn(lines), delimiter, isOpen };
}

/** Cells in quotes may hold the delimiter and line ends; quotes within others are letters. */
function linesOf(text: string, delimiter: string): { lines: Cells[]; isOpen: boolean } {
  const mark = escapePattern(delimiter);
  const quoted = `[^\\S\\r\\n${mark}]*"(?:[^"]+|"")*(?:"|$)`;
  const next = new RegExp(`(${quoted})?([^\\r\\n${mark}]*)(${mark && `${mark}|`}\\r\\n?|\\n|$)`, 'y');
  const lines: Cells[] = [];
  const cells: string[] = [];
  for (;;) {
    const [, start = '', rest = '', end] = next.exec(text)!;
    cells.push(textOf((start + rest).trim()));
    if (end && end === delimiter) continue;
    // A list that grows by itself holds room for more.
    lines.push(cells.slice());
    cells.length = 0;
    if (!end) return { lines, isOpen: start.split('"').length % 2 === 0 };
  }
}

/** What stands in amounts, too, comes last. */
const DELIMITERS = ['\t', ';', '|', ','];
/** Some spreadsheets say it in a line of its own, above the headings. */
const NAMED_DELIMITER = /^\uFEFF?sep=(.)(?:\r\n?|\n)/i;
/** With its quotes: at the beginning of a cell alone they are such. */
const QUOTED = /(?<=^|[\t;,|\r\n] *)"(?:[^"]|"")*"/g;

/** The mark with which several lines have the same several cells; none where the text is a mere list. */
function delimiterOf(text: string): string {
  const lines = text
    .replace(QUOTED, 'x')
    .split(/[\r\n]+/)
    // Nor does what is drawn between them tell anything.
    .filter((line) => /[\p{L}\p{N}]/u.test(line));
  // The last one may go on.
  if (text.length === SAMPLE && lines.length > 1) lines.pop();
  const [heading = '', ...others] = lines;
  // A column of amounts with their decimals.
  if (!heading.includes(',') && others.length && others.every((line) => /^\s*-?\d+,\d+\D{0,5}$/.test(line)))
    return '';
  const found = DELIMITERS.map((mark) => {
    const widths = lines.map((line) => line.split(mark).length);
    const isAlike = (at: number) =>
      widths[at]! > 1 && (widths[at] === widths[at - 1] || widths[at] === widths[at + 1]);
    const alike = widths.flatMap((_, at) => (isAlike(at) ? at : []));
    const spread = alike.length ? alike.at(-1)! - alike[0]! + 1 : 0;
    return { mark, count: alike.length > spread / 2 ? alike.length : 0, width: widths[0]! };
  });
  const most = Math.max(...found.map(({ count }) => count));
  if (most) return found.find(({ count }) => count === most)!.mark;
  // Too few to compare: the headings tell it.
  const widest = found.reduce((best, one) => (one.width > best.width ? one : best));
  return lines.length < 4 && widest.width > 1 ? widest.mark : '';
}

/** Cells that say the same are one text: a long list takes half the room. */
const textOf = remembered((cell: string): string => {
  const isQuoted = cell.length > 1 && cell.startsWith('"') && cell.endsWith('"');
  const text = isQuoted ? cell.slice(1, -1).replaceAll('""', '"') : cell;
  // Programs write ="0012", so that a spreadsheet leaves it alone.
  return text.startsWith('="') && text.endsWith('"') ? text.slice(2, -1) : text;
});

const filledIn = (cells: Cells) => cells.reduce((count, cell) => count + (cell ? 1 : 0), 0);
const isFigure = (cell: string) =>
  readFigure(cell) !== undefined || readTime(cell) !== undefined || isDate(cell);
/** Above a table: "Sales in June,,,". */
const isTitle = (cells: Cells) => filledIn(cells) === 1;
const areHeadings = (cells: Cells) => filledIn(cells) > 1 && !cells.some(isFigure);
/** Units below the headings, or what several columns under one heading hold: they stand above figures alone. */
const isSecondLine = (headings: Cells, cells: Cells, row: Cells) =>
  row.some(Boolean) && cells.every((cell, at) => !cell || !row[at] || !headings[at] || isFigure(row[at]));
const withSecondLine = (headings: Cells, cells: Cells) =>
  headings.map((heading, at) => {
    const above = heading || (cells[at] && headings.slice(0, at).findLast(Boolean));
    return [above, cells[at]].filter(Boolean).join(' ');
  });
/** Figures in the first line are data, unless they are years or days. */
function isData(cells: Cells): boolean {
  const figures = cells.flatMap((cell) => {
    const figure = isDate(cell) ? undefined : readFigure(cell);
    return figure && !figure.isScaled ? figure.value['.'] : [];
  });
  const isRising = figures.length > 1 && figures.every((value, at) => !at || value === figures[at - 1]! + 1);
  return (
    cells.length > 1 &&
    figures.length > 0 &&
    !isRising &&
    !figures.every((value) => value > 1900 && value < 2100)
  );
}

/** Whether the same columns hold figures. */
const areAlike = (one: Cells, other: Cells) =>
  other.every((cell, at) => !cell === !one[at] && isFigure(cell) === isFigure(one[at] ?? ''));

/** Whether a row has figures below some of the headings. */
const begins = (headings: Cells, row: Cells) => row.some((cell, at) => headings[at] && isFigure(cell));

/** Where the first lines of a file have the headings of a table: several rows stand under these, or one at least. */
function headingsAmong(lines: readonly Cells[]): number {
  const counts = lines.map((cells, at) => {
    if (new Set(cells.filter(Boolean)).size < 2 || isData(cells) || cells.some(isDate)) return 0;
    const isUnder = (row: Cells) => row.every((cell, place) => !cell || !place || cells[place]);
    const rows = lines.slice(at + 1).filter((row) => begins(cells, row) && isUnder(row));
    const above = lines.slice(0, at);
    const isRow = above
      .slice(above.findLastIndex((line) => line.every(isEmpty)) + 1)
      .some((line) => areAlike(line, rows[0] ?? []));
    return isRow ? 0 : rows.length;
  });
  return counts.findIndex((count) => count > 0 && count >= Math.min(2, Math.max(...counts)));
}

/** On the next page of a printed list. */
const isRepeated = (cells: Cells, headings: Cells) =>
  cells.length > 1 && cells[0] === headings[0] && cells.join('\n') === headings.join('\n');

/** Without the day and the number of the page. */
const wordsOf = (titles: readonly Cells[]) =>
  titles
    .flat()
    .join(' ')
    .match(/\p{L}+/gu)
    ?.join(' ');

/** So many lines may stand above a table. */
const MOST_HELD = 20;

function tablesIn(lines: readonly Cells[]): Table[] {
  const tables: Table[] = [];
  let headings: Cells | undefined;
  let rows: Cells[] = [];
  let isAfterGap = false;
  /** Titles and headings, perhaps, of another table. */
  let held: Cells[] = [];
  /** An empty line stands above them. */
  let isApart = false;
  let titles: readonly Cells[] = [];

  function begin(cells: Cells, above: readonly Cells[], isNameless = false): void {
    titles = above;
    headings = cells;
    rows = [];
    held = [];
    isAfterGap = false;
    const title = titles.map((title) => title.find(Boolean)!).join(', ');
    tables.push({ title, columns: cells, isNameless, rows });
  }

  /** The line right below the headings may belong to them. */
  function takeSecond(cells: Cells, next: Cells): void {
    if (isSecondLine(headings!, cells, next)) begin(withSecondLine(headings!, cells), titles);
    else if (filledIn(cells) > filledIn(headings!)) held.push(cells);
    else rows.push(cells);
  }

  const letGo = () => void rows.push(...held.splice(0));

  /** A statement has one heading, above its figures, and may begin with a row that has none: ",Total" and "Income,". */
  function beginBelowOne(row: Cells): void {
    const above = rows.length ? [] : [headings!, ...held];
    const at = above.findLastIndex((line) => isTitle(line) && !line[0] && begins(line, row));
    if (at < 0) return;
    begin(above[at]!, above.slice(0, at));
    held = above.slice(at + 1);
  }

  function take(cells: Cells, next: Cells): void {
    const filled = filledIn(cells);
    if (cells.every(isEmpty)) isAfterGap = true;
    else if (!headings && isData(cells)) {
      const names = cells.map((_, at) => `Column ${at + 1}`);
      begin(names, [], true);
      rows.push(cells);
    } else if (!headings) begin(cells, []);
    else if (!rows.length && isTitle(headings) && filled > 1 && (cells.length > 2 || !cells.some(isFigure))) {
      begin(cells, [headings, ...held]);
    } else if (isRepeated(cells, headings)) {
      if (held.length && wordsOf(held) !== wordsOf(titles)) begin(cells, held);
      else letGo();
    } else {
      beginBelowOne(cells);
      const last = held.at(-1);
      if (last && !isTitle(last) && begins(last, cells)) begin(last, held.slice(0, -1));
      const isWider = filled > filledIn(headings);
      const mayBegin = isAfterGap || held.length > 0 || isWider;
      if (!rows.length && !isAfterGap && !held.length && (filled > 1 || !cells[0]) && !cells.some(isFigure)) {
        return takeSecond(cells, next);
      }
      const isHeld = filled === 1 || (mayBegin && areHeadings(cells));
      if (isHeld && !held.length) isApart = isAfterGap;
      if (isHeld && held.length < MOST_HELD) held.push(cells);
      else {
        letGo();
        rows.push(cells);
      }
      isAfterGap = false;
    }
  }

  const first = lines.slice(0, MOST_HELD);
  const top = headingsAmong(first);
  // What a program says of its file, "Client;700" or "Balance;1,200.50", begins no column.
  const isAbout = (cells: Cells) => cells[0] && (cells.some(isFigure) || first[top]![0]);
  for (const [at, cells] of lines.entries())
    take(at < top && isAbout(cells) ? [cells.find(Boolean)!] : cells, lines[at + 1] ?? []);
  // What else is printed below a table.
  if (!isApart || filledIn(headings ?? []) < 2) letGo();
  return tables;
}
