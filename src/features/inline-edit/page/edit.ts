/**
 * An inline edit, from the selected text to the answer in its place. The document stays as it is until the person takes
 * the answer, and that goes only where the text still reads as it did.
 */
import { signal } from '@preact/signals';
import type * as Monaco from 'monaco-editor/editor.js';
import { type Ask, createAsk } from '../../ask/page/ask.ts';
import { alignedDiff } from '../../changes/aligned-diff.ts';
import { restoreRedacted } from '../../changes/restore-redacted.ts';
import { type KeptBack, sayKeptBack } from '../../context/redact.ts';
import { fitted } from '../../editor/fit.ts';
import { colouredLines } from '../../editor/page/colours.ts';
import { type Editors, editors } from '../../editor/page/editors.ts';
import { documentOf } from '../../editor/page/models.ts';
import { stepIn } from '../../editor-component/page/indentation.ts';
import type { CodeEditor } from '../../editor-component/page/parts.ts';
import { showStatus } from '../../status/page/status.ts';
import { buildInlinePrompt, MOST_SELECTED, surroundingsOf } from '../prompt.ts';
import { extractInlineReplacement, newLineAfter } from '../replacement.ts';

/** A line of the proposal, with its colours as HTML. */
interface PreviewLine {
  readonly html: string;
  readonly isNew: boolean;
}

/** Line ends as "\n", whatever the file has. */
const LF = 1;

export type InlineEdit = ReturnType<typeof createEdit>;

/** Where the text may not be sent it takes what one types all the same, which would go into the text: and says why. */
export function createInlineEdit(
  editor: CodeEditor | null,
  typed: string,
  keptBack?: KeptBack,
): InlineEdit | undefined {
  const model = editor?.getModel();
  const document = documentOf(model ?? null);
  const marked = editor?.getSelection();
  if (!editor || !model || !document) return refuse('Open a file in the editor first');
  if (!marked) return refuse('Editor not ready');
  const selection = inWholeLines(model, marked);
  const isLong = model.getValueLengthInRange(selection, LF) > MOST_SELECTED;
  const refusal = keptBack ? sayKeptBack(document.name, keptBack) : '';

  const { startLineNumber: start, endLineNumber, endColumn } = selection;
  // Whole lines end before the first letter of the next one.
  const end = endColumn === 1 ? Math.max(start, endLineNumber - 1) : endLineNumber;
  const isInsert = selection.isEmpty();
  const ask = createAsk(isInsert ? `Insert at L${start}–${end}` : `Edit selection (L${start}–${end})`, typed);
  showStatus(
    isInsert
      ? 'Inline insert — describe what to add, then Enter'
      : 'Inline edit — describe the change, then Enter',
  );
  if (refusal || isLong) ask.fail('Not possible here', refusal || TOO_LONG);
  return createEdit({ ...editors.peek()!, editor, model, selection, ask, refusal, fileName: document.name });
}

/** Who selects from the first letter of a line on means whole lines: the rest of the last one would stand behind the answer. */
function inWholeLines(model: Monaco.editor.ITextModel, selection: Monaco.Selection): Monaco.Selection {
  const { startLineNumber: first, startColumn, endLineNumber: last, endColumn } = selection;
  const hasBefore = (line: number, column: number) =>
    model
      .getLineContent(line)
      .slice(0, column - 1)
      .trim() !== '';
  if (selection.isEmpty() || hasBefore(first, startColumn)) return selection;
  const lines = selection.setStartPosition(first, 1);
  if (first === last || !hasBefore(last, endColumn)) return lines;
  return lines.setEndPosition(last, model.getLineMaxColumn(last));
}

function refuse(reason: string): undefined {
  showStatus(reason, 5000);
}

const READY = 'Ready — Accept (Enter) or Esc';

const TOO_LONG = `An inline edit takes at most ${MOST_SELECTED.toLocaleString('en')} characters: select less`;

interface Place extends Pick<Editors, 'monaco'> {
  readonly editor: CodeEditor;
  readonly model: Monaco.editor.ITextModel;
  readonly selection: Monaco.Selection;
  readonly ask: Ask;
  /** Why nothing of this file may be sent; empty where it may. */
  readonly refusal: string;
  readonly fileName: string;
}

