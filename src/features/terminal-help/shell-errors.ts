/** Reads in a terminal's output what went wrong. */

export type ShellError = 'permission' | 'not_found';

const SCANNED = 8000;

const PHRASES: Readonly<Record<ShellError, RegExp>> = {
  permission: /(?<!\w)(?:permission denied|operation not permitted)(?!\w)/i,
  // web servers say "Not Found: /favicon.ico"
  not_found:
    /(?<!\w)(?:command not found(?!\w)|not found:(?! \/)|not recognized as an internal or external command(?!\w))/i,
};

/** What the last lines of an output complain about. */
export function shellErrorIn(output: string): ShellError | undefined {
  const recent = output.slice(-SCANNED);
  if (PHRASES.permission.test(recent)) return 'permission';
  return PHRASES.not_found.test(recent) ? 'not_found' : undefined;
}

/** A prompt, with what is typed behind it. */
const PROMPT = /^.*?[$#%>❯](?=\s|$)/;
/** Where the command cannot be told from what was printed before it. */
const LINES_BEFORE = 3;

/** What the command has said that failed last. Others may have printed anybody's data before it, and since. */
export function ofFailedCommand(lines: readonly string[]): string[] {
  const last = lines.at(-1)?.trim() ?? '';
  const prompt = PROMPT.exec(last)?.[0] ?? last;
  const failedAt = lines.findLastIndex((line) => shellErrorIn(line));
  if (failedAt < 0) return lines.slice(-LINES_BEFORE);
  const isCommand = (line: string) => line.startsWith(prompt);
  const start = lines.slice(0, failedAt).findLastIndex(isCommand);
  const next = lines.findIndex((line, at) => at > failedAt && isCommand(line));
  return lines.slice(start < 0 ? Math.max(0, failedAt - LINES_BEFORE) : start, next < 0 ? undefined : next);
}
