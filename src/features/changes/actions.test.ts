/*
 * Feeds `readActions` loosely shaped input and pins down the uniform actions it must return. Each
 * test hands over a raw list, or once a lone object, and compares the result, so other names,
 * stray types and wrappers must be settled within that one call. The tables put one spelling or
 * edge case in a row, and the rows share no state. Where a row spreads its fields after a default
 * `type`, its own `type` wins.
 */
import { describe, expect, it, test } from 'vitest';
import { readActions } from './actions.ts';

describe('actions from outside', () => {
  it('are read whatever they hold', () => {
    // Entries that are no objects vanish, while a missing type is kept as an empty string. Within
    // an object, a usable value is converted (7 becomes '7') and an unusable one dropped, such as
    // `range: 3`; an edit with no new text gets an empty one.
    const raw = [
      null,
      'x',
      { type: ' edit_file ', path: 7, file: null, content: { a: 1 }, extra: [1] },
      { type: 'apply_edit', edits: [null, { old_text: 'a', range: 3 }, 'x'], meta: 'no' },
      { path: ' a ' },
    ];
    expect(readActions(raw)).toEqual([
      { type: 'apply_edit', path: '7' },
      { type: 'apply_edit', path: '', edits: [{ old_text: 'a', new_text: '' }] },
      { type: '', path: 'a' },
    ]);
    // A lone object in place of a list yields an empty list, not an error.
    expect(readActions({ type: 'chat' })).toEqual([]);
  });

  it('say nothing that the workbench alone may say', () => {
    // The four reserved keys go whatever they hold, even the empty `doubt`; `tool` stays.
    const meta = { inferred: true, doubt: '', base: 'a', moved: 'KEY=1', tool: 't' };
    expect(readActions([{ type: 'delete_file', path: 'a', meta }])[0]!.meta).toEqual({ tool: 't' });
  });
});

// A fence goes only when it encloses the whole text, and the line ending before the closing one
// stays. Markdown, plain text and README keep theirs, as do an unclosed fence, two separate blocks
// and a fence inside a comment.
test.each([
  ['a.js', '```js\nlet a = `x`;\n\nb();\n```\n', 'let a = `x`;\n\nb();\n'],
  ['a.py', '\n```\r\na = 1\r\n```', 'a = 1\r\n'],
  ['a.js', '```js\nlet a = "```";\n```', 'let a = "```";\n'],
  ['Makefile', '```makefile\nall:\n```', 'all:\n'],
  ...['docs/a.MD', 'a.mdx', 'notes.txt', 'README'].map((path) => [path, '```js\na\n```', '```js\na\n```']),
  ...['```js\na', '```js\na\n```\nb\n```js\nc\n```', '/*\n```\na\n```\n*/'].map((text) => [
    'a.js',
    text,
    text,
  ]),
])('the text of a file stands without the backticks around it: %s, %j', (path, content, read) => {
  for (const type of ['create_file', 'write_full_file'])
    expect(readActions([{ type, path, content }])).toEqual([{ type, path, content: read }]);
});

// Unlike in a whole file, the line break before the closing fence goes too. The new text decides
// for both: in the last row it has no fence around it, so the old text keeps its own.
test.each([
  ['a', '```js\nb\n```', 'a', 'b'],
  ['a\n', '```js\nb\n```', 'a\n', 'b'],
  ['```js\na\n```', '```js\nb\nc\n```', 'a', 'b\nc'],
  ['```js\na\n```', 'b ```c```', '```js\na\n```', 'b ```c```'],
])('so does that of an edit: %j, %j', (old_text, new_text, old, next) => {
  const edits = [
    { old_text, new_text },
    { range: { start_line: 1, end_line: 1 }, new_text },
  ];
  const read = readActions([{ type: 'apply_edit', path: 'a.js', edits }])[0]!.edits!;
  expect(read[0]).toEqual({ old_text: old, new_text: next });
  expect(read[1]!.new_text).toBe(next.trimEnd());
});

