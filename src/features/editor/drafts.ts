/** Drafts: text that was typed and not yet saved, kept beside the project until the file is saved. */
import { isSamePath } from '../workspace/paths.ts';

export interface EditorDraftEntry {
  /** The editor's language id; empty when unknown. */
  readonly lang: string;
  readonly value: string;
  /** When the text was captured, in milliseconds since the epoch. */
  readonly savedMs: number;
}

/** By the file's real path. */
export type DraftSnapshot = Readonly<Record<string, EditorDraftEntry>>;

/**
 * What the page sends, by the path under which the document is open; the path of an untitled one has to differ
 * from those of every other window. Blank text drops the draft.
 */
export type DraftSync = Readonly<
  Record<string, { readonly value: string; readonly language?: string; readonly savedMs?: number }>
>;

export const isUntitledPath = (path: string): boolean => path.startsWith('untitled://');

/** The draft of a file, by the path that reading it gave or else by the one that was asked for. */
export function findMonacoDraftEntry(
  snapshot: DraftSnapshot,
  resolvedPath: string,
  requestedPath: string,
): EditorDraftEntry | undefined {
  const paths = [resolvedPath, requestedPath];
  const exact = paths.find((path) => Object.hasOwn(snapshot, path));
  if (exact !== undefined) return snapshot[exact];
  const keys = Object.keys(snapshot);
  const key = paths.flatMap((path) => keys.filter((each) => isSamePath(each, path)))[0];
  return key === undefined ? undefined : snapshot[key];
}
