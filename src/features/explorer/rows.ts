/** Which rows the explorer shows, of what its folders hold. */
import type { FolderEntry } from '../workspace/channels.ts';
import { dirname, isSamePath, isWithin } from '../workspace/paths.ts';

/** What is in each folder that was listed, by its path. */
export type Listings = ReadonlyMap<string, readonly FolderEntry[]>;

export interface TreeRow extends FolderEntry {
  /** 0 for what lies in the open folder itself. */
  readonly depth: number;
  readonly isOpen: boolean;
  /** Counted from 1, among the entries of its folder. */
  readonly position: number;
  readonly siblings: number;
}

/** What the folders in `open` hold, each below its own row; `root` is the folder at the top. */
export function visibleRows(root: string, listings: Listings, open: ReadonlySet<string>): TreeRow[] {
  const rows: TreeRow[] = [];
  const add = (folder: string, depth: number) => {
    const entries = listings.get(folder) ?? [];
    for (const [index, entry] of entries.entries()) {
      const isOpen = entry.isDirectory && open.has(entry.fullPath);
      rows.push({ ...entry, depth, isOpen, position: index + 1, siblings: entries.length });
      if (isOpen) add(entry.fullPath, depth + 1);
    }
  };
  if (open.has(root)) add(root, 0);
  return rows;
}

const names = new Intl.Collator();

/** Folders first, then by name. */
export const inOrder = (entries: readonly FolderEntry[]): readonly FolderEntry[] =>
  entries.toSorted((a, b) => Number(b.isDirectory) - Number(a.isDirectory) || names.compare(a.name, b.name));

/** The folders from `root` down to the one that holds `path`; `root` alone when the path lies elsewhere. */
export function foldersAbove(root: string, path: string): string[] {
  const folders = [root];
  if (!isWithin(root, path) || isSamePath(root, path)) return folders;
  for (let folder = dirname(path); !isSamePath(folder, root); folder = dirname(folder)) folders.push(folder);
  return folders;
}
