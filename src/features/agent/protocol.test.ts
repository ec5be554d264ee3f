/*
 * Pins down how `readAgentEvent` turns raw events into typed ones: unknown types give null, and
 * missing or odd fields fall back to defaults.
 */
import { expect, test } from 'vitest';
import { readAgentEvent } from './protocol.ts';

// Each row is an event and the fields that matter in its reading; null means that it is not known.
// `exit_code: '3'`, for one, becomes the number 3.
test.each<[unknown, object | null]>([
  [null, null],
  [{ type: 'telepathy' }, null],
  [
    {
      type: 'terminal_request',
      terminal_id: ' term_1 ',
      command: 'ls',
      pending_actions: [null, { type: 'chat' }],
    },
    { pause: { tool: 'shell', id: 'term_1', command: 'ls', pendingActions: [{ type: 'chat' }] } },
  ],
  [
    { type: 'awaiting_mcp', mcp_id: 'mcp_7' },
    { type: 'awaiting', pause: { tool: 'mcp', id: 'mcp_7' } },
  ],
  [{ type: 'error', error: 'No.' }, { message: 'No.' }],
  [
    { type: 'final', actions: 'none' },
    { actions: [], response_text: '' },
  ],
  [
    { type: 'status', status: 'ERROR', needs_context: 'x', exit_code: null },
    { status: 'error', exitCode: null, needsContext: false },
  ],
  [
    { type: 'status', file: 'a.py ', stdout: 'ok', existing: true, exit_code: '3' },
    { status: 'loading', path: 'a.py', output: 'ok', fileExisted: true, exitCode: 3 },
  ],
])('%j is read leniently', (event, read) => {
  // Compares only the fields named in the row, so others may be there.
  if (read) expect(readAgentEvent(event)).toMatchObject(read);
  else expect(readAgentEvent(event)).toBeNull();
});

test('a pause without its request asks for nothing in particular', () => {
  // `toEqual` here, as the defaults are the point: no data, `lf` and 1000 ms.
  expect(readAgentEvent({ type: 'awaiting_serial', serial_id: 'serial_1' })).toEqual({
    type: 'awaiting',
    pause: { tool: 'serial', id: 'serial_1', data: '', lineEnding: 'lf', waitMs: 1000 },
  });
});
