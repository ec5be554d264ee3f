/**
 * Keeps open files up with what other programs and other windows make of them: when the host tells of a change, and what
 * shows also whenever something else gets the focus, as not every system tells. Unsaved text stays, with what others have written
 * around it.
 */
import { effect } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { oneByOne } from '../../../in-turn.ts';
import { refreshTree, workspaceFiles } from '../../workspace/page/tree.ts';
import { dirname } from '../../workspace/paths.ts';
import {
  documentAt,
  documents,
  type OpenDocument,
  readFromDisk,
  reloadOpenEditorsAfterAiDiskChange,
  repointOpenTabsAfterRename,
  shownDocuments,
} from './documents.ts';
import { showOthers } from './saving.ts';

export function installFollowDisk(): void {
  const look = (some: readonly OpenDocument[]) => {
    for (const document of some) if (!document.isUntitled) void follow(document);
  };
  effect(() => look(shownDocuments.value));
  addEventListener('focus', () => look(shownDocuments.peek()), { capture: true });
  desktopIDE.onFilesChanged(({ folders }) => {
    // Also those behind: the agent works on their texts. A long one, mostly a log, is read once it shows.
    const isWanted = (document: OpenDocument) =>
      !isLong(document) || shownDocuments.peek().includes(document);
    look(documents.peek().filter((one) => folders.includes(dirname(one.path)) && isWanted(one)));
    const before = workspaceFiles.peek();
    void inTurn(() => followMoved(folders, before)).catch(() => {});
  });
}

const inTurn = oneByOne();
/** More are not looked through for one that has gone. */
const MOST_FILES = 500;

/**
 * A file that a command has moved keeps its tab: it stands where something has changed as well, as old as it was or, where git has
 * written it, under a new name, with its text. Of a folder that is new the system tells a moment later.
 */
async function followMoved(
  folders: readonly string[],
  before: readonly { readonly fullPath: string }[],
): Promise<void> {
  const isChanged = (path: string) => folders.includes(dirname(path));
  const timeOf = async (path: string) => {
    const time = await desktopIDE.getFileTime(path);
    return time.ok ? time.mtimeMs : undefined;
  };
  const mayBeGone = ({ isUntitled, hasLostFile, path }: OpenDocument) =>
    !isUntitled && (hasLostFile || isChanged(path));
  let old: ReadonlySet<string> | undefined;
  for (const document of documents.peek().filter(mayBeGone)) {
    const { path, base, mtimeMs } = document;
    if ((await timeOf(path)) !== 0) continue;
    document.hasLostFile = true;
    await refreshTree();
    const near = workspaceFiles.peek().filter(({ fullPath }) => isChanged(fullPath));
    old ??= new Set(before.map(({ fullPath }) => fullPath));
    for (const { fullPath } of near.slice(0, MOST_FILES)) {
      // An empty text is like any other.
      const isNew = document.savedText !== '' && !old.has(fullPath);
      if (documentAt(fullPath) || (!isNew && (await timeOf(fullPath)) !== mtimeMs)) continue;
      const found = await readFromDisk(fullPath);
      if (!('hash' in found) || found.hash !== base || document.path !== path) continue;
      repointOpenTabsAfterRename(path, fullPath);
      break;
    }
  }
}

/** What is being looked at, and whether it has changed meanwhile. */
const changedMeanwhile = new Map<OpenDocument, boolean>();
/** A large log that grows all the time is read once at a time, and leaves the page so many times as long for the rest. */
const REST = 9;
/** In ms: the machine may have been busy, or asleep, and nobody waits so long to see another branch. */
const LONGEST_REST = { short: 2000, long: 10_000 };
const isLong = ({ savedText }: OpenDocument): boolean => savedText.length > 2 ** 22;

async function follow(document: OpenDocument): Promise<void> {
  if (changedMeanwhile.has(document)) return void changedMeanwhile.set(document, true);
  changedMeanwhile.set(document, false);
  const begin = performance.now();
  await takeOver(document).catch(() => {});
  const longest = LONGEST_REST[isLong(document) ? 'long' : 'short'];
  const rest = Math.min(REST * (performance.now() - begin), longest);
  await new Promise((resolve) => setTimeout(resolve, rest));
  const isDue = changedMeanwhile.get(document);
  changedMeanwhile.delete(document);
  if (isDue) void follow(document);
}

async function takeOver(document: OpenDocument): Promise<void> {
  const { path } = document;
  const time = await desktopIDE.getFileTime(path);
  if (!time.ok || path !== document.path) return;
  document.hasLostFile = time.mtimeMs === 0;
  const isNew = time.mtimeMs !== 0 && time.mtimeMs !== document.mtimeMs;
  if (isNew && !document.isDirty) await reloadOpenEditorsAfterAiDiskChange([path]);
  else if (isNew && (await isWritten(path, time.mtimeMs))) await showOthers(document);
}

/** In ms. Of a file that is still being written only a part would come. */
const WRITTEN_AFTER = 200;

async function isWritten(path: string, mtimeMs: number): Promise<boolean> {
  await new Promise((resolve) => setTimeout(resolve, WRITTEN_AFTER));
  const now = await desktopIDE.getFileTime(path);
  return now.ok && now.mtimeMs === mtimeMs;
}
