/**
 * Where version managers read which programs a folder wants. What they take for a version may be a path, and then the folder's own
 * programs run, of whatever name: a "git" among them in the place of the person's.
 */
export interface Naming {
  /** In small letters: many disks take capitals for the same. */
  readonly file: RegExp;
  /** What has to stand there; without it the name is enough. */
  readonly holding?: RegExp;
}

export const VERSION_FILES: readonly Naming[] = [
  // Any sign of "path:" may be written as a number. Nobody goes on to a package.
  {
    file: /(?:^|[\\/])(?:\.?mise\b.*\.toml|package\.json(?<!node_modules.*))$/,
    holding: /(?<=^|["'\s])path:|\\(?:x|u00|U0{6})(?:70|61|74|68|3a)/i,
  },
  // These name versions alone, and any other path leads there, too.
  {
    file: /(?:^|[\\/])(?:rust-toolchain(?:\.toml)?|\.(?:[ny]vm|sdkman)rc|\.\w+-versions?)$/,
    holding: /\\|\.\.\/|(?<=^|["'\s])(?:path:|\/\S)/,
  },
];

export function isNaming({ file, holding }: Naming, path: string, read: () => string): boolean {
  if (!file.test(path.toLowerCase())) return false;
  const text = holding ? read() : '';
  // In some of them a backslash goes on in the next line.
  return !holding || holding.test(text) || holding.test(text.replace(/\\\s+/g, ''));
}
