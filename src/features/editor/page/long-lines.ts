/**
 * In a line of some megabytes the quicker way of taking input, `editContext`, takes up to a minute at each key: it hands over the
 * whole line. The colours of its brackets would keep the page for a second.
 */
import type * as Monaco from 'monaco-editor/editor.js';

type CodeEditor = Monaco.editor.IStandaloneCodeEditor;

const LONG_LINE = 100_000;

/** For the text that an editor has just got. */
export function spareLongLines(editor: CodeEditor): void {
  const enabled = !hasLongLine(editor.getModel());
  editor.updateOptions({ editContext: enabled });
  const bracketColorizationOptions = { enabled, independentColorPoolPerBracketType: false };
  editor.getModel()?.updateOptions({ bracketColorizationOptions });
}

/** For lines that grow long while one types. */
export function watchForLongLines(monaco: typeof Monaco, editor: CodeEditor): void {
  const mayBeLong = ({ range, text }: Monaco.editor.IModelContentChange) => {
    const model = editor.getModel()!;
    // Of several changes one may have taken the line of another out.
    const line = Math.min(range.startLineNumber, model.getLineCount());
    return text.length >= LONG_LINE || model.getLineLength(line) >= LONG_LINE;
  };
  editor.onDidChangeModelContent(({ changes }) => {
    if (editor.getOption(monaco.editor.EditorOption.editContext) && changes.some(mayBeLong)) {
      spareLongLines(editor);
    }
  });
}

/** In characters. Handed over line by line to the component's helper, such a text would keep the page for a moment. */
const LONG_TEXT = 2_000_000;

/** What the component's types leave out: the part that has a helper look for links, colours and confusing signs. */
interface Helped extends Monaco.editor.IEditorContribution {
  readonly _editorWorkerService: {
    _workerWithResources(texts: readonly Monaco.Uri[], isForced?: boolean): Promise<unknown>;
    canComputeUnicodeHighlights(text: Monaco.Uri): boolean;
  };
}

/** For all editors. Confusing signs are marked in what shows of a long text; links and colours are not. */
export function keepLongTexts({ editor: { getModel } }: typeof Monaco, editor: CodeEditor): void {
  const { _editorWorkerService: helper } = editor.getContribution<Helped>(
    'editor.contrib.unicodeHighlighter',
  )!;
  const isShort = (text: Monaco.Uri) => (getModel(text)?.getValueLength() ?? 0) < LONG_TEXT;
  const handOver = helper._workerWithResources.bind(helper);
  helper._workerWithResources = (texts, isForced) =>
    handOver(isForced ? texts : texts.filter(isShort), isForced);
  helper.canComputeUnicodeHighlights = isShort;
}

function hasLongLine(model: Monaco.editor.ITextModel | null): boolean {
  if (!model || model.getValueLength() < LONG_LINE) return false;
  for (let line = model.getLineCount(); line > 0; line--)
    if (model.getLineLength(line) >= LONG_LINE) return true;
  return false;
}
