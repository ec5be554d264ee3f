/** What other features show beside and behind the lines of a file: breakpoints, the line a debugger stands on. */
import { effect, type ReadonlySignal, signal } from '@preact/signals';
import type * as Monaco from 'monaco-editor/editor.js';
import { isSecondClick } from '../../../ui/double-click.ts';
import type { OpenDocument } from './document.ts';
import { shownIn } from './documents.ts';
import { whenEditorsExist } from './editors.ts';

export interface LineMark {
  /** 1-based. */
  readonly line: number;
  /** Class of a glyph in the gutter. */
  readonly glyph?: string;
  /** Class laid behind the whole line. */
  readonly behind?: string;
  /** Class of the line's number. */
  readonly number?: string;
}

/** Called in an effect, so that marks follow the signals it reads. */
type Marks = (document: OpenDocument) => readonly LineMark[];

const sources = signal<readonly Marks[]>([]);
export const addLineMarks = (marks: Marks): void => {
  sources.value = [...sources.peek(), marks];
};

export interface Gutter {
  /** A press in the strip left of the line numbers. */
  readonly onPress: (document: OpenDocument, line: number) => void;
  /** Class of the faint glyph on the line under the pointer; undefined shows none there. */
  readonly preview: (document: OpenDocument, line: number) => string | undefined;
}

/** Set by the feature whose marks a press in the gutter sets and removes. */
export const gutter = signal<Gutter | undefined>(undefined);

export function installMarks(): void {
  whenEditorsExist(({ monaco, primary, secondary }) => {
    showMarks(monaco, primary, shownIn.primary);
    showMarks(monaco, secondary, shownIn.secondary);
  });
}

function showMarks(
  monaco: typeof Monaco,
  editor: Monaco.editor.IStandaloneCodeEditor,
  inView: ReadonlySignal<OpenDocument | undefined>,
): void {
  const shown = editor.createDecorationsCollection();
  const preview = editor.createDecorationsCollection();
  const marksOn = ({ line, glyph, behind, number }: LineMark) => ({
    range: new monaco.Range(line, 1, line, 1),
    options: {
      isWholeLine: behind !== undefined,
      // Text that is typed at the line's start does not widen it.
      stickiness: monaco.editor.TrackedRangeStickiness.GrowsOnlyWhenTypingBefore,
      ...(glyph && { glyphMarginClassName: glyph }),
      ...(behind && { className: behind }),
      ...(number && { lineNumberClassName: number }),
    },
  });
  effect(() => {
    const document = inView.value;
    const marks = document ? sources.value.flatMap((source) => source(document)) : [];
    // The component moves them with each edit, and not always to the line that they are for.
    if (marks.length) void document?.edits.value;
    queueMicrotask(() => shown.set(marks.map(marksOn)));
  });

  /** Not on the numbers: there a press selects the line. */
  const lineBeside = ({ type, position }: Monaco.editor.IMouseTarget) =>
    type === monaco.editor.MouseTargetType.GUTTER_GLYPH_MARGIN ? position?.lineNumber : undefined;
  editor.onMouseDown(({ target, event }) => {
    // The second click of a double one would take back what the first has set.
    if (!event.leftButton || isSecondClick()) return;
    const document = inView.peek();
    const line = lineBeside(target);
    if (document && line) gutter.peek()?.onPress(document, line);
    preview.clear();
  });
  editor.onMouseMove(({ target }) => {
    const document = inView.peek();
    const line = lineBeside(target);
    const glyph = document && line && gutter.peek()?.preview(document, line);
    preview.set(glyph && line ? [marksOn({ line, glyph })] : []);
  });
  editor.onMouseLeave(() => preview.clear());
}
