/**
 * Long lines and long texts. The quicker way of taking input, `editContext`, hands over each line that is written in and all that
 * is selected: of some megabytes that takes up to a minute. The colours of their brackets would keep the page for a second.
 */
import type * as Monaco from 'monaco-editor/editor.js';
import { escapePattern, wordsInAnyForm } from '../../../text.ts';
import { showReason } from '../../status/page/status.ts';
import { endsSoon } from '../slow-pattern.ts';
import { type CodeEditor, type Model, partOf } from './parts.ts';

/** In characters. The component draws no more of a line: what is found behind that would show only where it wraps. */
const LONG_LINE = 10_000;
/** In characters. Handed over line by line to the component's helper, such a text would keep the page for a moment. */
const LONG_TEXT = 2_000_000;

function spareLongLines(editor: CodeEditor): void {
  const isWrapped = hasLongLine(editor.getModel());
  const enabled = !isWrapped && !isLong(editor.getModel());
  editor.updateOptions({ editContext: enabled, wordWrapOverride2: isWrapped ? 'on' : 'inherit' });
  const bracketColorizationOptions = { enabled, independentColorPoolPerBracketType: false };
  editor.getModel()?.updateOptions({ bracketColorizationOptions });
}

/** In one of more than 20 MB the component wraps nothing, and of a database's dump one could only read how its lines begin. */
export function wrapEvenHugeTexts(text: Monaco.editor.ITextModel): void {
  const model = text as Model;
  if (model.isTooLargeForTokenization() && hasLongLine(model)) model.isTooLargeForTokenization = () => false;
}

/** For each text that the editor gets, and for lines that grow long while one types. */
export function watchForLongLines(monaco: typeof Monaco, editor: CodeEditor): void {
  const mayBeLong = ({ range, text }: Monaco.editor.IModelContentChange) => {
    const model = editor.getModel()!;
    // Of several changes one may have taken the line of another out.
    const line = Math.min(range.startLineNumber, model.getLineCount());
    return text.length >= LONG_LINE || model.getLineLength(line) >= LONG_LINE;
  };
  editor.onDidChangeModel(() => spareLongLines(editor));
  editor.onDidChangeModelContent(({ changes }) => {
    if (editor.getOption(monaco.editor.EditorOption.editContext) && changes.some(mayBeLong)) {
      spareLongLines(editor);
    }
  });
}

/** For all editors. Confusing signs are marked in what shows of a long text; links and colours are not. */
export function keepLongTexts({ editor: { getModel } }: typeof Monaco, editor: CodeEditor): void {
  const { _editorWorkerService: helper } = partOf(editor, 'unicodeHighlighter')!;
  const isShort = (text: Monaco.Uri) => !isLong(getModel(text));
  const handOver = helper._workerWithResources.bind(helper);
  helper._workerWithResources = (texts, isForced) =>
    handOver(isForced ? texts : texts.filter(isShort), isForced);
  helper.canComputeUnicodeHighlights = isShort;
}

const isLong = (model: Monaco.editor.ITextModel | null) => (model?.getValueLength() ?? 0) >= LONG_TEXT;

const hasLongLine = (model: Monaco.editor.ITextModel | null): boolean =>
  model !== null && !longLines(model).next().done;

function* longLines(model: Monaco.editor.ITextModel): Generator<number> {
  if (model.getValueLength() < LONG_LINE) return;
  for (let line = model.getLineCount(); line > 0; line--)
    if (model.getLineLength(line) >= LONG_LINE) yield line;
}

type Search = (
  pattern: string,
  where: unknown,
  isPattern: boolean,
  isExact: boolean,
  ...more: unknown[]
) => unknown;

/**
 * Searches in this text find words in whichever form their accents stand there. With a pattern that would hold the window for good
 * they find nothing, and say why.
 */
export function mendSearches(model: Monaco.editor.ITextModel): void {
  let latest = '';
  let isBounded = true;
  const look = (text: string, isExact: boolean): boolean => {
    let pattern: RegExp;
    try {
      pattern = new RegExp(text, isExact ? 'gu' : 'giu');
    } catch {
      return true;
    }
    for (const line of longLines(model)) {
      if (endsSoon(pattern, model.getLineContent(line))) continue;
      showReason(`Line ${line} is too long for this pattern: it would take minutes or hours.`);
      return false;
    }
    return true;
  };
  const searches = model as unknown as Record<string, Search>;
  for (const name of ['findMatches', 'findNextMatch', 'findPreviousMatch']) {
    const find = searches[name]!.bind(model);
    searches[name] = (text, where, isPattern, isExact, ...more) => {
      if (!isPattern) {
        const words = wordsInAnyForm(text);
        const hasForms = words !== escapePattern(text);
        return find(hasForms ? words : text, where, hasForms, isExact, ...more);
      }
      const search = `${model.getVersionId()} ${isExact} ${text}`;
      if (search !== latest) {
        isBounded = look(text, isExact);
        latest = search;
      }
      if (isBounded) return find(text, where, isPattern, isExact, ...more);
      return name === 'findMatches' ? [] : null;
    };
  }
}
