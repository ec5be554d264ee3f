/**
 * Keeps what was typed safe until it is saved: the text of changed files goes to the host as drafts while the
 * user types, that of untitled documents into page storage, where files go too once the host is lost.
 */
import { effect } from '@preact/signals';
import { desktopIDE, hostIsThere } from '../../../bridge/page/bridge.ts';
import { askUnsaved, confirm } from '../../dialogs/page/dialogs.tsx';
import { beforeFolderChange, folder } from '../../workspace/page/folder.ts';
import { isWithin } from '../../workspace/paths.ts';
import { type DraftSync, findMonacoDraftEntry } from '../drafts.ts';
import type { OpenDocument } from './document.ts';
import {
  closeFilesOutside,
  createUntitledFileTab,
  documents,
  offerDraftsWith,
  onDiscarded,
  onEdited,
  onSaved,
  saveDocument,
} from './documents.ts';

/**
 * A short text is sent while typing goes on, as often as a twentieth of the time allows; a long one when typing
 * pauses, or at last after half a minute.
 */
const LONG_TEXT = 200_000;
const PAUSE_MS = 1000;
const LONGEST_WAIT_MS = 30_000;
let soonMs = 20;

/** Documents whose text has changed since their draft was sent. */
const unsent = new Set<OpenDocument>();
let timer: ReturnType<typeof setTimeout> | undefined;
let waitingSince = 0;

export function installDrafts(): void {
  onEdited((document) => {
    hasLeave = false;
    unsent.add(document);
    schedule(document.length);
  });
  onDiscarded((document) => {
    if (document.isUntitled) keepUntitled();
    else void desktopIDE.monacoDraftsSync({ [document.path]: { value: '' } }).catch(() => {});
  });
  onSaved(keepUntitled);
  offerDraftsWith(offerDraft);
  beforeFolderChange(async ({ to }) => {
    let filed = await syncDrafts();
    // typing may have gone on while the drafts were on their way
    while (filed && unsent.size) filed = await syncDrafts();
    closeFilesOutside(to, { keepUnsaved: !filed });
    asked.clear();
  });
  effect(() => {
    if (!hostIsThere.value) rescue();
  });
  void takeBack();
}

function schedule(length: number): void {
  if (timer && (length < LONG_TEXT || Date.now() - waitingSince > LONGEST_WAIT_MS)) return;
  if (!timer) waitingSince = Date.now();
  clearTimeout(timer);
  timer = setTimeout(() => void syncDrafts(), length < LONG_TEXT ? soonMs : PAUSE_MS);
}

/** Sends the drafts of what has changed since the last time; false when the host did not take them. */
export async function syncDrafts(): Promise<boolean> {
  clearTimeout(timer);
  timer = undefined;
  const changed = [...unsent];
  unsent.clear();
  if (changed.some((document) => document.isUntitled)) keepUntitled();
  if (!hostIsThere.peek()) rescue();
  const start = performance.now();
  const drafts = draftsOf(changed.filter((document) => documents.peek().includes(document)));
  if (!Object.keys(drafts).length || !folder.peek()) return true;
  const answer = await desktopIDE.monacoDraftsSync(drafts).catch(() => undefined);
  soonMs = Math.max(20, 20 * (performance.now() - start));
  if (!answer?.ok) for (const document of changed) unsent.add(document);
  return answer?.ok ?? false;
}

/** A file that is as on disk again sends blank text, which drops its draft. */
function draftsOf(changed: readonly OpenDocument[]): DraftSync {
  const savedMs = Date.now();
  const files = changed.filter((document) => !document.isUntitled);
  return Object.fromEntries(
    files.map((document) => [
      document.path,
      { value: document.isDirty ? document.read() : '', language: document.language, savedMs },
    ]),
  );
}

/** Files whose draft was offered since the folder was opened. */
const asked = new Set<string>();

