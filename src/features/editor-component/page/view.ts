/** What one sees of a text: the lines under the eyes stay there. */
import type * as Monaco from 'monaco-editor/editor.js';
import type { CodeEditor } from './parts.ts';

type Model = Monaco.editor.ITextModel;

export const isInView = (editor: Monaco.editor.ICodeEditor, line: number): boolean =>
  editor.getVisibleRanges().some((part) => part.startLineNumber <= line && line <= part.endLineNumber);

/** The editor takes the size of its place, and keeps its own while that does not show. */
export function followSize(editor: CodeEditor): void {
  const observer = new ResizeObserver(([entry]) => {
    const { width, height } = entry!.contentRect;
    if (!width || !height) return;
    const line = lineInView(editor);
    editor.layout({ width, height });
    // Its column may go out of view: all lines would lose their beginnings for that.
    if (line) editor.revealLineInCenterIfOutsideViewport(line.lineNumber);
  });
  observer.observe(editor.getContainerDomNode());
}

/** Where the cursor is, if one sees it. */
function lineInView(editor: CodeEditor): Monaco.Position | null {
  const position = editor.getPosition();
  const { top = -1 } = (position && editor.getScrolledVisiblePosition(position)) ?? {};
  return top >= 0 && top < editor.getLayoutInfo().height ? position : null;
}

/** What the agent has changed has no cursor to go back to: out of view it would be taken back unseen. */
export function showOneOf(
  { editor: { getEditors } }: typeof Monaco,
  model: Model,
  lines: readonly number[],
): void {
  for (const editor of getEditors()) {
    if (editor.getModel() !== model || !editor.hasTextFocus()) continue;
    if (!lines.some((line) => isInView(editor, line))) editor.revealLineInCenter(lines.at(-1)!);
  }
}

/**
 * Lines may come and go above the one with the cursor, or where that is out of view, above the first one that shows: it stays
 * at its height, under the eyes and the mouse. Who looks at the head of a file goes on seeing that.
 */
export function holdHeights({ editor: { getEditors, TrackedRangeStickiness } }: typeof Monaco, model: Model) {
  const held = getEditors().flatMap((editor) => {
    if (editor.getModel() !== model || editor.getScrollTop() <= 0) return [];
    const cursor = editor.getPosition()?.lineNumber ?? 0;
    const line = isInView(editor, cursor) ? cursor : editor.getVisibleRanges()[0]?.startLineNumber;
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
