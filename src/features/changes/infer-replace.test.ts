/*
 * Turns prompts into edits and applies them to a small text, so that the outcome counts and not
 * the form of the edit; other prompts must give null.
 */
import { describe, expect, it } from 'vitest';
import { replacementIn } from './infer-replace.ts';
import { newTextOf } from './new-text.ts';

/**
 * "subtotal" holds "total", which shows that a bare word is not replaced inside a longer one.
 */
const FILE = 'a\r\nHello total Hello\r\nsubtotal (Hello)\r\n';

function edited(prompt: string): string | null {
  const edit = replacementIn(prompt, FILE, 'a.html');
  return edit && newTextOf(FILE, edit);
}

describe('a prompt that is nothing but a replacement', () => {
  it.each([
    ["change 'Hello' to '$& Foo'", 'a\r\n$& Foo total $& Foo\r\nsubtotal ($& Foo)\r\n'],
    ['Replace "(Hello)" with "Hi" in a.html.', 'a\r\nHello total Hello\r\nsubtotal Hi\r\n'],
    ['rename total to sum', 'a\r\nHello sum Hello\r\nsubtotal (Hello)\r\n'],
  ])('is that edit: %s', (prompt, text) => expect(edited(prompt)).toBe(text));
});

// The first five fail the anchored pattern, "foo" is not in the file, and a number in place of a
// word reads as its value.
it.each([
  'replace total with sumOf: validate bad input',
  "don't change 'Hello' to 'Hi'",
  'change Hello total to Hi there',
  "change 'Hello' to 'Hi' and make it bold",
  'set the copyright year to 2026',
  'rename foo to bar',
  'change total to 1',
])('all else is left to the agent: %s', (prompt) => expect(edited(prompt)).toBeNull());

it.each([
  ['change title to Shop', '<title>Old</title>'],
  ['Change background to blue', 'body { background: red; }'],
])('a tag or a key that is to get another value stays: %s', (prompt, text) =>
  expect(replacementIn(prompt, text, 'a.html')).toBeNull(),
);
