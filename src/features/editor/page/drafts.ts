/**
 * Keeps what was typed safe until it is saved: the text of changed and of untitled documents goes to the host
 * as drafts while the user types, and into page storage once the host is lost.
 */
import { effect } from '@preact/signals';
import { desktopIDE, hostIsThere } from '../../../bridge/page/bridge.ts';
import { askUnsaved, confirm } from '../../dialogs/page/dialogs.tsx';
import { beforeFolderChange, folder } from '../../workspace/page/folder.ts';
import { isWithin, movedPath } from '../../workspace/paths.ts';
import { type DraftSync, findMonacoDraftEntry, isUntitledPath } from '../drafts.ts';
import type { OpenDocument } from './document.ts';
import {
  closeFilesOutside,
  createUntitledFileTab,
  documentAt,
  documents,
  offerDraftsWith,
  onDiscarded,
  onEdited,
  onMoved,
  onSavedAs,
  saveDocument,
} from './documents.ts';

/**
 * A short text is sent while typing goes on, as often as a twentieth of the time allows, at least every second; a
 * long one when typing pauses, or at last after half a minute.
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
  onDiscarded((document) => void forget(draftPath(document)));
  onSavedAs((document) => void forget(untitledPath(document)));
  onMoved(({ from, to }) => void moveDrafts(from, to).catch(() => {}));
  offerDraftsWith(offerDraft);
  beforeFolderChange(async ({ to }) => {
    let filed = await syncDrafts();
    // typing may have gone on while the drafts were on their way
    while (filed && unsent.size) filed = await syncDrafts();
    closeFilesOutside(to, { keepUnsaved: !filed });
    asked.clear();
  });
  // what the host could not take is offered again
  setInterval(() => unsent.size && void syncDrafts(), LONGEST_WAIT_MS);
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

const pageId = crypto.randomUUID();
const untitledPath = ({ id }: OpenDocument) => `untitled://${pageId}/${id}`;
const draftPath = (document: OpenDocument) => (document.isUntitled ? untitledPath(document) : document.path);

const forget = (...paths: string[]) =>
  desktopIDE
    .monacoDraftsSync(Object.fromEntries(paths.map((path) => [path, { value: '' }])))
    .catch(() => undefined);

/** Sends the drafts of what has changed since the last time; false when the host did not take them. */
export async function syncDrafts(): Promise<boolean> {
  clearTimeout(timer);
  timer = undefined;
  const changed = [...unsent];
  unsent.clear();
  if (!hostIsThere.peek()) rescue();
  const start = performance.now();
  const drafts = draftsOf(changed.filter((document) => documents.peek().includes(document)));
  if (!Object.keys(drafts).length) return true;
  const answer = await desktopIDE.monacoDraftsSync(drafts).catch(() => undefined);
  soonMs = Math.min(PAUSE_MS, Math.max(20, 20 * (performance.now() - start)));
  if (!answer?.ok) for (const document of changed) unsent.add(document);
  return answer?.ok ?? false;
}

/**
 * A file that is as on disk again sends blank text, which drops its draft. The host notes the time: only there is
 * it later than that of a save which was sent before.
 */
function draftsOf(changed: readonly OpenDocument[]): DraftSync {
  return Object.fromEntries(
    changed.map((document) => [
      draftPath(document),
      { value: document.isDirty ? document.read() : '', language: document.language },
    ]),
  );
}

