import { describe, expect, it } from 'vitest';
import { buildPlainEnglishReplaceActionFromSource, gatherPromptReplacementPairs } from './infer-replace.ts';
import { newTextOf } from './new-text.ts';

const pairsIn = (prompt: string, selection?: string) =>
  gatherPromptReplacementPairs(prompt, selection).map(({ before, after }) => `${before} → ${after}`);

it.each<[string, string[], string?]>([
  ["change 'Hello' to 'Hi'", ['Hello → Hi']],
  ["replace all 'Hello' with 'Hi'", ['Hello → Hi', "all 'Hello → Hi"]],
  ["don't change 'Hello' to 'Hi'", []],
  ["put a 'Save' button next to 'Cancel'", []],
  ['replace all Foo with Bar', ['all Foo → Bar']],
  [
    'change the title from Old Title to New Title',
    ['the title from Old Title → New Title', 'Old Title → New Title'],
  ],
  ['please exchange title to Foo!', ['title → Foo']],
  ['update section title Intro to Start.', ['Intro → Start']],
  ['change heading Hello World to Hi there in index.html', ['heading Hello World → Hi there in index.html']],
  ['First do this.\nRename foo\nto bar', ['foo → bar']],
  ['change foo to bar\nand run it', []],
  ['from 2023 -> 2024', ['2023 → 2024']],
  ['make NavBar to sidebar', ['NavBar → sidebar']],
  ['set the copyright year to 2026', []],
  ['change this heading Welcome back', ['Hello → Welcome back'], ' Hello '],
  ['change this heading Welcome back', []],
])('reads the replacements of %j', (prompt, pairs, selection) =>
  expect(pairsIn(prompt, selection)).toEqual(pairs),
);

describe('the edit that a prompt asks for', () => {
  const FILE = 'a\r\nHello Hello\r\nb Hello\r\nCopyright 2024\r\n';
  const edited = (prompt: string) => {
    const action = buildPlainEnglishReplaceActionFromSource(prompt, FILE, 'a.html');
    return action && newTextOf(FILE, action);
  };

  it.each([
    ["change 'Hello' to '$& Foo'", 'a\r\n$& Foo Hello\r\nb Hello\r\nCopyright 2024\r\n'],
    [
      "replace all 'Hello' with 'HelloHello'",
      'a\r\nHelloHello HelloHello\r\nb HelloHello\r\nCopyright 2024\r\n',
    ],
    ['set the copyright year to 2026', 'a\r\nHello Hello\r\nb Hello\r\nCopyright 2026\r\n'],
    ['update the footer year to 2025', null],
    ['thanks', null],
  ])('changes the text: %s', (prompt, text) => expect(edited(prompt)).toBe(text));
});
