/** A folder's tree as plain lists, depth-first and in the tree's own order. */
import { plainLetters } from '../../text.ts';
import type { WorkspaceTreeNode } from './channels.ts';

export type Tree = readonly WorkspaceTreeNode[];

const flat = new WeakMap<Tree, readonly WorkspaceTreeNode[]>();

/** Each folder stands before what is in it. */
export function flatten(nodes: Tree): readonly WorkspaceTreeNode[] {
  const known = flat.get(nodes);
  if (known) return known;
  const all: WorkspaceTreeNode[] = [];
  const add = (below: Tree) => {
    for (const node of below) {
      all.push(node);
      if (node.children) add(node.children);
    }
  };
  add(nodes);
  flat.set(nodes, all);
  return all;
}

export const flattenFileTree = (nodes: Tree = []): WorkspaceTreeNode[] =>
  flatten(nodes).filter((node) => !node.isDirectory);

export const flattenDirTree = (nodes: Tree): WorkspaceTreeNode[] =>
  flatten(nodes).filter((node) => node.isDirectory);

/** Folders that programs fill: what people wrote comes first in every list. */
export const BUILT: ReadonlySet<string> = new Set([
  'vendor',
  'dist',
  'build',
  '_site',
  '_book',
  '_build',
  'coverage',
  'tmp',
  'temp',
  'cache',
  'out',
  'target',
]);

const MAX_CANDIDATES = 80;

export interface FileSearch {
  /** Absolute path of the open folder. */
  readonly root: string;
  /** Part of a name or path, in any letter case. */
  readonly query: string;
  /** Paths of files opened lately, newest first; they lead while there is no query, and among those that it fits alike. */
  readonly recent?: readonly string[];
}

/** Of the folders that lead to a file. Below "src" such a name is a package of the person's own. */
function isBuiltIn(folders: readonly string[]): boolean {
  const first = folders.find((name) => name === 'src' || BUILT.has(name));
  return first !== undefined && first !== 'src';
}

/** The files that quick open and the composer offer. */
export function getQuickOpenCandidates(
  files: readonly WorkspaceTreeNode[],
  { root, query, recent = [] }: FileSearch,
): WorkspaceTreeNode[] {
  const wanted = plainLetters(query.trim());
  if (!wanted) {
    const isRecent = new Set(recent);
    const known = new Map(
      files.filter(({ fullPath }) => isRecent.has(fullPath)).map((file) => [file.fullPath, file]),
    );
    const first = recent.flatMap((path) => known.get(path) ?? []);
    const others = files
      .slice(0, MAX_CANDIDATES + first.length)
      .filter(({ fullPath }) => !known.has(fullPath));
    return [...first, ...others].slice(0, MAX_CANDIDATES);
  }
  // What stands in the folder's own path stands in every path: it tells no file from another.
  const folder = plainLetters(root);
  const start = folder.includes(wanted) ? folder.length : 0;
  const { paths, names, written, built } = lookupOf(files, folder);
  const found = new Set<WorkspaceTreeNode>();
  const take = (index: number) => found.size < MAX_CANDIDATES && found.add(files[index]!);
  const isWhole = (index: number) => names[index] === wanted;
  const isWholeButEnding = (index: number) => names[index]!.replace(/\.[^.]*$/, '') === wanted;
  const words = wanted.split(/\s+/);
  const uses = new Map(recent.map((path, at) => [path, at]));
  const lastUse = (index: number) => uses.get(files[index]!.fullPath) ?? recent.length;
  // Whoever names "cart" means what they wrote, whatever has been built of it.
  for (const { all, nearest } of [written, built]) {
    // Whoever types "index" or "read" mostly means the project's own, not one from deep within, and with "price" no test of it.
    const begun = nearest
      .filter((index) => names[index]!.startsWith(wanted))
      .sort((a, b) => lastUse(a) - lastUse(b));
    for (const index of [...begun.filter(isWhole), ...begun.filter(isWholeButEnding), ...begun]) {
      if (!take(index)) break;
    }
    for (const index of all) if (paths[index]!.includes(wanted, start) && !take(index)) break;
    if (words.length < 2) continue;
    const matches = all.filter((index) => words.every((word) => paths[index]!.includes(word, folder.length)));
    // One of them is mostly from its name.
    const named = matches.filter((index) => words.some((word) => names[index]!.includes(word)));
    for (const index of [...named, ...matches]) if (!take(index)) break;
  }
  return [...found];
}

/** For whoever leaves letters out: "explist" is "ExpenseList.tsx". The names that have the fewest others stand first. */
export function filesWithLetters(files: readonly WorkspaceTreeNode[], query: string): WorkspaceTreeNode[] {
  const letters = [...plainLetters(query.replace(/\s/g, ''))];
  const hasAll = (name: string) => {
    let at = 0;
    return letters.every((letter) => (at = name.indexOf(letter, at) + 1));
  };
  return files
    .filter(({ name }) => hasAll(plainLetters(name)))
    .sort((one, other) => one.name.length - other.name.length)
    .slice(0, MAX_CANDIDATES);
}

interface Lookup {
  readonly paths: readonly string[];
  readonly names: readonly string[];
  readonly written: Places;
  readonly built: Places;
}

/** Places in the list. */
interface Places {
  readonly all: readonly number[];
  /** The outermost files first. */
  readonly nearest: readonly number[];
}
const lookups = new WeakMap<readonly WorkspaceTreeNode[], Lookup>();

/** Made once for each list: it is asked for at every key. */
function lookupOf(files: readonly WorkspaceTreeNode[], root: string): Lookup {
  const known = lookups.get(files);
  if (known) return known;
  const paths = files.map(({ fullPath }) => plainLetters(fullPath));
  const folders = paths.map((path) => path.slice(root.length).split(/[\\/]/).slice(0, -1));
  const isBuilt = folders.map(isBuiltIn);
  const placesOf = (all: readonly number[]): Places => ({
    all,
    nearest: all.toSorted((a, b) => folders[a]!.length - folders[b]!.length),
  });
  const words = (at: number) => files[at]!.name.split(/[._]/).length;
  // "cart.go" before "cart_test.go": whoever types "car" mostly means no test of it.
  const places = [...files.keys()].sort((a, b) => words(a) - words(b));
  const lookup = {
    paths,
    names: files.map(({ name }) => plainLetters(name)),
    written: placesOf(places.filter((at) => !isBuilt[at])),
    built: placesOf(places.filter((at) => isBuilt[at])),
  };
  lookups.set(files, lookup);
  return lookup;
}