/** Drafts follow a renamed file or folder; open documents send theirs by themselves. */
async function moveDrafts(from: string, to: string): Promise<void> {
  const answer = await desktopIDE.monacoDraftsLoad();
  const drafts = Object.entries(answer.ok ? answer.snapshot : {}).filter(([path]) => isWithin(from, path));
  const moved = drafts.map(([path, { value, lang, savedMs }]) => {
    return [movedPath(path, from, to), { value, language: lang, savedMs }] as const;
  });
  const closed = moved.filter(([path]) => !documentAt(path));
  if (!drafts.length) return;
  await desktopIDE.monacoDraftsSync(Object.fromEntries(closed));
  await forget(...drafts.map(([path]) => path));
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
  if (!draft || asked.has(file.path) || draft.savedMs < Math.floor(file.mtimeMs)) return undefined;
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

/** Whether a document is an untitled one that is not blank. */
export const holdsUntitledText = (document: OpenDocument) =>
  document.isUntitled && document.read().trim() !== '';

/** Whether closing the window would ask about something. */
export const hasUnsavedUntitled = (): boolean => documents.peek().some(holdsUntitledText);

/**
 * Before the window closes: files the drafts and asks about each text that has none, an untitled one or, when
 * the host could not take them, any that is unsaved. False keeps the window open.
 */
export async function mayClose(): Promise<boolean> {
  const filed = await syncDrafts();
  for (const document of documents
    .peek()
    .filter((each) => holdsUntitledText(each) || (!filed && each.isDirty))) {
    const answer = await askUnsaved(document.name);
    if (answer === 'cancel' || (answer === 'save' && !(await saveDocument(document)))) return false;
  }
  const untitled = documents.peek().filter((document) => document.isUntitled);
  if (untitled.length) await forget(...untitled.map(untitledPath));
  hasLeave = true;
  return true;
}

/** The user has answered for every text: nothing is rescued any more unless typing goes on after all. */
let hasLeave = false;

// ---- when the host is lost

const RESCUED = 'kuv_ide_unsaved_';
const ownKey = RESCUED + pageId;

/** Page storage takes everything that is not saved. */
function rescue(): void {
  if (hasLeave) return;
  try {
    const unsaved = draftsOf(documents.peek().filter((document) => document.isDirty));
    const savedMs = Date.now();
    const dated = Object.entries(unsaved).map(([path, draft]) => [path, { ...draft, savedMs }]);
    localStorage.setItem(ownKey, JSON.stringify(Object.fromEntries(dated)));
  } catch {
    // Page storage is full or switched off: the text stays in the window.
  }
}

/** What earlier pages have rescued and nobody has taken back yet. */
function rescued(): Record<string, DraftSync[string]> {
  const texts = rescuedKeys().map((key) => JSON.parse(localStorage.getItem(key) ?? '{}') as DraftSync);
  return Object.assign({}, ...texts);
}

const rescuedKeys = () =>
  Object.keys(localStorage).filter((key) => key.startsWith(RESCUED) && key !== ownKey);

function keepRescued(drafts: DraftSync): void {
  for (const key of rescuedKeys()) localStorage.removeItem(key);
  if (Object.keys(drafts).length) localStorage.setItem(`${RESCUED}files`, JSON.stringify(drafts));
}

/** Takes back what pages left behind that ended without closing: untitled tabs now, files with their folder. */
async function takeBack(): Promise<void> {
  const answer = await desktopIDE.takeUntitledDrafts();
  const all = { ...(answer.ok && answer.drafts), ...rescued() };
  const paths = Object.keys(all).filter(isUntitledPath);
  for (const path of paths) if (all[path]?.value.trim()) unsent.add(createUntitledFileTab(all[path].value));
  if (paths.length && (await syncDrafts())) {
    await forget(...paths);
    keepRescued(Object.fromEntries(Object.entries(rescued()).filter(([path]) => !isUntitledPath(path))));
  }
  effect(() => void handOver(folder.value));
}

/** Gives the host the rescued drafts of a folder that has opened. */
async function handOver(opened: string): Promise<void> {
  const here = Object.entries(rescued()).filter(([path]) => isWithin(opened, path));
  if (!here.length || !(await desktopIDE.monacoDraftsSync(Object.fromEntries(here))).ok) return;
  keepRescued(Object.fromEntries(Object.entries(rescued()).filter(([path]) => !isWithin(opened, path))));
}
