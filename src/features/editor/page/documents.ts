/**
 * The open documents: which there are, how they are opened and shown, and how they follow their files. Views and other
 * features follow the signals; nothing here knows the editor component.
 */
import { batch, computed, type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { showFailure, showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename, isSamePath, isWithin, movedPath } from '../../workspace/paths.ts';
import type { DraftSnapshot, EditorDraftEntry } from '../drafts.ts';
import { fileText } from '../file-text.ts';
import { type FileOnDisk, OpenDocument } from './document.ts';
import { awaited, edited, moved, opened, pictured, shown, uncovered } from './events.ts';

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
/** What each pane shows. */
export const shownIn = { primary: activeDocument, secondary: splitDocument } as const;
/** What the panes show, each document once. */
export const shownDocuments = computed(() =>
  [...new Set([active.value, beside.value])].filter((document) => document !== undefined),
);

const lastPane = signal<Pane>('primary');
/** The keyboard has come to a pane, or to what stands in its place. */
export const workIn = (pane: Pane): void => {
  lastPane.value = pane;
};
/** The pane that the user works in: it stays so while the keyboard is in the explorer or in the AI column. */
export const focusedPane = (): Pane => (split.peek() ? lastPane.peek() : 'primary');
/** The pane that shows a document already; of two, the one that the user works in. */
export function paneOf(document: OpenDocument | undefined): Pane | undefined {
  const panes: readonly Pane[] = ['primary', 'secondary'];
  const showing = panes.filter((pane) => document && shownIn[pane].peek() === document);
  return showing.find((pane) => pane === focusedPane()) ?? showing[0];
}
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

// ---- opening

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

/** In ms. A long file keeps people waiting, who would click again. */
export const SLOW = 300;

const PICTURE = /\.(?:png|jpe?g|gif|webp|avif|ico)$/i;

/** Shows a file, in the primary pane unless told otherwise, in the tab it has or in a new one, with what was typed into it last. */
export async function openFileByPath(path: string, pane?: Pane): Promise<OpenDocument | undefined> {
  if (PICTURE.test(path) && isWithin(folder.peek(), path)) return void pictured.tell(path);
  const turn = ++turns;
  const there = documentAt(path);
  const saying = there ? undefined : setTimeout(() => showStatus(`Opening ${basename(path)}...`, 0), SLOW);
  const document = there ?? (await openBehind(path).finally(() => clearTimeout(saying)));
  return document && present(document, pane, turn);
}

/** Shows what was just written to a file, where one works; undo takes that out in one step. */
export function openWritten(path: string, file: FileOnDisk): OpenDocument {
  const document = addDocument(path, file);
  document.takeFromDisk(file);
  return present(document, focusedPane());
}

/** Shows a file that nobody has asked for; one that somebody has still takes its place. */
export const presentUnasked = (document: OpenDocument): OpenDocument =>
  present(document, 'primary', latestTurn.primary);

/** Opens a file as a tab behind the others, with what was typed into it last. */
export async function openBehind(path: string): Promise<OpenDocument | undefined> {
  const document = await bring(path);
  if (!document || !('message' in document)) return document;
  showFailure(document.message, 'Read failed');
  return undefined;
}

async function bring(path: string): Promise<OpenDocument | NoFile | undefined> {
  const there = documentAt(path);
  if (there || !path) return there;
  const from = visit.folder;
  const isLeft = () => !isShown(from) && !isWithin(visit.folder, path);
  awaited.tell(path);
  const file = await readFromDisk(path);
  await drafts.areThere();
  const draft = isLeft() ? undefined : await drafts.take(path);
  if (isLeft()) return undefined;
  return 'hash' in file || draft ? addDocument(path, file, draft) : file;
}

/** Brings an unsaved text back as a tab behind the others; it stays a draft where its folder is left meanwhile. */
export async function openDraft(
  path: string,
  draft: EditorDraftEntry,
  opened: string,
): Promise<OpenDocument | undefined> {
  const file = await readFromDisk(path);
  if (!isShown(opened)) return undefined;
  const there = documentAt(path);
  // The tab came back with what a link leads to by now.
  if (there && there.read() !== draft.value) return addUntitled(draft.value, there.name);
  return there ?? addDocument(path, file, draft);
}

interface NoFile {
  readonly message: string;
  readonly isMissing: boolean;
}

export async function readFromDisk(path: string): Promise<FileOnDisk | NoFile> {
  const answer = await desktopIDE.readFile(path);
  if (!answer.ok) return { message: answer.message, isMissing: answer.missing === true };
  const { content, hash, mtimeMs, resolvedPath } = answer;
  return { ...fileText(content), hash, mtimeMs, realPath: resolvedPath };
}

function addDocument(requested: string, file: FileOnDisk | NoFile, draft?: EditorDraftEntry): OpenDocument {
  const found = 'hash' in file ? file : undefined;
  const realPath = found?.realPath || requested;
  // the file turned out to be open under another spelling: its unsaved edits stay
  const open = documentAt(realPath);
  if (open) return open;
  // a file that a link leads out of the folder keeps the path by which the folder knows it
  const key = isWithin(folder.peek(), realPath) ? realPath : requested;
  const document = new OpenDocument(key, found?.text ?? '', basename(key), edited.tell);
  // A draft stays with the file that it was typed into, wherever its path leads by now.
  document.realPath = !draft || draft.path || draft.base === found?.hash ? realPath : requested;
  document.mark = found?.mark ?? (draft?.encoding ? '\uFEFF' : '');
  if (found) document.markSaved(document.snapshot(), found);
  if (draft) takeUp(document, draft, file);
  giveTab(document);
  return document;
}

/** Behind the others, unless it has one. */
export function giveTab(document: OpenDocument): void {
  if (!tabs.peek().includes(document)) tabs.value = [...tabs.peek(), document];
}

/** While the file reads as it did when the draft was begun, the draft is simply the newer text. */
function takeUp(document: OpenDocument, draft: EditorDraftEntry, file: FileOnDisk | NoFile): void {
  document.eol ||= draft.eol ?? '';
  document.replace(draft.value);
  // the host has it
  document.takeChanges();
  document.hasLostFile = 'isMissing' in file && file.isMissing;
  if (!document.isDirty || ('hash' in file && file.hash === draft.base)) return;
  document.base = draft.base ?? 'unknown';
  document.rival = 'hash' in file ? file : undefined;
}

function present(document: OpenDocument, pane?: Pane, turn?: number): OpenDocument {
  openTabInPane(document, pane, turn);
  showStatus(`Opened ${document.name}`);
  opened.tell(document);
  return document;
}

let untitledCounter = 1;

export function createUntitledFileTab(): OpenDocument {
  const document = addUntitled('');
  openTabInPane(document, focusedPane());
  showStatus(`Created ${document.name}`);
  return document;
}

/** Brings an untitled text back as a tab behind the others. */
export function addUntitled(text: string, name = ''): OpenDocument {
  const number = untitledCounter++;
  const document = new OpenDocument(`untitled://${number}`, text, name || `Untitled-${number}`, edited.tell);
  giveTab(document);
  if (text) edited.tell(document);
  return document;
}

// ---- showing

/** Counts what is asked to show. */
let turns = 0;
/** Of what shows in each pane. A file that takes the same turn gives way to what is still on its way. */
export const latestTurn: Record<Pane, number> = { primary: 0, secondary: 0 };
/** When the primary pane was last asked to show it. */
const turnOf = new WeakMap<OpenDocument, number>();

/**
 * Without a split pane, everything shows in the primary one. A file that took long to read stays behind what was asked
 * for after it.
 */
export function openTabInPane(document: OpenDocument, pane: Pane = 'primary', turn = ++turns): void {
  if (!tabs.peek().includes(document) || turn < latestTurn[pane]) return;
  latestTurn[pane] = turn;
  shown.tell(document);
  if (pane === 'secondary' && split.peek()) {
    beside.value = document;
    showStatus(`Opened in split: ${document.name}`);
  } else {
    uncovered.tell();
    active.value = document;
    turnOf.set(document, turn);
  }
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

// ---- closing

/** Takes documents out of the tabs without a question: whoever calls it has asked. */
export function drop(...gone: OpenDocument[]): void {
  const left = tabs.peek().filter((document) => !gone.includes(document));
  tabs.value = left;
  if (active.peek() && gone.includes(active.peek() as OpenDocument)) {
    // One goes on where one was before: in any other file one would type into the wrong one.
    active.value = left.toSorted((a, b) => (turnOf.get(a) ?? 0) - (turnOf.get(b) ?? 0)).at(-1);
  }
  if (beside.peek() && gone.includes(beside.peek() as OpenDocument)) beside.value = undefined;
  for (const document of gone) {
    comesNoMore(document.path);
    document.dispose();
  }
}

/** The time for which a folder is open on this page; while one is still being left, already that of the next. */
let visit = { folder: '', hasAllTabs: false };
/** Files of another folder no longer come as tabs: nobody would look there for what is typed into them. */
export const isShown = (folderPath: string): boolean => visit.folder === folderPath;
/** What was open when the folder was left last is open again. */
export const isTakenUp = (): boolean => visit.hasAllTabs;

/** Whoever opens the folder next goes on with its files. Until all of them are back, the host knows more than this page. */
export function keepOpenTabs(): void {
  const paths = documentsUnder(visit.folder).map(({ path }) => path);
  const tabs = { paths, shown: active.value?.path, beside: beside.value?.path };
  if (visit.hasAllTabs) desktopIDE.keepOpenTabs({ folderPath: visit.folder, tabs });
}

/** What was open when the folder was left, until all of it is open again. */
const comingBack = signal<readonly string[]>([]);
export const comesNoMore = (path: string): void =>
  void (comingBack.value = comingBack.peek().filter((other) => other !== path));
/** All tabs in their order. Of a file that is still on its way there is the path: no other tab moves when it comes. */
export const tabsOnShow = computed<readonly (OpenDocument | string)[]>(() => {
  const back = comingBack.value.map((path) => documentAt(path) ?? path);
  return [...new Set([...back, ...tabs.value])];
});

/** Opens again what was open when a page left the folder, in the order of its tabs. What showed comes first: others may be long. */
export async function openLeft(
  onShown: (document: OpenDocument, wasInFront: boolean) => void,
): Promise<void> {
  const now = visit;
  if (now.hasAllTabs) return;
  /** False once the folder has been left. */
  const bringAll = async (...paths: (string | undefined)[]) => {
    for (const path of paths) {
      // Somebody may have closed it by now.
      if (!path || visit !== now || !comingBack.peek().includes(path)) continue;
      await bring(path);
      if (!documentAt(path)) comesNoMore(path);
    }
    return visit === now;
  };
  const { tabs: left = { paths: [] } } = await desktopIDE.takeOpenTabs({ folderPath: now.folder });
  if (visit === now) comingBack.value = left.paths;
  if (!(await bringAll(left.shown, left.beside))) return;
  const leftBeside = left.beside && documentAt(left.beside);
  if (leftBeside) {
    beside.value ??= leftBeside;
    split.value = true;
  }
  const document = left.shown && documentAt(left.shown);
  if (document) onShown(document, true);
  if (!(await bringAll(...left.paths))) return;
  now.hasAllTabs = true;
  const back = left.paths.flatMap((path) => documentAt(path) ?? []);
  batch(() => {
    tabs.value = [...new Set([...back, ...tabs.peek()])];
    comingBack.value = [];
  });
  // What showed has gone, or was an untitled text, which does not stay with the folder.
  if (!document && back.length) onShown(back.at(-1)!, false);
}

/** Untitled texts from the folder before: what has come to the front with another folder, nobody has brought there. */
const leftOver = new WeakSet<OpenDocument>();
export const isLeftOver = (document: OpenDocument): boolean => leftOver.has(document);
edited.on((document) => leftOver.delete(document));
shown.on((document) => leftOver.delete(document));

/** Closes the files of a folder that is being left; untitled documents and files of the new one stay. */
export function closeFilesOutside(folderPath: string, { keepUnsaved = false } = {}): void {
  const before = visit.folder;
  visit = { folder: folderPath, hasAllTabs: false };
  comingBack.value = [];
  const stays = (document: OpenDocument) =>
    document.isUntitled || isWithin(folderPath, document.path) || (keepUnsaved && document.isDirty);
  drop(...tabs.peek().filter((document) => !stays(document)));
  // Half of the next folder's files would stand beside nothing.
  if (!beside.peek()) setSplitMode(false);
  for (const document of tabs.peek()) if (before && document.isUntitled) leftOver.add(document);
}

// ---- when files change under the editor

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
 * the file has gone its tab closes, unless it `stays`. Text that nobody has saved stays, here as there.
 */
export async function reloadOpenEditorsAfterAiDiskChange(
  paths: readonly string[],
  stays = (_: OpenDocument) => false,
): Promise<void> {
  for (const document of new Set(paths.map(documentAt))) {
    if (!document || document.isUntitled) continue;
    const edits = document.edits.peek();
    const file = await readFromDisk(document.path);
    if ('hash' in file) {
      if (!document.isDirty && document.edits.peek() === edits) document.takeFromDisk(file);
    } else if (!file.isMissing || document.isDirty || stays(document)) document.hasLostFile = file.isMissing;
    else {
      const wasBeside = beside.peek() === document;
      drop(document);
      if (wasBeside && split.peek()) beside.value = active.peek();
    }
  }
}
