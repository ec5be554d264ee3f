/**
 * A quotation mark or a bracket that is typed over a selection stands around it. But whole lines, a quotation and a tag are
 * written anew with their own first sign, and the second one of the pair would stay behind.
 */
import type * as Monaco from 'monaco-editor/editor.js';

/** Where "<" has a pair. */
const WITH_TAGS = /^(?:html|xml|markdown|plaintext)$/;

export function surroundWords(editor: Monaco.editor.IStandaloneCodeEditor): void {
  editor.onDidChangeCursorSelection(({ selection }) => {
    const model = editor.getModel();
    if (!model || selection.isEmpty()) return;
    const { startLineNumber: line, startColumn: column, endLineNumber, endColumn } = selection;
    const first = model.getValueInRange({
      startLineNumber: line,
      startColumn: column,
      endLineNumber: line,
      endColumn: column + 1,
    });
    let autoSurround: Monaco.editor.EditorAutoSurroundStrategy = 'languageDefined';
    if (endLineNumber > line && endColumn === 1) autoSurround = 'never';
    else if (/["'`]/.test(first)) autoSurround = 'brackets';
    else if (first === '<' && WITH_TAGS.test(model.getLanguageId())) autoSurround = 'quotes';
    editor.updateOptions({ autoSurround });
  });
}
