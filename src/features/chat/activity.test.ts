/*
 * Pins how status rows turn into the lines of the feed. Single rows go through
 * projectAgentActivity first; the later tests pass whole logs through collectLiveTalkLines, where
 * equal texts merge, narration may drop out and an outcome sets claims apart from deeds.
 */
import { expect, test } from 'vitest';
import type { StatusRow } from '../prompt/status-row.ts';
import { collectLiveTalkLines, projectAgentActivity } from './activity.ts';
import type { StatusLogEntry } from './status-log.ts';

const edit = { kind: 'edit', path: 'app.py' };

/** What the log would show of these rows, with a sign before what was only said. */
const linesOf = (rows: readonly StatusRow[], running = false, reply = '') =>
  collectLiveTalkLines(rows as readonly StatusLogEntry[], running, reply).map(({ text, outcome }) =>
    outcome === 'said' ? `“ ${text}` : text,
  );

// The expected text is undefined where a row gives no line. A note from the shell tool still
// speaks, because shell wording is tried before silent kinds are dropped. A path of 121 characters
// is cut to 119 and "…", which makes 120.
test.each<[StatusRow, string | undefined]>([
  [{ kind: 'shell', status: 'loading', command: 'pytest' }, 'Running pytest'],
  [{ kind: 'shell', status: 'error', command: 'pytest', exitCode: 1 }, '✗ pytest failed — exit 1'],
  [{ kind: 'shell', status: 'success', command: 'pytest', exitCode: 0 }, 'Completed pytest — exit 0'],
  [{ kind: 'shell', status: 'success', command: 'npm start', exitCode: null }, 'Started npm start'],
  [{ kind: 'shell', status: 'error', exitCode: 3 }, 'Command failed — exit 3'],
  [{ kind: 'note', tool: 'run_terminal_command', phase: 'failed', message: 'Skipped' }, 'Skipped'],
  [{ ...edit, tool: 'create_file' }, 'Creating app.py'],
  [{ ...edit, tool: 'create_file', fileExisted: true }, 'Updating app.py'],
  [{ ...edit, tool: 'create_file', message: 'Updated app.py' }, 'Updating app.py'],
  [{ ...edit, tool: 'write_full_file' }, 'Updating app.py'],
  [{ ...edit, tool: 'apply_edit', status: 'error', message: 'Snippet not found' }, 'Snippet not found'],
  [{ tool: 'read_lints', path: 'a.py' }, 'Reading lints for a.py'],
  [{ kind: 'web' }, 'Searching the web'],
  [{ tool: 'grep_search', query: 'todo' }, 'Searching for todo'],
  [{ kind: 'read', path: 'a'.repeat(121) }, `Reading ${'a'.repeat(119)}…`],
  [{ kind: 'thought', message: 'Hmm' }, undefined],
  [{ kind: 'read' }, undefined],
])('%j reads %j', (row, text) => {
  expect(projectAgentActivity(row)?.text).toBe(text);
});

// The second text loses its "…" for comparison, so both rows share the key "reading a.py" and the
// first wording stays.
test('a text appears once, whatever it was reported by', () => {
  const rows = [
    { kind: 'read', path: 'a.py' },
    { kind: 'tool', message: 'Reading a.py…' },
  ];
  expect(linesOf(rows)).toEqual(['Reading a.py']);
});

// The second row merges with the read. The fourth has the key "the loop never ends", which the
// finished reply contains, so it goes; during a run the reply is ignored and the line stays.
test('narration goes only when a row or the finished reply says just the same', () => {
  const rows = [
    { kind: 'read', path: 'src/parser.py' },
    { kind: 'narrate', message: 'Reading src/parser.py…' },
    { kind: 'narrate', message: 'Parser.py never closes the file.' },
    { kind: 'narrate', message: 'The  loop never ends.' },
  ];
  const reply = 'I looked: the loop never ends. Done.';
  const read = 'Reading src/parser.py';
  const said = 'Parser.py never closes the file.';
  expect(linesOf(rows, false, reply)).toEqual([read, said]);
  expect(linesOf(rows, true, reply)).toEqual([read, said, 'The loop never ends.']);
});

// A told row counts as said when its text hangs on its message. The read builds the same words
// from its path alone, so it stays done.
test('what the agent says of a step in its own words is no step that was done', () => {
  const done = 'Completed npm test — exit 0';
  const told = { isTold: true, status: 'success' };
  // The row is spread last so that it can override the defaults, as the final case does with
  // isTold.
  const lines = (...rows: StatusRow[]) => linesOf(rows.map((row) => ({ ...told, ...row })));
  expect(lines({ kind: 'narrate', message: done })).toEqual([`“ ${done}`]);
  expect(lines({ kind: 'tool', tool: 'check', message: `✓ ${done}` })).toEqual([`“ ${done}`]);
  expect(lines({ kind: 'edit', message: done })).toEqual([`“ ${done}`]);
  expect(lines({ kind: 'read', path: 'a.py', message: 'Reading a.py' })).toEqual(['Reading a.py']);
  expect(lines({ isTold: false, kind: 'shell', command: 'npm test', exitCode: 0 })).toEqual([done]);
});
