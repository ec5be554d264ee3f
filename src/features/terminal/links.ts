/** Finds in a line of output the places in files that it names, the way compilers and languages write them. */

export interface NamedPlace {
  /** Where it stands in the line. */
  readonly index: number;
  readonly length: number;
  readonly path: string;
  readonly line: number;
  readonly column: number;
}

const escaped = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');

/** Within `folder`, the open one, names may hold spaces. */
export function placesIn(line: string, folder: string): NamedPlace[] {
  const name = String.raw`(?:${escaped(folder) || '/'}[^"'\x60<>:]*?|[A-Za-z]:\\)?[^\s"'\x60<>()[\]:,]+\.[A-Za-z]\w{0,7}`;
  const forms = [
    // a.js:3:5, a.ts(3,5)
    String.raw`(?<path>${name})(?::(?<line>\d+)(?::(?<column>\d+))?|\((?<line2>\d+),(?<column2>\d+)\))`,
    // Python
    String.raw`File "(?<path3>[^"<>]+)", line (?<line3>\d+)`,
    // PHP
    String.raw`(?<path4>${name}) on line (?<line4>\d+)`,
  ];
  return [...line.matchAll(new RegExp(forms.join('|'), 'g'))].map(
    ({ index, 0: { length }, groups = {} }) => ({
      index,
      length,
      path: (groups.path ?? groups.path3 ?? groups.path4)!,
      line: Number(groups.line ?? groups.line2 ?? groups.line3 ?? groups.line4),
      column: Number(groups.column ?? groups.column2 ?? 1),
    }),
  );
}
