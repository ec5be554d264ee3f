/**
 * The tree of files as a value: which rows show, and what it becomes when an entry is created, renamed or
 * deleted. A change copies only the folders above it, so the rest keeps its identity and its sorted order.
 */
import type { WorkspaceTreeNode } from './channels.ts';
import { basename, dirname, isSamePath, isWithin, movedPath } from './paths.ts';

export type Tree = readonly WorkspaceTreeNode[];

export interface TreeRow {
  readonly node: WorkspaceTreeNode;
  /** 0 for what lies in the open folder itself. */
  readonly depth: number;
  readonly isOpen: boolean;
  /** Counted from 1, among the entries of its folder. */
  readonly position: number;
  readonly siblings: number;
}

/** The rows of a tree whose folders in `open` show what is in them. */
export function visibleRows(tree: Tree, open: ReadonlySet<string>): TreeRow[] {
  const rows: TreeRow[] = [];
  const add = (nodes: Tree, depth: number) => {
    const sorted = inOrder(nodes);
    for (const [index, node] of sorted.entries()) {
      const isOpen = node.isDirectory && open.has(node.fullPath);
      rows.push({ node, depth, isOpen, position: index + 1, siblings: sorted.length });
      if (isOpen && node.children) add(node.children, depth + 1);
    }
  };
  add(tree, 0);
  return rows;
}

const names = new Intl.Collator();
const ordered = new WeakMap<Tree, Tree>();

/** Folders first, then by name. */
function inOrder(nodes: Tree): Tree {
  const known = ordered.get(nodes);
  if (known) return known;
  const sorted = [...nodes].sort(
    (a, b) => Number(b.isDirectory) - Number(a.isDirectory) || names.compare(a.name, b.name),
  );
  ordered.set(nodes, sorted);
  return sorted;
}

/** The tree with the entries of one folder changed; undefined when the tree does not know the folder. */
function inFolder(tree: Tree, root: string, folder: string, change: (entries: Tree) => Tree | undefined) {
  const below = (nodes: Tree): Tree | undefined => {
    const at = nodes.findIndex((node) => node.isDirectory && isWithin(node.fullPath, folder));
    const node = nodes[at];
    if (!node) return undefined;
    const entries = node.children ?? [];
    const children = isSamePath(node.fullPath, folder) ? change(entries) : below(entries);
    return children && nodes.with(at, { ...node, children });
  };
  return isSamePath(root, folder) ? change(tree) : below(tree);
}

/** With what is in a folder that was not listed yet. */
export function withEntries(tree: Tree, root: string, folder: string, entries: Tree) {
  return inFolder(tree, root, folder, (known) => (known.length ? known : entries));
}

/** Undefined when the folder above the new entry is not in the tree yet: it must be listed again. */
export function withEntry(tree: Tree, root: string, fullPath: string, isDirectory: boolean) {
  const node = { name: basename(fullPath), fullPath, isDirectory, ...(isDirectory && { children: [] }) };
  return inFolder(tree, root, dirname(fullPath), (entries) =>
    entries.some((entry) => entry.fullPath === fullPath) ? entries : [...entries, node],
  );
}

export function withoutEntry(tree: Tree, root: string, fullPath: string) {
  return inFolder(tree, root, dirname(fullPath), (entries) => {
    const left = entries.filter((entry) => entry.fullPath !== fullPath);
    return left.length < entries.length ? left : undefined;
  });
}

export function withRenamedEntry(tree: Tree, root: string, from: string, to: string) {
  const moved = (node: WorkspaceTreeNode): WorkspaceTreeNode => ({
    ...node,
    fullPath: movedPath(node.fullPath, from, to),
    ...(node.children && { children: node.children.map(moved) }),
  });
  return inFolder(tree, root, dirname(from), (entries) => {
    const at = entries.findIndex((entry) => entry.fullPath === from);
    return at < 0 ? undefined : entries.with(at, { ...moved(entries[at]!), name: basename(to) });
  });
}

/** Whether two listings hold the same entries; one that is still without children is not complete. */
export function isSameTree(a: Tree | undefined, b: Tree | undefined): boolean {
  if (!a || !b) return a === b;
  return (
    a.length === b.length &&
    a.every((node, at) => {
      const other = b[at]!;
      return node.fullPath === other.fullPath && isSameTree(node.children, other.children);
    })
  );
}

/** The folders from `root` down to the one that holds `path`; `root` alone when the path lies elsewhere. */
export function foldersAbove(root: string, path: string): string[] {
  const folders = [root];
  if (!isWithin(root, path) || isSamePath(root, path)) return folders;
  for (let folder = dirname(path); !isSamePath(folder, root); folder = dirname(folder)) folders.push(folder);
  return folders;
}
