/** What happens to documents, for those who act on it. */
import { openNews } from '../../../news.ts';
import type { OpenDocument } from './document.ts';

export const awaited = openNews<[path: string]>();
export const pictured = openNews<[path: string]>();
export const edited = openNews<[OpenDocument]>();
export const saved = openNews<[OpenDocument]>();
export const savedAs = openNews<[OpenDocument, from?: string]>();
export const rewritten = openNews();
export const opened = openNews<[OpenDocument]>();
export const shown = openNews<[OpenDocument]>();
export const uncovered = openNews();
export const discarded = openNews<[OpenDocument]>();
export const moved = openNews<[{ readonly from: string; readonly to: string }]>();
/** A file is on its way from the disk, and then a document. */
export const onAwaited = awaited.on;
/** Somebody wants to see a picture, of which there is no document. */
export const onPictured = pictured.on;
/** The user, or something in the user's name, changed a document's text. */
export const onEdited = edited.on;
/** A document has reached the disk. */
export const onSaved = saved.on;
/** The agent, an undo or a replacement has changed files, open or not. */
export const onRewritten = rewritten.on;
/** A document was written to a file that the user picked for it, or for a copy `from` another one: the folder may hold a new file. */
export const onSavedAs = savedAs.on;
/** A file was opened, or its open tab was asked for again. */
export const onOpened = opened.on;
/** Somebody wants to see a document, perhaps the one that is on show already. */
export const onShown = shown.on;
/** So that is in the primary pane: what stands in its place makes room. */
export const onUncovered = uncovered.on;
/** The user closed a document and let its unsaved changes go. */
export const onDiscarded = discarded.on;
/** The user renamed a file or a folder, open or not. */
export const onMoved = moved.on;
