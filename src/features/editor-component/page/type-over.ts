/**
 * What is typed over a selection. Whole lines, as a triple click selects them, leave their last line break: else the next line
 * would come up. Where all is selected there is none. And a quotation mark or a bracket stands around a word; but lines, a
 * quotation and a tag are written anew, and the second sign of the pair would stay behind. So it would where something else
 * follows, as in "(page - 1)" over "page".
 */
import type * as Monaco from 'monaco-editor/editor.js';
import type { Typed } from './parts.ts';

export function typeOverSelection(editor: Typed): void {
  /** What the last keys have put before what is still selected, and the like behind it: only that leaves a selection. */
  let surrounded = '';
  let repeated = '';
  let isWrittenAnew = false;
  editor.onDidType((sign) => (surrounded = editor.getSelection()?.isEmpty() ? '' : repeated + sign));
  editor.onDidChangeCursorSelection(() => (surrounded = ''));

  /** Types the first signs again, over all of it: those behind then give way to the person's own. */
  function writeAnew(signs: string): void {
    const { startLineNumber, startColumn, endLineNumber, endColumn } = editor.getSelection()!;
    editor.setSelection({
      startLineNumber,
      startColumn: startColumn - signs.length,
      endLineNumber,
      endColumn: endColumn + signs.length,
    });
    isWrittenAnew = true;
    for (const sign of signs) editor.trigger('keyboard', 'type', { text: sign });
    isWrittenAnew = false;
  }

  editor.onWillType((typed) => {
    const model = editor.getModel();
    const [selection, ...others] = editor.getSelections() ?? [];
    if (!model || !selection || selection.isEmpty()) return;
    if (isWrittenAnew) return editor.updateOptions({ autoSurround: 'never' });
    repeated = typed === surrounded[0] ? surrounded : '';
    const isNextSign = repeated !== '' || /^["'`([{<]$/.test(typed);
    if (surrounded && !others.length && !isNextSign) return writeAnew(surrounded);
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
