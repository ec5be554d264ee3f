/*
 * Checks the search over labels and keywords: ' BETA ' is trimmed and lowered, and 'help' matches
 * only the docs, so all panels show.
 */
import { expect, test } from 'vitest';
import { filterSettingsNav, PANELS } from './panels.ts';

const all = PANELS.map(({ id }) => id);

test.each([
  ['', all, true, false],
  [' BETA ', ['general'], false, false],
  ['memories', ['agent', 'memories'], false, false],
  ['help', all, true, true],
])('searching for "%s"', (text, panels, docs, isUnmatched) => {
  expect(filterSettingsNav(text, all)).toEqual({ panels, docs, isUnmatched });
});
