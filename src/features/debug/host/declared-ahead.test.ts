/*
 * Splits each sample at its caret and compares the names still to be declared, in their order of
 * appearance, with the expected ones.
 */
import { expect, test } from 'vitest';
import { declaredAhead } from './declared-ahead.ts';

/** "^" is where the program stands. */
test.each([
  ['const a = 1;\n^go(a);\nconst b = 2;\nlet c', 'b c'],
  ['const a = ^go();', 'a'],
  ['for (const one of ^all) {\n  const b = 1;\n}', 'one'],
  ['for (let i = 0; ^i < 3; i++) {', ''],
  ['^if (a) { const a = 1; if (b) { let b; } }\nconst { c, d: e } = f, [g] = h;', 'c d e'],
  ["^go('const a', `let b`); // const c\nlet d = '}';", 'd'],
  ['^return one;\n}\nclass Later {}', 'Later'],
])('%s', (source, expected) => {
  // With no line break before the caret, -1 + 1 starts the line at 0: `const a = ^go();` gives
  // `const a = ` and `go();`.
  const at = source.indexOf('^');
  const line = source.slice(source.lastIndexOf('\n', at) + 1, at);
  expect([...declaredAhead(line, source.slice(at + 1))].join(' ')).toBe(expected);
});
