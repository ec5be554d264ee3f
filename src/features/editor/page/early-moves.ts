/** Keys that somebody presses for a text that is still on its way: they write, lead on and delete once it is there. */
import type * as Monaco from 'monaco-editor/editor.js';
import { type HeldKeys, holdKeys } from '../../../ui/early-keys.ts';
import { isShortcutPressed } from '../../preferences/chords.ts';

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
];

/** Signs that no text has: each stands for a move in what is held. */
const FIRST_SIGN = 0xfdd0;

export const holdKeysForText = (): (() => HeldKeys) =>
  holdKeys('Editor', (event) => {
    const at = MOVES.findIndex(([chord]) => isShortcutPressed(event, chord));
    return at < 0 ? '' : String.fromCharCode(FIRST_SIGN + at);
  });

/** One after the other, as from the keyboard: each line is indented by those before it. */
export function typeInto(editor: Monaco.editor.ICodeEditor, text: string): void {
  for (const sign of text) {
    const [, ...commands] = MOVES[sign.charCodeAt(0) - FIRST_SIGN] ?? [];
    for (const command of commands) editor.trigger('keyboard', command, null);
    if (!commands.length) editor.trigger('keyboard', 'type', { text: sign });
  }
}
