/** How far in a line stands that one has just written, where the component would not know it. */
import type * as Monaco from 'monaco-editor/editor.js';
import type { CodeEditor, Model, Typed } from './parts.ts';
import { indentByTags } from './script-tags.ts';

export function indentWhileTyping(editor: Typed): void {
  editor.onDidChangeCursorPosition(({ position, secondaryPositions }) => {
    for (const place of [position, ...secondaryPositions]) readUpTo(editor.getModel()!, place);
  });
  indentPasteOnce(editor);
  editor.onDidType((typed) => {
    indentByTags(editor, typed);
    if (typed.endsWith('>')) closeElement(editor);
  });
}

/**
 * Indents a line, and closes a bracket, only where all before it has been read. The component reads when the page is idle, and
 * who goes to the end of a file and types on does not wait for that. All of a very long one would hold up the keys.
 */
function readUpTo(model: Monaco.editor.ITextModel, position: Monaco.IPosition): void {
  const isNear = model.getOffsetAt(position) < 200_000;
  const last = Math.min(position.lineNumber + 1, model.getLineCount());
  for (let line = position.lineNumber; line <= last; line++)
    (model as Model).tokenization[isNear ? 'forceTokenization' : 'tokenizeIfCheap'](line);
}

/** A closing tag that begins a line goes back to where its element began. The component loses count behind scripts and styles. */
function closeElement(editor: CodeEditor): void {
  const model = editor.getModel()!;
  const { lineNumber: line, column } = editor.getPosition()!;
  const written = model.getLineContent(line).slice(0, column - 1);
  // Blanks before the end of these would show on the page.
  const [, indent = '', name] = /^(\s*)<\/(?!(?:pre|textarea)>)([\w:-]+)>$/i.exec(written) ?? [];
  if (!name || !/^(?:ht|x)ml$/.test(model.getLanguageId())) return;
  // One that stands within a line may be a word of a script's.
  const begins = new RegExp(`^\\s*<(/?)${name}(?![\\w:-])(?![^<>]*/>|.*</${name}\\b)`, 'i');
  let above = line;
  for (let open = 1; open > 0; ) {
    if (--above < 1) return;
    const tag = begins.exec(model.getLineContent(above));
    if (tag) open += tag[1] ? 1 : -1;
  }
  const text = /^\s*/.exec(model.getLineContent(above))![0];
  const range = { startLineNumber: line, startColumn: 1, endLineNumber: line, endColumn: indent.length + 1 };
  if (text !== indent) editor.executeEdits('tags', [{ range, text }]);
}

const OF_TAGS: Monaco.languages.IndentationRule = {
  increaseIndentPattern:
    /<(?!(?:area|base|br|col|embed|hr|img|input|link|meta|source|track|wbr)\b)([\w:-]+)\b(?:"[^"]*"|'[^']*'|[^<>"'])*(?<!\/)>(?!.*<\/\1\s*>)/i,
  decreaseIndentPattern: /^\s*<\/[\w:-]+\s*>/,
};

export function indentPages({ languages }: typeof Monaco): void {
  for (const language of ['html', 'xml']) {
    languages.setLanguageConfiguration(language, { indentationRules: OF_TAGS });
  }
}

/** More than any line is indented; those of a bundle are long. */
const MOST = 200;

/** What is pasted where Enter has indented brings an indentation of its own: with both it would stand too far in. */
function indentPasteOnce(editor: CodeEditor): void {
  editor.onDidPaste(({ range: { startLineNumber: line, startColumn: column, endLineNumber, endColumn } }) => {
    const part = (from: number, to: number) => ({
      startLineNumber: line,
      startColumn: from,
      endLineNumber: line,
      endColumn: to,
    });
    const model = editor.getModel();
    const before = model?.getValueInRange(part(1, Math.min(column, MOST))) ?? '';
    const [own = ''] = /^\s+(?=\S)/.exec(model?.getValueInRange(part(column, column + MOST)) ?? '') ?? [];
    if (!before || before.trim() || !own) return;
    // One line goes where somebody writes; several stay as they stood to each other.
    const isOne = endLineNumber === line || (endLineNumber === line + 1 && endColumn === 1);
    editor.popUndoStop();
    editor.executeEdits('paste', [
      { range: isOne ? part(column, column + own.length) : part(1, column), text: '' },
    ]);
    editor.pushUndoStop();
  });
}

// ---- steps

type Text = Monaco.editor.ITextModel;

const INDENTED = /\n[\t ]+\S/;
/** Columns that blanks would make one of. */
const TABLE = /\S\t/;

const BY_FOUR = { tabSize: 4, indentSize: 4 };
/** How languages are indented, whatever else one prefers. */
const CUSTOMS: Readonly<Record<string, Monaco.editor.ITextModelUpdateOptions>> = {
  go: { insertSpaces: false },
  makefile: { insertSpaces: false },
  python: BY_FOUR,
  php: BY_FOUR,
  java: BY_FOUR,
  rust: BY_FOUR,
};

/** To look through a long log would hold up whoever goes from one file to the next. */
const BEGINNING = { startLineNumber: 1, startColumn: 1, endLineNumber: 1_000, endColumn: 1 };

const hasSteps = (one: Text): boolean => INDENTED.test(one.getValueInRange(BEGINNING));

/** The component looks at the first text alone, and what is pasted into a new file goes on in steps of its own. */
export function heedFirstSteps(model: Text): void {
  if (hasSteps(model)) return;
  const hearing = model.onDidChangeContent(({ changes }) => {
    if (!changes.some(({ text }) => INDENTED.test(text))) return;
    hearing.dispose();
    model.detectIndentation(true, model.getOptions().tabSize);
  });
}

/** A text that has steps of its own goes on in them, a new one in those of another that is open. */
export function indentAs(language: string, model: Text, all: readonly Text[]): void {
  const isTable = language === 'plaintext' && TABLE.test(model.getValueInRange(BEGINNING));
  if (isTable || /\.tsv$/i.test(model.uri.path)) return model.updateOptions({ insertSpaces: false });
  if (hasSteps(model)) return;
  const like = all.find((other) => other.getLanguageId() === language && hasSteps(other))?.getOptions();
  if (!like) return model.updateOptions(CUSTOMS[language] ?? {});
  const { insertSpaces, tabSize, indentSize } = like;
  model.updateOptions({ insertSpaces, tabSize, indentSize });
}

/** One step of indentation, as one types it there. */
export function stepIn(model: Text): string {
  const { insertSpaces, indentSize } = model.getOptions();
  return insertSpaces ? ' '.repeat(indentSize) : '\t';
}
