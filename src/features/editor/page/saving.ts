/** Brings documents to disk: the newest text, one save after another, and never over what others have written. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { counted } from '../../../text.ts';
import { report, showFailure, showReason, showStatus } from '../../status/page/status.ts';
import { adoptFolderOf } from '../../workspace/page/adopt.ts';
import { folder } from '../../workspace/page/folder.ts';
import { dirname, isWithin, relativePath } from '../../workspace/paths.ts';
import { defaultUntitledSaveFileName } from '../file-text.ts';
import { mergeTexts } from '../merge.ts';
import type { FileOnDisk, OpenDocument } from './document.ts';
import { documentAt, documents, documentsUnder, drop, openWritten, readFromDisk, SLOW } from './documents.ts';
import { discarded, saved, savedAs } from './events.ts';

const underWay = new Map<OpenDocument, Promise<boolean>>();
/** Undefined while none is. */
export const saveUnderWay = (document: OpenDocument): Promise<boolean> | undefined => underWay.get(document);

/** Saves that have not begun: they take the text that stands there when they do, so a key held down needs no more of them. */
const waiting = new WeakMap<OpenDocument, Promise<boolean>>();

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
 * others have written: both are merged. Where they have changed the same place, the texts show side by side, and the
 * person chooses.
 */
export function saveDocument(document: OpenDocument): Promise<boolean> {
  document.problem = '';
  // Who has called the question off is not asked again because the key was pressed twice.
  const isAsked = document.isUntitled && underWay.has(document);
  const save = async () => {
    waiting.delete(document);
    if (document.isUntitled) return !isAsked && saveUntitled(document);
    return saveFile(document);
  };
  const next = waiting.get(document) ?? inTurn(document, save);
  waiting.set(document, next);
  return next;
}

function inTurn(document: OpenDocument, run: () => Promise<boolean>): Promise<boolean> {
  const turn = (underWay.get(document) ?? Promise.resolve())
    .then(run)
    .catch(() => false)
    .finally(() => underWay.get(document) === turn && underWay.delete(document));
  underWay.set(document, turn);
  return turn;
}

/** Shows what others have written in the file beside what is typed and not yet saved, as a save would bring both together. */
export const showOthers = (document: OpenDocument): Promise<boolean> =>
  inTurn(document, async () => {
    await moved(document);
    return lookAtFile(document);
  });

async function lookAtFile(document: OpenDocument): Promise<boolean> {
  const now = await readFromDisk(document.path);
  // A command that writes the file has emptied it, and may take long to say something.
  return 'hash' in now && now.text !== '' && document.isDirty && join(document, now);
}

export async function saveAndTell(document: OpenDocument): Promise<void> {
  merged.delete(document);
  const { isWithoutOthers } = document;
  const saying = setTimeout(() => !document.isUntitled && showStatus(`Saving ${document.name}...`, 0), SLOW);
  const isSaved = await saveDocument(document);
  clearTimeout(saying);
  if (isSaved) {
    if (merged.has(document)) showStatus('Saved, with what others have changed in the file', 8_000);
    else if (isWithoutOthers)
      showStatus('Saved without what something else had changed in the file: that was undone.', 8_000);
    else if (document.isBeforeDisk)
      showStatus('Saved as it was before something else changed the file. Redo brings that back.', 8_000);
    else showStatus('Saved');
  } else showNotSaved('Save failed', document);
}

/** Says that a document was not saved, and why; an untitled one has said so itself. */
export function showNotSaved(text: string, { isUntitled, problem }: OpenDocument): void {
  if (problem) showReason(`${text}. ${problem}`);
  else if (!isUntitled) showReason(text);
}

/** Saved together with what others had written. */
const merged = new WeakSet<OpenDocument>();

/** What was typed, from which text, and what has become of it together with a rival. */
const apart = new WeakMap<OpenDocument, Readonly<Record<'before' | 'mine' | 'both', string>>>();

/**
 * Brings what others have written into the text. Where both have changed the same place, the person is to choose, with `isAsked`,
 * and what was changed elsewhere is in no question. Tells whether there is none.
 */
