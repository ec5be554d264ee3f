/** One editor model for each document: undo, markers and marks belong to the file, whichever pane shows it. */
import { signal } from '@preact/signals';
import type * as Monaco from 'monaco-editor/editor.js';
import { showStatus } from '../../status/page/status.ts';
import { textChanges } from '../line-changes.ts';
import type { OpenDocument, TextHolder } from './document.ts';
import { documents } from './documents.ts';
import { mendSearches, wrapEvenHugeTexts } from './long-lines.ts';

type Model = Monaco.editor.ITextModel;

const models = new WeakMap<OpenDocument, Model>();

/** The document's model; made when a pane first shows it. */
export function modelOf(monaco: typeof Monaco, document: OpenDocument): Model {
  const there = models.get(document);
  if (there) return there;
  const text = document.read();
  const model = monaco.editor.createModel(text, document.language, addressOf(monaco, document));
  models.set(document, model);
  mendSearches(model);
  wrapEvenHugeTexts(model);
  made.value++;
  document.holdIn(textOf(monaco, model));
  let isIndented = INDENTED.test(text);
  let isBack = false;
  model.onDidChangeContent(({ changes, isUndoing, isRedoing }) => {
    // The component looks at the first text alone, and what is pasted into a new file goes on in steps of its own.
    if (!isIndented && changes.some(({ text }) => INDENTED.test(text))) {
      isIndented = true;
      model.detectIndentation(true, model.getOptions().tabSize);
    }
    document.edited(
      changes.map(({ rangeOffset, rangeLength, text }) => ({ at: rangeOffset, length: rangeLength, text })),
    );
    // It may have been a mistake of theirs, or a merge that a save would now take back.
    if (isUndoing && document.isBeforeDisk)
      showStatus(
        `Undone: what was written to ${document.name} outside the editor. Redo brings it back.`,
        8_000,
      );
    if (isUndoing || isRedoing) {
      passOthers(document, model, isUndoing);
      const lines = changes.map(({ range }) => range.startLineNumber);
      queueMicrotask(() => showOneOf(lines, monaco, model));
    } else if (isBack) {
      // No step leads forward any more: what others have written stands there again.
      queueMicrotask(() => document.joinAgain());
    }
    isBack = isUndoing;
  });
  return model;
}

/** Each undo takes back, and each redo brings, something that the person has done. */
function passOthers(document: OpenDocument, model: Model, isUndoing: boolean): void {
  queueMicrotask(() => {
    if (!document.isBeforeOthers) return;
    if (isUndoing && model.canUndo()) model.undo();
    else model.redo();
  });
}

/** What the agent has changed has no cursor to go back to: out of view it would be taken back unseen. */
function showOneOf(lines: readonly number[], { editor: { getEditors } }: typeof Monaco, model: Model): void {
  for (const editor of getEditors()) {
    if (editor.getModel() !== model || !editor.hasTextFocus()) continue;
    const isInView = (line: number) =>
      editor.getVisibleRanges().some((part) => part.startLineNumber <= line && line <= part.endLineNumber);
    if (!lines.some(isInView)) editor.revealLineInCenter(lines.at(-1)!);
  }
}

const INDENTED = /\n[\t ]+\S/;
/** Columns that blanks would make one of. */
const TABLE = /\S\t/;

const BY_FOUR = { tabSize: 4, indentSize: 4 };
/** How languages are indented, whatever else one prefers. */
const CUSTOMS: Readonly<Record<string, Monaco.editor.ITextModelUpdateOptions>> = {
  go: { insertSpaces: false },
  makefile: { insertSpaces: false },
  python: BY_FOUR,
  php: BY_FOUR,
  java: BY_FOUR,
  rust: BY_FOUR,
};

/** To look through a long log would hold up whoever goes from one file to the next. */
const BEGINNING = { startLineNumber: 1, startColumn: 1, endLineNumber: 1_000, endColumn: 1 };

/** A text that has steps of its own goes on in them, a new one in those of another that is open. */
export function indentAs(language: string, model: Model, all: readonly Model[]): void {
  const hasSteps = (one: Model) => INDENTED.test(one.getValueInRange(BEGINNING));
  const isTable = language === 'plaintext' && TABLE.test(model.getValueInRange(BEGINNING));
  if (isTable || /\.tsv$/i.test(model.uri.path)) return model.updateOptions({ insertSpaces: false });
  if (hasSteps(model)) return;
  const like = all.find((other) => other.getLanguageId() === language && hasSteps(other))?.getOptions();
  if (!like) return model.updateOptions(CUSTOMS[language] ?? {});
  const { insertSpaces, tabSize, indentSize } = like;
  model.updateOptions({ insertSpaces, tabSize, indentSize });
}

