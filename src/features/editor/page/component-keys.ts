/** Keys that mean something else in the editors than the component makes of them. */
import type * as Monaco from 'monaco-editor/editor.js';
import { commentAsTags } from './script-tags.ts';

type CodeEditor = Monaco.editor.IStandaloneCodeEditor;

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
    { keybinding: KeyMod.Alt | KeyCode.KeyR, command: 'toggleFindRegex', when: 'findInputFocussed' },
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

export function answerKeys(monaco: typeof Monaco, editor: CodeEditor): void {
  const isIn = Object.entries(BOXES).map(
    ([name, box]) => [editor.createContextKey<boolean>(name, false), box] as const,
  );
  editor.getContainerDomNode().addEventListener('focusin', ({ target }) => {
    for (const [key, box] of isIn) key.set((target as Element).closest(box) !== null);
  });
  editor.onKeyDown((event) => {
    const { ctrlKey, metaKey, altKey, key } = event.browserEvent;
    // A list shows a moment after it has come: until then Enter takes nothing from it, but ends the line.
    if (key === 'Enter' && !document.querySelector('.suggest-widget.visible')) {
      editor.trigger('keyboard', 'hideSuggestWidget', null);
    }
    if (key === '/') closeComment(monaco, editor);
    const action = (ctrlKey || metaKey) && !altKey && BY_SIGN.get(key);
    if (!action) return;
    event.preventDefault();
    event.stopPropagation();
    const ofTags = key === '/' ? commentAsTags(monaco, editor) : undefined;
    editor.trigger('keyboard', action, null);
    ofTags?.dispose();
  });
}

/** The component ends a comment as soon as it begins, and would leave that end behind the one that a person writes. */
function closeComment(monaco: typeof Monaco, editor: CodeEditor): void {
  const { lineNumber, column } = editor.getPosition()!;
  const line = editor.getModel()!.getLineContent(lineNumber);
  if (!/\/\*\*.*\*$/.test(line.slice(0, column - 1)) || line.slice(column - 1) !== ' */') return;
  const range = new monaco.Range(lineNumber, column, lineNumber, column + 3);
  editor.executeEdits('keyboard', [{ range, text: '' }]);
}
