/**
 * The tree of the open folder as the host last listed it, and which of its folders are open. The first level
 * is asked for by itself, so that it shows at once however much lies below it.
 */
import { computed, effect, type ReadonlySignal, signal, untracked } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { sanitizeUserFacingMessage } from '../../messages/messages.ts';
import { showFailure, showStatus } from '../../status/page/status.ts';
import {
  foldersAbove,
  isSameTree,
  type Tree,
  visibleRows,
  withEntries,
  withEntry,
  withoutEntry,
  withRenamedEntry,
} from '../listing.ts';
import { isWithin, movedPath } from '../paths.ts';
import { folder } from './folder.ts';

const tree = signal<Tree | undefined>(undefined);
const open = signal<ReadonlySet<string>>(new Set());
const version = signal(0);
const problem = signal('');

/** Undefined until the open folder is listed. */
export const latestTree: ReadonlySignal<Tree | undefined> = tree;
/** Paths of the open folders, the root's own among them. */
export const expandedDirs: ReadonlySignal<ReadonlySet<string>> = open;
/** Grows with each new listing of the whole tree: what is derived from the files is out of date. */
export const treeVersion: ReadonlySignal<number> = version;
/** Why the tree could not be listed, in lines to read; empty when it could. */
export const treeProblem: ReadonlySignal<string> = problem;

export const rootIsOpen = computed(() => open.value.has(folder.value));
export const shownRows = computed(() =>
  rootIsOpen.value && !problem.value ? visibleRows(tree.value ?? [], open.value) : [],
);

/** Listings started so far: the newest one wins, in whatever order the answers come. */
let lastRefresh = 0;

/**
 * Lists the open folder again. The tree on screen stays until the new one is there. `isRoutine`: nobody knows
 * of a change, so files that are all where they were count as unchanged.
 */
export async function refreshTree({ isRoutine = false } = {}): Promise<void> {
  const root = folder.peek();
  const refresh = ++lastRefresh;
  const isCurrent = () => refresh === lastRefresh && folder.peek() === root;
  if (!root) return;
  try {
    if (!tree.peek()) {
      const first = await desktopIDE.listFolder(root);
      if (!isCurrent()) return;
      if (first.ok) tree.value = first.entries;
    }
    const answer = await desktopIDE.listFolderTree(root);
    if (!isCurrent()) return;
    if (!answer.ok) {
      const reason = sanitizeUserFacingMessage(answer.message, { fallback: 'Tree load failed' });
      problem.value = `Unable to open folder tree\n${reason}`;
      return showFailure(reason);
    }
    problem.value = '';
    const isSame = isSameTree(tree.peek(), answer.tree);
    if (!isSame) tree.value = answer.tree;
    if (!isSame || !isRoutine) version.value++;
    if (answer.tree.length === 0 && !isRoutine) showStatus('Opened folder has no visible files');
  } catch (error) {
    if (!isCurrent()) return;
    problem.value = `Explorer error: ${(error instanceof Error && error.message) || 'Unknown error'}`;
    showStatus(problem.peek());
  }
}

/** How far the tree is scrolled, in px. */
export const scrollTop = signal(0);

/** Each folder starts with its root open and all else closed; a reloaded page shows it as it was. */
export function followFolder(): void {
  effect(() => {
    const root = folder.value;
    untracked(() => {
      const before = takeView(root);
      tree.value = undefined;
      problem.value = '';
      open.value = new Set(before?.open ?? (root ? [root] : []));
      scrollTop.value = before?.scrollTop ?? 0;
      void refreshTree();
    });
  });
  window.addEventListener('pagehide', () => {
    const view: View = { folder: folder.peek(), open: [...open.peek()], scrollTop: scrollTop.peek() };
    sessionStorage.setItem(VIEW, JSON.stringify(view));
  });
}

const VIEW = 'kuv_ide_explorer_view';

interface View {
  readonly folder: string;
  readonly open: readonly string[];
  readonly scrollTop: number;
}

function takeView(root: string): View | undefined {
  const view: View | null = JSON.parse(sessionStorage.getItem(VIEW) ?? 'null');
  if (!root || view?.folder !== root) return undefined;
  sessionStorage.removeItem(VIEW);
  return view;
}

export function toggleFolder(path: string): void {
  const next = new Set(open.peek());
  if (!next.delete(path)) next.add(path);
  open.value = next;
}

/** Opens the folders on the way to an entry. */
export function revealInTree(path: string): void {
  const folders = foldersAbove(folder.peek(), path);
  if (!folders.every((above) => open.peek().has(above))) open.value = new Set([...open.peek(), ...folders]);
}

/** What is in a folder that is opened before the whole tree has arrived. */
export async function listEarly(path: string): Promise<void> {
  const root = folder.peek();
  const answer = await desktopIDE.listFolder(path);
  if (answer.ok && folder.peek() === root) patch((known) => withEntries(known, root, path, answer.entries));
}

/** Changes the tree at once after the page changed the disk; false when it must be listed again instead. */
function patch(change: (tree: Tree, root: string) => Tree | undefined): boolean {
  const changed = tree.peek() && change(tree.peek()!, folder.peek());
  if (changed) tree.value = changed;
  return changed !== undefined;
}

export function applyLocalTreeCreate(path: string, isDirectory: boolean): boolean {
  return patch((known, root) => withEntry(known, root, path, isDirectory));
}

export function applyLocalTreeDelete(path: string): boolean {
  open.value = new Set([...open.peek()].filter((folder) => !isWithin(path, folder)));
  return patch((known, root) => withoutEntry(known, root, path));
}

export function applyLocalTreeRename(from: string, to: string): boolean {
  open.value = new Set([...open.peek()].map((folder) => movedPath(folder, from, to)));
  return patch((known, root) => withRenamedEntry(known, root, from, to));
}
