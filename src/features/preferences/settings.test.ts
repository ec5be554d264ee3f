/*
 * Checks that a stored record is laid over the defaults field by field, and that a font size is
 * brought into its range.
 */
import { expect, test } from 'vitest';
import { DEFAULT_SETTINGS, FONT_SIZE, readSettings, within } from './settings.ts';

test.each([[undefined], [null], [[]], ['text'], [{}]])('from %j come the defaults', (stored) => {
  expect(readSettings(stored)).toEqual(DEFAULT_SETTINGS);
});

test('a damaged field costs that field and nothing else', () => {
  // 'solar' and 'nightly' are texts, but not among the choices; '20' is a text where a number
  // belongs. Each good value differs from its default, so the result shows that it was taken.
  const stored = {
    keybindings: { save: 'F2', search: 7 },
    editorPreferences: { theme: 'solar', fontSize: '20', tabSize: 4, alwaysShowHorizontalScrollbar: 'no' },
    updateChannel: 'nightly',
    aiAutoApplyActions: 'yes',
    aiAutoApplyInferredEdits: false,
    uiPreferences: { primarySidebarVisible: 'hidden', syncLayoutsAcrossWindows: false },
  };
  expect(readSettings(stored)).toEqual({
    ...DEFAULT_SETTINGS,
    keybindings: { ...DEFAULT_SETTINGS.keybindings, save: 'F2' },
    editorPreferences: { ...DEFAULT_SETTINGS.editorPreferences, tabSize: 4 },
    aiAutoApplyInferredEdits: false,
    uiPreferences: { ...DEFAULT_SETTINGS.uiPreferences, syncLayoutsAcrossWindows: false },
  });
});

// Zero and NaN are falsy, so the normal 13 stands in for them; 5 is raised to 10 and 30 lowered to
// 24.
test.each([
  [0, 13],
  [Number.NaN, 13],
  [5, 10],
  [30, 24],
  [16, 16],
])('a font size of %d takes effect as %d', (size, effective) => {
  expect(within(FONT_SIZE, size)).toBe(effective);
});
