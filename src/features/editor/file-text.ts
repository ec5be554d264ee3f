import { lineChanges } from './line-changes.ts';

/**
 * A file's text as the editor holds it: without its byte-order mark, and with one kind of line end, the commoner one of a
 * file that mixes them.
 */
export interface FileText {
  readonly text: string;
  /** "\uFEFF" where the file begins with a byte-order mark, else empty. A save puts it back. */
  readonly mark: string;
}

export function fileText(content: string): FileText {
  const mark = content.startsWith('\uFEFF') ? '\uFEFF' : '';
  return { text: withOneLineEnd(mark ? content.slice(1) : content), mark };
}

function withOneLineEnd(text: string): string {
  if (!text.includes('\r')) return text;
  const all = text.match(/\r\n|\r|\n/g)?.length ?? 0;
  const windows = text.match(/\r\n/g)?.length ?? 0;
  const lone = text.match(/\r(?!\n)/g)?.length ?? 0;
  if (windows === all) return text;
  return text.replace(/\r\n|\r|\n/g, windows + lone > all / 2 ? '\r\n' : '\n');
}

const LINE_END = /(\r\n|\r|\n)/;

/**
 * The text as its file is to hold it. Where that has line ends which the editor cannot keep, each line goes on with its own: a
 * table may have others within its cells than between its rows.
 */
export function withEndsOf(file: string, text: string): string {
  if (!/\r(?!\n)/.test(file) && !(file.includes('\r') && /(?<!\r)\n/.test(file))) return text;
  const [old, now] = [file, text].map((all) => all.split(LINE_END)) as [string[], string[]];
  const [oldLines, lines] = [old, now].map((all) => all.filter((_, at) => at % 2 === 0)) as [
    string[],
    string[],
  ];
  // By line of the text: the line of the file that it is, or stands for.
  const places = lines.map(() => 0);
  let done = 0;
  let ahead = 0;
  for (const { from, to, put } of lineChanges(oldLines, lines)) {
    while (done < from + ahead) places[done] = done++ - ahead;
    for (const at of put.keys()) places[done++] = Math.min(from + at, Math.max(to - 1, from - 1, 0));
    ahead += put.length - (to - from);
  }
  while (done < lines.length) places[done] = done++ - ahead;
  const end = (at: number) => old[places[at]! * 2 + 1] ?? now[at * 2 + 1]!;
  return lines.map((line, at) => (at < lines.length - 1 ? line + end(at) : line)).join('');
}

/** The file name offered for an untitled document. */
export function defaultUntitledSaveFileName(name: string): string {
  const trimmed = name.trim() || 'Untitled-1';
  return trimmed.includes('.') ? trimmed : `${trimmed}.txt`;
}
