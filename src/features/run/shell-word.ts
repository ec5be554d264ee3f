/** A path as one word of a line that people copy into a shell: whoever has named the file may have written a command into its name. */
export const shellWord = (path: string, isWindows: boolean): string =>
  /^[\w./\\][\w./\\-]*$/.test(path) ? path : isWindows ? `"${path}"` : `'${path.replaceAll("'", `'\\''`)}'`;
