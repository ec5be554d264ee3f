import { describe, expect, it } from 'vitest';
import { readActions } from './actions.ts';

describe('actions from outside', () => {
  it('are read whatever they hold', () => {
    const raw = [
      null,
      'x',
      { type: ' edit_file ', path: 7, file: null, content: { a: 1 }, extra: [1] },
      { type: 'apply_edit', edits: [null, { old_text: 'a', range: 3 }, 'x'], meta: 'no' },
      { path: 'a' },
    ];
    expect(readActions(raw)).toEqual([
      { type: 'apply_edit', path: '7', file: '7', original_snippet: '', new_snippet: '', extra: [1] },
      { type: 'apply_edit', edits: [{ old_text: 'a' }] },
      { type: '', path: 'a' },
    ]);
    expect(readActions({ type: 'chat' })).toEqual([]);
  });

  it('bring each edit once, unless it names lines by their number', () => {
    const [edit, cut] = [
      { old_text: 'a', new_text: 'a\nb' },
      { new_text: '', range: { start_line: 2 } },
    ];
    const action = { type: 'apply_edit', file: 'a.js', edits: [edit, edit, cut, cut] };
    const other = { type: 'apply_edit', file: 'b.js', old_text: 'a', new_text: 'b' };
    expect(readActions([action, other, other])).toEqual([{ ...action, edits: [edit, cut, cut] }, other]);
  });
});

describe('normal form', () => {
  it('has one new file a row, without rows that have no path', () => {
    const files = [{ file: ' a.txt ', content: 'x', meta: { source: 'row' } }, { content: 'x' }];
    expect(readActions([{ type: 'create_multiple_files', files, meta: { source: 'parent' } }])).toEqual([
      {
        type: 'create_file',
        path: 'a.txt',
        content: 'x',
        meta: { source: 'row', expanded_from_multiple: true, tool: 'create_multiple_files' },
      },
    ]);
  });

  it.each([
    [{ path: 'src/app.py', old_text: 'a', content: 'b' }, 'a', 'b'],
    [{ file: 'src/app.py', original_snippet: '', old_text: 'a', new_snippet: '', new_text: 'b' }, '', ''],
    [{ file: 'src/app.py', search: 'a', replace: 'b' }, '', 'b'],
  ])('has one kind of edit: %j', (fields, search, replacement) =>
    expect(readActions([{ type: 'edit_file', ...fields }])[0]).toMatchObject({
      type: 'apply_edit',
      file: 'src/app.py',
      original_snippet: search,
      new_snippet: replacement,
    }),
  );
});
