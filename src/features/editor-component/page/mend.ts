/** Has the component do what people expect of an editor. Each file that is named here mends one thing, and says why. */
import './component.css';
import type * as Monaco from 'monaco-editor/editor.js';
import { keepBoxes, mendBoxes } from './boxes.ts';
import { bindKeys, runBySign } from './component-keys.ts';
import { playIn } from './early-moves.ts';
import { leadToFarText } from './far-text.ts';
import { indentWhileTyping } from './indentation.ts';
import { keepLongTexts, watchForLongLines } from './long-lines.ts';
import { openNearest } from './nearest.ts';
import type { CodeEditor, Typed } from './parts.ts';
import { renameAtOnce } from './renaming.ts';
import { colourTags, commentAsTags, commentByActions } from './script-tags.ts';
import { leaveKeysToText } from './suggestions.ts';
import { drawBeforePress, endOtherMarks, markColumns, markFromEdge, writeThroughHover } from './text-edge.ts';
import { typeOverSelection } from './type-over.ts';
import { followSize } from './view.ts';
import { endWordLinks } from './word-links.ts';
import { writeEndsOnce } from './written-ends.ts';

export function mendEditor(monaco: typeof Monaco, editor: CodeEditor): void {
  followSize(editor);
  leaveKeysToText(monaco, editor);
  mendBoxes(editor);
  writeEndsOnce(monaco, editor);
  runBySign(editor);
  commentAsTags(monaco, editor);
  markFromEdge(editor);
  markColumns(editor);
  endOtherMarks(editor);
  writeThroughHover(editor);
  drawBeforePress(editor);
  playIn(editor);
  openNearest(editor);
  renameAtOnce(editor);
  typeOverSelection(editor as Typed);
  indentWhileTyping(editor as Typed);
  leadToFarText(monaco, editor);
  watchForLongLines(monaco, editor);
}

/** What all editors share; `editor` is any of them. */
export function mendComponent(monaco: typeof Monaco, editor: CodeEditor): void {
  bindKeys(monaco);
  keepBoxes();
  commentByActions(monaco);
  keepLongTexts(monaco, editor);
  colourTags(monaco);
  markNoKeywords(monaco);
  endWordLinks(monaco);
}

/** The cursor marks its word wherever that stands. A file opens with it at a keyword: all of its "import" would be marked. */
function markNoKeywords({ editor, languages }: typeof Monaco): void {
  languages.registerDocumentHighlightProvider('*', {
    provideDocumentHighlights(model, position) {
      const { word = '' } = model.getWordAtPosition(position) ?? {};
      const isKeyword = editor.tokenize(word, model.getLanguageId())[0]?.[0]?.type.startsWith('keyword');
      return isKeyword ? [] : undefined;
    },
  });
}
