/**
 * A file's text as the editor holds it: without its byte-order mark, and with one kind of line end. A file
 * that mixes them takes the commoner kind, on disk with its first save.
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

/** The file name offered for an untitled document. */
export function defaultUntitledSaveFileName(name: string): string {
  const trimmed = name.trim() || 'Untitled-1';
  return trimmed.includes('.') ? trimmed : `${trimmed}.txt`;
}
