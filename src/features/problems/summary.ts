/** Reads what a language's own check says about a file. */
import type { LintDiagnostic } from './diagnostic.ts';

/** Stands for the file's name, which may itself hold "line 7" or a colon. */
const FILE = '\u0000';

const PLACES = [/\0(?::|"?, line | on line )(\d+)(?::(\d+))?/, /\bline\s+(\d+)\b/i, /\((\d+):(\d+)\)/];
const ERROR = /^(?:Sorry: |PHP )?((?:\w*Error|Fatal error|Parse error):.*)/i;

/** Undefined when it tells of no error in the file: the check itself may have had trouble. */
export function summarizeLintParseError(
  text: string,
  relPath: string,
): Omit<LintDiagnostic, 'source'> | undefined {
  const name = relPath.slice(relPath.lastIndexOf('/') + 1);
  const lines = text
    .replaceAll(relPath, FILE)
    .replaceAll(name, FILE)
    .split(/\r?\n/)
    .map((line) => line.trim());
  const message = lines.map((line) => ERROR.exec(line)?.[1]).find(Boolean);
  if (!message || !lines.some((line) => line.includes(FILE))) return undefined;
  const place = PLACES.map((form) => lines.map((line) => form.exec(line)).find(Boolean)).find(Boolean);
  return {
    path: relPath,
    line: Number(place?.[1]) || 1,
    column: Number(place?.[2]) || 1,
    severity: 'error',
    message: tidy(message.replace(/ in \0 on line \d+$| \(\0, line \d+\)$/, '').replaceAll(FILE, name), 240),
    raw_message: tidy(text, 800),
  };
}

const tidy = (text: string, limit: number) => text.replace(/\s+/g, ' ').trim().slice(0, limit);
