/*
 * Feeds edits in the loose shapes that agents send through readActions, hands the resulting action
 * to newTextOf and compares the whole text that comes out. The tables go from which field wins,
 * over line breaks and indentation, to values put back in place of redaction marks, and end with
 * the edits that are refused. Because `edited` runs both steps, a change in how fields are read
 * can fail these rows as well as one in how edits are placed.
 */
import { describe, expect, it } from 'vitest';
import { readActions } from './actions.ts';
import { formatAiApplyError, newTextOf } from './new-text.ts';

/** With the edit as an agent has sent it. */
const edited = (text: string, fields: object) =>
  newTextOf(text, readActions([{ type: 'apply_edit', file: 'a', ...fields }])[0]!);

describe('the new text of a file', () => {
  it.each<[string, string, object, string]>([
    ['a block', 'one two', { original_snippet: 'two', new_text: 'x', new_code_block: '$&$1' }, 'one $&$1'],
    ['a snippet', 'one two', { search: 'two', replace: 'x', new_text: 'y' }, 'one y'],
    ['an empty replacement', 'one two', { old_text: ' two', new_text: '', replacement: 'x' }, 'one'],
    ['an overlapping repeat', 'aaa', { old_text: 'aa', new_text: 'b' }, 'ba'],
    [
      'edits in order',
      'a\nb\nc',
      { edits: [{ old_text: 'a', to: 'x\ny' }, { range: { startLine: '3', endLine: 1 }, to: 'z' }, {}] },
      'x\ny\nz\nc',
    ],
    [
      'a text without the blanks at the ends of its lines',
      'a \t\nb  \nc',
      { old_text: 'a\nb', to: 'x' },
      'x  \nc',
    ],
    ['just such a text where there is one', 'a \nb\na\nb', { old_text: 'a\nb', to: 'x' }, 'a \nb\nx'],
    ['new text without its last break', 'a\nb\nc', { old_text: 'a\nb\n', new_text: 'x' }, 'x\nc'],
    ['a text before and after', 'one two', { before: 'two', after: 'x' }, 'one x'],
    [
      'edits with the names of a block',
      'a b c',
      {
        edits: [
          { original_snippet: 'a', new_snippet: 'x' },
          { original_code_block: 'b', new_code_block: 'y' },
          { before: 'c', after: 'z' },
        ],
      },
      'x y z',
    ],
    ['edits that change nothing', 'a', { edits: [{}], old_text: 'a', new_text: 'b' }, 'b'],
    [
      'lines without a replacement',
      'a\nb\nc',
      { edits: [{ range: { start_line: 2, end_line: 2 } }] },
      'a\n\nc',
    ],
    ['a whole file, asked for', 'a', { replacement_mode: 'FULL_FILE', modified: '', after: 'b' }, 'b'],
    ['a whole file, not asked for', 'a', { content: 'b' }, 'a'],
  ])('follows %s', (_name, text, fields, result) => expect(edited(text, fields)).toBe(result));

  // The edits quote plain line feeds or bring the wrong breaks, and the file's own have to win.
  // With mixed breaks an untouched line keeps its own, as the `\r\n` after a does in the sixth
  // row, while the new x and y are parted by a line feed.
  it.each<[string, object, string]>([
    [
      'a\r\nb\r\nc\r\n',
      { edits: [{ range: { start_line: 2, end_line: 2 }, to: 'x\ny' }] },
      'a\r\nx\r\ny\r\nc\r\n',
    ],
    ['a\r\nb\r\n', { old_text: 'b', new_text: 'x\ny' }, 'a\r\nx\r\ny\r\n'],
    ['a\r\nb\r\nc', { old_text: 'a\nb', new_text: 'x\ny' }, 'x\r\ny\r\nc'],
    ['a\r\nb\r\nc\nd', { old_text: 'a\nb\nc', new_text: 'x' }, 'x\nd'],
    ['a\r\nb\r\n', { old_text: '\nb', new_text: '\nx' }, 'a\r\nx\r\n'],
    ['a\r\nb\nc', { edits: [{ range: { start_line: 3, end_line: 3 }, to: 'x\r\ny' }] }, 'a\r\nb\nx\ny'],
    ['a\r\nb', { full_file: true, content: 'x\ny\n' }, 'x\r\ny\r\n'],
  ])('keeps the line breaks of %j', (text, fields, result) => expect(edited(text, fields)).toBe(result));

  // New text moves by the difference between the quote and the file. In the first row the file
  // stands two blanks deeper, so `  if c:` comes out with four. In the third, each step of two
  // blanks becomes a tab.
  it.each<[string, string, string, string]>([
    ['  a\n    b\n', 'a\n  b', 'a\n  if c:\n    b', '  a\n    if c:\n      b\n'],
    ['  a\n  b\n', '    a\n    b', '    a\n      c', '  a\n    c\n'],
    ['\ta\n\t\tb\n', '  a\n    b', '  a\n    b\n      c', '\ta\n\t\tb\n\t\t\tc\n'],
    ['a:\n    b\n', 'a:\n  b', 'a:\n  c:\n    b', 'a:\n    c:\n        b\n'],
    ['  a \n  b\n', 'a\n  b', 'a\n  c', '  a \n  c\n'],
    ['a:\n\tb:\n\t\tc\n', 'c', 'd\n        c', 'a:\n\tb:\n\t\td\n\t\tc\n'],
    ['a:\n\tb\n', '\tb\n', '\tb\n    c:\n        d\n', 'a:\n\tb\n\tc:\n\t\td\n'],
    ['a:\n\tb:\n\t\tc\n', 'b:\n    c', 'b:\n    d\n    c', 'a:\n\tb:\n\t\td\n\t\tc\n'],
    ['a:\n  b\n', 'b', 'b:\n\t\tc', 'a:\n  b:\n    c\n'],
    // Unless that is what was asked for.
    ['a:\n\tb\n', 'a:\n\tb', 'a:\n    b', 'a:\n    b\n'],
  ])('takes the indentation of %j', (text, old_text, new_text, result) =>
    expect(edited(text, { old_text, new_text })).toBe(result),
  );

  // A mark stands for a hidden value. Putting it into a call, or under a name like `word`, would
  // leave the value where redaction no longer covers it, so each of these edits throws instead of
  // being written.
  it('puts nothing that was hidden where the next prompt would take it along', () => {
    const text = 'const password = "hunter22";\ncall(X);\n';
    for (const fields of [
      { old_text: 'X', new_text: '"[REDACTED]"' },
      { old_text: 'password = "[REDACTED]"', new_text: 'word = "[REDACTED]"' },
      { edits: [{ range: { start_line: 1, end_line: 1 }, to: 'call("[REDACTED]");' }] },
    ])
      expect(() => edited(text, fields), JSON.stringify(fields)).toThrow(/a secret where|hidden from the AI/);
    // The new name still counts as one whose value is hidden, so the value may come back under it.
    const renamed = { old_text: 'password = "[REDACTED]"', new_text: 'dbPassword = "[REDACTED]"' };
    expect(edited(text, renamed)).toContain('dbPassword = "hunter22"');
  });

  it('holds what redaction had hidden from the agent', () => {
    const text = 'password: "hunter22"\nport: 1\n';
    expect(
      edited(text, {
        old_text: 'password: "[REDACTED]"\nport: 1',
        new_text: 'password: "[REDACTED]"\nport: 2',
      }),
    ).toBe('password: "hunter22"\nport: 2\n');
    // The line has moved from first to second in the rewrite, and its mark still finds the old
    // value.
    const rewrite = { type: 'write_full_file', path: 'a', content: '# new\npassword: "[REDACTED]"\n' };
    expect(newTextOf(text, rewrite)).toBe('# new\npassword: "hunter22"\n');
    // An empty current text holds no value that the mark could stand for, so the action fails
    // rather than writing the mark itself.
    expect(() => newTextOf('', { ...rewrite, type: 'create_file' })).toThrow(/hidden from the AI/);
  });

  // Breaks are made alike before the search, which is why `a\r\nb` and `a\nb` count as two places.
  // The 49 lines of the last row split into 50 parts, the empty one after the final break
  // included, so 50 would still be a valid line and 51 is not.
  it.each<[string, string, object, string]>([
    [
      'is not there',
      'a\r\nb',
      { old_text: 'a\nc' },
      'Could not find the specific code block to replace. Please',
    ],
    [
      'has lost how its lines are indented',
      'a:\n  b\n',
      { old_text: 'a:\nb', to: 'a:\nc' },
      'Could not find',
    ],
    ['is there twice', 'abab', { old_text: 'ab' }, 'Ambiguous: that snippet appears more than once.'],
    ['is there with other breaks', 'a\r\nb\na\nb', { old_text: 'a\nb' }, 'Ambiguous: that snippet'],
    [
      'names lines past the end',
      'x\n'.repeat(49),
      { edits: [{ range: { start_line: 51, end_line: 51 } }] },
      'Invalid line range 51-51 (file has 50 lines). Use exact original_snippet from read_file or',
    ],
  ])('is refused when the edit %s', (_name, text, fields, message) =>
    expect(() => edited(text, fields)).toThrow(message),
  );
});

// The limit of 500 lines holds only for rewriting a text that is there: 800 lines pass over an
// empty text and fail over a single line.
it('may be of any length where there is none yet', () => {
  const content = 'x\n'.repeat(800);
  const action = { type: 'write_full_file', path: 'a', content };
  expect(newTextOf('', action)).toBe(content);
  expect(() => newTextOf('x\n', action)).toThrow(/500 lines/);
});

// A thrown string has no message and is turned into text itself; undefined gives the general
// sentence.
it.each([
  [new Error('No space left'), 'No space left'],
  [undefined, 'Failed to apply AI actions'],
  [
    'Maximum call stack size exceeded',
    'Could not finish opening every file in the editor. Check Explorer — files may already be on disk.',
  ],
])('words a failure: %s', (failure, text) => expect(formatAiApplyError(failure)).toBe(text));
