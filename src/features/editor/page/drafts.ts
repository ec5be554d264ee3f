/**
 * Keeps what was typed safe until it is saved: the text of changed and of untitled documents goes to the host
 * as drafts while the user types, and into page storage once the host is lost. Opening a folder brings them back.
 */
import { effect, type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE, hostIsSilent, hostIsThere } from '../../../bridge/page/bridge.ts';
import { oneByOne } from '../../../in-turn.ts';
import { readStored } from '../../../ui/storage.ts';
import { FIELD } from '../../../ui/typing.ts';
import { isIn, isKeyboardLed } from '../../workbench/page/focus.ts';
import { beforeFolderChange, folder } from '../../workspace/page/folder.ts';
import { readForFolder, writeForFolder } from '../../workspace/page/storage.ts';
import { movedPath } from '../../workspace/paths.ts';
import { type DraftSnapshot, type DraftSync, isUntitledPath, LONG_TEXT } from '../drafts.ts';
import { askAbout } from './closing.ts';
import type { OpenDocument } from './document.ts';
import {
  activeDocument,
  addUntitled,
  closeFilesOutside,
  documents,
  documentsUnder,
  focusedPane,
  isShown,
  isTakenUp,
  keepOpenTabs,
  latestTurn,
  openDraft,
  openLeft,
  openTabInPane,
  presentUnasked,
  splitDocument,
  takeDraftsWith,
} from './documents.ts';
import { onDiscarded, onEdited, onMoved, onSaved, onSavedAs } from './events.ts';
import { focusEditor } from './go-to.ts';
import { freeFromNow, isInEditors } from './hands.ts';
import { saveDocument } from './saving.ts';

/** Texts are sent while typing goes on, as often as a twentieth of the time allows, at least every second. */
const LONGEST_WAIT_MS = 800;
/** What the host could not take is offered again. */
const RETRY_MS = 3000;
let soonMs = 20;

/** Documents whose text has changed since their draft was sent. */
const unsent = new Set<OpenDocument>();
let timer: ReturnType<typeof setTimeout> | undefined;

const problem = signal('');
/** Why what is typed is not kept at the moment; empty while it is. */
export const draftsProblem: ReadonlySignal<string> = problem;

export function installDrafts(): void {
  onEdited((document) => {
    hasLeave = false;
    unsent.add(document);
    schedule();
  });
  // the host may have heard of the text after it was saved
  onSaved((document) => {
    unsent.add(document);
    schedule();
  });
  onDiscarded((document) => {
    if (hostIsThere.peek()) void forget(draftPath(document));
    else rescue();
  });
  onSavedAs((document) => void forget(untitledPath(document)));
  onMoved(async ({ from, to }) => {
    const left = documentsUnder(to).map(({ path }) => movedPath(path, to, from));
    // Not before the host has the texts under their new names. One may be back by then.
    if (!left.length || !(await syncDrafts())) return;
    const open = new Set(documents.peek().map(({ path }) => path));
    void forget(...left.filter((path) => !open.has(path)));
  });
  takeDraftsWith({
    areThere: () => handedOver,
    take: async (path) => Object.values(await takeFiles(path))[0],
  });
  beforeFolderChange(async ({ from, to }) => {
    keepTypedIn(from);
    let filed = await syncDrafts();
    // typing may have gone on while the drafts were on their way
    while (filed && unsent.size) filed = await syncDrafts();
    // page storage takes what is open
    closeFilesOutside(to, { keepUnsaved: !filed || !hostIsThere.peek() });
    // With another folder all windows come and go together, and each finds its own texts again.
    if (!to) desktopIDE.leaveDrafts({ window: filesName });
  });
  hostIsThere.subscribe((isThere) => {
    if (!isThere) void sendDrafts();
  });
  hostIsSilent.subscribe(rescueMeanwhile);
  effect(keepOpenTabs);
  handedOver = handOver()
    .then(takeUntitled)
    .catch(() => {});
  effect(() => {
    const opened = folder.value;
    if (!opened) return;
    handedOver = handedOver.then(handOver).catch(() => {});
    void handedOver.then(() => takeUpInTurn(() => takeUp(opened))).catch(() => {});
  });
}

function schedule(waitMs = soonMs): void {
  timer ??= setTimeout(() => void syncDrafts(), waitMs);
}

/** Under these names the host knows what this page holds; that of the files ends with each folder. */
const pageName = crypto.randomUUID();
const filesName = `${pageName}/files`;

const untitledPath = ({ id }: OpenDocument) => `untitled://${pageName}/${id}`;
const draftPath = (document: OpenDocument) => (document.isUntitled ? untitledPath(document) : document.path);
const nameFor = (path: string) => (isUntitledPath(path) ? pageName : filesName);

