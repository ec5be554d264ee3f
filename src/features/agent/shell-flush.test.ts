/*
 * Checks which edits must be written before a shell command, how the outcome of writing them
 * decides whether it runs, and what the agent is told when it does not. The pending edits are
 * filtered and counted first, so an outcome matters only when at least one is left.
 */
import { expect, test } from 'vitest';
import type { FileActionRecord } from '../changes/actions.ts';
import {
  buildFlushFailureClientResult,
  decideShellAfterFlush,
  pendingFileMutationsFromActions,
} from './shell-flush.ts';

const create = (path: string, content: string): FileActionRecord => ({ type: 'create_file', path, content });

test('every kind of edit is written before a command, in the form in which it is applied', () => {
  const pending = pendingFileMutationsFromActions([
    { type: 'chat', text: 'Editing' },
    { type: 'show_diff', path: 'a.py' },
    create('empty.py', ''),
    { type: 'create_multiple_files', files: [create('b.py', 'b'), create('c.py', 'c')] },
    { type: 'edit_file', path: 'd.py', old_text: 'x', new_text: 'y' },
    { type: 'delete_file', path: 'e.py' },
    { type: 'apply_edit', original_snippet: 'no file' },
  ]);
  // The group is flattened and edit_file becomes apply_edit. "empty.py" drops out because a
  // create_file needs content, and the last edit because it names no path.
  expect(pending.map(({ type, path, file }) => [type, file || path])).toEqual([
    ['create_file', 'b.py'],
    ['create_file', 'c.py'],
    ['apply_edit', 'd.py'],
    ['delete_file', 'e.py'],
  ]);
});

test('a request that only shows a diff lets its command run', () => {
  // No outcome is passed, and none is needed: with zero pending edits the decision falls before
  // the outcome is looked at.
  expect(decideShellAfterFlush([{ type: 'show_diff', path: 'a.py' }])).toMatchObject({
    executeShell: true,
    reason: 'no_pending_mutations',
  });
});

test.each([
  [undefined, 'flush_missing', /were not applied/],
  [{ ok: false, required: true, applied: 0, threw: true }, 'flush_threw', /could not be applied/],
  [{ ok: false, required: true, applied: 0, error: 'Open a folder.' }, 'flush_failed', /^Open a folder\.$/],
  [{ ok: true, required: true, applied: 0 }, 'flush_applied_zero', /zero changes/],
  [{ ok: true, required: true, applied: 2 }, 'flush_ok', /^$/],
])('after %j the decision is %s', (outcome, reason, error) => {
  // The order of the checks shows in the second row: ok is false there too, but threw is tested
  // first. It brings no error of its own and gets the general text, while the third row keeps its
  // own.
  const decision = decideShellAfterFlush([create('a.py', 'a')], outcome);
  expect(decision).toMatchObject({ reason, executeShell: reason === 'flush_ok', requiredPending: 1 });
  expect(decision.error).toMatch(error);
});

test('a command that was held back has no exit code', () => {
  const decision = decideShellAfterFlush([create('a.py', 'a')]);
  expect(buildFlushFailureClientResult(decision)).toMatchObject({
    ok: false,
    exit_code: null,
    flush_failed: true,
    flush_reason: 'flush_missing',
    error: decision.error,
  });
});
