/*
 * Puts messages of both directions through `written` and `read` and expects them back equal. A raw
 * line break in the text tells which form was used: JSON escapes its own, so one appears only
 * where a long text stands outside it.
 */
import { expect, test } from 'vitest';
import { read, type ToHost, type ToPage, written } from './messages.ts';

/**
 * 25 UTF-16 units, 500 times: 12,500, well over the limit of 4096.
 */
const long = 'one\r\n"two"\t\u001b[32mthree 🙂\n'.repeat(500);
const answer = (answer: unknown): ToPage => ({ kind: 'answer', id: 1, answer });
const request = (payload: unknown): ToHost => ({ kind: 'request', id: 1, channel: 'save', payload });
const push = (payload: unknown): ToPage => ({ kind: 'push', channel: 'terminal:data', payload });

// Half a character keeps its text inside, where JSON escapes it; lists are not searched for long
// texts.
test.each([
  ['a short text with a line break', push({ chunk: 'a\nb' }), false],
  ['a long text', push({ sessionId: 't-1', chunk: long }), true],
  ['two long texts', answer({ first: long, second: `${long}.` }), true],
  ['a long text alone', push(long), true],
  ['a long text by its path', request({ '/a/b.txt': { value: long, language: 'text' } }), true],
  ['half a character in a long text', request({ content: `${long}\ud83d` }), false],
  ['a long list', answer({ tree: Array.from({ length: 5 }, () => long) }), false],
  ['nothing', push(null), false],
])('%s reaches the other end as it was', (_, message, isOutside) => {
  const text = written(message);
  expect(read(text)).toEqual(message);
  expect(text.includes('\n')).toBe(isOutside);
});
