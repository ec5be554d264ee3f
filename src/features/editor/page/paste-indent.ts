/** What is pasted where Enter has indented brings an indentation of its own: with both it would stand too far in. */
import type * as Monaco from 'monaco-editor/editor.js';

/** More than any line is indented; those of a bundle are long. */
const MOST = 200;

export function indentPasteOnce(editor: Monaco.editor.IStandaloneCodeEditor): void {
  editor.onDidPaste(({ range: { startLineNumber: line, startColumn: column, endLineNumber, endColumn } }) => {
    const part = (from: number, to: number) => ({
      startLineNumber: line,
      startColumn: from,
      endLineNumber: line,
      endColumn: to,
    });
    const model = editor.getModel();
    const before = model?.getValueInRange(part(1, Math.min(column, MOST))) ?? '';
    const [own = ''] = /^\s+(?=\S)/.exec(model?.getValueInRange(part(column, column + MOST)) ?? '') ?? [];
    if (!before || before.trim() || !own) return;
    // One line goes where somebody writes; several stay as they stood to each other.
    const isOne = endLineNumber === line || (endLineNumber === line + 1 && endColumn === 1);
    editor.popUndoStop();
    editor.executeEdits('paste', [
      { range: isOne ? part(column, column + own.length) : part(1, column), text: '' },
    ]);
    editor.pushUndoStop();
  });
}
