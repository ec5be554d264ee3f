/**
 * What is typed over a selection. Whole lines, as a triple click selects them, leave their last line break: else the next line
 * would come up. Where all is selected there is none. And a quotation mark or a bracket stands around a word; but lines, a quotation and a tag are written anew, and
 * the second sign of the pair would stay behind. So it would where something else follows, as in "(page - 1)" over "page".
 */
import type * as Monaco from 'monaco-editor/editor.js';

/** What the component's types leave out. */
interface Typed extends Monaco.editor.IStandaloneCodeEditor {
  onWillType(hear: (text: string) => void): void;
  onDidType(hear: (text: string) => void): void;
}

export function typeOverSelection(editor: Monaco.editor.IStandaloneCodeEditor): void {
  /** The first of the signs that the last key has put around what is still selected: only that leaves a selection. */
  let surrounded = '';
  let isWrittenAnew = false;
  (editor as Typed).onDidType((sign) => (surrounded = editor.getSelection()?.isEmpty() ? '' : sign));
  editor.onDidChangeCursorSelection(() => (surrounded = ''));

  /** Types the first sign again, over all of it: the second one then gives way to the person's own. */
  function writeAnew(sign: string): void {
    const { startLineNumber, startColumn, endLineNumber, endColumn } = editor.getSelection()!;
    editor.setSelection({
      startLineNumber,
      startColumn: startColumn - 1,
      endLineNumber,
      endColumn: endColumn + 1,
    });
    isWrittenAnew = true;
    editor.trigger('keyboard', 'type', { text: sign });
    isWrittenAnew = false;
  }

  (editor as Typed).onWillType((typed) => {
    const model = editor.getModel();
    const [selection, ...others] = editor.getSelections() ?? [];
    if (!model || !selection || selection.isEmpty()) return;
    if (isWrittenAnew) return editor.updateOptions({ autoSurround: 'never' });
    if (surrounded && !others.length && !/^["'`([{<]$/.test(typed)) return writeAnew(surrounded);
    const { startLineNumber, startColumn, endLineNumber, endColumn } = selection;
    const start = { startLineNumber, startColumn };
    const first = model.getValueInRange({
      ...start,
      endLineNumber: startLineNumber,
      endColumn: startColumn + 1,
    });
    let autoSurround: Monaco.editor.EditorAutoSurroundStrategy = 'languageDefined';
    if (endLineNumber > startLineNumber && startColumn === 1 && endColumn === 1) {
      autoSurround = 'never';
      const last = endLineNumber - 1;
      const isAll = startLineNumber === 1 && endLineNumber === model.getLineCount();
      if (typed !== '\n' && !others.length && !isAll) {
        editor.setSelection({ ...start, endLineNumber: last, endColumn: model.getLineMaxColumn(last) });
      }
    } else if (/["'`]/.test(first)) autoSurround = 'brackets';
    editor.updateOptions({ autoSurround });
  });
}
