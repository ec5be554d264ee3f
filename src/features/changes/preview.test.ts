import { expect, it } from 'vitest';
import type { FileActionRecord } from './actions.ts';
import { joinWorkspacePath, resolveActionFilePath } from './paths.ts';
import { lineDiff, previewOf } from './preview.ts';

it.each([
  ['a\nb', 'a\r\nc', 80, '- b\n+ c'],
  ['a', 'x\na', 80, '- a\n+ x\n+ a'],
  ['a\nb\nc', 'x\ny\nz', 3, '- a\n+ x\n- b\n+ y\n... (diff truncated)'],
  ['a', 'a', 80, ''],
])('compares lines place by place: %j, %j', (before, after, limit, diff) =>
  expect(lineDiff(before, after, limit)).toBe(diff),
);

const thirty = Array.from({ length: 30 }, (_, index) => `${index}`).join('\n');

it.each<[FileActionRecord, string, object]>([
  [
    { type: 'create_file', path: 'a.ts', content: thirty, meta: { inferred: true } },
    '',
    {
      title: 'create_file: /w/a.ts [inferred from prompt]',
      summary: 'New file → a.ts · 30 lines',
      lineCount: 30,
      plus: 30,
    },
  ],
  [
    { type: 'write_full_file', path: 'a.ts', content: 'a\nx' },
    'a\nb\nc',
    { summary: 'Full rewrite → a.ts · 2 lines', plus: 2, minus: 3, body: '  a\n+ x' },
  ],
  [
    {
      type: 'apply_edit',
      file: 'a.ts',
      old_text: 'b',
      new_text: 'x',
      meta: { hunk_index: 1, hunk_total: 2 },
    },
    'a\nb',
    { title: 'apply_edit: /w/a.ts [hunk 1/2]', summary: 'Edit → a.ts · +1 −1 [hunk 1/2]', body: '- b\n+ x' },
  ],
  [
    { type: 'apply_edit', file: 'a.ts', old_text: 'b', meta: { hunk_index: 1, hunk_total: 2 } },
    'b b',
    {
      title: 'apply_edit: /w/a.ts',
      summary: 'Edit → a.ts (blocked)',
      plus: 0,
      body: expect.stringContaining('Ambiguous'),
    },
  ],
  [
    { type: 'apply_edit', file: 'a.ts' },
    'b',
    { summary: 'Edit → a.ts (no line changes in preview)', body: '(no textual diff)' },
  ],
  [{ type: 'delete_file', file: 'a.ts' }, 'b', { summary: 'Delete → a.ts', fileKind: 'delete', minus: 1 }],
])('previews %j', (action, current, section) =>
  expect(previewOf(action, 3, '/w/a.ts', current)).toMatchObject({
    actionIndex: 3,
    basename: 'a.ts',
    ...section,
  }),
);

it.each([
  ['/w/', './src/a.ts', '/w/src/a.ts'],
  ['C:\\proj', 'src/a.ts', 'C:\\proj\\src\\a.ts'],
  ['/w', '/etc/passwd', '/etc/passwd'],
  ['/w', 'd:\\x', 'd:\\x'],
  ['', 'a.ts', ''],
  ['/w', ' ', ''],
])('in %j, %j is %j', (workspace, path, resolved) =>
  expect(resolveActionFilePath(path, workspace)).toBe(resolved),
);

it('joins nothing to the folder as it is written', () => expect(joinWorkspacePath('/w/', './')).toBe('/w/'));
