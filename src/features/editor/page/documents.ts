/**
 * The open documents: opening, showing, saving, moving and closing them. Views and other features follow the
 * signals; nothing here knows the editor component.
 */
import { computed, type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE, hasDesktop } from '../../../bridge/page/bridge.ts';
import { counted } from '../../../text.ts';
import { askUnsaved } from '../../dialogs/page/dialogs.tsx';
import { report, showFailure, showStatus } from '../../status/page/status.ts';
import { adoptFolderOf } from '../../workspace/page/adopt.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename, dirname, isSamePath, isWithin, movedPath, relativePath } from '../../workspace/paths.ts';
import type { DraftSnapshot, EditorDraftEntry } from '../drafts.ts';
import { defaultUntitledSaveFileName, fileText } from '../file-text.ts';
import { type FileOnDisk, OpenDocument } from './document.ts';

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

const lastPane = signal<Pane>('primary');
/** The keyboard has come to a pane, or to what stands in its place. */
export const workIn = (pane: Pane): void => {
  lastPane.value = pane;
};
/** The pane that the user works in: it stays so while the keyboard is in the explorer or in the AI column. */
export const focusedPane = (): Pane => (split.peek() ? lastPane.peek() : 'primary');
/** The document that the user works on. */
export const currentDocument: ReadonlySignal<OpenDocument | undefined> = computed(
  () => (split.value && lastPane.value === 'secondary' && beside.value) || active.value,
);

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
 * The text of a file as the user sees it: what was typed and not yet saved, here or in another window, else what is
 * on disk. Undefined when it cannot be read as text; cut after `limit` characters.
 */
export async function textOf(path: string, limit = Number.POSITIVE_INFINITY): Promise<string | undefined> {
  const open = documentAt(path);
  if (open) return open.read().slice(0, limit);
  const draft = await unsavedElsewhere(path);
  if (draft) return draft.value.slice(0, limit);
  const file = await readFromDisk(path);
  return 'hash' in file ? file.text.slice(0, limit) : undefined;
}

/** The files at or below a path that hold text which nobody has saved, here or in another window. */
export async function unsavedUnder(path: string): Promise<string[]> {
  const open = () => documentsUnder(path).flatMap((document) => (document.isDirty ? document.path : []));
  // a save may end meanwhile, and typing may begin
  const before = open();
  const elsewhere = Object.keys(await unsavedTexts({ path, below: true }));
  return [...new Set([...before, ...open(), ...elsewhere])];
}

/** What was typed into a file that is not open here, and never saved. */
export const unsavedElsewhere = async (path: string): Promise<EditorDraftEntry | undefined> =>
  Object.values(await unsavedTexts({ path }))[0];

