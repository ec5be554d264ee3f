/**
 * Changes one file in the agent's name, on disk and in its open tab together. What the person typed is on disk
 * before the file is changed, so what the host keeps for Undo is the person's own text.
 */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import type { EditorDraftEntry } from '../../editor/drafts.ts';
import { fileText } from '../../editor/file-text.ts';
import { mergeTexts } from '../../editor/merge.ts';
import {
  documentAt,
  documentsUnder,
  reloadOpenEditorsAfterAiDiskChange,
  unsavedElsewhere,
  unsavedUnder,
} from '../../editor/page/documents.ts';
import { isInHand } from '../../editor/page/hands.ts';
import { saveDocument, withoutSaving } from '../../editor/page/saving.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename, dirname, isWithin, relativePath } from '../../workspace/paths.ts';

/** The text of a file as it is on disk; undefined where there is no file. */
export type Content = string | undefined;

/** What stands at a path. */
export interface FileNow {
  /** With links followed, as long as they stay in the open folder. */
  readonly path: string;
  readonly content: Content;
  /** Empty where there is no file. */
  readonly hash: string;
}

export interface FileChange {
  readonly path: string;
  readonly before: Content;
  readonly after: Content;
}

/** A folder, a picture or the like stands where a text was to be read. */
export class NotText extends Error {}

/** All that a folder holds, by name, or a picture itself. */
export async function filesAt(path: string): Promise<string[]> {
  const { targets = [] } = await desktopIDE.getChangeTargets([path]);
  return targets.flatMap(({ files }) => files.map((file) => relativePath(dirname(path), file)));
}

export async function readNow(path: string): Promise<FileNow> {
  const answer = await desktopIDE.readFile(path);
  if (answer.ok) {
    const isInFolder = isWithin(folder.peek(), answer.resolvedPath);
    const { content, hash } = answer;
    return { path: isInFolder ? answer.resolvedPath : path, content, hash };
  }
  // Any other failure may hide a file that is there.
  if (answer.missing) return { path, content: undefined, hash: '' };
  const message = answer.message || 'Unable to read target file';
  throw answer.notText ? new NotText(message) : new Error(message);
}

/** What is typed in a file and not yet saved, here or in another window. */
export async function unsavedTextAt(path: string): Promise<Content> {
  const document = documentAt(path);
  if (document) return document.isDirty ? document.read() : undefined;
  return (await unsavedElsewhere(path))?.value;
}

/** Changes that are taken back together. */
export interface Batch {
  /** The host gives it with the first change; empty until then. */
  id: string;
  /** Id of the turn that they are for. */
  readonly turn?: string | undefined;
}

/** How often a change starts again because the file was changed meanwhile. */
const MOST_ATTEMPTS = 5;

/**
 * Gives a file the text that is made of its present one, what is typed and not yet saved included. A new one may take the place
 * of another file, `like` that.
 */
export async function changeFile(
  asked: string,
  next: (before: Content) => string,
  batch: Batch,
  like?: string,
): Promise<FileChange> {
  // What then comes to a question, or to nothing, saves nothing either.
  const typed = await unsavedTextAt(asked);
  if (typed !== undefined && next(typed) === typed) return { path: asked, before: typed, after: typed };
  for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
    await saveUnsaved(asked);
    const now = await readNow(asked);
    const after = next(now.content);
    if (after === now.content) return { path: now.path, before: after, after };
    const change = await withoutSaving(now.path, () => changeUnderHands(now, after, batch, like));
    if (change) return change;
  }
  throw new Error(`"${basename(asked)}" is being edited. Try again when you have paused.`);
}

/**
 * Deletes a file, a folder or a link; what is typed there and not yet saved comes back with Undo. `look` sees the text
 * that would go, or the names of what has none, and may refuse.
 */
export async function deleteEntry(
  path: string,
  look: (before: string) => void,
  batch: Batch,
): Promise<FileChange> {
  const typed = await unsavedTextAt(path);
  if (typed !== undefined) look(typed);
  for (const file of await unsavedUnder(path)) await saveUnsaved(file);
  const now = await readNow(path).catch((failure: unknown) => ({ content: undefined, failure }));
  const { content: before } = now;
  if (before !== undefined) look(before);
  else if ('failure' in now && now.failure instanceof NotText) look((await filesAt(path)).join('\n'));
  const answer = await withoutSaving(path, () =>
    desktopIDE.changeByAgent({ batch: batch.id, turn: batch.turn, path }),
  );
  if (!answer.ok) throw new Error(answer.message || 'Unable to delete file');
  batch.id = answer.batch;
  // Else the next key would go into whichever file stands behind it.
  await reloadOpenEditorsAfterAiDiskChange(
    documentsUnder(path).map((document) => document.path),
    isInHand,
  );
  return { path, before, after: undefined };
}

/** Saves what is typed in the file, here or in another window. What others have written under it stays. */
export async function saveUnsaved(path: string): Promise<void> {
  const document = documentAt(path);
  let draft = document ? undefined : await unsavedElsewhere(path);
  if (draft) {
    await desktopIDE.saveElsewhere({ path });
    draft = await unsavedElsewhere(path);
  }
  if (!document?.isDirty && !draft) return;
  const isSaved = document ? await saveDocument(document) : await saveDraft(path, draft!);
  if (isSaved) return;
  const name = basename(path);
  throw new Error(
    document && !document.rival
      ? `"${name}" has unsaved changes that could not be saved.`
      : `"${name}" has unsaved changes, and another program has changed its file.`,
  );
}

async function saveDraft(
  filePath: string,
  { value, encoding, base = '' }: EditorDraftEntry,
): Promise<boolean> {
  const content = (encoding ? '\uFEFF' : '') + value;
  return (await desktopIDE.saveFile({ filePath, content, base })).ok;
}

/**
 * Changes a file unless another program has done so since it was read: then nothing changes, and undefined comes back. What
 * is typed meanwhile goes on in the changed text; where that cannot be, nothing changes either.
 */
async function changeUnderHands(
  { path, content: before, hash: base }: FileNow,
  after: string,
  batch: Batch,
  like: string | undefined,
): Promise<FileChange | undefined> {
  const change = { batch: batch.id, turn: batch.turn, path, base, content: after, like };
  const answer = await desktopIDE.changeByAgent(change);
  if (!answer.ok && answer.changed) return undefined;
  if (!answer.ok) throw new Error(answer.message || 'Unable to write file');
  batch.id = answer.batch;
  const { hash, mtimeMs } = answer;
  const file = { ...fileText(after), hash, mtimeMs };
  const document = documentAt(path);
  if (!document?.isDirty) document?.takeFromDisk(file);
  else {
    const { text, takesOut } = mergeTexts(fileText(before ?? '').text, document.read(), file.text);
    if (takesOut) {
      await desktopIDE.changeByAgent({ ...change, batch: batch.id, base: hash, content: before });
      return undefined;
    }
    document.takeUnder(file, text);
  }
  return { path, before, after };
}
