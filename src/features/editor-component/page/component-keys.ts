/** Keys that mean something else in the editors than the component makes of them. */
import type * as Monaco from 'monaco-editor/editor.js';
import { isShortcutPressed } from '../../preferences/chords.ts';
import { type CodeEditor, type Model, type Offered, partOf, searchOf } from './parts.ts';

const NOTHING_CHOSEN = 'textInputFocus && suggestWidgetVisible && !suggestWidgetHasFocusedSuggestion';

/** For all editors. */
export function bindKeys({ editor, KeyMod, KeyCode }: typeof Monaco): void {
  editor.addKeybindingRules([
    // What the component has for it on some systems opens the developer log.
    { keybinding: KeyMod.CtrlCmd | KeyMod.Shift | KeyCode.KeyI, command: '-editor.action.formatDocument' },
    {
      keybinding: KeyMod.Shift | KeyMod.Alt | KeyCode.KeyF,
      command: 'editor.action.formatDocument',
      when: 'editorTextFocus && !editorReadonly',
    },
    // While nothing is chosen in the list Tab takes the grey text, else what stands first.
    { keybinding: KeyCode.Tab, command: 'focusAndAcceptSuggestion', when: NOTHING_CHOSEN },
    {
      keybinding: KeyCode.Tab,
      command: 'editor.action.inlineSuggest.commit',
      when: `${NOTHING_CHOSEN} && inlineSuggestionVisible`,
    },
    // On Linux the component has others for these, too.
    { keybinding: KeyMod.CtrlCmd | KeyMod.Alt | KeyCode.UpArrow, command: 'editor.action.insertCursorAbove' },
    {
      keybinding: KeyMod.CtrlCmd | KeyMod.Alt | KeyCode.DownArrow,
      command: 'editor.action.insertCursorBelow',
    },
    // Tab would leave the editor from then on, and nothing says so. The chords of the other places lead away.
    { keybinding: KeyMod.CtrlCmd | KeyCode.KeyM, command: '-editor.action.toggleTabFocusMode' },
    // Elsewhere in the editor it opens the "Run" menu, and not the next search with another meaning.
    { keybinding: KeyMod.Alt | KeyCode.KeyR, command: '-toggleFindRegex' },
    {
      keybinding: KeyMod.Alt | KeyCode.KeyR,
      command: 'toggleFindRegex',
      when: 'findInputFocussed || replaceInputFocussed',
    },
    // In its own fields the component would go through the steps of every field of the page.
    ...[KeyCode.KeyZ, KeyCode.KeyY, KeyMod.Shift | KeyCode.KeyZ].map((key) => ({
      keybinding: KeyMod.CtrlCmd | key,
      command: '',
      when: '!textInputFocus',
    })),
    // No key comes after Ctrl+K: that edits at the cursor.
    {
      keybinding: KeyMod.chord(KeyMod.CtrlCmd | KeyCode.KeyK, KeyMod.CtrlCmd | KeyCode.KeyF),
      command: '-editor.action.formatSelection',
    },
  ]);
}

/**
 * What Ctrl and a sign do. The component goes by the places of an American keyboard; elsewhere the
 * sign stands on another key, and some need Shift or AltGr for it.
 */
const BY_SIGN: ReadonlyMap<string, string> = new Map([
  ['/', 'editor.action.commentLine'],
  ['[', 'editor.action.outdentLines'],
  [']', 'editor.action.indentLines'],
]);

/**
 * Whether the keyboard is in one of these, the component learns a moment late: the first keys after "Go to Line" would go
 * nowhere, and Enter after a search would choose the next match, for the next letter to overwrite.
 */
const BOXES = {
  inQuickInput: '.quick-input-widget',
  findInputFocussed: '.find-part .input',
  replaceInputFocussed: '.replace-part .input',
};

/**
 * Enter takes what is chosen in a list, and of one that has come by itself that is the first. Only what goes on where one has stopped
 * is: else "list" would become "FileList", and a new word an older one that begins with it.
 */
function chooseLess({ languages }: typeof Monaco, editor: CodeEditor): void {
  const suggesting = partOf(editor, 'suggestController')!;
  const goesOn = ({ word, textLabel, completion: { kind, filterText = textLabel } }: Offered) =>
    kind !== languages.CompletionItemKind.Text &&
    filterText.startsWith(word.slice(0, 1)) &&
    filterText.toLowerCase().startsWith(word.toLowerCase());
  // Its list is made when it is first needed.
  const waiting = suggesting.model.onDidTrigger(() => {
    waiting.dispose();
    const list = suggesting.widget.value;
    const show = list.showSuggestions.bind(list);
    list.showSuggestions = (all, at, isFrozen, isUnasked, isNoneChosen) => {
      const first = all.items[at];
      const isOther = isUnasked && first !== undefined && !goesOn(first);
      show(all, at, isFrozen, isUnasked, isNoneChosen || isOther);
    };
  });
}

