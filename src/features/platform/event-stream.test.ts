/*
 * Feeds text to the event reader in chosen pieces and compares the events handed out with those
 * the row expects. Cuts fall inside a word, inside the JSON and between CR and LF.
 */
import { expect, test } from 'vitest';
import { createEventReader } from './event-stream.ts';

function read(...pieces: string[]): unknown[] {
  const events: unknown[] = [];
  const reader = createEventReader((event) => events.push(event));
  for (const piece of pieces) reader(piece);
  return events;
}

// Every row gets a fresh reader from `read`, so no unfinished line or open block passes from one
// row to the next.
test.each<[string, string[], unknown[]]>([
  ['two events in one piece', ['data: 1\n\ndata:2\n\n'], [1, 2]],
  ['an event in three pieces', ['da', 'ta: {"a":', '1}\n', '\n'], [{ a: 1 }]],
  ['two data lines in one block', ['event: x\nid: 7\ndata: 1\ndata: 2\n\n'], [1, 2]],
  ['lines that end in CR LF, also when cut between the two', ['data: 1\r\n\r', '\ndata: 2\r\n\r\n'], [1, 2]],
  ['what is no event', ['data: [DONE]\n\n: alive\n\n data: 1\n\ndata:\n\ndata: 2\n\n'], [2]],
  ['an event that no blank line closed', ['data: 1\n\ndata: 2\n'], [1]],
])('reads %s', (_, pieces, events) => {
  expect(read(...pieces)).toEqual(events);
});
