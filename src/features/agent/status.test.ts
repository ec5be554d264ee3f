/*
 * Turns raw status events into rows and rows into a log, then checks the text of a row, which
 * earlier row an ending step replaces, which claims about commands count as hearsay, and how open
 * rows are closed. Each new row is compared with those already in the log, so the order of the
 * events decides the result.
 */
import { describe, expect, it, test } from 'vitest';
import { beginShellRow, finishShellRow, type StatusLogEntry } from '../chat/status-log.ts';
import { type AgentStatusEvent, readAgentEvent } from './protocol.ts';
import { addEventRow, addRow, finalizeAiStatusLogs, isHearsay, rowOfEvent } from './status.ts';

type Event = Record<string, unknown>;

/**
 * Events go through readAgentEvent first because they carry exit_code, while the code under test
 * compares exitCode.
 */
const rowOf = (event: Event) => rowOfEvent(readAgentEvent({ type: 'status', ...event }) as AgentStatusEvent);
const logOf = (...events: Event[]) =>
  events.reduce<readonly StatusLogEntry[]>((log, event) => addEventRow(log, rowOf(event)), []);
const brief = (log: readonly StatusLogEntry[]) => log.map(({ message, status }) => `${status}: ${message}`);

describe('an event without a text reads', () => {
  // With no message given, the text is worked out from the other fields as for a step that begins;
  // a read without a path yields an empty one.
  it.each<[Event, string]>([
    [{ kind: 'read', path: 'src/a.py' }, 'Reading src/a.py'],
    [{ kind: 'read' }, ''],
    [{ tool: 'search_web', query: 'vite version' }, 'Searching the web for vite version'],
    [{ tool: 'grep_search', query: 'todo' }, 'Searching for todo'],
    [{ tool: 'create_file', file: 'a.py' }, 'Creating a.py'],
    [{ tool: 'create_file', file: 'a.py', existing: true }, 'Updating a.py'],
    [{ tool: 'run_terminal_command', command: 'make' }, 'Running make'],
  ])('%j: "%s"', (event, message) => expect(rowOf(event).message).toBe(message));
});

describe('a step that ends takes the place of its start', () => {
  // A replaced row keeps its place: the end of "a.py" lands at index 0, ahead of "b.py", while
  // "c.py" has no start to replace and is appended. Commands must be equal as a whole, so "make
  // test" leaves "make" open. A note never matches by tool, which is why "Planned" gets a row of
  // its own.
  it.each<[string, Event[], string[]]>([
    [
      'when both name the same file',
      [
        { kind: 'read', path: 'a.py' },
        { kind: 'read', path: 'b.py' },
        { kind: 'read', path: 'a.py', status: 'success' },
        { kind: 'read', path: 'c.py', status: 'success' },
      ],
      ['success: Reading a.py', 'loading: Reading b.py', 'success: Reading c.py'],
    ],
    [
      'when both name the same command',
      [
        { kind: 'shell', command: 'make' },
        { kind: 'shell', command: 'make test', status: 'error', exit_code: 2 },
        { kind: 'shell', command: 'make', status: 'success', exit_code: 0 },
      ],
      ['success: Running make', 'error: Running make test'],
    ],
    [
      'but not for a mere note',
      [
        { kind: 'tool', tool: 'plan', message: 'Planning' },
        { kind: 'note', tool: 'plan', message: 'Planned', status: 'success' },
      ],
      ['loading: Planning', 'success: Planned'],
    ],
  ])('%s', (_, events, expected) => expect(brief(logOf(...events))).toEqual(expected));
});

describe('how a command ended is known from the command alone', () => {
  // The log holds one finished "npm test" row with exit code 3. An event that tells an end is
  // believed only if its exit code equals that one, so a success without a code is hearsay, and so
  // is any end of "npm run lint", which has no row here. An error without a code tells no end and
  // passes.
  const log = finishShellRow(beginShellRow([], 'npm test'), { ok: false, exit_code: 3 });
  const shell = { kind: 'shell', command: 'npm test' };
  it.each<[boolean, Event]>([
    [false, { ...shell, status: 'error', exit_code: 3 }],
    [true, { ...shell, status: 'success', exit_code: 0 }],
    [true, { ...shell, status: 'success' }],
    [true, { ...shell, command: 'npm run lint', status: 'success', exit_code: 0 }],
    [true, { kind: 'verification', phase: 'finished', command: 'npm test', exit_code: 0 }],
    [false, { ...shell, status: 'error', message: 'Commands are switched off' }],
    [false, { ...shell, status: 'loading' }],
    [false, { kind: 'read', path: 'a.py', status: 'success' }],
  ])('hearsay: %s for %j', (expected, event) => expect(isHearsay(log, rowOf(event))).toBe(expected));
});

test('what is said twice in a row stands once, and only the newest 400 rows stay', () => {
  // The second row only renews the time of the first, which holds while both are loading with the
  // same kind and message.
  expect(logOf({ message: 'Thinking' }, { message: 'Thinking' })).toHaveLength(1);
  let log: readonly StatusLogEntry[] = [];
  // The loop adds 401 rows, "Step 0" to "Step 400", so the cap of 400 drops just the first.
  for (let at = 0; at <= 400; at++) log = addRow(log, rowOf({ message: `Step ${at}` }));
  expect(log).toHaveLength(400);
  expect(log[0]!.message).toBe('Step 1');
});

test('the end of a run never turns an open step of a failed run, or a command, into a success', () => {
  const log = logOf(
    { kind: 'narrate', message: 'I look around' },
    { kind: 'edit', path: 'a.py' },
    { kind: 'shell', command: 'make' },
  );
  // The outcome reaches only the edit row. The narration becomes done and the command an error
  // under either outcome. Closing builds new rows, so the same log can be closed again below.
  expect(brief(finalizeAiStatusLogs(log, 'error'))).toEqual([
    'done: I look around',
    'error: Updating a.py',
    'error: Did not finish: make',
  ]);
  expect(brief(finalizeAiStatusLogs(log, 'success'))).toEqual([
    'done: I look around',
    'success: Updating a.py',
    'error: Did not finish: make',
  ]);
});
