/**
 * Changes one file in the agent's name, on disk and in its open tab together. What the user typed is on disk
 * before the file is changed, so the text to go back to is the user's own; what cannot be put back is never
 * overwritten or deleted.
 */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { fileText } from '../../editor/file-text.ts';
import {
  documentAt,
  reloadOpenEditorsAfterAiDiskChange,
  saveDocument,
  withoutSaving,
} from '../../editor/page/documents.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename, dirname, isWithin } from '../../workspace/paths.ts';

/** The text of a file as it is on disk; undefined where there is no file. */
export type Content = string | undefined;

/** What stands at a path. */
export interface FileNow {
  /** With links followed, as long as they stay in the open folder. */
  readonly path: string;
  readonly content: Content;
  /** The host's words where there is no file. */
  readonly message: string;
}

export interface FileChange {
  readonly path: string;
  readonly before: Content;
  readonly after: Content;
  /** The topmost of the folders that came into being with the file; empty when there was one for it. */
  readonly newFolder: string;
}

/** A folder, a picture or the like stands where a text was to be read. */
export class NotText extends Error {}

export async function readNow(path: string): Promise<FileNow> {
  const answer = await desktopIDE.readFile(path);
  if (answer.ok) {
    const isInFolder = isWithin(folder.peek(), answer.resolvedPath);
    return { path: isInFolder ? answer.resolvedPath : path, content: answer.content, message: '' };
  }
  const message = answer.message || 'Unable to read target file';
  // Any other failure may hide a file that is there.
  if (answer.missing) return { path, content: undefined, message };
  throw answer.notText ? new NotText(message) : new Error(message);
}

/** Gives a file the content that is made of its present one; a failure on the way leaves it as it was. */
type Next = (now: FileNow) => Content;

interface ChangeOptions {
  /** Leaves the search index as it is. */
  readonly skipRagIndex?: boolean;
}

/** How often a change starts again because the user typed in the file meanwhile. */
const MOST_ATTEMPTS = 5;

/** Saves what is unsaved in the file's tab, then changes the file. */
export async function changeFile(asked: string, next: Next, options?: ChangeOptions): Promise<FileChange> {
  for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
    const { path, content } = await readNow(asked);
    await saveUnsaved(path, content);
    const change = await changeIfSaved(path, next, options);
    if (change) return change;
  }
  throw new Error(`"${basename(asked)}" is being edited. Try again when you have paused.`);
}

async function saveUnsaved(path: string, content: Content): Promise<void> {
  const document = documentAt(path);
  if (!document?.isDirty) return;
  if (content !== undefined && fileText(content).text !== document.savedText) {
    throw new Error(`"${document.name}" has unsaved changes, and another program has changed its file.`);
  }
  if (!(await saveDocument(document))) {
    throw new Error(`"${document.name}" has unsaved changes that could not be saved.`);
  }
}

/** Changes a file unless its tab holds unsaved text: then nothing changes, and undefined comes back. */
export function changeIfSaved(
  path: string,
  next: Next,
  options?: ChangeOptions,
): Promise<FileChange | undefined> {
  const hasUnsaved = () => documentAt(path)?.isDirty === true;
  return withoutSaving(path, async () => {
    const now = await readNow(path);
    if (hasUnsaved()) return undefined;
    const before = now.content;
    const after = next(now);
    if (before === undefined && after === undefined) return { path, before, after, newFolder: '' };

    const newFolder = before === undefined ? await missingFolderAbove(path) : '';
    await put(path, after, options);
    if (hasUnsaved()) {
      // Typed while the file was written: the tab goes on from the text that was there.
      await put(path, before, options);
      return undefined;
    }
    if (after === undefined) await reloadOpenEditorsAfterAiDiskChange([path]);
    else {
      const { text, mark } = fileText(after);
      documentAt(path)?.takeFromDisk(text, mark);
    }
    return { path, before, after, newFolder };
  });
}

async function missingFolderAbove(path: string): Promise<string> {
  let missing = '';
  for (const above of foldersAbove(path, folder.peek())) {
    const answer = await desktopIDE.readFile(above);
    if (answer.ok || !answer.missing) break;
    missing = above;
  }
  return missing;
}

/** Takes away the folders that were made for a file that has gone, as far as nothing else is in them. */
export async function removeEmptyFolders(path: string, newFolder: string): Promise<void> {
  for (const above of newFolder ? foldersAbove(path, dirname(newFolder)) : []) {
    const answer = await desktopIDE.deleteEntry({ targetPath: above, onlyEmptyFolder: true, byAgent: true });
    if (!answer.ok) return;
  }
}

/** From the folder that holds the path up to the last one below `top`. */
function foldersAbove(path: string, top: string): string[] {
  const folders: string[] = [];
  for (let at = dirname(path); at !== top && isWithin(top, at); at = dirname(at)) folders.push(at);
  return folders;
}

async function put(path: string, content: Content, options: ChangeOptions = {}): Promise<void> {
  const answer =
    content === undefined
      ? await desktopIDE.deleteEntry({ targetPath: path, byAgent: true })
      : await desktopIDE.saveFile({ filePath: path, content, byAgent: true, ...options });
  if (answer.ok) return;
  throw new Error(
    answer.message || (content === undefined ? 'Unable to delete file' : 'Unable to write file'),
  );
}
