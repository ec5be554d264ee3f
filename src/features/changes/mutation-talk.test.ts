/*
 * Checks that a status line claiming a file change passes only when its file lies in the active
 * mutation scope, and how paths are read from messages and counted.
 */
import { expect, test } from 'vitest';
import {
  formatAppliedFilesSummary,
  pathFromMutationActivityMessage,
  shouldAllowFactualMutationActivity,
} from './mutation-talk.ts';

const scope = (...paths: string[]) => ({ active: true, paths, reason: 'targeted_explicit_paths' as const });

test.each([
  ['Creating src/other.py', {}, false],
  ['Updating lib/app.py', {}, true],
  ['Updated the styles', {}, false],
  ['Reading src/other.py', {}, true],
  ['Done', { tool: 'apply_edit', path: 'src/other.py' }, false],
  ['Done', { kind: 'edit', file: 'src/app.py' }, true],
])('with changes limited to src/app.py, %j %j may be told: %s', (message, from, allowed) => {
  expect(shouldAllowFactualMutationActivity(message, scope('src/app.py'), from)).toBe(allowed);
  // With the scope inactive the same line passes, because the function returns before it looks for
  // a claim.
  expect(shouldAllowFactualMutationActivity(message, { ...scope(), active: false }, from)).toBe(true);
});

test('a scope without paths allows no claim of a change', () => {
  expect(shouldAllowFactualMutationActivity('Updating app.py', scope())).toBe(false);
});

test.each([
  ['Updated 2 files. See `/src/my file.py`.', 'src/my file.py'],
  ['In v1.2 we updated file src\\a.py.', 'src/a.py'],
  ['Wrote a.py', 'a.py'],
  ['Updated the styles.', ''],
])('%j names %j', (message, path) => {
  expect(pathFromMutationActivityMessage(message)).toBe(path);
});

test('changes are counted by file, never by claims', () => {
  // Both spellings normalize to one path, so the distinct count of 1 wins over the fallback of 5.
  expect(formatAppliedFilesSummary(['/src/a.py', 'src\\a.py'], 5)).toBe('Applied 1 file change to workspace');
  // No paths are known here, so the fallback counts, cut to a whole number: 2.7 gives 2.
  expect(formatAppliedFilesSummary([], 2.7)).toBe('Applied 2 file changes to workspace');
  expect(formatAppliedFilesSummary([])).toBe('');
});
