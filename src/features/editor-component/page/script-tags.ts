/**
 * Tags between the lines of a script: the component knows neither their colours, nor how they are indented, nor how they are
 * commented out.
 */
import type * as Monaco from 'monaco-editor/editor.js';
import { scriptWorkerOf } from './scripts.ts';

type Model = Monaco.editor.ITextModel;

/** Ends a line that leaves an element open. After a letter "<" begins a type, and a comment only speaks of tags. */
const OPENS =
  /^(?!\s*(?:\/\/|\/?\*)).*(?<![^\s({?:&|=>])<(?:([\w.:-]+)\b(?!.*<\/\1\s*>).*)?(?<![=/])>\s*$|^\s*>\s*$/;
/** A tag whose attributes go on in the next line. */
const GOES_ON = /^\s*(?:return\s+)?<[A-Za-z][\w.:-]*(?:\s[^>]*[^>{([])?$/;
const CLOSES = /^\s*(?:<\/|\/?>)$/;

const hasTags = (model: Model | null): model is Model =>
  /^(java|type)script$/.test(model?.getLanguageId() ?? '');
const indentOf = (model: Model, line: number): string => /^\s*/.exec(model.getLineContent(line))![0];

/** No line that somebody writes; to look through one of a bundle would hold up the key. */
const LONG_LINE = 1000;
const isLike = (model: Model, line: number, ...ends: readonly RegExp[]): boolean =>
  line > 0 &&
  model.getLineLength(line) < LONG_LINE &&
  ends.some((end) => end.test(model.getLineContent(line)));

/** The nearest line above that is indented by at most so many signs; 0 where there is none. */
function lineAbove(model: Model, line: number, most: number): number {
  for (let above = line - 1; above > 0; above--) {
    const column = model.getLineFirstNonWhitespaceColumn(above);
    if (column && column <= most + 1) return above;
  }
  return 0;
}

/** What follows an opening tag goes in a step, and what closes it goes back to where it began. */
export function indentByTags(editor: Monaco.editor.ICodeEditor, typed: string): void {
  const model = editor.getModel();
  if (!hasTags(model) || !/[\n/>]$/.test(typed)) return;
  const isOpen = (line: number) => isLike(model, line, OPENS, GOES_ON);
  const edits = editor.getSelections()!.flatMap(({ positionLineNumber: line, positionColumn: column }) => {
    const own = indentOf(model, line);
    let indent = own;
    if (typed.endsWith('\n')) {
      const isInside = isOpen(line - 1) && !/^\s*<\//.test(model.getLineContent(line));
      if (isInside) indent = model.normalizeIndentation(`${indentOf(model, line - 1)}\t`);
    } else if (CLOSES.test(model.getLineContent(line).slice(0, column - 1))) {
      const beside = lineAbove(model, line, own.length);
      const begin = isOpen(beside) ? beside : lineAbove(model, line, own.length - 1);
      if (isOpen(begin)) indent = indentOf(model, begin);
    }
    const range = { startLineNumber: line, startColumn: 1, endLineNumber: line, endColumn: own.length + 1 };
    return indent === own ? [] : [{ range, text: indent }];
  });
  if (edits.length) editor.executeEdits('tags', edits);
}

const COMMENTS = ['commentLine', 'addCommentLine', 'removeCommentLine', 'blockComment'].map(
  (name) => `editor.action.${name}`,
);

/** What keys start passes by the actions of the editor: these lead it there. */
export function commentByActions({ editor }: typeof Monaco): void {
  for (const id of COMMENTS)
    editor.addEditorAction({ id, label: id, run: (one) => one.getAction(id)!.run() });
}

/** "//" and "/*" would be text of the page between tags. */
export function commentAsTags({ languages }: typeof Monaco, editor: Monaco.editor.ICodeEditor): void {
  for (const id of COMMENTS) {
    const action = editor.getAction(id)!;
    const comment = action.run.bind(action);
    action.run = async () => {
      const language = editor.getModel()!.getLanguageId();
      const blockComment = signsBetweenTags(editor);
      const asTags =
        blockComment && languages.setLanguageConfiguration(language, { comments: { blockComment } });
      await comment().finally(() => asTags?.dispose());
    };
  }
}

/** Those of a comment there; undefined in code. */
function signsBetweenTags(editor: Monaco.editor.ICodeEditor): [string, string] | undefined {
  const model = editor.getModel()!;
  const line = editor.getSelection()!.startLineNumber;
  if (model.getLanguageId() === 'php') {
    const before = model.getValueInRange({
      startLineNumber: 1,
      startColumn: 1,
      endLineNumber: line,
      endColumn: 1,
    });
    return before.lastIndexOf('<?') > before.lastIndexOf('?>') ? undefined : ['<!--', '-->'];
  }
  const isBetween =
    hasTags(model) && isLike(model, lineAbove(model, line, indentOf(model, line).length - 1), OPENS);
  return isBetween ? ['{/*', '*/}'] : undefined;
}

/** Names of the theme, by the compiler's number for a kind of word; the last is that of calls. */
const COLOURS = [
  'text comment text keyword number operator string regexp text text delimiter type type type text',
  'type type text comment tag tag tag attribute.name text string number function',
].flatMap((names) => names.split(' '));

/** The component takes what stands between tags for code: "Save" for a type, and all behind an apostrophe for a string. */
export function colourTags({ languages }: typeof Monaco): void {
  languages.registerDocumentRangeSemanticTokensProvider(['javascript', 'typescript'], {
    getLegend: () => ({ tokenTypes: COLOURS, tokenModifiers: [] }),
    async provideDocumentRangeSemanticTokens(model, range) {
      const worker = await scriptWorkerOf(model);
      if (!worker || model.isDisposed()) return null;
      const [begin, end] = [range.getStartPosition(), range.getEndPosition()].map((at) =>
        model.getOffsetAt(at),
      );
      return { data: new Uint32Array(await worker.wordsInTags(model.uri.toString(), begin!, end!)) };
    },
  });
}
