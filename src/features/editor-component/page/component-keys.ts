/** Keys that mean something else in the editors than the component makes of them. */
import type * as Monaco from 'monaco-editor/editor.js';
import type { CodeEditor } from './parts.ts';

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
    // Who has it from other editors presses Enter next, which would break the line.
    {
      keybinding: KeyMod.Alt | KeyCode.Enter,
      command: 'editor.action.quickFix',
      when: 'editorTextFocus && !findWidgetVisible',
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

export function runBySign(editor: CodeEditor): void {
  editor.onKeyDown((event) => {
    const { ctrlKey, metaKey, altKey, key } = event.browserEvent;
    const action = (ctrlKey || metaKey) && !altKey && BY_SIGN.get(key);
    if (!action) return;
    event.preventDefault();
    event.stopPropagation();
    editor.trigger('keyboard', action, null);
  });
}
