/**
 * One open document: where it lives, its text, and whether that text is on disk. The text is a plain string
 * until a pane first shows it; from then on the editor's model holds it, for both panes.
 */
import { type ReadonlySignal, signal } from '@preact/signals';
import { detectLanguage } from '../../workspace/language.ts';
import { basename } from '../../workspace/paths.ts';
import { isUntitledPath, type TextChange } from '../drafts.ts';
import { mergeTexts } from '../merge.ts';

/** What the editor's model gives a document in place of the plain string. */
export interface TextHolder {
  read(): string;
  readonly length: number;
  /** Another number for every other text; undoing an edit brings the earlier number back. */
  readonly version: number;
  /** Puts another text in place, as one step that undo takes back. */
  replace(text: string): void;
  /** Undo brings back the text as it is now, whatever is typed next. */
  endStep(): void;
  dispose(): void;
}

/** What stands in a document's file. */
export interface FileOnDisk {
  readonly text: string;
  /** Byte-order mark of the file; empty when it has none. */
  readonly mark: string;
  readonly hash: string;
  readonly mtimeMs: number;
  /** Where it really lies, as far as the host has said. */
  readonly realPath?: string;
}

/** What others had written came into the text between two of its versions. */
interface Joined {
  readonly from: { readonly text: string; readonly version: number };
  readonly to: { readonly text: string; readonly version: number };
  /** Undo has taken it out since. */
  isOut: boolean;
}

/** Above this many characters, a text as long as the saved one is compared only when typing pauses. */
const LONG_TEXT = 200_000;
const COMPARE_AFTER_MS = 400;

let lastId = 0;

export class OpenDocument {
  /** Stays the same when the document is saved or renamed. */
  readonly id = ++lastId;
  /** Byte-order mark of the file, put back by each save. */
  mark = '';
  /** What ends the file's lines, for a text that has only one. */
  eol = '';
  /** The path with its links resolved, as last heard from the host: tells one file reached in two ways. */
  realPath = '';
  /** The hash of the file that the text began from; empty where there was none. */
  base = '';
  /** When the file was last changed, as far as this page knows; 0 while it knows nothing. */
  mtimeMs = 0;
  /** The text that comes is that of its file: others have written it. */
  isFromDisk = false;
  /** Somebody has undone what had come from disk, and has written on from there: no redo brings that back. */
  isWithoutOthers = false;
  /** Why the last save failed, in the host's words. */
  problem = '';
  /** Untitled documents have no file yet; their `path` is "untitled://N". */
  readonly #path = signal('');
  readonly #name = signal('');
  readonly #language = signal('plaintext');
  readonly #dirty = signal(false);
  readonly #edits = signal(0);
  readonly #rival = signal<FileOnDisk | undefined>(undefined);
  readonly #hasLostFile = signal(false);
  #holder: TextHolder = new PlainText('');
  #saved = { text: '', version: 0 };
  #joined: readonly Joined[] = [];
  /** Versions from which redo leads to a text that has come from disk. */
  readonly #replaced = new Set<number>();
  #last = { version: 0, newest: 0 };
  #changes: readonly TextChange[] | undefined;
  #comparing: ReturnType<typeof setTimeout> | undefined;

  readonly #onEdited: (document: OpenDocument) => void;

  constructor(path: string, text: string, name: string, onEdited: (document: OpenDocument) => void) {
    this.#onEdited = onEdited;
    this.#holder = new PlainText(text);
    this.saveAs(path, name);
    if (this.isUntitled) this.#dirty.value = true;
    else this.#saved = { text, version: this.#holder.version };
  }

  /** Absolute path, or "untitled://N". */
  get path(): string {
    return this.#path.value;
  }
  get name(): string {
    return this.#name.value;
  }
  get language(): string {
    return this.#language.value;
  }
  get isUntitled(): boolean {
    return isUntitledPath(this.path);
  }
  /** The text differs from what is on disk. */
  get isDirty(): boolean {
    return this.#dirty.value;
  }
  /** Another text that stands in the file by now: the person chooses which one stays. */
  get rival(): FileOnDisk | undefined {
    return this.#rival.value;
  }
  set rival(rival: FileOnDisk | undefined) {
    this.#rival.value = rival;
  }
  /** The file was deleted or moved by someone else; saving writes it again. */
  get hasLostFile(): boolean {
    return this.#hasLostFile.value;
  }
  set hasLostFile(hasLost: boolean) {
    this.#hasLostFile.value = hasLost;
  }
  /** Goes up with every change of the text: what follows the text follows this, and reads it when needed. */
  get edits(): ReadonlySignal<number> {
    return this.#edits;
  }
  /** What was last read from disk or written to it. */
  get savedText(): string {
    return this.#saved.text;
  }
  get length(): number {
    return this.#holder.length;
  }

  /** The current text, unsaved edits included. */
  read(): string {
    return this.#holder.read();
  }

  /** Puts another text in place; once a pane has shown the document, undo brings the earlier one back. */
  replace(text: string): void {
    if (text !== this.read()) this.#put(text);
    this.edited([]);
  }

  #put(text: string): void {
    // the editor's model tells of each change by itself
    if (this.#holder instanceof PlainText) this.#changes = undefined;
    this.#holder.replace(text);
  }