const forget = (...paths: string[]) =>
  desktopIDE
    .monacoDraftsSync(Object.fromEntries(paths.map((path) => [path, { value: '', window: nameFor(path) }])))
    .catch(() => undefined);

const inTurn = oneByOne();

/** Sends the drafts of what has changed since the last time; false when the host did not take them. */
export const syncDrafts = (): Promise<boolean> => inTurn(sendDrafts);

/** At once, for a page that has no time left. */
export async function sendDrafts(): Promise<boolean> {
  clearTimeout(timer);
  timer = undefined;
  // a closed one may have been saved since the host heard of it last
  const changed = [...unsent].filter((each) => documents.peek().includes(each) || !each.isDirty);
  unsent.clear();
  const start = performance.now();
  const pace = () => {
    soonMs = Math.min(LONGEST_WAIT_MS, Math.max(20, 20 * (performance.now() - start)));
  };
  if (!hostIsThere.peek()) {
    rescue();
    pace();
    return problem.peek() === '';
  }
  if (!changed.length) return true;
  const isLong = (document: OpenDocument) => document.isDirty && document.length > LONG_TEXT;
  const problems = await Promise.all([
    sendWhole(changed.filter((document) => !isLong(document))),
    ...changed.filter(isLong).map(sendChanges),
  ]);
  pace();
  problem.value = problems.find(Boolean) ?? '';
  if (problems.every((each) => each === '')) {
    if (taken.size && (await forget(...taken))?.ok) taken.clear();
    return true;
  }
  for (const document of changed) {
    document.takeChanges({ isKnown: false });
    unsent.add(document);
  }
  // it went with the question
  if (!hostIsThere.peek()) return sendDrafts();
  schedule(RETRY_MS);
  return false;
}

/** Why the host did not take something; empty when it did, undefined when it has gone. */
type Problem = string | undefined;

async function sendWhole(changed: readonly OpenDocument[]): Promise<Problem> {
  if (!changed.length) return '';
  for (const document of changed) document.takeChanges();
  const answer = await desktopIDE.monacoDraftsSync(draftsOf(changed)).catch(() => undefined);
  return answer?.ok ? '' : answer?.message;
}

async function sendChanges(document: OpenDocument): Promise<Problem> {
  const changes = document.takeChanges();
  const { length } = document;
  const answer =
    changes && (await desktopIDE.changeDraft({ ...about(document), changes, length }).catch(() => undefined));
  return answer?.ok && answer.isKnown ? '' : sendWhole([document]);
}

/** A name that only counts is given anew. */
const NUMBERED = /^Untitled-\d+$/;

/** What there is to say of a document beside its text. */
function about(document: OpenDocument) {
  const { language, base, mark, eol, name, isUntitled } = document;
  const path = draftPath(document);
  const common = { path, language, window: nameFor(path) };
  if (isUntitled) return NUMBERED.test(name) ? common : { ...common, name };
  return { ...common, base, eol, ...(mark && { encoding: 'utf-8-bom' }) };
}

/** A file that is as on disk again sends blank text without a base, which drops its draft. */
function draftsOf(changed: readonly OpenDocument[]): DraftSync {
  return Object.fromEntries(
    changed.map((document) => {
      const { path, window, ...more } = about(document);
      return [path, document.isDirty ? { value: document.read(), window, ...more } : { value: '', window }];
    }),
  );
}

// ---- coming back

/** Untitled drafts of earlier pages that are tabs of this one: they go once the host has the text from here. */
const taken = new Set<string>();

/** Untitled texts that pages left behind which ended without closing. */
async function takeUntitled(): Promise<void> {
  const answer = await desktopIDE.takeUntitledDrafts({ window: pageName });
  const drafts = Object.entries(answer.ok ? answer.drafts : {});
  // Each page counts them up in its paths: so they keep their order, and with it their numbers.
  const inOrder = drafts.sort(([a], [b]) => a.localeCompare(b, 'en', { numeric: true }));
  for (const [path, { value, name }] of inOrder) {
    taken.add(path);
    bringBack(addUntitled(value, name));
  }
  if (drafts.length) await syncDrafts();
}

/** It shows only where nothing else does, or is on its way: the person may be typing already. */
function bringBack(document: OpenDocument, mayCover = (_inFront: OpenDocument) => false): void {
  const inFront = activeDocument.peek();
  if (!inFront || mayCover(inFront)) openTabInPane(document, 'primary', latestTurn.primary);
}

/** The drafts of the folder's files, or of one of them, that nobody else holds. */
async function takeFiles(path?: string): Promise<DraftSnapshot> {
  const open = documents.peek().flatMap((document) => (document.isUntitled ? [] : document.path));
  const answer = await desktopIDE.monacoDraftsLoad({ window: filesName, open, ...(path && { path }) });
  return answer.ok ? answer.snapshot : {};
}

