/**
 * What is typed over a selection. Whole lines, as a triple click selects them, leave their last line break: else the next line
 * would come up. And a quotation mark or a bracket stands around a word; but lines, a quotation and a tag are written anew, and
 * the second sign of the pair would stay behind.
 */
import type * as Monaco from 'monaco-editor/editor.js';

/** What the component's types leave out. */
interface Typed extends Monaco.editor.IStandaloneCodeEditor {
  onWillType(hear: (text: string) => void): void;
}

/** Where "<" has a pair. */
const WITH_TAGS = /^(?:html|xml|markdown|plaintext)$/;

export function typeOverSelection(editor: Monaco.editor.IStandaloneCodeEditor): void {
  (editor as Typed).onWillType((typed) => {
    const model = editor.getModel();
    const [selection, ...others] = editor.getSelections() ?? [];
    if (!model || !selection || selection.isEmpty()) return;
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
      if (typed !== '\n' && !others.length) {
        editor.setSelection({ ...start, endLineNumber: last, endColumn: model.getLineMaxColumn(last) });
      }
    } else if (/["'`]/.test(first)) autoSurround = 'brackets';
    else if (first === '<' && WITH_TAGS.test(model.getLanguageId())) autoSurround = 'quotes';
    editor.updateOptions({ autoSurround });
  });
}
