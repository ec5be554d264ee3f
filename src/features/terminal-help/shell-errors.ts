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
