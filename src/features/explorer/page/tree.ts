/**
 * What the explorer knows of the open folder: what is in each folder that was opened, and which are open now. The host
 * tells where something came or went; those folders are listed again, and nothing else.
 */
import { computed, effect, signal, untracked } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { createList } from '../../../ui/list.ts';
import { sanitizeUserFacingMessage } from '../../messages/messages.ts';
import { showFailure, showStatus } from '../../status/page/status.ts';
import type { FolderEntry } from '../../workspace/channels.ts';
import { folder } from '../../workspace/page/folder.ts';
import { dirname, isSamePath, isWithin, movedPath, relativePath } from '../../workspace/paths.ts';
import { foldersAbove, inOrder, type Listings, visibleRows } from '../rows.ts';

const listings = signal<Listings>(new Map());
/** Paths of the open folders, the root's own among them. */
const expandedDirs = signal<ReadonlySet<string>>(new Set());

/** Why the open folder cannot be listed, in lines to read; empty when it can. */
export const treeProblem = signal('');
export const rootIsOpen = computed(() => expandedDirs.value.has(folder.value));
export const rootIsListed = computed(() => listings.value.has(folder.value));

export const rows = createList({
  id: 'fileList',
  rows: () => (treeProblem.value ? [] : visibleRows(folder.value, listings.value, expandedDirs.value)),
  keyOf: ({ fullPath }) => fullPath,
});

let questions = 0;
/** Which question each listing answers, 0 before the first answer: one that comes late changes nothing. */
const answered = new Map<string, number>();

/** Lists folders, and with them what is open below and not known yet: all of it shows at once. */
async function list(folders: readonly string[]): Promise<void> {
  const root = folder.peek();
  const question = ++questions;
  const found = new Map<string, readonly FolderEntry[] | undefined>();
  const isWanted = ({ isDirectory, fullPath }: FolderEntry) =>
    isDirectory && expandedDirs.peek().has(fullPath) && !listings.peek().has(fullPath);

  const ask = async (path: string): Promise<string[]> => {
    answered.set(path, answered.get(path) ?? 0);
    const answer = await desktopIDE.listFolder(path);
    if (folder.peek() !== root) return [];
    if (!answer.ok) {
      const reason = sanitizeUserFacingMessage(answer.message, { fallback: 'This folder cannot be listed' });
      if (path === root) treeProblem.value = `Unable to open folder tree\n${reason}`;
      // Another folder that has gone goes with its row.
      if (path === root || !answer.missing) showFailure(reason);
    } else if (path === root) treeProblem.value = '';
    const entries = inOrder(answer.entries ?? []);
    found.set(path, answer.missing ? undefined : entries);
    return entries.filter(isWanted).map(({ fullPath }) => fullPath);
  };

  try {
    for (let level = folders; level.length; ) level = (await Promise.all(level.map(ask))).flat();
  } catch (error) {
    treeProblem.value = `Explorer error: ${(error instanceof Error && error.message) || 'Unknown error'}`;
    return showStatus(treeProblem.peek());
  }
  if (folder.peek() !== root) return;
  const next = new Map(listings.peek());
  for (const [path, entries] of found) {
    if (answered.get(path)! > question) continue;
    answered.set(path, question);
    if (entries) next.set(path, entries);
    else next.delete(path);
  }
  listings.value = next;
}

desktopIDE.onFilesChanged(({ root, listings: changed }) => {
  const known = changed.filter((path) => answered.has(path));
  if (root === folder.peek() && known.length) void list(known);
});

/** Lists what is on screen again, and has the host look through all the rest. */
export async function refresh(): Promise<void> {
  desktopIDE.lookForChanges({ everywhere: true });
  if (folder.peek()) await list([...new Set([folder.peek(), ...listings.peek().keys()])]);
  tellIfEmpty();
}

function tellIfEmpty(): void {
  if (listings.peek().get(folder.peek())?.length === 0) showStatus('Opened folder has no visible files');
}

/** Each folder starts with its root open and all else closed; a reloaded page shows it as it was. */
export function followFolder(): void {
  effect(() => {
    const root = folder.value;
    untracked(() => {
      const before = takeView(root);
      answered.clear();
      listings.value = new Map();
      treeProblem.value = '';
      expandedDirs.value = new Set(before?.open ?? (root ? [root] : []));
      // Else the row in the same place would be the current one, and Enter would open that.
      rows.go(-1);
      rows.scrollTop.value = before?.scrollTop ?? 0;
      if (root) void list([root]).then(tellIfEmpty);
    });
  });
  window.addEventListener('pagehide', () => {
    const view: View = {
      folder: folder.peek(),
      open: [...expandedDirs.peek()],
      scrollTop: rows.scrollTop.peek(),
    };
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

/** Set while a folder that was opened by hand is listed for the first time: its rows are not there yet. */
export let opening: Promise<void> | undefined;

export function toggleFolder(path: string): void {
  const next = new Set(expandedDirs.peek());
  if (!next.delete(path)) next.add(path);
  expandedDirs.value = next;
  if (!next.has(path) || listings.peek().has(path)) return;
  const listing = list([path]).finally(() => {
    if (opening === listing) opening = undefined;
  });
  opening = listing;
}

let lastRevealed = 0;

/** Opens the folders on the way to an entry and makes it the current row, unless another one was asked for meanwhile. */
export async function reveal(path: string): Promise<void> {
  const own = ++lastRevealed;
  const above = foldersAbove(folder.peek(), path);
  if (!above.every((one) => expandedDirs.peek().has(one))) {
    expandedDirs.value = new Set([...expandedDirs.peek(), ...above]);
  }
  const unknown = above.filter((one) => !listings.peek().has(one));
  if (unknown.length) await list(unknown);
  if (own === lastRevealed) rows.goTo(path);
}

/** Where a new entry beside or in this one belongs. */
export const folderOf = ({ isDirectory, fullPath }: FolderEntry): string =>
  isDirectory ? fullPath : dirname(fullPath);

/** The folder of the row that the person has chosen last. */
let chosen = '';

export function choose(entry: FolderEntry): void {
  chosen = folderOf(entry);
}

/** That folder as the beginning of a path, as long as the tree still stands there; empty for the open one. */
export function chosenPlace(): string {
  const root = folder.peek();
  if (isSamePath(root, chosen) || !isWithin(chosen, rows.current.peek()?.fullPath ?? '')) return '';
  return `${relativePath(root, chosen)}/`;
}

/** Whether an entry is known to be there; of folders that were never opened the host alone can tell. */
export const isListed = (path: string): boolean =>
  listings
    .peek()
    .get(dirname(path))
    ?.some(({ fullPath }) => isSamePath(fullPath, path)) ?? false;

/** The page has created or deleted an entry: its folder shows it before the host has told. */
export const listAround = (path: string): Promise<void> =>
  list(foldersAbove(folder.peek(), path).filter((one) => answered.has(one)));

/** The page has renamed or moved an entry; what was open in it stays open. */
export function followRename(from: string, to: string): Promise<void> {
  chosen = movedPath(chosen, from, to);
  expandedDirs.value = new Set([...expandedDirs.peek()].map((path) => movedPath(path, from, to)));
  return list([...new Set([dirname(from), dirname(to)])]);
}
