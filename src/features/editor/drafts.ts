/**
 * Drafts: text that was typed and not yet saved. A draft ends when its text stands in the file, when the person
 * discards it, or when they delete the file knowingly.
 */

export interface EditorDraftEntry {
  /** The editor's language id; empty when unknown. */
  readonly lang: string;
  readonly value: string;
  /** When the text was captured, in milliseconds since the epoch. */
  readonly savedMs: number;
  /**
   * The hash of the file that the text was typed into, empty where there was none. While the file still reads so,
   * the draft is simply the newer text.
   */
  readonly base?: string;
  /** "utf-8-bom" where the file begins with a byte-order mark. */
  readonly encoding?: string;
  /** The file's line end, for a text that has none. */
  readonly eol?: string;
  /** The page that holds the text, or held it last. */
  readonly window?: string;
  /** The path by which the page knows the file, where a link leads there; the name of an untitled text. */
  readonly path?: string;
  /** What further windows have typed into the same file. */
  readonly others?: readonly EditorDraftEntry[];
}

/** By the file's real path, or "untitled://…". */
export type DraftSnapshot = Readonly<Record<string, EditorDraftEntry>>;

/**
 * What the page sends, by the path under which the document is open; the path of an untitled one has to differ
 * from those of every other window. Blank text that does not say what it began from drops the window's draft.
 */
export type DraftSync = Readonly<
  Record<
    string,
    { readonly value: string; readonly language?: string; readonly savedMs?: number } & Pick<
      EditorDraftEntry,
      'base' | 'encoding' | 'eol' | 'window' | 'path'
    >
  >
>;

export const isUntitledPath = (path: string): boolean => path.startsWith('untitled://');