/** From then on the host knows of all that was typed into the folder's files. */
let handedOver: Promise<void> = Promise.resolve();

const takeUpInTurn = oneByOne();
const TYPED_IN = 'kuv_ide_typed_in_';
/**
 * Whether a folder is left with the keyboard in a text, or in a terminal, which does not come back. While the folder opens or
 * closes the keyboard is elsewhere by itself.
 */
export function keepTypedIn(path = folder.peek()): void {
  const hasTyped = isInEditors() || isIn('.bottom-panel');
  if (isTakenUp()) writeForFolder(TYPED_IN, hasTyped && focusedPane(), path);
}

/** Brings back as tabs what was open in the folder, and what was typed into its files, except what another window holds. */
async function takeUp(opened: string): Promise<void> {
  if (!isShown(opened)) return;
  const led = new AbortController();
  const { signal } = led;
  const hear = ({ ctrlKey, metaKey }: KeyboardEvent) => (ctrlKey || metaKey) && led.abort();
  addEventListener('keydown', hear, { capture: true, signal });
  const isFree = freeFromNow();
  await openLeft((shown, wasInFront) => {
    // An untitled text has only come along, unless somebody goes on in it.
    bringBack(shown, ({ isUntitled }) => wasInFront && isUntitled && isFree());
    // Who left while typing goes on there, unless a chord has led them elsewhere by now, or they write something.
    const isAway = signal.aborted || (!isKeyboardLed() && document.activeElement?.matches(FIELD));
    const pane = readForFolder(TYPED_IN, opened);
    if (!isAway && pane) focusEditor(splitDocument.peek() && pane === 'secondary' ? pane : 'primary');
  });
  led.abort();
  const drafts = Object.entries(await takeFiles());
  for (const [path, draft] of drafts.sort(([, a], [, b]) => a.savedMs - b.savedMs)) {
    const document = await openDraft(draft.path ?? path, draft, opened);
    if (!document) return;
    bringBack(document);
  }
  // where several windows have typed into one file, the others' texts come without it
  await takeUntitled();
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
  const inFront = activeDocument.peek();
  for (const document of documents
    .peek()
    .filter((each) => holdsUntitledText(each) || (!filed && each.isDirty))) {
    const answer = await askAbout(document);
    if (answer === 'cancel' || (answer === 'save' && !(await saveDocument(document)))) return false;
  }
  // The next window begins with that, not with the text that was asked about last.
  if (inFront) presentUnasked(inFront);
  const untitled = documents.peek().filter((document) => document.isUntitled);
  if (untitled.length) await forget(...untitled.map(untitledPath));
  hasLeave = true;
  return true;
}

/** The user has answered for every text: nothing is rescued any more unless typing goes on after all. */
let hasLeave = false;

// ---- when the host is lost

const RESCUED = 'kuv_ide_unsaved_';
const ownKey = RESCUED + pageName;

/** Page storage takes everything that is not saved. */
function rescue(): void {
  if (hasLeave) return;
  try {
    const unsaved = draftsOf(documents.peek().filter((document) => document.isDirty));
    const savedMs = Date.now();
    const more = { savedMs, folder: folder.peek() };
    const rescued = Object.entries(unsaved).map(([path, draft]) => [path, { ...draft, ...more }]);
    localStorage.setItem(ownKey, JSON.stringify(Object.fromEntries(rescued)));
    problem.value = '';
  } catch {
    problem.value = 'This browser has no room for it.';
  }
}

let rescuing: ReturnType<typeof setInterval> | undefined;

/** Nobody knows whether the host answers again before the machine is switched off. */
async function rescueMeanwhile(isSilent: boolean): Promise<void> {
  clearInterval(rescuing);
  if (isSilent) {
    rescue();
    rescuing = setInterval(rescue, LONGEST_WAIT_MS);
  } else if (rescuing && (await syncDrafts()) && hostIsThere.peek()) localStorage.removeItem(ownKey);
}

/** Gives the host what earlier pages have rescued, whichever folder is open now: theirs may have another name. */
async function handOver(): Promise<void> {
  const keys = Object.keys(localStorage).filter((key) => key.startsWith(RESCUED) && key !== ownKey);
  for (const key of keys) {
    const stored = localStorage.getItem(key);
    const drafts = Object.entries((readStored(key) ?? {}) as DraftSync);
    const rescued = drafts.map(([path, draft]) => [path, { folder: '', ...draft }]);
    const { ok } = await desktopIDE.monacoDraftsSync(Object.fromEntries(rescued));
    // in a browser its page may still go on
    if (ok && localStorage.getItem(key) === stored) localStorage.removeItem(key);
  }
}
