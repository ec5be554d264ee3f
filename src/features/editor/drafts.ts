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
  /** The path by which the page knows the file, where a link leads out of the folder. */
  readonly path?: string;
  /** Of an untitled text that has one. */
  readonly name?: string;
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
    {
      readonly value: string;
      readonly language?: string;
      readonly savedMs?: number;
      /** Of a text that a page has rescued which ended without its host: the folder that was open there. */
      readonly folder?: string;
    } & Pick<EditorDraftEntry, 'base' | 'encoding' | 'eol' | 'window' | 'name'>
  >
>;

/** Longer texts lie in files of their own, and only what changes in them travels. */
export const LONG_TEXT = 20_000;

/** A stretch of `length` characters, from `at` on, that gave way to another text. */
export interface TextChange {
  readonly at: number;
  readonly length: number;
  readonly text: string;
}

/** What has changed in a long text since its window last told of it. */
export interface DraftChange extends Omit<DraftSync[string], 'value'> {
  readonly path: string;
  readonly changes: readonly TextChange[];
  /** Of the whole text after them. */
  readonly length: number;
}

/** A text after changes that were made one after another. */
export function withChanges(text: string, changes: readonly TextChange[]): string {
  // Most follow the one before: what lies between two of them moves from one side to the other, and the rest stays where it is.
  const before: string[] = [];
  const behind = [text];
  let place = 0;
  for (const { at, length, text: put } of changes) {
    while (place > at) {
      const piece = before.pop()!;
      place -= piece.length;
      behind.push(piece);
    }
    const passed = take(behind, at - place);
    take(behind, length);
    before.push(...passed, put);
    place = at + put.length;
  }
  return [...before, ...behind.reverse()].join('');
}

/** Takes so many letters from the last piece on. */
function take(pieces: string[], length: number): string[] {
  const taken: string[] = [];
  for (let left = length; left > 0 && pieces.length > 0; ) {
    const piece = pieces.pop()!;
    if (piece.length > left) pieces.push(piece.slice(left));
    taken.push(piece.slice(0, left));
    left -= piece.length;
  }
  return taken;
}

export const isUntitledPath = (path: string): boolean => path.startsWith('untitled://');
