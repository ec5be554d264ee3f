/** The component ends brackets and comments by itself. Whoever writes that end as well has it once. */
import type * as Monaco from 'monaco-editor/editor.js';
import type { CodeEditor, Model } from './parts.ts';

export function writeEndsOnce(monaco: typeof Monaco, editor: CodeEditor): void {
  const ends = editor.createDecorationsCollection();
  editor.onKeyDown((event) => {
    const { key } = event.browserEvent;
    if (key === '/') closeComment(monaco, editor);
    else if (key === 'Enter') rememberEnds(monaco, editor, ends);
    else if (/^[)\]}]$/.test(key) && isWritten(monaco, editor, ends, key)) event.preventDefault();
  });
}

/** One of several lines ends as soon as it begins. */
function closeComment(monaco: typeof Monaco, editor: CodeEditor): void {
  const { lineNumber, column } = editor.getPosition()!;
  const line = editor.getModel()!.getLineContent(lineNumber);
  if (!/\/\*\*.*\*$/.test(line.slice(0, column - 1)) || line.slice(column - 1) !== ' */') return;
  const range = new monaco.Range(lineNumber, column, lineNumber, column + 3);
  editor.executeEdits('keyboard', [{ range, text: '' }]);
}

const BEGINS: Readonly<Record<string, string>> = { ')': '(', ']': '[', '}': '{' };

type Ends = Monaco.editor.IEditorDecorationsCollection;

/** The ends that the component has written behind brackets, where Enter takes them to a line below. */
function rememberEnds({ Range }: typeof Monaco, editor: CodeEditor, ends: Ends): void {
  const { lineNumber, column } = editor.getPosition()!;
  const line = editor.getModel()!.getLineContent(lineNumber);
  if (!/^(?:\(\)|\[\]|\{\})$/.test(line.slice(column - 2, column))) return;
  const [signs] = /^[)\]}]+/.exec(line.slice(column - 1))!;
  const places = [...signs].map((_, at) => new Range(lineNumber, column + at, lineNumber, column + at + 1));
  ends.append(places.map((range) => ({ range, options: { stickiness: 1 } })));
}

/** Goes behind the next of them when a person writes it: it would stay there beside theirs. */
function isWritten(
  { Range, Selection }: typeof Monaco,
  editor: CodeEditor,
  ends: Ends,
  key: string,
): boolean {
  const model = editor.getModel() as Model;
  const here = Range.fromPositions(editor.getPosition()!);
  const next = ends.getRanges().find((end) => {
    const isBehind = !end.isEmpty() && Range.compareRangesUsingStarts(here, end) <= 0;
    return (
      isBehind && !model.getValueInRange(here.setEndPosition(end.startLineNumber, end.startColumn)).trim()
    );
  });
  if (!next || model.getValueInRange(next) !== key || !editor.getSelection()!.isEmpty()) return false;
  // Somewhere around this end is missing.
  const around = model.bracketPairs.getBracketPairsInRange(here).toArray();
  const isOpen = (begin: Monaco.IRange) => BEGINS[key] === model.getValueInRange(begin);
  if (around.some((pair) => !pair.closingBracketRange && isOpen(pair.openingBracketRange))) return false;
  const { startLineNumber: line, startColumn: column } = here;
  // On a line of its own it keeps its place below the one that it ends.
  const isAlone =
    line < next.startLineNumber &&
    !model
      .getLineContent(line)
      .slice(0, column - 1)
      .trim();
  const start = isAlone ? 1 : column;
  const range = new Range(line, start, next.startLineNumber, isAlone ? 1 : next.startColumn);
  const behind = isAlone ? next.endColumn : column + 1;
  editor.pushUndoStop();
  editor.executeEdits('keyboard', [{ range, text: '' }], [new Selection(line, behind, line, behind)]);
  return true;
}