async function unsavedTexts(where: { path: string; below?: boolean }): Promise<DraftSnapshot> {
  await drafts.areThere();
  const answer = await desktopIDE.getUnsavedTexts(where);
  return answer.ok ? answer.drafts : {};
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
const shown = occasion<OpenDocument>();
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
/** Somebody wants to see a document, perhaps the one that is on show already. */
export const onShown = shown.on;
/** The user closed a document and let its unsaved changes go. */
export const onDiscarded = discarded.on;
/** The user renamed a file or a folder, open or not. */
export const onMoved = moved.on;

// ---- opening

export interface OpenOptions {
  /** What was just written to the file: shown without reading it, and undone in one step. */
  readonly written?: FileOnDisk;
  readonly pane?: Pane;
}

interface Drafts {
  /** Ends when the host knows of all of them. */
  areThere(): Promise<void>;
  /** Hands over what was typed into a file and never saved. */
  take(path: string): Promise<EditorDraftEntry | undefined>;
}

let drafts: Drafts = { areThere: async () => {}, take: async () => undefined };
export const takeDraftsWith = (given: Drafts): void => {
  drafts = given;
};

/** Shows a file, in the primary pane unless told otherwise, in the tab it has or in a new one, with what was typed into it last. */
export async function openFileByPath(
  path: string,
  displayName?: string,
  { written, pane }: OpenOptions = {},
): Promise<OpenDocument | undefined> {
  if (!path) return undefined;
  const there = documentAt(path);
  if (there && !written) return present(there, pane);
  const file = written ?? (await readFromDisk(path));
  await drafts.areThere();
  const draft = written ? undefined : await drafts.take(path);
  if (!('hash' in file) && !draft) {
    showFailure(file.message, 'Read failed');
    return undefined;
  }
  const document = addDocument(path, file, draft, displayName);
  if (written) document.takeFromDisk(written);
  return present(document, pane);
}

/** Brings an unsaved text back as a tab behind the others. */
export async function openDraft(path: string, draft: EditorDraftEntry): Promise<OpenDocument> {
  return documentAt(path) ?? addDocument(path, await readFromDisk(path), draft);
}

interface NoFile {
  readonly message: string;
  readonly isMissing: boolean;
}

type FileNow = FileOnDisk & { readonly realPath?: string };

async function readFromDisk(path: string): Promise<FileNow | NoFile> {
  const answer = await desktopIDE.readFile(path);
  if (!answer.ok) return { message: answer.message, isMissing: answer.missing === true };
  const { content, hash, mtimeMs, resolvedPath } = answer;
  return { ...fileText(content), hash, mtimeMs, realPath: resolvedPath };
}

function addDocument(
  requested: string,
  file: FileNow | NoFile,
  draft: EditorDraftEntry | undefined,
  displayName = '',
): OpenDocument {
  const found = 'hash' in file ? file : undefined;
  const realPath = found?.realPath || requested;
  // the file turned out to be open under another spelling: its unsaved edits stay
  const open = documentAt(realPath);
  if (open) return open;
  // a file that a link leads out of the folder keeps the path by which the folder knows it
  const key = isWithin(folder.peek(), realPath) ? realPath : requested;
  const document = new OpenDocument(key, found?.text ?? '', displayName || basename(key), edited.tell);
  document.realPath = realPath;
  document.mark = found?.mark ?? (draft?.encoding ? '\uFEFF' : '');
  if (found) document.markSaved(document.snapshot(), found);
  if (draft) takeUp(document, draft, file);
  tabs.value = [...tabs.peek(), document];
  return document;
}

/** While the file reads as it did when the draft was begun, the draft is simply the newer text. */
function takeUp(document: OpenDocument, draft: EditorDraftEntry, file: FileNow | NoFile): void {
  document.eol ||= draft.eol ?? '';
  document.replace(draft.value);
  // the host has it
  document.takeChanges();
  document.hasLostFile = 'isMissing' in file && file.isMissing;
  if (!document.isDirty || ('hash' in file && file.hash === draft.base)) return;
  document.base = draft.base ?? 'unknown';
  document.rival = 'hash' in file ? file : undefined;
}

function present(document: OpenDocument, pane?: Pane): OpenDocument {
  openTabInPane(document, pane);
  showStatus(`Opened ${document.name}`);
  opened.tell(document);
  return document;
}

let untitledCounter = 1;

export function createUntitledFileTab(): OpenDocument {
  const document = addUntitled('');
  openTabInPane(document);
  showStatus(`Created ${document.name}`);
  return document;
}

/** Brings an untitled text back as a tab behind the others. */
export function addUntitled(text: string, name = ''): OpenDocument {
  const number = untitledCounter++;
  const document = new OpenDocument(`untitled://${number}`, text, name || `Untitled-${number}`, edited.tell);
  tabs.value = [...tabs.peek(), document];
  if (text) edited.tell(document);
  return document;
}

// ---- showing

/** Without a split pane, everything shows in the primary one. */
export function openTabInPane(document: OpenDocument, pane: Pane = 'primary'): void {
  if (!tabs.peek().includes(document)) return;
  shown.tell(document);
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
  workIn('primary');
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
 * One save of a document follows another, so that the newest text is the one that stays. It never replaces what
 * another program has written: both texts then show side by side, and the person chooses.
 */
export function saveDocument(document: OpenDocument): Promise<boolean> {
  document.problem = '';
  const save = (underWay.get(document) ?? Promise.resolve())
    .then(() => (document.isUntitled ? saveUntitled(document) : saveFile(document)))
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

async function saveFile(document: OpenDocument): Promise<boolean> {
  for (const { path, end } of moving) if (isWithin(path, document.path)) await end;
  const write = async (base: string) => {
    const snapshot = document.snapshot();
    const content = document.mark + snapshot.text;
    const answer = await desktopIDE.saveFile({ filePath: document.path, content, base });
    if (answer.ok) document.markSaved(snapshot, answer);
    return answer;
  };
  let answer = await write(document.base);
  if (!answer.ok && answer.changed) {
    const now = await readFromDisk(document.path);
    if ('hash' in now) {
      const isSameText = now.text === document.savedText && !document.rival;
      if (isSameText) answer = await write(now.hash);
      else if (document.isDirty) document.rival = now;
      else {
        document.takeFromDisk(now);
        return true;
      }
    }
  }
  if (answer.ok) saved.tell(document);
  else document.problem = answer.message + (document.rival ? ' Choose which text stays.' : '');
  return answer.ok;
}

/** The person has chosen between their text and the one that stands in the file by now. */
export function chooseText(document: OpenDocument, choice: 'mine' | 'theirs'): void {
  const { rival } = document;
  if (!rival) return;
  if (choice === 'theirs') {
    document.takeFromDisk(rival);
    discarded.tell(document);
  } else {
    document.base = rival.hash;
    document.rival = undefined;
    edited.tell(document);
  }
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
  document.markSaved(snapshot, answer);
  // With no folder open, the folder of a new file becomes the open one.
  if (!folder.peek()) await adoptFolderOf(target);
  saved.tell(document);
  savedAs.tell(document);
  return true;
}

/** Where the person wants a document to go; empty when the question was called off. */
async function pickTarget(document: OpenDocument): Promise<string> {
  // A copy goes beside its file unless the person says otherwise.
  const isHere = !document.isUntitled && isWithin(folder.peek(), document.path);
  const beside = isHere ? `${relativePath(folder.peek(), dirname(document.path))}/` : '';
  const defaultName = beside + defaultUntitledSaveFileName(document.name);
  const answer = await desktopIDE.pickSaveFile({ defaultName, anywhere: !folder.peek() });
  if (!answer.ok && document.isUntitled) showStatus('Save cancelled');
  const path = report(answer, { failed: 'Save cancelled' }) ? (answer.filePath ?? '') : '';
  const there = documentAt(path);
  if (!there?.isDirty || there === document) return path;
  showStatus(`"${there.name}" is open with unsaved changes. Save or close it first.`, 8_000);
  return '';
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
  if (isSame) source.markSaved(snapshot, answer);
  const written = { text: snapshot.text, mark: source.mark, hash: answer.hash, mtimeMs: answer.mtimeMs };
  const document = isSame ? source : await openFileByPath(path, basename(path), { written });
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
    if (document.isUntitled) showStatus(`Save All stopped at ${document.name}`);
    else showNotSaved(`Save All stopped at ${document.name}`, document);
    return false;
  }
  if (unsaved.length) showStatus(`Saved ${counted(unsaved.length, 'file')}`);
  return true;
}

/**
 * Brings what was typed into the files below a path to disk, where a program is about to read them. False when
 * something stays behind; says so.
 */
export async function saveForProgram(path: string): Promise<boolean> {
  for (const document of documentsUnder(path).filter(({ isDirty }) => isDirty)) {
    if (await saveDocument(document)) continue;
    showNotSaved(`Not started: ${document.name} could not be saved`, document);
    return false;
  }
  return true;
}

export function revertCurrentFileToSaved(): void {
  const document = active.peek();
  if (!document) return showStatus('No active file');
  if (!document.isDirty) return showStatus('File is already up to date');
  if (document.rival) chooseText(document, 'theirs');
  else document.replace(document.savedText);
  showStatus('Reverted file');
}

// ---- closing

let saveUnasked = async (_: OpenDocument): Promise<void> => {};
/** Takes what saves a document without a question, where the person has wished for that. */
export const saveBeforeClosingWith = (save: typeof saveUnasked): void => {
  saveUnasked = save;
};

/** Closes a tab; a document with changes that no save is about to take asks first. True when it is closed. */
export async function closeDocument(document: OpenDocument): Promise<boolean> {
  const save = document.isDirty && underWay.get(document);
  if (save) {
    showStatus(`${document.name} closes once it is saved.`);
    await save;
  }
  if (document.isDirty) await saveUnasked(document);
  if (!tabs.peek().includes(document)) return true;
  const isBegun = document.length > 0 || !document.isUntitled;
  if (document.isDirty && isBegun) {
    const answer = await askUnsaved(document.name, { canSave: hasDesktop });
    if (answer === 'cancel') return false;
    // what is typed while it is saved goes with it
    while (answer === 'save' && document.isDirty) {
      if (await saveDocument(document)) continue;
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

/**
 * Deletes a file or folder with its unsaved texts, which the person lets go as they answer: what is typed after that
 * stays. `isMeant` names the files with such texts, and asks again when others have come: a question waits while the
 * person types. True when it is gone.
 */
export async function deleteWithTexts(
  path: string,
  isMeant: (unsaved: readonly string[]) => Promise<boolean>,
  run: () => Promise<boolean>,
): Promise<boolean> {
  let unsaved = await unsavedUnder(path);
  let named: readonly string[];
  let known: (readonly [OpenDocument, number])[];
  do {
    named = unsaved;
    if (!(await isMeant(named))) return false;
    known = documentsUnder(path).map((document) => [document, document.edits.peek()]);
    unsaved = await unsavedUnder(path);
  } while (unsaved.some((file) => !named.includes(file)));
  if (!(await withoutSaving(path, run))) return false;
  for (const [document, edits] of known) {
    if (document.edits.peek() === edits) {
      drop(document);
      discarded.tell(document);
    } else {
      document.hasLostFile = true;
      // its folder may have been left meanwhile
      if (!tabs.peek().includes(document)) tabs.value = [...tabs.peek(), document];
      edited.tell(document);
    }
  }
  return true;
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
export function repointOpenTabsAfterRename(from: string, to: string): void {
  if (!from || !to || from === to) return;
  for (const document of documentsUnder(from)) {
    const path = movedPath(document.path, from, to);
    // the text of a file that had gone from there keeps its tab
    const there = documentAt(path);
    if (there && there !== document) there.loseFile(`untitled://${untitledCounter++}`);
    document.moveTo(path);
    for (const each of [there, document]) if (each?.isDirty) edited.tell(each);
  }
  moved.tell({ from, to });
}

/**
 * Brings open documents in line with files that the agent has changed; undo brings their earlier text back. Where
 * the file has gone its tab closes. Text that nobody has saved stays, here as there.
 */
export async function reloadOpenEditorsAfterAiDiskChange(paths: readonly string[]): Promise<void> {
  for (const document of new Set(paths.map(documentAt))) {
    if (!document || document.isUntitled) continue;
    const edits = document.edits.peek();
    const file = await readFromDisk(document.path);
    if ('hash' in file) {
      if (!document.isDirty && document.edits.peek() === edits) document.takeFromDisk(file);
    } else if (document.isDirty) document.hasLostFile = file.isMissing;
    else {
      const wasBeside = beside.peek() === document;
      drop(document);
      if (wasBeside && split.peek()) beside.value = active.peek();
    }
  }
}
