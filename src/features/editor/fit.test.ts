/*
 * Gives fitted, inStepsOf and stepOf answers with the habits of a model and compares the whole
 * text that comes back. No call of fitted names a step, so depth and repetition are tested apart
 * from the kind of indentation. What it returns takes the place of `there` alone: it must not
 * repeat `before`, but has to bring back the line end that `there` included. The last table also
 * sets `after`, whose next line is not indented; that lets a part behind a blank line stay at
 * depth 0.
 */
import { expect, it } from 'vitest';
import { fitted, inStepsOf, stepOf } from './fit.ts';

// With tabs, the size of a step is read from the answer, and is 4 where no line goes in by 2 or 4,
// as in the comment block. Blanks that fill no whole step stay behind the tabs: 11 blanks in steps
// of 4 become two tabs and three blanks. A tab within a line is left alone.
it.each([
  ['\t', 'if a:\n    if b:\n        c()', 'if a:\n\tif b:\n\t\tc()'],
  ['\t', '{\n  a: {\n    b,\n  },\n}', '{\n\ta: {\n\t\tb,\n\t},\n}'],
  ['\t', '    /**\n     * Adds.\n     */', '\t/**\n\t * Adds.\n\t */'],
  ['\t', 'if a:\n    b(1,\n      2)\n    if c:\n        d()', 'if a:\n\tb(1,\n\t  2)\n\tif c:\n\t\td()'],
  [
    '\t',
    'if a:\n    bc = d(1,\n           2)\n    e(f(1,\n          2))',
    'if a:\n\tbc = d(1,\n\t\t   2)\n\te(f(1,\n\t\t  2))',
  ],
  ['    ', 'if a:\n\tb("\t")', 'if a:\n    b("\t")'],
])('where a file is indented by %j, so is an answer', (step, answer, expected) =>
  expect(inStepsOf(step, answer)).toBe(expected),
);

// The lines go in by 4, 10 and 4, so 4 is counted twice and the 10 below the bracket not at all.
it('knows the steps of a file by what most lines do: some stand below a bracket', () => {
  const file = 'if a:\n    b = c(d(1,\n              2))\n    if e:\n        f()\n';
  expect(stepOf(file)).toBe('    ');
});

// A repeated part has to begin at the start of a word or at a sign with no letter before it, and
// have two word characters in a row unless it is the whole line. So "ite" is dropped, but the "a"
// behind "f(" is not.
it.each([
  ['const total = ', 'const total = items.length;', 'items.length;'],
  ['  return ite', 'items.length;', 'ms.length;'],
  ['  return ite', 'return items.length;', 'ms.length;'],
  ['  <div class="', '<div class="box">', 'box">'],
  ['const total = ', 'items.length;', 'items.length;'],
  ['f(a', 'a) {', 'a) {'],
  ['f(', '(a) => a)', '(a) => a)'],
  ['  }', '} else {', ' else {'],
])('behind %j, of %j only the rest is new', (before, text, rest) =>
  expect(fitted(text, { before, there: '', after: '' })).toBe(rest),
);

// Lines after the first move together: where the old line is 2 deep and the new block begins at 0,
// all go in by 2, its closing bracket too. Behind a selection's indentation the first line gets
// none, since it stands there already.
it.each([
  ['nothing that the text brings along', '', '  a();\n', '  b();\n  c();', '  b();\n  c();\n'],
  ['indentation and line end of whole lines', '', '  a();\n', 'b();\n  c();', '  b();\n  c();\n'],
  ['indentation that all have lost', '', '  a();\n', 'if (b) {\n  c();\n}', '  if (b) {\n    c();\n  }\n'],
  [
    'indentation that only the old lines have',
    '',
    '    a = 1\n    return a',
    'a = 1\nif a:\n    return a',
    '    a = 1\n    if a:\n        return a',
  ],
  ['that of the first one alone', '', '  a();\n', 'if (b) {\n    c();\n  }', '  if (b) {\n    c();\n  }\n'],
  ['it before a selection', '  ', 'a();', 'b();\nc();', 'b();\n  c();'],
  ['it before the cursor, once', '  ', '', '  b();\n  c();', 'b();\n  c();'],
  ['it behind code', '  x = ', 'a', '[\n  b,\n]', '[\n    b,\n  ]'],
  ['nothing within a line', 'x = ', 'a', 'b', 'b'],
  ['a blank within a line', 'x =', ' a', 'b', ' b'],
  ['blank lines around it', '', '\n\n  a\n\n', 'b', '\n\n  b\n\n'],
  ['the line end of a blank line', '', '  \n', 'b', '  b\n'],
  ['all of it for nothing', '', '  a\n', '', ''],
])('a text takes over %s', (_name, before, there, text, expected) =>
  expect(fitted(text, { before, there, after: '' })).toBe(expected),
);

// There a wrong depth says something else.
it.each([
  ['return 1', '    if a:\n        return 2\n    return 1', 'if a:\n        return 2\n    return 1'],
  ['return 1', 'if a:\n    return 2\nreturn 1', 'if a:\n        return 2\n    return 1'],
  ['return 1', 'for a in b:\n    c(a)', 'for a in b:\n        c(a)'],
  ['return 1', 'for a in b:\n        c(a)', 'for a in b:\n        c(a)'],
  ['return 1', 'a = 2\nreturn a', 'a = 2\n    return a'],
  ['return 1', 'return 1\n\n\ndef g():\n    return 2', 'return 1\n\n\ndef g():\n    return 2'],
  ['a = 1', 'a = """\nb\n  c\n"""', 'a = """\nb\n  c\n"""'],
  ['- a', '- a\n    - b', '- a\n    - b'],
  ['- a: 1', '- a: 1\n    - b: 2', '- a: 1\n    - b: 2'],
  ['- a: 1', '- a: 1\n  b: 2', '- a: 1\n      b: 2'],
  ['- a: 1', '- a: 1\n      b: 2', '- a: 1\n      b: 2'],
  ['a: 1', 'a:\n  b: 1\nc: 2', 'a:\n      b: 1\n    c: 2'],
])('in the place of one line, %j, that stands four deep, %j becomes %j', (there, text, expected) =>
  expect(fitted(text, { before: '    ', there, after: '\n\nx' })).toBe(expected),
);
