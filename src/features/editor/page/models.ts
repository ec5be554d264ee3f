/** One editor model for each document: undo, markers and marks belong to the file, whichever pane shows it. */
import { signal } from '@preact/signals';
import type * as Monaco from 'monaco-editor/editor.js';
import { heedFirstSteps } from '../../editor-component/page/indentation.ts';
import { mendSearches, wrapEvenHugeTexts } from '../../editor-component/page/long-lines.ts';
import { holdHeights, showOneOf } from '../../editor-component/page/view.ts';
import { showStatus } from '../../status/page/status.ts';
import { endingOf } from '../../workspace/paths.ts';
import { textChanges } from '../line-changes.ts';
import type { OpenDocument, TextHolder } from './document.ts';
import { documents } from './documents.ts';

type Model = Monaco.editor.ITextModel;

const models = new WeakMap<OpenDocument, Model>();

/** The document's model; made when a pane first shows it. */
export function modelOf(monaco: typeof Monaco, document: OpenDocument): Model {
  const there = models.get(document);
  if (there) return there;
  const model = monaco.editor.createModel(document.read(), document.language, addressOf(monaco, document));
  models.set(document, model);
  mendSearches(model);
  wrapEvenHugeTexts(model);
  made.value++;
  document.holdIn(textOf(monaco, model));
  heedFirstSteps(model);
  let isBack = false;
  model.onDidChangeContent(({ changes, isUndoing, isRedoing }) => {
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
      queueMicrotask(() => showOneOf(monaco, model, lines));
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