function join(document: OpenDocument, now: FileOnDisk, isAsked = document.rival !== undefined): boolean {
  // Else it would seem that the person has taken out what an undo has only passed by.
  document.joinAgain();
  const here = document.read();
  // Where nothing was typed since, it is joined anew: what had come from another branch, for example, goes with that.
  const known = document.rival && apart.get(document);
  const { before, mine } =
    known?.both === here ? known : { before: document.rival?.text ?? document.savedText, mine: here };
  const { text } = mergeTexts(before, now.text, mine);
  const other = mergeTexts(before, mine, now.text);
  // Two texts for one place could stand there in either order.
  const isSure = !document.rival && !other.takesOut && text === other.text;
  // Once a merge is called off, for example, the file reads again as it did, and what has come in from there goes.
  const isJoined = isSure || now.hash === document.base;
  if (!isJoined && !isAsked) return false;
  if (text !== here) {
    document.joinWith(text);
    merged.add(document);
  }
  if (isJoined) document.takeUnder(now, text);
  else {
    document.rival = now;
    apart.set(document, { before, mine, both: text });
  }
  return isJoined;
}

/** Waits for who moves the file or changes it. */
async function moved({ path }: OpenDocument): Promise<void> {
  for (const move of moving) if (isWithin(move.path, path)) await move.end;
}

async function saveFile(document: OpenDocument): Promise<boolean> {
  await moved(document);
  const write = async (base: string) => {
    const snapshot = document.snapshot();
    const content = document.mark + snapshot.text;
    const { path: filePath, realPath } = document;
    const answer = await desktopIDE.saveFile({ filePath, realPath, content, base });
    if (answer.ok) document.markSaved(snapshot, answer);
    return answer;
  };
  if (document.joinAgain()) merged.add(document);
  if (document.rival) await lookAtFile(document);
  let answer = await write(document.base);
  if (!answer.ok && answer.changed) {
    const now = await readFromDisk(document.path);
    if ('hash' in now) {
      if (!document.isDirty) {
        document.takeFromDisk(now);
        return true;
      }
      if (join(document, now, true)) answer = await write(now.hash);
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
  } else document.takeUnder(rival, document.read());
}

async function saveUntitled(document: OpenDocument): Promise<boolean> {
  const written = await writePicked(document, 'Save failed');
  if (!written) return false;
  const { path: target, snapshot } = written;
  const replaced = documentAt(target);
  if (replaced) drop(replaced);
  document.saveAs(target);
  document.markSaved(snapshot, written);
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

/** Writes a document to a file that the person picks; undefined where there is none, or it says why that has failed. */
async function writePicked(document: OpenDocument, failed: string) {
  const path = await pickTarget(document);
  if (!path) return undefined;
  const snapshot = document.snapshot();
  const content = document.mark + snapshot.text;
  const answer = await desktopIDE.saveFile({ filePath: path, content, allowOutsideWorkspace: true });
  if (answer.ok) return { path, snapshot, hash: answer.hash, mtimeMs: answer.mtimeMs };
  showFailure(answer.message, failed);
  return undefined;
}

/**
 * Writes a document into another file and opens that where one works. The file it came from stays as it is, and so stands in its
 * own tab again.
 */
export async function saveCurrentFileAs(source: OpenDocument | undefined): Promise<boolean> {
  if (!source) {
    showStatus('No active file');
    return false;
  }
  // It has no file yet: beside the new one nobody would know what it is for.
  if (source.isUntitled) return saveDocument(source);
  const written = await writePicked(source, 'Save As failed');
  if (!written) return false;
  const { path, snapshot, ...file } = written;
  // into its own file, this is a save like any other
  const isSame = documentAt(path) === source;
  if (isSame) source.markSaved(snapshot, file);
  const document = isSame ? source : openWritten(path, { ...file, text: snapshot.text, mark: source.mark });
  saved.tell(document);
  savedAs.tell(document, source.path);
  // They were for the copy alone: the next program that starts would have them saved into its own file, too.
  if (source.isDirty && source.read() === snapshot.text) revertCurrentFileToSaved(source);
  showStatus('Saved As');
  return true;
}

export async function saveAllOpenFiles(): Promise<boolean> {
  const unsaved = documents.peek().filter((document) => document.isDirty);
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
 * Brings what was typed into the files below a path to disk, where a program is about to read them, and nothing that is
 * typed from now on. False when something stays behind; says so.
 */
export async function saveForProgram(path: string): Promise<boolean> {
  const unsaved = documentsUnder(path).filter(({ isDirty }) => isDirty);
  const saves = new Map(unsaved.map((document) => [document, saveDocument(document)]));
  for (const [document, isSaved] of saves) {
    if (await isSaved) continue;
    showNotSaved(`Not started: ${document.name} could not be saved`, document);
    return false;
  }
  return true;
}

export function revertCurrentFileToSaved(document: OpenDocument | undefined): void {
  if (!document) return showStatus('No active file');
  if (!document.isDirty) return showStatus('File is already up to date');
  if (document.rival) chooseText(document, 'theirs');
  else document.replace(document.savedText);
  showStatus('Reverted file');
}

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
