/** Which files a text names, so that they may leave with it. */
import { basename, relativePath } from './paths.ts';

/** What may belong to the name or to the folders before it. */
const BEFORE = /[^\s"'`“”„«»<>()[\]{},;:=|@]*$/;
const GOES_ON = /^(?:[\p{L}\p{N}_-]|\.[\p{L}\p{N}])/u;

/**
 * Those of a folder's files that a text names: by their whole name and by as many of their folders as stand there. Where several
 * are called alike, the bare name means the one that lies in the folder itself, or none. A name without an ending, as of a note
 * called "todo", is a word like any other.
 */
export function filesNamedIn(said: string, folder: string, paths: readonly string[]): ReadonlySet<string> {
  const text = said
    .replaceAll('\\', '/')
    .replaceAll(`${folder.replaceAll('\\', '/')}/`, '')
    .toLowerCase();
  const alike = new Map<string, string[]>();
  for (const path of text ? paths : []) {
    const name = basename(path).toLowerCase();
    if (!/\../.test(name) || !text.includes(name)) continue;
    const others = alike.get(name);
    if (others) others.push(path);
    else alike.set(name, [path]);
  }
  const named = [...alike].flatMap(([name, paths]) => {
    const found = foldersBefore(name, text);
    if (!found.size) return [];
    const those = paths.map((path) => ({ path, place: relativePath(folder, path).toLowerCase() }));
    return [...found].flatMap((folders) => {
      const end = folders + name;
      const exact = those.filter(({ place }) => place === end);
      if (exact.length) return exact;
      // Of a folder "Shop 2" only the last word may have been found.
      const meant = those.filter(
        ({ place }) => place.endsWith(end) && /[/ ]$/.test(place.slice(0, -end.length)),
      );
      return folders || meant.length === 1 ? meant : [];
    });
  });
  return new Set(named.map(({ path }) => path));
}

/** What stands before the name, wherever that stands as a whole; "release-notes.md" is another than "notes.md". */
function foldersBefore(name: string, text: string): ReadonlySet<string> {
  const found = new Set<string>();
  for (let at = text.indexOf(name); at >= 0; at = text.indexOf(name, at + 1)) {
    const [before = ''] = BEFORE.exec(text.slice(Math.max(0, at - 300), at)) ?? [];
    const folders = before.replace(/^(?:\.{0,2}\/)+/, '');
    if ((!folders || folders.endsWith('/')) && !GOES_ON.test(text.slice(at + name.length)))
      found.add(folders);
  }
  return found;
}