async function offerDraft(file: {
  path: string;
  requestedPath: string;
  text: string;
  mtimeMs: number;
}): Promise<string | undefined> {
  if (!folder.peek()) return undefined;
  const answer = await desktopIDE.monacoDraftsLoad().catch(() => undefined);
  const draft = findMonacoDraftEntry(answer?.snapshot ?? {}, file.path, file.requestedPath);
  if (!draft || asked.has(file.path) || !(draft.savedMs > file.mtimeMs)) return undefined;
  if (!draft.value.trim() || draft.value.trim() === file.text.trim()) return undefined;
  asked.add(file.path);
  const isWanted = await confirm({
    title: 'Recover editor draft?',
    message:
      'A local auto-saved draft appears newer than the file on disk (often after shutdown or crashes). ' +
      'Replace the editor buffer with this draft?',
  });
  return isWanted ? draft.value : undefined;
}

// ---- leaving

const hasText = (document: OpenDocument) => document.isUntitled && document.read().trim() !== '';

/** Whether closing the window would ask about something. */
export const hasUnsavedUntitled = (): boolean => documents.peek().some(hasText);

/** Before the window closes: asks about each untitled text and files the drafts. False keeps it open. */
export async function mayClose(): Promise<boolean> {
  for (const document of documents.peek().filter(hasText)) {
    const answer = await askUnsaved(document.name);
    if (answer === 'cancel' || (answer === 'save' && !(await saveDocument(document)))) return false;
  }
  await syncDrafts();
  keep({});
  hasLeave = true;
  return true;
}

// ---- page storage

/** What one page keeps in page storage. The page holds a lock of the same name while it lives. */
interface Kept {
  readonly untitled?: readonly string[];
  readonly files?: DraftSync;
}

const KEPT = 'kuv_ide_unsaved_';
const ownKey = `${KEPT}${crypto.randomUUID()}`;

/** The user has answered for every text: nothing is kept any more unless typing goes on after all. */
let hasLeave = false;

function keep(kept: Kept): void {
  if (hasLeave) return;
  try {
    if (kept.untitled?.length || kept.files) localStorage.setItem(ownKey, JSON.stringify(kept));
    else localStorage.removeItem(ownKey);
  } catch {
    // Page storage is full or switched off: the text stays in the window.
  }
}

const untitledTexts = () =>
  documents
    .peek()
    .filter(hasText)
    .map((document) => document.read());

const keepUntitled = () => keep({ untitled: untitledTexts() });

/** The host has gone: page storage takes everything that is not saved. */
function rescue(): void {
  keep({
    untitled: untitledTexts(),
    files: draftsOf(documents.peek().filter((document) => document.isDirty)),
  });
}

/** Takes back what pages left behind that ended without closing: untitled tabs now, files with their folder. */
async function takeBack(): Promise<void> {
  void navigator.locks?.request(ownKey, () => new Promise(() => {}));
  const held = new Set((await navigator.locks?.query())?.held?.map((lock) => lock.name));
  const left = Object.keys(localStorage).filter(
    (key) => key.startsWith(KEPT) && key !== ownKey && !held.has(key),
  );
  for (const key of left) {
    const { untitled = [], files = {} } = JSON.parse(localStorage.getItem(key) ?? '{}') as Kept;
    for (const text of untitled) createUntitledFileTab(text);
    if (Object.keys(files).length) localStorage.setItem(key, JSON.stringify({ files }));
    else localStorage.removeItem(key);
  }
  effect(() => {
    const opened = folder.value;
    if (opened) for (const key of left) void fileRescued(key, opened);
  });
}

async function fileRescued(key: string, opened: string): Promise<void> {
  const { files = {} } = JSON.parse(localStorage.getItem(key) ?? '{}') as Kept;
  const isHere = ([path]: [string, unknown]) => isWithin(opened, path);
  const here = Object.entries(files).filter(isHere);
  if (!here.length || !(await desktopIDE.monacoDraftsSync(Object.fromEntries(here))).ok) return;
  const others = Object.entries(files).filter((entry) => !isHere(entry));
  if (others.length) localStorage.setItem(key, JSON.stringify({ files: Object.fromEntries(others) }));
  else localStorage.removeItem(key);
}
