/*
 * Renders `Plain` into a `pre` that is never attached to the page and compares its text with what
 * a reader should get, then does the same with 200,000 characters of runs on which a backtracking
 * pattern could be slow.
 */
import { h, render } from 'preact';
import { expect, test } from 'vitest';
import '../../test/in-process.ts';
import { Plain } from './whole-text.tsx';

test.each([
  ['ls\n\n\n\n\n\n; rm -rf .', 'ls\n[5 empty lines]\n; rm -rf .'],
  [`ls\n${' '.repeat(30)}\n\t\n\n\nrm`, 'ls\n[4 empty lines]\nrm'],
  ['one\r\n\ntwo\n', 'one\r\n\ntwo\n'],
  [`ls${' '.repeat(2000)}\nrm`, 'ls[2000 spaces]\nrm'],
  [`ls${'\u2800\u00A0'.repeat(50)}rm`, 'ls[100 spaces]rm'],
  ['a\u202Eb\u2066\u2069c\x1B[8m\r', 'a[U+202E]b[U+2066 U+2069]c[U+001B][8m[U+000D]'],
  ['\u{E0072}\u{E006D}\uFEFF', '[U+E0072 U+E006D U+FEFF]'],
  ['नमस्\u200Dते 👩🏽\u200D💻 ❤\uFE0F\u200D🔥', 'नमस्\u200Dते 👩🏽\u200D💻 ❤\uFE0F\u200D🔥'],
  ['é\u200D\u200C\u200D', 'é\u200D[U+200C U+200D]'],
])('%j reads %j', (text, shown) => {
  const place = document.createElement('pre');
  render(h(Plain, { text }), place);
  // Brackets tell a mark from the same words in the text itself.
  for (const mark of place.querySelectorAll('mark')) mark.textContent = `[${mark.textContent}]`;
  expect(place.textContent).toBe(shown);
});

test('a long text without words is read at once', () => {
  const place = document.createElement('pre');
  for (const sign of [' ', '\n', ' \n', '\u200B', `${' '.repeat(39)}x`]) {
    render(h(Plain, { text: sign.repeat(200_000 / sign.length) }), place);
  }
  // This measures the last text alone: 39 spaces are one short of the 40 that are closed up, so
  // all 5000 pieces stay unmarked.
  expect(place.textContent).toHaveLength(200_000);
});