  /** Puts in place what a text has become together with what others have written. */
  joinWith(text: string): void {
    const from = this.snapshot();
    this.#put(text);
    const to = { text, version: this.#holder.version };
    this.#joined = [...this.#joined.filter(({ isOut }) => !isOut), { from, to, isOut: false }];
  }

  /**
   * Who undoes what they have typed means nothing that others have written: where that went on the way, it comes back.
   * Tells whether it did.
   */
  joinAgain(): boolean {
    const gone = this.#joined.filter(({ isOut }) => isOut);
    if (!gone.length) return false;
    const mine = this.read();
    const both = gone.reduce((text, { from, to }) => {
      const merged = mergeTexts(from.text, text, to.text);
      return merged.takesOut ? text : merged.text;
    }, mine);
    if (both !== mine) this.joinWith(both);
    return both !== mine;
  }

  /** The next step forward is what others have written: none of the person's. */
  get isBeforeOthers(): boolean {
    return this.#joined.some(({ from }) => from.version === this.#holder.version);
  }

  /** The next step forward is what has come from disk, by a merge for example. */
  get isBeforeDisk(): boolean {
    return this.#replaced.has(this.#holder.version);
  }

  /** Takes over what is on disk now, text and baseline. */
  takeFromDisk(file: FileOnDisk): void {
    this.mark = file.mark;
    this.realPath = file.realPath ?? this.realPath;
    if (file.text !== this.read()) {
      const { version } = this.snapshot();
      this.isFromDisk = true;
      this.#put(file.text);
      this.isFromDisk = false;
      this.#replaced.add(version);
    }
    this.markSaved(this.snapshot(), file);
    this.#edits.value++;
  }

  /** The file has changed under what is typed. `text` holds both, and is not saved yet. */
  takeUnder(file: FileOnDisk, text: string): void {
    this.mark = file.mark;
    if (text !== this.read()) this.#put(text);
    this.markSaved({ text: file.text, version: Number.NaN }, file);
    this.edited([]);
  }

  /** The text as it stands, to be named again when it has reached the disk. */
  snapshot(): { readonly text: string; readonly version: number } {
    this.#holder.endStep();
    return { text: this.read(), version: this.#holder.version };
  }

  /** A snapshot is what stands in the file; what was typed since then stays unsaved. */
  markSaved(
    snapshot: { readonly text: string; readonly version: number },
    { hash, mtimeMs }: Pick<FileOnDisk, 'hash' | 'mtimeMs'>,
  ): void {
    this.#saved = snapshot;
    this.eol = lineEndOf(snapshot.text) || this.eol;
    this.base = hash;
    this.mtimeMs = mtimeMs;
    this.rival = undefined;
    this.hasLostFile = false;
    this.isWithoutOthers = false;
    this.#judge();
    this.#changes = this.isDirty ? undefined : [];
  }

  /** Whoever changes the text in the editor's model says so here. */
  edited(changes: readonly TextChange[]): void {
    this.#changes &&= [...this.#changes, ...changes];
    const { version } = this.#holder;
    const { newest } = this.#last;
    // Whoever writes on after an undo has nothing left to redo.
    if (version > newest && this.#replaced.delete(this.#last.version)) this.isWithoutOthers = true;
    this.#last = { version, newest: Math.max(version, newest) };
    for (const joined of this.#joined) {
      if (version === joined.from.version) joined.isOut = true;
      else if (version === joined.to.version) joined.isOut = false;
    }
    this.#edits.value++;
    this.#judge();
    this.#onEdited(this);
  }

  /** The file was renamed; the text keeps its language. */
  moveTo(path: string): void {
    this.#path.value = path;
    this.#name.value = basename(path);
    this.realPath = '';
    this.hasLostFile = false;
  }

  /** The document now lives in this file, and takes the language of its name or first line. */
  saveAs(path: string, name = basename(path)): void {
    this.#path.value = path;
    this.#name.value = name;
    this.#language.value = detectLanguage(name, this.read());
  }

  /**
   * What was changed since this was asked last, or since the text was as in the file; undefined when only the whole
   * text tells. `isKnown`: whoever asks knows the text from now on.
   */
  takeChanges({ isKnown = true } = {}): readonly TextChange[] | undefined {
    const changes = this.#changes;
    this.#changes = isKnown ? [] : undefined;
    return changes;
  }

  /** Another file has taken its place; the text goes on as an untitled one. */
  loseFile(path: string): void {
    this.saveAs(path, this.name);
    this.#saved = { text: '', version: Number.NaN };
    this.#changes = undefined;
    this.rival = undefined;
    this.hasLostFile = false;
    this.#judge();
  }

  /** The editor's model takes the text over. */
  holdIn(holder: TextHolder): void {
    const wasDirty = this.#dirty.peek();
    const { length } = this.#holder;
    this.#holder = holder;
    if (holder.length !== length) this.#changes = undefined;
    // the saved text is what the model makes of it: opening a file never changes it
    if (!wasDirty) this.#saved = this.snapshot();
    else this.#saved = { text: this.#saved.text, version: Number.NaN };
  }

  dispose(): void {
    clearTimeout(this.#comparing);
    const text = this.read();
    this.#holder.dispose();
    this.#holder = new PlainText(text);
  }

  #judge(): void {
    clearTimeout(this.#comparing);
    const { text, version } = this.#saved;
    if (this.#holder.version === version) this.#dirty.value = false;
    else if (this.#holder.length !== text.length) this.#dirty.value = true;
    else if (text.length <= LONG_TEXT) this.#dirty.value = this.read() !== text;
    else {
      this.#dirty.value = true;
      this.#comparing = setTimeout(() => {
        this.#dirty.value = this.read() !== this.#saved.text;
      }, COMPARE_AFTER_MS);
    }
  }
}

const lineEndOf = (text: string): string => /\r?\n/.exec(text)?.[0] ?? '';

/** Its versions are negative, so that none is taken for one of the model that follows. */
class PlainText implements TextHolder {
  #text: string;
  version = -1;
  constructor(text: string) {
    this.#text = text;
  }
  get length(): number {
    return this.#text.length;
  }
  read(): string {
    return this.#text;
  }
  replace(text: string): void {
    this.#text = text;
    this.version--;
  }
  endStep(): void {}
  dispose(): void {}
}
