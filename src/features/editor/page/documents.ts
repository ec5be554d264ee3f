/**
 * The open documents: opening, showing, saving, moving and closing them. Views and other features follow the
 * signals; nothing here knows the editor component.
 */
import { type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { askUnsaved } from '../../dialogs/page/dialogs.tsx';
import { confirmWithRemember } from '../../dialogs/page/remembered.tsx';
import { report, showFailure, showStatus } from '../../status/page/status.ts';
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
  document.mtimeMs = file.mtimeMs ?? 0;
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
const moving = new Set<{ readonly path: string; readonly end: Promise<unknown> }>();

/**
 * Brings a document to disk; false when it did not get there. An untitled one asks for its file, and says by
 * itself why it was not saved.
 */
export function saveFileByPath(path: string): Promise<boolean> {
  const document = documentAt(path);
  return document ? saveDocument(document) : Promise.resolve(false);
}

/**
 * One save of a document follows another, so that the newest text is the one that stays. Before it replaces what
 * another program has written it asks; without `asks` it fails.
 */
export function saveDocument(document: OpenDocument, { asks = true } = {}): Promise<boolean> {
  document.problem = '';
  const save = (underWay.get(document) ?? Promise.resolve())
    .then(() => (document.isUntitled ? saveUntitled(document) : saveFile(document, asks)))
    .catch(() => false)
    .finally(() => underWay.get(document) === save && underWay.delete(document));
  underWay.set(document, save);
  return save;
}

/** Says that a document was not saved, and why; an untitled one has said so itself. */
export function showNotSaved(text: string, { isUntitled, problem }: OpenDocument): void {
  if (problem) showStatus(`${text}. ${problem}`, 8_000);
  else if (!isUntitled) showStatus(text);
}

async function saveFile(document: OpenDocument, asks: boolean): Promise<boolean> {
  for (const { path, end } of moving) if (isWithin(path, document.path)) await end;
  const write = async (mtimeMs: number) => {
    const snapshot = document.snapshot();
    const content = document.mark + snapshot.text;
    const answer = await desktopIDE.saveFile({ filePath: document.path, content, mtimeMs });
    if (answer.ok) {
      document.mtimeMs = answer.mtimeMs;
      document.markSaved(snapshot);
    }
    return answer;
  };
  let answer = await write(document.mtimeMs);
  if (!answer.ok && answer.changed && (await mayReplace(document, asks))) answer = await write(0);
  if (answer.ok) saved.tell(document);
  else document.problem = answer.message;
  return answer.ok;
}

/** Whether a save may go over a file that was written by someone else since the page read it. */
async function mayReplace(document: OpenDocument, asks: boolean): Promise<boolean> {
  const now = await desktopIDE.readFile(document.path);
  if (now.ok && [document.savedText, document.read()].includes(fileText(now.content).text)) return true;
  const question = `"${document.name}" has been changed by another program since you opened it. Replace it with your text?`;
  // typing may go on: no key of it may answer
  return asks && confirmWithRemember('File changed on disk', question, '', { allowRemember: false });
}

async function saveUntitled(document: OpenDocument): Promise<boolean> {
  const target = await pickTarget(document);
  if (!target) return false;
  const snapshot = document.snapshot();
  const answer = await writePicked(target, snapshot.text);
  if (!answer.ok) {
    showFailure(answer.message, 'Save failed');
    return false;
  }
  const replaced = documentAt(target);
  if (replaced) drop(replaced);
  document.saveAs(target);
  document.mtimeMs = answer.mtimeMs;
  document.markSaved(snapshot);
  // With no folder open, the folder of a new file becomes the open one.
  if (!folder.peek()) await adoptFolderOf(target);
  saved.tell(document);
  savedAs.tell(document);
  return true;
}

/** Where the person wants a document to go; empty when the question was called off. */
async function pickTarget(document: OpenDocument): Promise<string> {
  const defaultName = defaultUntitledSaveFileName(document.name);
  const answer = await desktopIDE.pickSaveFile({ defaultName, anywhere: !folder.peek() });
  if (!answer.ok && document.isUntitled) showStatus('Save cancelled');
  return report(answer, { failed: 'Save cancelled' }) ? (answer.filePath ?? '') : '';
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
  const path = await pickTarget(source);
  if (!path) return false;
  const snapshot = source.snapshot();
  const content = source.mark + snapshot.text;
  const answer = await writePicked(path, content);
  if (!answer.ok) {
    showFailure(answer.message, 'Save As failed');
    return false;
  }
  // into its own file, this is a save like any other
  const isSame = documentAt(path) === source;
  if (isSame) source.markSaved(snapshot);
  const document = isSame ? source : await openFileByPath(path, basename(path), { contentOverride: content });
  if (document) {
    document.mtimeMs = answer.mtimeMs;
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
    if (document.isUntitled) showStatus(`Save All stopped at ${document.name}`);
    else showNotSaved(`Save All stopped at ${document.name}`, document);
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
      showNotSaved('Save failed', document);
      return false;
    }
    drop(document);
    if (answer === 'discard') discarded.tell(document);
  } else drop(document);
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
  const running = run();
  const move = { path, end: running.catch(() => {}) };
  moving.add(move);
  try {
    return await running;
  } finally {
    moving.delete(move);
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
    const edits = document.edits.peek();
    const answer = await desktopIDE.readFile(document.path);
    if (answer.ok) {
      const { text, mark } = fileText(answer.content);
      // what is typed while the file is read stays; the next save asks
      if (document.edits.peek() === edits) document.takeFromDisk(text, mark);
    } else if (!document.isDirty) {
      const wasBeside = beside.peek() === document;
      drop(document);
      if (wasBeside && split.peek()) beside.value = active.peek();
    }
  }
}
