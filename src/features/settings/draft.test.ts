/*
 * Checks what readDraft makes of a draft built from the default settings with single fields
 * replaced: sizes come back as numbers within their limits, and shortcuts are filled in or refused
 * with a problem.
 */
import { expect, test } from 'vitest';
import { DEFAULT_SETTINGS } from '../preferences/settings.ts';
import { type Draft, draftOf, readDraft } from './draft.ts';

const draft = draftOf(DEFAULT_SETTINGS);
const withKeys = (keys: Partial<Draft['keybindings']>) =>
  readDraft({ ...draft, keybindings: { ...draft.keybindings, ...keys } });

// Numbers beyond a limit end at that limit, but an empty font size does not: Number('') is 0, and
// yet the result is 13, not the least, 10.
test.each([
  ['30', '9', 24, 8],
  ['5', '1', 10, 2],
  ['', '', 13, 2],
  ['16', '4', 16, 4],
])('font size "%s" and tab size "%s" are saved as %d and %d', (fontSize, tabSize, font, tab) => {
  const { editorPreferences } = readDraft({
    ...draft,
    editorPreferences: { ...draft.editorPreferences, fontSize, tabSize },
  });
  expect([editorPreferences.fontSize, editorPreferences.tabSize]).toEqual([font, tab]);
});

test('an empty shortcut takes the usual keys, and two that are the same are refused', () => {
  expect(withKeys({ quickOpen: ' ' })).toMatchObject({ problem: '', keybindings: { quickOpen: 'Ctrl+P' } });
  // Only `search` is changed here, so it collides with a usual chord; spaces and case do not hide
  // that.
  expect(withKeys({ search: 'ctrl + s' }).problem).toBe('Shortcut conflict: ctrl + s');
  // Those that the dialog does not show may be anything.
  expect(withKeys({ showTerminal: '' })).toMatchObject({ problem: '', keybindings: { showTerminal: '' } });
});
