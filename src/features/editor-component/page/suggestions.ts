/** The list of what one may go on with takes no key that is meant for the text. */
import type * as Monaco from 'monaco-editor/editor.js';
import { type CodeEditor, type Offered, partOf } from './parts.ts';

export function leaveKeysToText(monaco: typeof Monaco, editor: CodeEditor): void {
  leadOnFromWords(monaco, editor);
  chooseLess(monaco, editor);
  editor.onKeyDown(({ browserEvent: { key } }) => {
    // A list shows a moment after it has come: until then Enter takes nothing from it, but ends the line.
    if (key === 'Enter' && !document.querySelector('.suggest-widget.visible')) {
      editor.trigger('keyboard', 'hideSuggestWidget', null);
    }
  });
}

/**
 * Enter takes what is chosen in a list, and of one that has come by itself that is the first, unless one may have meant a new word:
 * "list" would become "FileList", "node" "Node", and any word an older one that begins with it.
 */
function chooseLess({ languages }: typeof Monaco, editor: CodeEditor): void {
  const suggesting = partOf(editor, 'suggestController')!;
  const isMeant = ({ word, textLabel, completion: { kind, filterText = textLabel } }: Offered) => {
    const model = editor.getModel()!;
    const { lineNumber, column } = editor.getPosition()!;
    const before = model.getLineContent(lineNumber).slice(0, column - 1 - word.length);
    if (kind === languages.CompletionItemKind.Text) return false;
    // Nobody makes up a property.
    if (!/^(?:java|type)script$/.test(model.getLanguageId()) || before.endsWith('.')) return true;
    const isLonger = filterText.length > word.length;
    return (
      filterText.toLowerCase().startsWith(word.toLowerCase()) &&
      (isLonger || filterText.startsWith(word.slice(0, 1)))
    );
  };
  // Its list is made when it is first needed.
  const waiting = suggesting.model.onDidTrigger(() => {
    waiting.dispose();
    const list = suggesting.widget.value;
    const show = list.showSuggestions.bind(list);
    list.showSuggestions = (all, at, isFrozen, isUnasked, isNoneChosen) => {
      const first = all.items[at];
      const isOther = isUnasked && first !== undefined && !isMeant(first);
      show(all, at, isFrozen, isUnasked, isNoneChosen || isOther);
    };
  });
}

/**
 * Behind a word that is whole the arrows move in the text, though longer ones are offered: who ends a block with "n" goes on
 * behind its brace. Until one of them has been chosen, or the list was asked for.
 */
function leadOnFromWords({ KeyCode }: typeof Monaco, editor: CodeEditor): void {
  let isAsked = false;
  editor.onKeyDown(({ keyCode, ctrlKey }) => {
    const isArrow = keyCode === KeyCode.UpArrow || keyCode === KeyCode.DownArrow;
    if (!isArrow) isAsked = ctrlKey && keyCode === KeyCode.Space;
    if (!isArrow || isAsked) return;
    // The component has it take the keys a moment before anybody sees it.
    const shown = document.querySelector('.suggest-widget.visible');
    const isChosen = shown?.querySelector('.monaco-list-row.focused');
    const first = shown?.querySelector('.label-name')?.textContent ?? '';
    if (!shown || (!isChosen && isWhole(editor, first))) editor.trigger('keyboard', 'hideSuggestWidget', {});
  });
}

/** Whether what is offered stands at the cursor already, or the word there elsewhere in the text, too. */
function isWhole(editor: CodeEditor, offered: string): boolean {
  const model = editor.getModel()!;
  const { lineNumber, column } = editor.getPosition()!;
  const before = model.getLineContent(lineNumber).slice(0, column - 1);
  if (offered && before.endsWith(offered)) return true;
  const word = model.getWordAtPosition({ lineNumber, column })?.word;
  const { wordSeparators = null } = editor.getRawOptions();
  return !!word && model.findMatches(word, false, false, true, wordSeparators, false, 2).length > 1;
}
