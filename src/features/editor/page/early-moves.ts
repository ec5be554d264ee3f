/** Keys that somebody presses for a text that is still on its way: they write, lead on and delete once it is there. */
import type * as Monaco from 'monaco-editor/editor.js';
import { type HeldKeys, holdKeys } from '../../../ui/early-keys.ts';
import { isShortcutPressed } from '../../preferences/chords.ts';

/** A number follows. */
const GO_TO_LINE = 'editor.action.gotoLine';

/** Chords, and what the component calls that. */
const MOVES: readonly (readonly [chord: string, ...commands: string[]])[] = [
  ['ArrowUp', 'cursorUp'],
  ['ArrowDown', 'cursorDown'],
  ['ArrowLeft', 'cursorLeft'],
  ['ArrowRight', 'cursorRight'],
  ['Ctrl+ArrowLeft', 'cursorWordLeft'],
  ['Ctrl+ArrowRight', 'cursorWordEndRight'],
  ['PageUp', 'cursorPageUp'],
  ['PageDown', 'cursorPageDown'],
  ['Home', 'cursorHome'],
  ['End', 'cursorEnd'],
  ['Shift+End', 'cursorEndSelect'],
  ['Ctrl+Home', 'cursorTop'],
  ['Ctrl+End', 'cursorBottom'],
  ['Ctrl+A', 'cursorTop', 'cursorBottomSelect'],
  ['Backspace', 'deleteLeft'],
  ['Ctrl+Backspace', 'deleteWordLeft'],
  ['Delete', 'deleteRight'],
  ['Tab', 'tab'],
  ['Ctrl+G', GO_TO_LINE],
];

/** Signs that no text has: each stands for a move in what is held. */
const FIRST_SIGN = 0xfdd0;
const signOf = (at: number) => String.fromCharCode(FIRST_SIGN + at);
/** A sign, or the way to a line with its number and the Enter behind it. */
const PARTS = new RegExp(`${signOf(MOVES.length - 1)}(\\d*)(\\n?)|.`, 'gsu');

export const holdKeysForText = (): (() => HeldKeys) =>
  holdKeys('Editor', (event) => {
    const at = MOVES.findIndex(([chord]) => isShortcutPressed(event, chord));
    return at < 0 ? '' : signOf(at);
  });

/** One after the other, as from the keyboard: each line is indented by those before it. */
export function typeInto(editor: Monaco.editor.ICodeEditor, text: string): void {
  for (const [sign, line, end] of text.matchAll(PARTS)) {
    const [, ...commands] = MOVES[sign.charCodeAt(0) - FIRST_SIGN] ?? [];
    if (line !== undefined) goToLine(editor, line, end !== '');
    else if (commands.length) for (const command of commands) editor.trigger('keyboard', command, null);
    else editor.trigger('keyboard', 'type', { text: sign });
  }
}

function goToLine(editor: Monaco.editor.ICodeEditor, line: string, isChosen: boolean): void {
  if (isChosen) {
    editor.setPosition({ lineNumber: Number(line), column: 1 });
    return editor.revealLineInCenter(Number(line));
  }
  // The number goes on in the box, which opens once the editor has the keyboard, and before the next key.
  const open = () => {
    editor.trigger('keyboard', GO_TO_LINE, null);
    document.execCommand('insertText', false, line);
  };
  queueMicrotask(() => queueMicrotask(open));
}