/** One step of indentation, as one types it there. */
export function stepIn(model: Model): string {
  const { insertSpaces, indentSize } = model.getOptions();
  return insertSpaces ? ' '.repeat(indentSize) : '\t';
}

/** Whether the editor holds its text, and tells of each change. */
export const hasModel = (document: OpenDocument): boolean => models.has(document);

export const documentOf = (model: Model | null): OpenDocument | undefined =>
  documents.peek().find((document) => model && models.get(document) === model);

/** Counted, for what follows their addresses. */
const made = signal(0);

/**
 * Where the scripts lie now whose model has another address: they began as a new text, or were renamed. By that address, for
 * `placeFiles`; in JSON, so that what follows it runs only when something is different.
 */
export function movedScripts({ Uri }: typeof Monaco): string {
  void made.value;
  const places: Record<string, [string]> = {};
  for (const document of documents.value) {
    const { name, path, language, isUntitled } = document;
    const address = models.get(document)?.uri.toString();
    if (!address || !/^(java|type)script$/.test(language)) continue;
    const place = isUntitled ? `${address}/${name}` : Uri.file(path).toString();
    if (isUntitled ? endingOf(address) !== endingOf(name) : place !== address) places[address] = [place];
  }
  return JSON.stringify(places);
}

const endingOf = (name: string) => /\.(\w+)$/.exec(name)?.[1];

/** The language services go by this address. After a rename another document may still hold it. */
function addressOf({ Uri, editor }: typeof Monaco, { path, isUntitled, id }: OpenDocument): Monaco.Uri {
  if (isUntitled) return Uri.from({ scheme: 'untitled', path: `/${id}` });
  const address = Uri.file(path);
  return editor.getModel(address) ? address.with({ authority: `${id}` }) : address;
}

function textOf(monaco: typeof Monaco, model: Model): TextHolder {
  return {
    read: () => model.getValue(),
    get length() {
      return model.getValueLength();
    },
    get version() {
      return model.getAlternativeVersionId();
    },
    replace(text) {
      model.pushStackElement();
      if (text.includes('\n')) model.pushEOL(text.includes('\r\n') ? 1 : 0);
      // a step of its own: the component counts the places of an edit by the line ends that it finds
      model.pushStackElement();
      const settle = holdHeights(monaco, model);
      // The line that somebody has just begun elsewhere keeps its indentation.
      model.updateOptions({ trimAutoWhitespace: false });
      model.pushEditOperations(null, differences(model, text), () => null);
      model.updateOptions({ trimAutoWhitespace: true });
      settle();
      model.pushStackElement();
    },
    endStep: () => model.pushStackElement(),
    dispose: () => model.dispose(),
  };
}

/**
 * Lines may come and go above the one with the cursor, or where that is out of view, above the first one that shows: it stays
 * at its height, under the eyes and the mouse. Who looks at the head of a file goes on seeing that.
 */
function holdHeights({ editor: { getEditors, TrackedRangeStickiness } }: typeof Monaco, model: Model) {
  const held = getEditors().flatMap((editor) => {
    const shown = editor.getModel() === model && editor.getScrollTop() > 0 ? editor.getVisibleRanges() : [];
    const cursor = editor.getPosition()?.lineNumber ?? 0;
    const isInView = shown.some((part) => part.startLineNumber <= cursor && cursor <= part.endLineNumber);
    const line = isInView ? cursor : shown[0]?.startLineNumber;
    if (!line) return [];
    const heightOf = (line: number) => editor.getTopForLineNumber(line) - editor.getScrollTop();
    const range = {
      startLineNumber: line,
      startColumn: 1,
      endLineNumber: line,
      endColumn: model.getLineMaxColumn(line),
    };
    const stickiness = TrackedRangeStickiness.NeverGrowsWhenTypingAtEdges;
    const mark = editor.createDecorationsCollection([{ range, options: { stickiness } }]);
    return { editor, heightOf, before: heightOf(line), mark };
  });
  return () => {
    for (const { editor, heightOf, before, mark } of held) {
      const now = mark.getRange(0)?.startLineNumber;
      mark.clear();
      if (now) editor.setScrollTop(editor.getScrollTop() + heightOf(now) - before);
    }
  };
}

/** Cursors, marks and folded parts outside of what differs stay where they are. */
const differences = (model: Model, text: string): Monaco.editor.IIdentifiedSingleEditOperation[] =>
  textChanges(model.getValue(), text).map(({ at, length, text }) => {
    const from = model.getPositionAt(at);
    const to = model.getPositionAt(at + length);
    return {
      range: {
        startLineNumber: from.lineNumber,
        startColumn: from.column,
        endLineNumber: to.lineNumber,
        endColumn: to.column,
      },
      text,
    };
  });
