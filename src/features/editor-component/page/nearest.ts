/** What comes nearest opens where a language has no answer to a key. */
import type * as Monaco from 'monaco-editor/editor.js';
import { isShortcutPressed } from '../../preferences/chords.ts';
import { showStatus } from '../../status/page/status.ts';
import { searchOf } from './parts.ts';
import { nameChanged, renamesOf } from './renaming.ts';

type CodeEditor = Monaco.editor.ICodeEditor;

/**
 * Whoever knows these keys types a name after them, at once or when they have thought of one. Where the language has no answer
 * the component opens nothing for it, and the name would stand in the middle of the text: what comes nearest opens instead.
 */
const ASKING = [
  {
    chord: 'F2',
    action: 'editor.action.rename',
    instead: 'editor.action.startFindReplaceAction',
    says: 'No renaming in this language: Enter replaces the word here, then in the next place',
  },
  {
    chord: 'Ctrl+Shift+O',
    action: 'editor.action.quickOutline',
    instead: 'actions.find',
    says: 'No list of names in this language: this searches the file',
  },
];

const WITH_RENAMING = /^(javascript|typescript|html|css|scss|less)$/;

export function openNearest(editor: CodeEditor): void {
  editor.onKeyDown((event) => {
    const asking = ASKING.find(({ chord }) => isShortcutPressed(event.browserEvent, chord));
    if (!asking || editor.getAction(asking.action)!.isSupported()) return;
    event.preventDefault();
    event.stopPropagation();
    // With the first file of a language its services are on their way.
    const isOnItsWay = WITH_RENAMING.test(editor.getModel()?.getLanguageId() ?? '');
    if (asking.chord === 'F2' && isOnItsWay) return void renamesOf(editor).run();
    const place = editor.getPosition()!;
    const word = asking.chord === 'F2' && editor.getModel()!.getWordAtPosition(place);
    showStatus(asking.says, 8_000);
    if (word) findNameAlone(editor, place, word);
    void editor.getAction(asking.instead)!.run();
  });
}

/** What stands before a name that other files may have, too: where it is declared, imported, or belongs to a class of Python. */
const SHARED = [
  '(?:\\s*(?:(?:async|pub|export) )?(?:class|def|fn|fun|func|function|type|module) )?',
  '(?:from|import|use)\\b.*[ :.{]',
  'class .*(?:\\r?\\n(?:[ \\t].*)?)*?\\r?\\n(?: {4}|\\t)',
].join('|');

/**
 * The name stands where another one is typed, as in any box for that: Enter alone changes nothing. Until the search is closed it
 * finds no part of a longer name, and no other one in capitals.
 */
function findNameAlone(
  editor: CodeEditor,
  place: Monaco.Position,
  { word: name, startColumn, endColumn }: Monaco.editor.IWordAtPosition,
): void {
  // What is selected is what gets replaced.
  const { lineNumber: line } = place;
  editor.setSelection({ startLineNumber: line, endLineNumber: line, startColumn, endColumn });
  const selected = editor.getSelection();
  const shared = new RegExp(`^(?:${SHARED})${name}(?![\\p{L}\\p{N}_])`, 'mu');
  const isShared = () => shared.test(editor.getModel()?.getValue() ?? '');
  const wasShared = isShared();
  const search = searchOf(editor).getState();
  search.change({ replaceString: name }, false);
  if (search.isRevealed) return;
  const { matchCase, wholeWord } = search;
  search.change({ matchCase: true, wholeWord: true }, false);
  const heard = search.onFindReplaceStateChange(({ isRevealed }) => {
    if (!isRevealed || search.isRevealed) return;
    heard.dispose();
    search.change({ matchCase, wholeWord }, false);
    // Also by what one types next, once that is given up.
    if (editor.getSelection()?.equalsSelection(selected!)) editor.setPosition(place);
    if (wasShared && !isShared()) nameChanged.tell(name, editor);
  });
}
