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
  const sign = String.raw`[^\s"'\x60<>()[\]:,]`;
  // Others begin with a word: to look from each of its letters on would keep the page in a line of thousands.
  const name = String.raw`(?:${escaped(folder)}[^"'\x60<>:]*?|[A-Za-z]:\\|(?<!${sign}))${sign}+\.[A-Za-z]\w{0,7}`;
  const forms = [
    // a.js:3:5, a.ts(3,5), A.java:[3,5]
    String.raw`(?<path>${name})(?::(?<line>\d+)(?::(?<column>\d+))?|(?:\(|:\[)(?<line2>\d+),(?<column2>\d+)[)\]])`,
    // Python, and what reads YAML there
    String.raw`(?:File|in) "(?<path3>[^"<>]+)", line (?<line3>\d+)(?:, column (?<column3>\d+))?`,
    // PHP, Perl and shells
    String.raw`(?<path4>${name})(?: on|:)? line (?<line4>\d+)`,
    // Makefile:10
    String.raw`\b(?<path5>\w+file):(?<line5>\d+)`,
  ];
  return [...line.matchAll(new RegExp(forms.join('|'), 'g'))].map(
    ({ index, 0: { length }, groups = {} }) => ({
      index,
      length,
      path: (groups.path ?? groups.path3 ?? groups.path4 ?? groups.path5)!,
      line: Number(groups.line ?? groups.line2 ?? groups.line3 ?? groups.line4 ?? groups.line5),
      column: Number(groups.column ?? groups.column2 ?? groups.column3 ?? 1),
    }),
  );
}
