/**
 * Texts that somebody has told the agent not to read: that holds in all chats, and in whichever folder around them is open, until a
 * prompt speaks of them again.
 */
import { computed, effect } from '@preact/signals';
import { isText, openStoredList } from '../../../ui/stored-list.ts';
import { joinWorkspacePath } from '../action-paths.ts';
import { asFolder, isInFolderOf } from '../asked.ts';
import { isCode } from '../language.ts';
import { dirname, isWithin, movedPath, relativePath } from '../paths.ts';
import { folder } from './folder.ts';
import { readForFolder, writeForFolder } from './storage.ts';
import { places } from './tree.ts';

/** By absolute path, as they lay when it was said. */
const kept = openStoredList('kuv_ide_kept_here', isText);

const EARLIER = 'kuv_ide_kept_here_';
// An earlier version kept a list for each folder, by names as seen from there.
effect(() => {
  const root = folder.value;
  const names = root && readForFolder(EARLIER, root);
  if (!Array.isArray(names) || !names.length) return;
  const paths = names.filter(isText).map((name) => joinWorkspacePath(root, name));
  if (kept.change((all) => [...new Set([...all, ...paths])])) writeForFolder(EARLIER, [], root);
});

/** Who opens such a folder itself wants to work on it. */
const isHere = (path: string): boolean => isWithin(folder.value, path) && !isWithin(path, folder.value);

const nameOf = (path: string): string => path.slice(dirname(path).length);

/**
 * Where each of them may lie now, first as it was said. A command or another branch may have put it elsewhere: while there is none at
 * its place, those of its name stay here.
 */
const placesNow = computed((): ReadonlyMap<string, readonly string[]> => {
  const placesOf = (path: string): readonly string[] => {
    const spelt = joinWorkspacePath(folder.value, relativePath(folder.value, path));
    if (places.value.has(spelt)) return [spelt];
    const others = [...places.value].filter((other) => other.endsWith(nameOf(spelt)));
    // Where "old/index.js" is gone, each part of a program may have one of that name.
    return others.length > 1 && isCode(spelt) ? [spelt] : [spelt, ...others];
  };
  return new Map(kept.now.value.filter(isHere).map((path) => [path, placesOf(path)]));
});

/** By absolute path. Whoever has not just asked for the names of all files calls `refreshTree` first. */
export const keptHere = (): string[] => [...new Set([...placesNow.peek().values()].flat())];

/** These, and no others of the open folder. */
export function keepHere(paths: Iterable<string>): void {
  const wanted = new Set(paths);
  const before = keptHere();
  if (wanted.size === before.length && before.every((path) => wanted.has(path))) return;
  for (const now of placesNow.peek().values()) {
    // The first stands for the others as long as nobody lets one of them go.
    const isWhole = now.every((path) => wanted.has(path));
    for (const path of isWhole ? now.slice(1) : now.slice(0, 1)) wanted.delete(path);
  }
  kept.change((all) => [...all.filter((path) => !isHere(path)), ...wanted]);
}

/** Moved, renamed or copied it is the same text, and Git still knows the earlier name. */
export function keepAlike(from: string, to: string): void {
  const before = new Set([...kept.now.peek(), ...keptHere()]);
  const isFolder = [from, to].some((path) => places.peek().has(asFolder(path)));
  const taken = isInFolderOf(before, from) ? [isFolder ? asFolder(to) : to] : [];
  const added = [...taken, ...Array.from(before, (path) => movedPath(path, from, to))];
  const isNew = (path: string) => !before.has(path);
  if (added.some(isNew)) kept.change((all) => [...all, ...added.filter(isNew)]);
}
