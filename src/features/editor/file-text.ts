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

const LINE_END = /\r\n|\r|\n/g;

/**
 * The text as its file is to hold it. Where that has line ends which the editor cannot keep, each line goes on with its own: a
 * table may have others within its cells than between its rows.
 */
export function withEndsOf(file: string, text: string): string {
  if (!/\r(?!\n)/.test(file) && !(file.includes('\r') && /(?<!\r)\n/.test(file))) return text;
  const [usual = ''] = text.match(/\r?\n|\r/) ?? [];
  const [old, now] = [file.split(LINE_END), text.split(LINE_END)];
  const ends = [...(file.match(LINE_END) ?? []), usual];
  let done = 0;
  const own = [...lineChanges(old, now), { from: old.length, to: old.length, put: [] }].flatMap(
    ({ from, to, put }) => {
      const kept = ends.slice(done, from);
      done = to;
      // A new line ends as the one does whose place it takes, or the one before it.
      return [...kept, ...put.map((_, at) => ends[Math.max(Math.min(from + at, to - 1), 0)]!)];
    },
  );
  return now.map((line, at) => (at < now.length - 1 ? line + own[at] : line)).join('');
}

/** The file name offered for an untitled document. */
export function defaultUntitledSaveFileName(name: string): string {
  const trimmed = name.trim() || 'Untitled-1';
  return trimmed.includes('.') ? trimmed : `${trimmed}.txt`;
}
