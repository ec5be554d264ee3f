/**
 * Text far behind the rest of its line is out of view, and runs all the same: whoever sends somebody a program to look at may
 * have put it there. Dots lead to it, as in a table of contents.
 */
import type * as Monaco from 'monaco-editor/editor.js';
import { counted } from '../../../text.ts';

/** Of empty room, in columns. */
const FAR = 40;
/** No editor shows more of a line at once. */
const IN_VIEW = 1_000;
/** In ms: nobody needs to be led to what they are typing. */
const PAUSE = 300;

export function leadToFarText(monaco: typeof Monaco, editor: Monaco.editor.IStandaloneCodeEditor): void {
  const leaders = editor.createDecorationsCollection();
  const look = () => {
    const model = editor.getModel();
    const lines = editor
      .getVisibleRanges()
      .flatMap(({ startLineNumber: first, endLineNumber: last }) =>
        Array.from({ length: last - first + 1 }, (_, at) => first + at),
      );
    const { viewportColumn } = editor.getLayoutInfo();
    const found = model ? lines.flatMap((line) => leadersIn(monaco, model, line, viewportColumn)) : [];
    if (found.length || leaders.length) leaders.set(found);
  };
  editor.onDidScrollChange(({ scrollTopChanged }) => scrollTopChanged && look());
  editor.onDidLayoutChange(look);
  editor.onDidChangeModel(look);
  let pause: ReturnType<typeof setTimeout> | undefined;
  editor.onDidChangeModelContent(() => {
    clearTimeout(pause);
    pause = setTimeout(look, PAUSE);
  });
}

function leadersIn(
  monaco: typeof Monaco,
  model: Monaco.editor.ITextModel,
  line: number,
  /** Columns that the editor has room for. */
  shown: number,
): Monaco.editor.IModelDeltaDecoration[] {
  const text = model.getValueInRange(new monaco.Range(line, 1, line, IN_VIEW));
  const { tabSize } = model.getOptions();
  const widthOf = (part: string) => part.length + (part.split('\t').length - 1) * (tabSize - 1);
  return [...text.matchAll(/(?<=\S)\s{4,}/g)].flatMap(({ index, 0: gap }) => {
    const width = widthOf(gap);
    const end = index + gap.length + 1;
    const isInView = widthOf(text.slice(0, end)) < shown;
    if (width < FAR || isInView || model.getLineLastNonWhitespaceColumn(line) <= end) return [];
    const options = {
      inlineClassName: 'far-text',
      hoverMessage: { value: `${counted(width, 'space')} or more, and then the line goes on` },
    };
    return { range: new monaco.Range(line, index + 1, line, end), options };
  });
}
