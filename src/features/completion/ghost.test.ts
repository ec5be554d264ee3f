/*
 * Checks the pure text rules behind ghost suggestions: what is sent to the model, how code is
 * taken from its reply, whether that code may show, and how it fits around text already there. In
 * `ghost-text.ts` a reply passes through `beginsLine` and `extractCodeBlock`, then the
 * plausibility check; `withoutClosing` and `closedAlready` run later, each time a suggestion is
 * offered.
 */
import { expect, test } from 'vitest';
import {
  beginsLine,
  buildNextSuggestPrompt,
  closedAlready,
  extractCodeBlock,
  isPlausibleInlineCompletion,
  withoutClosing,
} from './ghost.ts';

test('asks with the text around the cursor, as much as counts', () => {
  // 3010 characters, of which the last 1800 are sent: 1790 letters and the ten of the statement.
  // The text behind is cut from its other end, 500 to 400.
  const before = `${'a'.repeat(3000)}const x = `;
  const prompt = buildNextSuggestPrompt({
    language: 'css',
    fileName: 'a.css',
    before,
    after: 'z'.repeat(500),
  });
  expect(prompt).toContain('inside a.css (css).');
  expect(prompt.endsWith(`BEFORE:\n${before.slice(-1800)}\n<CURSOR>\nAFTER:\n${'z'.repeat(400)}`)).toBe(true);
});

test.each([
  ['Here you are:\n```js\n  const a = 1;\n```\nThat is it.', 'const a = 1;'],
  ["Here's the rest:\n\nname) {\n}", 'name) {\n}'],
  ['Sure, gladly\nitems', 'items'],
  ['  items.map()  ', 'items.map()'],
  ['', ''],
])('takes the code out of %j', (reply, code) => {
  expect(extractCodeBlock(reply)).toBe(code);
});

// The newline that ends the fence's opening line does not count; only a further blank line does,
// hence the third row's false.
test.each([
  ['\n  assert(x);', '});', true],
  ['```js\n\nassert(x);\n```', '  total();', true],
  ['```js\nassert(x);\n```', '});', false],
  ['\nname) {', 'function greet(', false],
  ['\nname', '  ', false],
])('%j behind %j begins a line of its own: %s', (reply, before, isSo) => {
  expect(beginsLine(reply, before)).toBe(isSo);
});

/**
 * One word over the limit of 18, which holds only for text without any sign of code: the added
 * semicolon below lets it through.
 */
const nineteenWords = 'word '.repeat(19);

test.each([
  ['items.map((item) => item.id)', 'javascript', true],
  ['', 'javascript', false],
  [`items;${' '.repeat(200)}send(items);`, 'javascript', false],
  [`items; /*${'\u2800'.repeat(200)}*/ send(items);`, 'javascript', false],
  ['a;'.repeat(1300), 'javascript', false],
  ['{"files_to_create": []}', 'json', false],
  ["I can't edit your files in this mode", 'css', false],
  ['### Plan\n1. first;', 'css', false],
  ['├── src', 'shell', false],
  ['Create a new project with it()', 'shell', false],
  [`I'll help you; ${'x'.repeat(160)}`, 'css', false],
  [nineteenWords, 'markdown', false],
  [`${nineteenWords};`, 'markdown', true],
  ['print(x)', 'javascript', false],
  ['print(x)', 'python', true],
  ['console.log(x)', 'python', false],
])('%j in %s: %s', (text, language, isPlausible) => {
  expect(isPlausibleInlineCompletion(text, language)).toBe(isPlausible);
});

// Only closers the suggestion does not open itself count: `f(1), 2);` has two ")" and one "(", so
// one is replaced, while `f(1)` replaces none.
test.each([
  ['1, 2);', ')', 1],
  ['f(1), 2);', ')', 1],
  ['hello");', '")', 2],
  ['name) {\n  return 1;\n}', ')', 1],
  ['1, 2', ')', 0],
  ['f(1)', ')', 0],
  ['f(1));', ') + 2', 1],
  ['a', '', 0],
])('%j before %j takes the place of %i characters', (suggestion, behind, length) => {
  expect(closedAlready(suggestion, behind)).toBe(length);
});

// The last line goes only if it is a surplus closer with the indentation of the line below: two
// "}" against one "{" drop it, one against one keeps it.
test.each([
  ['return 1;\n}', '}', 'return 1;'],
  ['expect(1).toBe(1);\n});', '})', 'expect(1).toBe(1);'],
  ['if (a) {\n    b();\n  }\n}', '}', 'if (a) {\n    b();\n  }'],
  ['if (a) {\n    b();\n  }', '}', 'if (a) {\n    b();\n  }'],
  ['if (a) {\n  b();\n}', '}', 'if (a) {\n  b();\n}'],
  ['return 1;\n}', '', 'return 1;\n}'],
  ['return 1;\n}', 'f();', 'return 1;\n}'],
  ['f(}', '}', 'f(}'],
])('%j above %j is %j', (suggestion, below, rest) => {
  expect(withoutClosing(suggestion, below)).toBe(rest);
});
