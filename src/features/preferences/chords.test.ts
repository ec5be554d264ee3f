/*
 * Checks how written chords are compared with key presses, which sets of chords are refused, and
 * how stored chords are merged with the defaults. Presses are written as short texts that `press`
 * turns into the fields of a keyboard event, so the tables can cover foreign keyboards without a
 * browser. The validation tests compare whole messages, because an empty string is the sign of
 * success.
 */
import { expect, test } from 'vitest';
import {
  DEFAULT_KEYBINDINGS,
  isShortcutPressed,
  readKeybindings,
  validateShortcutConflicts,
} from './chords.ts';

/** "Ctrl+Shift+~/Backquote": modifiers held, what the keyboard reports, and the physical key. */
function press(text: string) {
  const [chord = '', code = ''] = text.split('/');
  const parts = chord.split('+');
  // The last part is the key itself and never counts as held.
  const held = (name: string) => parts.slice(0, -1).includes(name);
  return {
    key: parts.at(-1)!,
    code,
    ctrlKey: held('Ctrl'),
    metaKey: held('Cmd'),
    shiftKey: held('Shift'),
    altKey: held('Alt'),
  };
}

// The dead keys carry the point of the table. On "Equal" the backtick itself needs Shift, so
// Ctrl+Shift there means the plain "Ctrl+`" chord and not the one for a new terminal. On
// "BracketLeft" it needs none, so Shift counts as part of the chord.
test.each([
  ['Ctrl+s', 'cmd+s', true],
  ['Cmd+s', 'Ctrl + S', true],
  ['Ctrl+S', 'Control+S', true],
  ['Ctrl+Shift+S', 'Ctrl+S', false],
  ['Ctrl+Alt+s', 'Ctrl+S', false],
  ['s', 'Ctrl+S', false],
  ['Ctrl+Shift+F', 'Shift+Ctrl+F', true],
  ['Ctrl+Shift+P', 'CmdOrCtrl+Shift+P', true],
  ['Ctrl+Shift+~/Backquote', DEFAULT_KEYBINDINGS.newTerminal, true],
  ['Ctrl+Dead/Backquote', 'Ctrl+Backtick', true],
  ['Ctrl+Shift+Dead/Equal', DEFAULT_KEYBINDINGS.terminal, true],
  ['Ctrl+Shift+Dead/Equal', DEFAULT_KEYBINDINGS.newTerminal, false],
  ['Ctrl+Dead/Equal', DEFAULT_KEYBINDINGS.terminal, false],
  ['Ctrl+Dead/BracketLeft', DEFAULT_KEYBINDINGS.terminal, true],
  ['Ctrl+Shift+Dead/BracketLeft', DEFAULT_KEYBINDINGS.newTerminal, true],
  ['Ctrl+Shift+`/BracketLeft', DEFAULT_KEYBINDINGS.terminal, true],
  ['Ctrl+Shift+`/BracketLeft', DEFAULT_KEYBINDINGS.newTerminal, false],
  ['Ctrl+&/Digit1', 'Ctrl+1', true],
  ['Ctrl+Shift+!/Digit1', 'Ctrl+Shift+1', false],
  ['Ctrl+Shift+!/Digit1', 'Ctrl+Shift+digit1', true],
  ['F5/F5', 'F5', true],
  ['Ctrl++', 'Ctrl++', false],
  ['Ctrl+s', '', false],
])('%s %s: %s', (pressed, chord, matches) => {
  expect(isShortcutPressed(press(pressed), chord)).toBe(matches);
});

test('a set of chords is refused for an empty one and for two that are the same', () => {
  expect(validateShortcutConflicts({ save: 'Ctrl+S', search: ' ' })).toBe('Shortcut for search is empty');
  // Both become "ctrl+s" when normalized. The message quotes the later one as it was written.
  expect(validateShortcutConflicts({ save: 'Ctrl+S', search: 'cmd + s' })).toBe('Shortcut conflict: cmd + s');
  expect(validateShortcutConflicts({ save: 'Ctrl+S', search: 'Ctrl+Shift+F' })).toBe('');
});

test.each(['s', 'Shift+S', 'Strg+S', 'Meta + S', 'Enter'])(
  '%s is refused: it could no longer be typed',
  (chord) => {
    // "Strg" and "Meta" are not known as modifiers, so such chords count as plain letters.
    expect(validateShortcutConflicts({ save: chord })).toBe(`Shortcut for save needs Ctrl or Alt: ${chord}`);
  },
);

test.each(['Alt+S', 'cmd+s', 'Control+Enter', 'F2', 'Shift+F10'])('%s is taken', (chord) => {
  expect(validateShortcutConflicts({ save: chord })).toBe('');
});

test('stored chords lie over the defaults, and damaged ones are left out', () => {
  // One entry per case: a valid chord, an empty text that is kept, a value that is no text, and a
  // name without a default.
  const stored = { save: 'F2', quickOpen: '', terminal: 7, other: 'F3' };
  expect(readKeybindings(stored)).toEqual({ ...DEFAULT_KEYBINDINGS, save: 'F2', quickOpen: '' });
  for (const damaged of [null, 'x', 3]) expect(readKeybindings(damaged)).toEqual(DEFAULT_KEYBINDINGS);
});
