/**
 * The open documents: opening, showing, saving, moving and closing them. Views and other features follow the
 * signals; nothing here knows the editor component.
 */
import { type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { askUnsaved } from '../../dialogs/page/dialogs.tsx';
import { showFailure, showStatus } from '../../status/page/status.ts';
import { adoptFolderOf } from '../../workspace/page/adopt.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename, isSamePath, isWithin, movedPath } from '../../workspace/paths.ts';
import { defaultUntitledSaveFileName, fileText } from '../file-text.ts';
import { OpenDocument } from './document.ts';

export type { OpenDocument } from './document.ts';

export type Pane = 'primary' | 'secondary';

const tabs = signal<readonly OpenDocument[]>([]);
const active = signal<OpenDocument | undefined>(undefined);
const beside = signal<OpenDocument | undefined>(undefined);
const split = signal(false);

/** In the order of their tabs. */
export const documents: ReadonlySignal<readonly OpenDocument[]> = tabs;
/** The document in the primary pane. */
export const activeDocument: ReadonlySignal<OpenDocument | undefined> = active;
/** The document in the split pane; undefined also while there is no split pane. */
export const splitDocument: ReadonlySignal<OpenDocument | undefined> = beside;
export const isSplit: ReadonlySignal<boolean> = split;

/** The open document of a file, by whatever spelling of its path. */
export function documentAt(path: string): OpenDocument | undefined {
  const all = tabs.value;
  return (
    all.find((document) => document.path === path) ??
    all.find((document) => isSamePath(document.path, path) || isSamePath(document.realPath, path))
  );
}

/** The open documents at or below a path. */
export const documentsUnder = (path: string): OpenDocument[] =>
  tabs.value.filter((document) => !document.isUntitled && isWithin(path, document.path));

/**
 * The text of a file as the user sees it: that of its open tab, unsaved edits included, else what is on disk.
 * Undefined when it cannot be read as text; cut after `limit` characters.
 */
export async function textOf(path: string, limit = Number.POSITIVE_INFINITY): Promise<string | undefined> {
  const open = documentAt(path);
  if (open) return open.read().slice(0, limit);
  const answer = await desktopIDE.readFile(path);
  return answer.ok ? fileText(answer.content).text.slice(0, limit) : undefined;
}

// ---- what happened, for those who act on it

type Listener<T> = (event: T) => void;
function occasion<T>() {
  const listeners = new Set<Listener<T>>();
  return {
    on(listener: Listener<T>): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    tell(event: T): void {
      for (const listener of listeners) listener(event);
    },
  };
}

const edited = occasion<OpenDocument>();
const saved = occasion<OpenDocument>();
const savedAs = occasion<OpenDocument>();
const opened = occasion<OpenDocument>();
const discarded = occasion<OpenDocument>();
const moved = occasion<{ readonly from: string; readonly to: string }>();
/** The user, or something in the user's name, changed a document's text. */
export const onEdited = edited.on;
/** A document has reached the disk. */
export const onSaved = saved.on;
/** A document was written to a file that the user picked for it: the folder may hold a new file. */
export const onSavedAs = savedAs.on;
/** A file was opened, or its open tab was asked for again. */
export const onOpened = opened.on;
/** The user closed a document and let its unsaved changes go. */
export const onDiscarded = discarded.on;
/** The user renamed a file or a folder, open or not. */
export const onMoved = moved.on;

// ---- opening

export interface OpenOptions {
  /** Text that was just written to the file: shown without reading it, and undone in one step. */
  readonly contentOverride?: string;
  /** Read the file again although it is open. */
  readonly forceReload?: boolean;
  /** Never offer to recover a draft. */
  readonly skipDraftRestore?: boolean;
}

/** Gives the text of a newer draft that the user wants back; set by the drafts. */
type Recover = (file: {
  path: string;
  requestedPath: string;
  text: string;
  mtimeMs: number;
}) => Promise<string | undefined>;
let recoverDraft: Recover = async () => undefined;
export const offerDraftsWith = (recover: Recover): void => {
  recoverDraft = recover;
};

/** Shows a file in the primary pane, in the tab it has or in a new one. */
export async function openFileByPath(
  path: string,
  displayName?: string,
  options: OpenOptions = {},
): Promise<OpenDocument | undefined> {
  const requested = path.trim();
  if (!requested) return undefined;
  const { contentOverride, forceReload } = options;
  const there = documentAt(requested);
  if (there && contentOverride === undefined && !forceReload) return present(there);

  const file = contentOverride === undefined ? await readFromDisk(requested) : { content: contentOverride };
  if (!file) return undefined;
  const realPath = file.resolvedPath?.trim() || requested;
  // a file that a link leads out of the folder keeps the path by which the folder knows it
  const key = isWithin(folder.peek(), realPath) ? realPath : requested;
  const { text, mark } = fileText(file.content);

  const open = documentAt(realPath);
  if (open) {
    // the file turned out to be open under another spelling: its unsaved edits stay
    if (contentOverride !== undefined || forceReload) open.takeFromDisk(text, mark || open.mark);
    return present(open);
  }
  const draft =
    contentOverride === undefined && !options.skipDraftRestore && file.mtimeMs
      ? await recoverDraft({ path: realPath, requestedPath: requested, text, mtimeMs: file.mtimeMs })
      : undefined;
  const meanwhile = documentAt(realPath);
  if (meanwhile) return present(meanwhile);
  const document = new OpenDocument(key, text, displayName || basename(key), edited.tell);
  document.realPath = realPath;
  document.mark = mark;
  if (draft !== undefined) document.replace(fileText(draft).text);
  tabs.value = [...tabs.peek(), document];
  return present(document);
}

interface FileOnDisk {
  readonly content: string;
  readonly resolvedPath?: string;
  readonly mtimeMs?: number;
}

async function readFromDisk(path: string): Promise<FileOnDisk | undefined> {
  const answer = await desktopIDE.readFile(path);
  if (answer.ok) return answer;
  showFailure(answer.message, 'Read failed');
  return undefined;
}

function present(document: OpenDocument): OpenDocument {
  openTabInPane(document);
  showStatus(`Opened ${document.name}`);
  opened.tell(document);
  return document;
}

let untitledCounter = 1;

export function createUntitledFileTab(text = ''): OpenDocument {
  const number = untitledCounter++;
  const document = new OpenDocument(`untitled://${number}`, text, `Untitled-${number}`, edited.tell);
  tabs.value = [...tabs.peek(), document];
  openTabInPane(document);
  showStatus(`Created ${document.name}`);
  return document;
}

// ---- showing

/** Without a split pane, everything shows in the primary one. */
export function openTabInPane(document: OpenDocument, pane: Pane = 'primary'): void {
  if (!tabs.peek().includes(document)) return;
  if (pane === 'secondary' && split.peek()) {
    beside.value = document;
    showStatus(`Opened in split: ${document.name}`);
  } else active.value = document;
}

export function setSplitMode(on: boolean): void {
  if (on && !active.peek()) {
    showStatus('Open a file tab first to use Split Editor');
    return;
  }
  split.value = on;
  beside.value = on ? (beside.peek() ?? active.peek()) : undefined;
}

/** Puts a tab where another one stands. */
export function moveTab(document: OpenDocument, to: OpenDocument): void {
  const place = tabs.peek().indexOf(to);
  if (document === to || place < 0 || !tabs.peek().includes(document)) return;
  const others = tabs.peek().filter((other) => other !== document);
  tabs.value = others.toSpliced(place, 0, document);
}

// ---- saving

const underWay = new Map<OpenDocument, Promise<boolean>>();
const moving = new Map<string, Promise<unknown>>();

/**
 * Brings a document to disk; false when it did not get there. An untitled one asks for its file, and says by
 * itself why it was not saved.
 */
export function saveFileByPath(path: string): Promise<boolean> {
  const document = documentAt(path);
  return document ? saveDocument(document) : Promise.resolve(false);
}

/** One save of a document follows another, so that the newest text is the one that stays. */
export function saveDocument(document: OpenDocument): Promise<boolean> {
  const save = (underWay.get(document) ?? Promise.resolve())
    .then(() => (document.isUntitled ? saveUntitled(document) : saveFile(document)))
    .catch(() => false)
    .finally(() => underWay.get(document) === save && underWay.delete(document));
  underWay.set(document, save);
  return save;
}

async function saveFile(document: OpenDocument): Promise<boolean> {
  for (const [path, move] of moving) if (isWithin(path, document.path)) await move;
  const snapshot = document.snapshot();
  const answer = await desktopIDE.saveFile({
    filePath: document.path,
    content: document.mark + snapshot.text,
  });
  if (!answer.ok) return false;
  document.markSaved(snapshot);
  saved.tell(document);
  return true;
}

async function saveUntitled(document: OpenDocument): Promise<boolean> {
  const target = await pickTarget(document);
  if (!target.picked) showStatus('Save cancelled');
  if (!target.path) return false;
  const snapshot = document.snapshot();
  const answer = await writePicked(target.path, snapshot.text);
  if (!answer.ok) {
    showFailure(answer.message, 'Save failed');
    return false;
  }
  const replaced = documentAt(target.path);
  if (replaced && replaced !== document) drop(replaced);
  document.saveAs(target.path);
  document.markSaved(snapshot);
  // With no folder open, the folder of a new file becomes the open one.
  if (!folder.peek()) await adoptFolderOf(target.path);
  saved.tell(document);
  savedAs.tell(document);
  return true;
}

async function pickTarget(document: OpenDocument): Promise<{ picked: boolean; path: string }> {
  const answer = await desktopIDE.pickSaveFile({ defaultName: defaultUntitledSaveFileName(document.name) });
  return { picked: answer.ok, path: (answer.ok && answer.filePath) || '' };
}

const writePicked = (filePath: string, content: string) =>
  desktopIDE.saveFile({ filePath, content, allowOutsideWorkspace: true });

/** Writes the active document into another file and opens that; the document it came from stays as it is. */
export async function saveCurrentFileAs(): Promise<boolean> {
  const source = active.peek();
  if (!source) {
    showStatus('No active file');
    return false;
  }
  const { path } = await pickTarget(source);
  if (!path) return false;
  const content = source.mark + source.read();
  const answer = await writePicked(path, content);
  if (!answer.ok) {
    showFailure(answer.message, 'Save As failed');
    return false;
  }
  const document = await openFileByPath(path, basename(path), { contentOverride: content });
  if (document) {
    saved.tell(document);
    savedAs.tell(document);
  }
  showStatus('Saved As');
  return true;
}

export async function saveAllOpenFiles(): Promise<boolean> {
  const unsaved = tabs.peek().filter((document) => document.isDirty);
  if (!unsaved.length) showStatus('No unsaved files');
  for (const document of unsaved.sort((a, b) => a.id - b.id)) {
    if (await saveDocument(document)) continue;
    showStatus(`Save All stopped at ${document.name}`);
    return false;
  }
  if (unsaved.length) showStatus(`Saved ${unsaved.length} ${unsaved.length === 1 ? 'file' : 'files'}`);
  return true;
}

export function revertCurrentFileToSaved(): void {
  const document = active.peek();
  if (!document) return showStatus('No active file');
  if (!document.isDirty) return showStatus('File is already up to date');
  document.replace(document.savedText);
  showStatus('Reverted file');
}

// ---- closing

/** Closes a tab; a document with unsaved changes asks first. */
export async function closeTab(path: string): Promise<void> {
  const document = documentAt(path);
  if (document) await closeDocument(document);
}

/** True when it is closed. */
export async function closeDocument(document: OpenDocument): Promise<boolean> {
  if (document.isDirty) {
    const answer = await askUnsaved(document.name);
    if (answer === 'cancel') return false;
    if (answer === 'save' && !(await saveDocument(document))) {
      if (!document.isUntitled) showStatus('Save failed');
      return false;
    }
    if (answer === 'discard') discarded.tell(document);
  }
  drop(document);
  return true;
}

/** Takes documents out of the tabs without a question. */
function drop(...gone: OpenDocument[]): void {
  const left = tabs.peek().filter((document) => !gone.includes(document));
  tabs.value = left;
  if (active.peek() && gone.includes(active.peek() as OpenDocument)) active.value = left.at(-1);
  if (beside.peek() && gone.includes(beside.peek() as OpenDocument)) beside.value = undefined;
  for (const document of gone) document.dispose();
}

/** Closes the files of a folder that is being left; untitled documents and files of the new one stay. */
export function closeFilesOutside(folderPath: string, { keepUnsaved = false } = {}): void {
  const stays = (document: OpenDocument) =>
    document.isUntitled || isWithin(folderPath, document.path) || (keepUnsaved && document.isDirty);
  drop(...tabs.peek().filter((document) => !stays(document)));
}

// ---- when files change under the editor

/**
 * Runs what moves or deletes a file or folder, with no save of a document in it meanwhile: a save that
 * arrived late would bring the old file back. A rename calls `repointOpenTabsAfterRename` inside `run`.
 */
export async function withoutSaving<T>(path: string, run: () => Promise<T>): Promise<T> {
  await Promise.allSettled(documentsUnder(path).map((document) => underWay.get(document)));
  const move = run();
  moving.set(
    path,
    move.catch(() => {}),
  );
  try {
    return await move;
  } finally {
    moving.delete(path);
  }
}

/** Open documents follow their file, or the folder above it, to its new name. */
export function repointOpenTabsAfterRename(oldPath: string, newPath: string): void {
  const [from, to] = [oldPath.trim(), newPath.trim()];
  if (!from || !to || from === to) return;
  for (const document of documentsUnder(from)) {
    document.moveTo(movedPath(document.path, from, to));
    if (document.isDirty) edited.tell(document);
  }
  moved.tell({ from, to });
}

/**
 * Brings open documents in line with files that the agent has changed; undo brings their earlier text back.
 * Where the file has gone its tab closes, unless the tab holds the only copy of unsaved text.
 */
export async function reloadOpenEditorsAfterAiDiskChange(paths: readonly string[]): Promise<void> {
  for (const document of new Set(paths.map(documentAt))) {
    if (!document || document.isUntitled) continue;
    const answer = await desktopIDE.readFile(document.path);
    if (answer.ok) {
      const { text, mark } = fileText(answer.content);
      document.takeFromDisk(text, mark);
    } else if (!document.isDirty) {
      const wasBeside = beside.peek() === document;
      drop(document);
      if (wasBeside && split.peek()) beside.value = active.peek();
    }
  }
}
