/** Which lines name a file or folder by where it was, once it has another name or place. */
import { escapePattern } from '../../text.ts';

/** What a script is built into, and what many others call it in their imports. */
const builtName = (path: string): string => path.replace(/\.([cm]?)tsx?$/, '.$1js');

export const withoutEnding = (path: string): string => path.replace(/(?<=[^/])\.[^./]*$/, '');

/** What such a line holds: the whole name, or as in many scripts the one without its ending. */
export function wordsFor(name: string, isFolder: boolean): readonly string[] {
  const stem = withoutEnding(name);
  if (isFolder) return [`${name}/`];
  // A class goes by the name of its file.
  if (/\.java$/.test(name)) return [name, stem];
  if (/\.pyw?$/.test(name)) return [name, `import ${stem}`, `from ${stem}`, `.${stem} import`];
  const built = builtName(name);
  return stem === name ? [name] : [name, `/${stem}`, ...(built === name ? [] : [`/${built}`])];
}

/** Where a path leads that stands in the file `from`; both begin in the open folder. */
function addressOf(path: string, from = ''): string {
  const base = `file:///${encodeURI(from)}`;
  return URL.canParse(path, base) ? new URL(path, base).pathname : '';
}

/** All that a path can lead to. */
export const addressesOf = (files: readonly string[]): ReadonlySet<string> =>
  new Set(
    files.flatMap((path) => [addressOf(path), addressOf(builtName(path)), addressOf(withoutEnding(path))]),
  );

/** Of the line of a file. A path there that leads to another file of that name means that one. */
export function namesOldPath(
  line: string,
  word: string,
  from: string,
  addresses: ReadonlySet<string>,
): boolean {
  // "/money" and ".tax import" follow what stands before them; ".env" is a name, and no part of "process.env".
  const start = /^\/|^\..* import$/.test(word) ? '' : '(?<![\\p{L}\\p{N}_-])';
  const end = word.endsWith('/') ? '' : '(?![\\p{L}\\p{N}_/-]|\\.\\p{L})';
  if (!new RegExp(start + escapePattern(word) + end, 'u').test(line)) return false;
  const path = line.match(/[^\s'"`()<>]+/g)?.find((one) => one.includes(word));
  return path === undefined || !addresses.has(addressOf(path, from));
}
