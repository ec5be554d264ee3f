/** Which files a text names, so that they may leave with it. */
import { UNPARTED } from '../../text.ts';
import { basename, relativePath } from './paths.ts';

/** What may belong to the name or to the folders before it. */
const BEFORE = /[^\s"'`“”„«»<>()[\]{},;:=|@]*$/;
const GOES_ON = new RegExp(`^(?![${UNPARTED}])(?:[\\p{L}\\p{N}_-]|\\.[\\p{L}\\p{N}])`, 'u');
/** What a sentence says right before a name, without a blank. */
const SENTENCE = new RegExp(`[${UNPARTED}]$`, 'u');

/** Some systems write a letter with its accent as two. */
const folded = (name: string): string => name.normalize().toLowerCase();

/** So many of its folders a path shares with where somebody works. */
const sharedWith = (at: string, path: string): number => {
  let end = 0;
  while (end < path.length && path[end] === at[end]) end++;
  return path.slice(0, end).split(/[\\/]/).length;
};

/**
 * Of several places that a name fits, the one in the project where somebody works, by the file that they have in front; none
 * where that does not tell: the next one may belong to another customer.
 */
export function nearest<T>(places: readonly T[], at: string, pathOf: (place: T) => string): T | undefined {
  const shared = places.map((place) => sharedWith(at, pathOf(place)));
  const most = Math.max(...shared);
  return shared.indexOf(most) === shared.lastIndexOf(most) ? places[shared.indexOf(most)] : undefined;
}

/**
 * Those of a folder's files that a text names: by their whole name and by as many of their folders as stand there. Where several
 * fit a path, the one that lies at just that place is meant; of a mere name it is the one nearest to the file `at` which somebody
 * works. Where neither tells, none is. A name without an ending, as of a note called "todo", is a word like any other unless it stands
 * behind an "@".
 */
export function filesNamedIn(
  said: string,
  folder: string,
  paths: readonly string[],
  at = '',
): ReadonlySet<string> {
  const text = folded(said.replaceAll('\\', '/').replaceAll(`${folder.replaceAll('\\', '/')}/`, ''));
  const alike = new Map<string, string[]>();
  // Most sentences hold no name: looking for one takes long among many files.
  for (const path of /[.@]\S/.test(text) ? paths : []) {
    const name = folded(basename(path));
    if (!text.includes(/\../.test(name) ? name : `@${name}`)) continue;
    const others = alike.get(name);
    if (others) others.push(path);
    else alike.set(name, [path]);
  }
  const named = [...alike].flatMap(([name, paths]) => {
    const longer = [...alike.keys()].filter((other) => other !== name && other.endsWith(name));
    const found = foldersBefore(name, text, longer);
    if (!found.size) return [];
    const those = paths.map((path) => ({ path, place: folded(relativePath(folder, path)) }));
    return [...found].flatMap((folders) => {
      const end = folders + name;
      const exact = those.filter(({ place }) => place === end);
      // Of a folder "Shop 2" only the last word may have been found.
      const others = those.filter(
        ({ place }) => place.endsWith(end) && /[/ ]$/.test(place.slice(0, -end.length)),
      );
      // Each customer's folder may have its "notes.md", and so may the one around them.
      if (!folders) return nearest([...exact, ...others], at, ({ path }) => path) ?? exact;
      if (exact.length) return exact;
      const behindWords = those.filter(
        ({ place }) => end.endsWith(place) && SENTENCE.test(end.slice(0, -place.length)),
      );
      if (behindWords.length) return behindWords;
      return nearest(others, at, ({ path }) => path) ?? [];
    });
  });
  return new Set(named.map(({ path }) => path));
}

/** What stands before the name, wherever that stands as a whole; "release-notes.md" is another than "notes.md". */
function foldersBefore(name: string, text: string, longer: readonly string[]): ReadonlySet<string> {
  const found = new Set<string>();
  for (let at = text.indexOf(name); at >= 0; at = text.indexOf(name, at + 1)) {
    const [before = ''] = BEFORE.exec(text.slice(Math.max(0, at - 300), at)) ?? [];
    const isOther = longer.some((other) => text.startsWith(other, at + name.length - other.length));
    const folders = SENTENCE.test(before) && !isOther ? '' : before.replace(/^(?:\.{0,2}\/)+/, '');
    if ((!folders || folders.endsWith('/')) && !GOES_ON.test(text.slice(at + name.length)))
      found.add(folders);
  }
  return found;
}