function createEdit({ monaco, editor, model, selection, ask, refusal, fileName }: Place) {
  const isInsert = selection.isEmpty();
  /** Moves with the text while one types elsewhere. */
  const { NeverGrowsWhenTypingAtEdges: stickiness } = monaco.editor.TrackedRangeStickiness;
  const [place = ''] = model.deltaDecorations([], [{ range: selection, options: { stickiness } }]);
  /** What the person sees there: the selected text, then those of its lines that would go. */
  let marks: string[] = [];
  const mark = (ranges: readonly Monaco.IRange[], className: string) => {
    const options = { className, stickiness, showIfCollapsed: true, shouldFillLineOnLineBreak: false };
    marks = model.deltaDecorations(
      marks,
      ranges.map((range) => ({ range, options })),
    );
  };
  const markPlace = (range: Monaco.IRange) =>
    mark([range], isInsert ? 'inline-edit-cursor' : 'inline-edit-selected');
  markPlace(selection);
  let selected = model.getValueInRange(selection, LF);
  /** What the answer is for: who has changed it since wants another one. */
  let instruction = '';
  let proposed = '';
  const isAnswered = () => proposed !== '' && ask.text.peek().trim() === instruction;
  const preview = signal<readonly PreviewLine[]>([]);
  ask.text.subscribe(() => {
    if (proposed) ask.title.value = isAnswered() ? READY : 'Changed — Enter asks again';
  });
  const language = model.getLanguageId();

  /** Null once the text has gone. */
  const placeNow = () => (model.isDisposed() ? null : model.getDecorationRange(place));

  async function run(): Promise<void> {
    instruction = ask.text.peek().trim();
    const range = placeNow();
    if (!instruction) return showStatus('Enter an edit instruction');
    if (!range) return;
    if (refusal) return ask.fail('Not possible here', refusal);
    proposed = '';
    preview.value = [];
    markPlace(range);
    selected = model.getValueInRange(range, LF);
    if (selected.length > MOST_SELECTED) return ask.fail('Failed — try again', TOO_LONG);
    const before = new monaco.Range(1, 1, range.startLineNumber, range.startColumn);
    const start = model.getValueLengthInRange(before, LF);
    const around = surroundingsOf(model.getValue(LF), start, start + selected.length);
    if (!around) {
      return ask.fail('Failed — try again', 'The selection cuts through a secret. Select whole lines.');
    }
    const prompt = buildInlinePrompt({ ...around, fileName, language, instruction });
    const request = { prompt, mode: 'inline_edit', inline_edit: true };
    const answer = await ask.answer(request, 'Inline edit failed');
    if (answer !== undefined && placeNow()) await propose(answer);
  }

  async function propose(answer: string): Promise<void> {
    const replacement = extractInlineReplacement(answer, { fileName, language, selected });
    if (!replacement) {
      ask.fail(
        'No usable answer — try again',
        'The model returned a multi-file project. Cancel and try again (Ctrl+K).',
      );
      return showStatus(
        'AI returned a full project instead of a snippet — try again with a clearer instruction',
        5000,
      );
    }
    const range = placeNow()!;
    const line = model.getLineContent(range.startLineNumber);
    const lineBefore = line.slice(0, range.startColumn - 1);
    const isAtEnd = isInsert && !line.slice(range.startColumn - 1).trim();
    // Else the line that follows would go on behind a comment or a bracket.
    const lineEnd = isInsert && !isAtEnd && !lineBefore.trim() ? `\n${lineBefore}` : '';
    const step = stepIn(model);
    const newLine = isAtEnd ? newLineAfter(line, step) : '';
    const lineStart = newLine ? newLine.slice(1) : lineBefore;
    let text: string;
    try {
      const restored = restoreRedacted(lineBefore + replacement, linesAround(range)).slice(lineBefore.length);
      const { endLineNumber, endColumn } = range;
      const end = new monaco.Range(endLineNumber, endColumn, model.getLineCount() + 1, 1);
      const after = model.getValueInRange(end, LF);
      text = fitted(restored, { before: lineStart, there: selected, after }, step);
    } catch (error) {
      return ask.fail('Failed — try again', (error as Error).message);
    }
    const whole = (lineStart.trim() ? '' : lineStart) + text.trimEnd();
    const shown = await colouredLines(monaco, whole, language, model.getOptions().tabSize);
    if (!placeNow()) return;
    proposed = newLine + text + lineEnd;
    showChange(text, shown, range);
    ask.ready(READY);
    showStatus('Inline edit ready — Enter to accept, Esc to cancel', 5000);
  }

  /** What the AI has seen of secrets stands in whole lines; of an insertion in those around it. */
  function linesAround({ startLineNumber, endLineNumber }: Monaco.IRange): string {
    const margin = isInsert ? 24 : 0;
    const first = Math.max(1, startLineNumber - margin);
    const last = Math.min(model.getLineCount(), endLineNumber + margin);
    return model.getValueInRange(new monaco.Range(first, 1, last, model.getLineMaxColumn(last)), LF);
  }

  /** Marks what is new in the lines of the preview, and in the editor what would go. */
  function showChange(text: string, shown: readonly string[], range: Monaco.IRange): void {
    const lines = alignedDiff(selected, text);
    const isNew = new Set(lines.map(({ kind, newNumber }) => kind === 'added' && newNumber));
    preview.value = shown.map((html, index) => ({ html, isNew: isNew.has(index + 1) }));
    if (isInsert) return;
    const gone = lines.flatMap(({ kind, oldNumber = 0 }) => {
      if (kind !== 'removed') return [];
      const line = range.startLineNumber + oldNumber - 1;
      const whole = new monaco.Range(line, 1, line, model.getLineMaxColumn(line));
      return monaco.Range.intersectRanges(range, whole) ?? [];
    });
    mark(gone, 'inline-edit-removed');
  }

  /** One step for undo, whatever was typed before and after. */
  function apply(range: Monaco.IRange): boolean {
    editor.pushUndoStop();
    const isDone = editor.executeEdits('qav-inline-edit', [
      { range, text: proposed, forceMoveMarkers: true },
    ]);
    editor.pushUndoStop();
    return isDone;
  }

  return {
    editor,
    ask,
    isInsert,
    preview,
    /** The bar stands above the selected text, and below the line of the cursor, where new code goes. */
    lineBefore: () => (placeNow()?.startLineNumber ?? 1) - (isInsert ? 0 : 1),

    /** Takes the answer, or asks for one. True once the edit is over. */
    async accept(): Promise<boolean> {
      if (!isAnswered()) {
        await run();
        return false;
      }
      const range = placeNow();
      const isThere = range && editor.getModel() === model && model.getValueInRange(range, LF) === selected;
      if (isThere && apply(range)) showStatus('Inline edit applied');
      else showStatus('Could not apply inline edit', 5000);
      return true;
    },

    end(): void {
      ask.end();
      if (!model.isDisposed()) model.deltaDecorations([place, ...marks], []);
    },

    /** The file was closed. */
    onGone: (run: () => void) => model.onWillDispose(run),
  };
}