export function answerKeys(monaco: typeof Monaco, editor: CodeEditor): void {
  leadOnFromWords(monaco, editor);
  chooseLess(monaco, editor);
  const ends = editor.createDecorationsCollection();
  const isIn = Object.entries(BOXES).map(
    ([name, box]) => [editor.createContextKey<boolean>(name, false), box] as const,
  );
  const pane = editor.getContainerDomNode();
  pane.addEventListener('focusin', ({ target, relatedTarget }) => {
    for (const [key, box] of isIn) key.set((target as Element).closest(box) !== null);
    // As in every form: what one writes there takes the place of what stood there.
    const isNext = (relatedTarget as Element | null)?.matches(BOXES.findInputFocussed);
    if (isNext && (target as Element).matches(BOXES.replaceInputFocussed))
      (target as HTMLTextAreaElement).select();
  });
  // The list of references itself would only show what is chosen beside it.
  const choose = (event: KeyboardEvent) => {
    const target = event.target as Element;
    if (event.key !== 'Enter' || !target.closest('.ref-tree')) return;
    editor.trigger('keyboard', 'openReference', null);
    // On the name of a file it stays, and folds.
    if (target.isConnected) return;
    event.preventDefault();
    event.stopPropagation();
  };
  pane.addEventListener('keydown', choose, { capture: true });
  pane.addEventListener('keydown', (event) => {
    // Whoever has pressed "Replace All" means the text.
    const isBehindButton = (event.target as Element).matches('.find-widget .button');
    if (isBehindButton && isShortcutPressed(event, 'Ctrl+Z')) editor.trigger('keyboard', 'undo', null);
  });
  // Where nothing is marked the component waits for an Escape all the same, and the next search would stay open.
  const marks = partOf(editor, 'markerController')!;
  const goOn = marks.navigate.bind(marks);
  marks.navigate = async (...how) => {
    await goOn(...how);
    if (!pane.querySelector('.marker-widget')) marks.close(false);
  };
  // In the first field Ctrl+H leads on to the second one, but not before there is something to replace.
  const search = searchOf(editor);
  const isInFirst = search.isFindInputFocused.bind(search);
  search.isFindInputFocused = () => isInFirst() && search.getState().searchString !== '';
  editor.onKeyDown((event) => {
    const { ctrlKey, metaKey, altKey, key } = event.browserEvent;
    // A list shows a moment after it has come: until then Enter takes nothing from it, but ends the line.
    if (key === 'Enter' && !document.querySelector('.suggest-widget.visible')) {
      editor.trigger('keyboard', 'hideSuggestWidget', null);
    }
    if (key === '/') closeComment(monaco, editor);
    if (key === 'Enter') rememberEnds(monaco, editor, ends);
    else if (/^[)\]}]$/.test(key) && isWritten(monaco, editor, ends, key)) event.preventDefault();
    const action = (ctrlKey || metaKey) && !altKey && BY_SIGN.get(key);
    if (!action) return;
    event.preventDefault();
    event.stopPropagation();
    editor.trigger('keyboard', action, null);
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

/** The component ends a comment as soon as it begins, and would leave that end behind the one that a person writes. */
function closeComment(monaco: typeof Monaco, editor: CodeEditor): void {
  const { lineNumber, column } = editor.getPosition()!;
  const line = editor.getModel()!.getLineContent(lineNumber);
  if (!/\/\*\*.*\*$/.test(line.slice(0, column - 1)) || line.slice(column - 1) !== ' */') return;
  const range = new monaco.Range(lineNumber, column, lineNumber, column + 3);
  editor.executeEdits('keyboard', [{ range, text: '' }]);
}

type Ends = Monaco.editor.IEditorDecorationsCollection;

/** The ends that the component has written behind brackets, where Enter takes them to a line below. */
function rememberEnds({ Range }: typeof Monaco, editor: CodeEditor, ends: Ends): void {
  const { lineNumber, column } = editor.getPosition()!;
  const line = editor.getModel()!.getLineContent(lineNumber);
  if (!/^(?:\(\)|\[\]|\{\})$/.test(line.slice(column - 2, column))) return;
  const [signs] = /^[)\]}]+/.exec(line.slice(column - 1))!;
  const places = [...signs].map((_, at) => new Range(lineNumber, column + at, lineNumber, column + at + 1));
  ends.append(places.map((range) => ({ range, options: { stickiness: 1 } })));
}

/** Goes behind the next of them when a person writes it: it would stay there beside theirs. */
function isWritten(
  { Range, Selection }: typeof Monaco,
  editor: CodeEditor,
  ends: Ends,
  key: string,
): boolean {
  const model = editor.getModel() as Model;
  const here = Range.fromPositions(editor.getPosition()!);
  const next = ends.getRanges().find((end) => {
    const isBehind = !end.isEmpty() && Range.compareRangesUsingStarts(here, end) <= 0;
    return (
      isBehind && !model.getValueInRange(here.setEndPosition(end.startLineNumber, end.startColumn)).trim()
    );
  });
  if (!next || model.getValueInRange(next) !== key || !editor.getSelection()!.isEmpty()) return false;
  // Somewhere around an end is missing: this is it.
  const around = model.bracketPairs.getBracketPairsInRange(here).toArray();
  if (around.some((pair) => !pair.closingBracketRange)) return false;
  const { startLineNumber: line, startColumn: column } = here;
  // On a line of its own it keeps its place below the one that it ends.
  const isAlone =
    line < next.startLineNumber &&
    !model
      .getLineContent(line)
      .slice(0, column - 1)
      .trim();
  const start = isAlone ? 1 : column;
  const range = new Range(line, start, next.startLineNumber, isAlone ? 1 : next.startColumn);
  const behind = isAlone ? next.endColumn : column + 1;
  editor.pushUndoStop();
  editor.executeEdits('keyboard', [{ range, text: '' }], [new Selection(line, behind, line, behind)]);
  return true;
}
