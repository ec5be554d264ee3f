/*
 * Checks which file actions are let through, by the scope of a prompt and by the rule for
 * environment files. The filters get plain records and return those that pass, in their order; an
 * action for several files may come back as single ones.
 */
import { describe, expect, test } from 'vitest';
import type { MutationScope } from '../prompt/scope.ts';
import {
  filterActionsToMutationScope,
  filterProtectedEnvMutations,
  pathAllowedByMutationScope,
} from './allowed-actions.ts';

describe('holding actions to a scope', () => {
  const scopeOf = (...paths: string[]): MutationScope => ({
    active: true,
    paths,
    reason: 'targeted_explicit_paths',
  });
  const chat = { type: 'chat', text: 'Done' };
  const diff = { type: 'show_diff', path: 'a.py' };
  const edit = { type: 'apply_edit', file: 'src/a.py' };
  const other = { type: 'delete_file', path: 'b.py' };
  const many = (...names: string[]) => ({
    type: 'create_multiple_files',
    meta: { tool: 'x', reason: 'parent' },
    files: names.map((path) => ({ path, content: path, meta: { reason: path } })),
  });

  test('a path passes when it is longer, shorter or named the same', () => {
    // `lib/App.py` passes by its file name alone, compared without case. `src/myapp.py` fails
    // because a name has to match as a whole, and an empty path matches nothing.
    const paths = ['src/app.py', 'app.py', '/home/me/src/app.py', 'lib/App.py'];
    expect(
      [...paths, '', 'src/myapp.py'].filter((path) => pathAllowedByMutationScope(path, ['src/app.py'])),
    ).toEqual(paths);
  });

  test('only changes of files in scope pass, and what changes no file', () => {
    const actions = [chat, other, diff, edit];
    expect(filterActionsToMutationScope(actions, scopeOf('a.py'))).toEqual([chat, diff, edit]);
    // An active scope without paths lets no file change through, whereas an inactive scope or null
    // holds nothing back.
    expect(filterActionsToMutationScope(actions, scopeOf())).toEqual([chat, diff]);
    expect(filterActionsToMutationScope(actions, { active: false, paths: [], reason: '' })).toEqual(actions);
    expect(filterActionsToMutationScope(actions, null)).toEqual(actions);
  });

  test('an edit is judged by the file that it will change', () => {
    // For an edit `file` wins over `path`, so the allowed `a.py` does not help a change of `b.py`.
    const disguised = { type: 'apply_edit', path: 'a.py', file: 'b.py' };
    expect(filterActionsToMutationScope([disguised], scopeOf('a.py'))).toEqual([]);
  });

  test('an action for several files is cut down to those in scope', () => {
    expect(filterActionsToMutationScope([many('a.py')], scopeOf('a.py'))).toEqual([many('a.py')]);
    expect(filterActionsToMutationScope([many('b.py')], scopeOf('a.py'))).toEqual([]);
    // With only some files allowed, each of these becomes a `create_file` of its own. Its meta is
    // laid over the parent's: `reason` turns from `parent` into `a.py`, while `tool` stays `x`.
    expect(filterActionsToMutationScope([many('a.py', 'b.py')], scopeOf('a.py'))).toEqual([
      {
        type: 'create_file',
        path: 'a.py',
        content: 'a.py',
        meta: { tool: 'x', reason: 'a.py', scoped_from_multiple: true },
      },
    ]);
  });
});

test('changes of environment files need to be asked for', () => {
  const chat = { type: 'chat', text: 'Done' };
  const app = { type: 'write_full_file', path: 'app.py', content: '' };
  const env = { type: 'write_full_file', path: '.env.local', content: '' };
  // Dropped for its `file`, although its `path` names the same file as the action that passes.
  const disguised = { type: 'apply_edit', path: 'app.py', file: '.env' };
  const actions = [chat, env, app, disguised];
  expect(filterProtectedEnvMutations(actions, 'Fix app.py')).toEqual([chat, app]);
  expect(filterProtectedEnvMutations(actions, 'Add the key to .env')).toEqual(actions);
});