test('several new files are an action each, without those that have no path', () => {
  // The row's own `source` wins over the parent's, and the second entry is dropped for want of a
  // path.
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

// An empty snippet gives way to a filled field, but an empty `new_text` beats `content`, so a
// deletion remains a deletion.
test.each([
  [{ path: 'src/app.py', old_text: 'a', content: 'b' }, 'a', 'b'],
  [{ file: 'src/app.py', original_snippet: '', old_text: 'a', new_snippet: '', new_text: 'b' }, 'a', 'b'],
  [{ file: 'src/app.py', search: 'a', replace: 'b' }, 'a', 'b'],
  [{ type: 'apply_edit', file: 'src/app.py', original_snippet: 'a', replacement: 'b' }, 'a', 'b'],
  [{ type: 'str_replace', file_path: 'src/app.py', old_string: 'a', new_string: 'b' }, 'a', 'b'],
  [{ type: 'apply_edit', path: 'src/app.py', old_text: 'a', content: 'b' }, 'a', 'b'],
  [{ path: 'src/app.py', old_text: 'a', new_text: '', content: 'b' }, 'a', ''],
])('an edit by another name is one as well: %j', (fields, old_text, new_text) =>
  expect(readActions([{ type: 'edit_file', ...fields }])).toEqual([
    expect.objectContaining({ type: 'apply_edit', path: 'src/app.py', edits: [{ old_text, new_text }] }),
  ]),
);

test.each([
  { type: 'write_file', file_path: 'a.txt', content: 'x' },
  { type: 'Write_Full_File', path: 'a.txt', new_content: 'x' },
  { type: 'write_full_file', path: 'a.txt', new_text: 'x' },
  { type: 'write_full_file', path: 'a.txt', content: '', new_content: 'x' },
])('a file is written with its text however both are called: %j', (sent) =>
  expect(readActions([sent])).toEqual([{ type: 'write_full_file', path: 'a.txt', content: 'x' }]),
);

// Git does not track empty folders, hence the placeholder file.
test.each([
  { type: 'create_file', path: 'docs/', content: '' },
  { type: 'create_folder', path: 'docs' },
])('a folder is begun as one: %j', (sent) =>
  expect(readActions([sent])).toEqual([{ type: 'create_file', path: 'docs/.gitkeep', content: '' }]),
);

test('an edit without an old text keeps the new one, which may begin a file', () =>
  expect(readActions([{ type: 'apply_edit', path: 'a.txt', old_text: '', new_text: 'x' }])).toEqual([
    { type: 'apply_edit', path: 'a.txt', content: 'x' },
  ]));

test('a folder that gets files needs none to be kept', () => {
  const file = { type: 'create_file', path: 'docs/a.md', content: 'x' };
  expect(readActions([{ type: 'create_folder', path: 'docs' }, file])).toEqual([file]);
});

test('new files may come by their names', () =>
  expect(readActions([{ type: 'create_multiple_files', files: { 'a.txt': 'x' } }])).toMatchObject([
    { type: 'create_file', path: 'a.txt', content: 'x' },
  ]));

// Lines count from 1, so a start of 0 voids the range. An empty `start_line` does too, even with a
// valid `startLine` beside it. Numeric strings are converted, and an end before the start is
// raised to it: 2 to 1 becomes 2 to 2.
test.each([
  [{ start_line: 0, end_line: 1 }, undefined],
  [{ start_line: '', startLine: 1, end_line: 1 }, undefined],
  [
    { startLine: '2', endLine: '1' },
    { start_line: 2, end_line: 2 },
  ],
  [undefined, undefined],
])('knows a range of lines: %j', (range, read) => {
  // Some leave out what stands around it.
  for (const edit of [{ range }, range])
    expect(readActions([{ type: 'apply_edit', edits: [edit] }])[0]!.edits?.[0]?.range).toEqual(read);
});

// A bare `new_name` stays in the old folder, whereas `new_path` is taken whole. A destination
// ending in a slash keeps the old file name, and beside `old_path`, `path` means the target.
test.each([
  [{ path: 'src/a.js', new_path: 'b.js' }, 'b.js'],
  [{ path: 'src/a.js', new_name: 'b.js' }, 'src/b.js'],
  [{ old_name: 'src/a.js', new_name: 'lib/b.js' }, 'lib/b.js'],
  [{ path: 'b.js', old_path: 'src/a.js' }, 'b.js'],
  [{ type: 'move_file', source: 'src/a.js', destination: 'lib/' }, 'lib/a.js'],
  [{ from: 'src/a.js', to: 'b.js' }, 'b.js'],
])('a renaming is read however it is put: %j', (fields, to) =>
  expect(readActions([{ type: 'rename_file', ...fields }])).toEqual([
    { type: 'rename_file', path: 'src/a.js', to },
  ]),
);
