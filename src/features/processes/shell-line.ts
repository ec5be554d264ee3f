/** A command line as the system's shell reads it. */
import { hostSystem } from '../workspace/paths.ts';

/**
 * The line without the signs in its quotes that would part commands elsewhere: there they are letters like any other. Within double
 * quotes a shell still starts what stands in backticks or "$(", and on Windows single ones are no quotes.
 */
export function outsideQuotes(line: string, system = hostSystem()): string {
  const quoted = system === 'windows' ? /"[^"]*"/g : /\\.|'[^']*'|"(?:\\.|[^"\\])*"/g;
  return line.replace(quoted, (part) => part.replace(part.startsWith("'") ? /[;&|<>`$]/g : /[;&|<>]/g, ''));
}

/** A path as one word of a line that people copy into a shell: whoever has named the file may have written a command into its name. */
export const shellWord = (path: string, isWindows: boolean): string =>
  /^[\w./\\][\w./\\-]*$/.test(path) ? path : isWindows ? `"${path}"` : `'${path.replaceAll("'", `'\\''`)}'`;
