/** A folder's tree as plain lists, depth-first and in the tree's own order. */
import { plainLetters } from '../../text.ts';
import type { WorkspaceTreeNode } from './channels.ts';
import { detectLanguage, isCode } from './language.ts';
import { basename } from './paths.ts';

export type Tree = readonly WorkspaceTreeNode[];

const flat = new WeakMap<Tree, readonly WorkspaceTreeNode[]>();

/** Each folder stands before what is in it. */
function flatten(nodes: Tree): readonly WorkspaceTreeNode[] {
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
  /** Path of the file at hand: of several with the same name one means the one beside it. */
  readonly at?: string | undefined;
}

/** Of the folders that lead to a file. Below "src" such a name is a package of the person's own. */
function isBuiltIn(folders: readonly string[]): boolean {
  const first = folders.find((name) => name === 'src' || BUILT.has(name));
  return first !== undefined && first !== 'src';
}

/** Programs and imports write "src/cart.js" and "./cart.js" on Windows, too. */
const comparable = (path: string): string => plainLetters(path).replaceAll('\\', '/');

/** The files that quick open and the composer offer. */
export function getQuickOpenCandidates(
  files: readonly WorkspaceTreeNode[],
  { root, query, recent = [], at = '' }: FileSearch,
): WorkspaceTreeNode[] {
  const wanted = comparable(query.trim()).replace(/^\.\//, '');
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
  const folder = comparable(root);
  const start = folder.includes(wanted) ? folder.length : 0;
  const words = wanted.split(/\s+/);
  const place = at.replace(/[^\\/]*$/, '');
  const isBeside = ({ name, fullPath }: WorkspaceTreeNode) => fullPath === place + name && fullPath !== at;
  const beside = new Map(files.filter(isBeside).map(({ name, fullPath }) => [name, fullPath]));
  const likely = recent.flatMap((path) => [beside.get(basename(path)) ?? path, path]);
  const order = [...new Set([...likely, ...beside.values()])];
  const uses = new Map(order.map((path, index) => [path, index]));
  const lastUse = ({ fullPath }: WorkspaceTreeNode) => uses.get(fullPath) ?? order.length;

  /** How far what was typed is from naming a file; undefined where it does not. */
  function distance({ name, path, isTest }: Place): number | undefined {
    const at = name.indexOf(wanted);
    if (at >= 0) {
      const isWhole = name === wanted || name.replace(/\.[^.]*$/, '') === wanted;
      const isWord = /[-_. ]/.test(name.charAt(at - 1));
      const far = isWhole ? 0 : at === 0 ? 1 : isWord ? 2 : 6;
      // Whoever types "price" means no test of it.
      return isTest && far < 6 ? far + 3 : far;
    }
    if (path.includes(wanted, start)) return 7;
    if (words.length < 2 || !words.every((word) => path.includes(word, folder.length))) return undefined;
    // One of them is mostly from its name.
    return words.some((word) => name.includes(word)) && !isTest ? 8 : 9;
  }

  const groups: WorkspaceTreeNode[][] = [];
  for (const place of placesOf(files, folder)) {
    const far = distance(place);
    // Whoever names "cart" means what they wrote, whatever has been built of it.
    if (far !== undefined) (groups[far + (place.isBuilt ? 10 : 0)] ??= []).push(place.file);
  }
  return groups.flatMap((group) => group.sort((a, b) => lastUse(a) - lastUse(b))).slice(0, MAX_CANDIDATES);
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

interface Place {
  readonly file: WorkspaceTreeNode;
  /** Both in plain letters. */
  readonly name: string;
  readonly path: string;
  readonly isBuilt: boolean;
  readonly isTest: boolean;
}
const known = new WeakMap<readonly WorkspaceTreeNode[], readonly Place[]>();

const TEST = /(?:^|[^a-z])(?:tests?|spec)(?:[^a-z]|$)/;
const STYLE = /^(?:css|scss|less)$/;

/** Code first, and of that what lies near: made once for each list, as it is asked for at every key. */
function placesOf(files: readonly WorkspaceTreeNode[], root: string): readonly Place[] {
  const before = known.get(files);
  if (before) return before;
  const places = files
    .map((file) => {
      const path = comparable(file.fullPath);
      const inside = path.slice(root.length);
      const folders = inside.split('/').slice(0, -1);
      const isProgram = isCode(file.name) && !STYLE.test(detectLanguage(file.name));
      const name = plainLetters(file.name);
      const place = { file, name, path, isBuilt: isBuiltIn(folders), isTest: TEST.test(inside) };
      return { place, order: [place.isTest, !isProgram, folders.length, name.length].map(Number) };
    })
    .sort(({ order: a }, { order: b }) => a.map((one, at) => one - b[at]!).find(Boolean) ?? 0)
    .map(({ place }) => place);
  known.set(files, places);
  return places;
}
