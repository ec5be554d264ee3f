import { expect, test } from 'vitest';
import { read, type ToPage, written } from './messages.ts';

const push = (payload: unknown): ToPage => ({ kind: 'push', channel: 'terminal:data', id: 7, payload });
const long = 'one\r\n"two"\t\u001b[32mthree 🙂\n'.repeat(500);

test.each([
  ['a short text with a line break', push({ chunk: 'a\nb' })],
  ['a long text', push({ sessionId: 't-1', chunk: long })],
  ['two long texts', push({ first: long, second: `${long}.` })],
  ['no payload', push(null)],
  ['a long text alone', push(long)],
  ['an answer', { kind: 'answer', id: 1, answer: { ok: true, content: long } }],
] satisfies [string, ToPage][])('the page reads what the host has written: %s', (_, message) => {
  expect(read(written(message))).toEqual(message);
});
