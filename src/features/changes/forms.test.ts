/** One small change of a file, in the forms in which models write it: all of them have to come to the same. */
import { expect, it } from 'vitest';
import { readActions } from './actions.ts';
import { newTextOf } from './new-text.ts';

const FILE = `import os


class Cart:
    def total(self, items):
        total = 0
        for item in items:
            total += item.price

        return total

    def count(self, items):
        if not items:
            return None
        return len(items)

    def first(self, items):
        if not items:
            return None
        return items[0]
`;
/**
 * The 12 blanks before the replaced words stay in front of `if`, so only the second line brings
 * its own indentation, of 16.
 */
const CHANGED = FILE.replace('total += item.price', 'if item.price:\n                total += item.price');

/**
 * Takes the raw fields through `readActions` first, as a model would send them, so the reading of
 * odd shapes is tested along with the fitting. `fields` is spread last and may therefore replace
 * the type. A change that does not fit throws, which the cases for refusals rely on.
 */
const after = (text: string, fields: object) =>
  newTextOf(text, readActions([{ type: 'apply_edit', path: 'cart.py', ...fields }])[0]!);

const LINE = '            total += item.price';
const PUT = '            if item.price:\n                total += item.price';
const LOOP = `        for item in items:\n${LINE}\n\n        return total`;
const LOOP_PUT = `        for item in items:\n${PUT}\n\n        return total`;
/**
 * Takes away exactly eight blanks where a line has them: `for` then begins its line, and the line
 * below it keeps 4 of its 12. Blank lines stay as they are.
 */
const dedented = (text: string) => text.replace(/^ {8}/gm, '');
/**
 * Counts from 7, where the loop begins in the file. The old text thus gets 7 to 10, and the new
 * one, a line longer, 7 to 11.
 */
const numbered = (text: string, sign: string) =>
  text
    .split('\n')
    .map((line, at) => `${at + 7}${sign}${line}`)
    .join('\n');
/**
 * The first column is the sign, so a kept line has nine blanks where the file has eight. The line
 * that looks empty holds one blank, the sign of a kept line.
 */
const DIFF = `         for item in items:
-            total += item.price
+            if item.price:
+                total += item.price
 
         return total`;

it.each<[string, object]>([
  ['as it stands', { old_text: LOOP, new_text: LOOP_PUT }],
  ['one line, from its first letter on', { old_text: LINE.trim(), new_text: PUT.trim() }],
  [
    'the same with all others indented from there',
    { old_text: LINE.trim(), new_text: PUT.replace(/^ {12}/gm, '') },
  ],
  ['the new text alone without indentation', { old_text: LINE, new_text: PUT.replace(/^ {12}/gm, '') }],
  [
    'that as well, from the middle of a block on',
    { old_text: `${LINE}\n\n        return total`, new_text: dedented(`${PUT}\n\n        return total`) },
  ],
  ['the old text alone without it', { old_text: dedented(LOOP), new_text: LOOP_PUT }],
  ['both without it', { old_text: dedented(LOOP), new_text: dedented(LOOP_PUT) }],
  ['both without it on the first line', { old_text: LOOP.trim(), new_text: LOOP_PUT.trim() }],
  [
    'with smaller steps',
    { old_text: LOOP.replace(/ {4}/g, '  '), new_text: LOOP_PUT.replace(/ {4}/g, '  ') },
  ],
  ['with a break behind the new text alone', { old_text: LOOP, new_text: `${LOOP_PUT}\n` }],
  ['with tabs', { old_text: LOOP.replace(/ {4}/g, '\t'), new_text: LOOP_PUT.replace(/ {4}/g, '\t') }],
  [
    'without the blank line',
    { old_text: LOOP.replace('\n\n', '\n'), new_text: LOOP_PUT.replace('\n\n', '\n') },
  ],
  ['with other blanks', { old_text: LOOP.replace(' += ', '+='), new_text: LOOP_PUT }],
  [
    'with Windows breaks',
    { old_text: LOOP.replaceAll('\n', '\r\n'), new_text: LOOP_PUT.replaceAll('\n', '\r\n') },
  ],
  ['with line numbers', { old_text: numbered(LOOP, ': '), new_text: numbered(LOOP_PUT, ': ') }],
  ['with line numbers of the old text alone', { old_text: numbered(LOOP, '|'), new_text: LOOP_PUT }],
  ['by lines', { edits: [{ range: { start_line: 8, end_line: 8 }, new_text: `${PUT}\n` }] }],
  [
    'as a diff with wrong numbers',
    { diff: `--- a/cart.py\n+++ b/cart.py\n@@ -1,99 +2,3 @@ class Cart:\n${DIFF}\n` },
  ],
  ['as a patch', { content: `*** Begin Patch\n*** Update File: cart.py\n@@\n${DIFF}\n*** End Patch` }],
  ['as a whole text that is a diff', { type: 'write_full_file', content: `@@ -7 +7 @@\n${DIFF}` }],
  [
    'with the signs of one',
    { old_text: DIFF.replace(/^\+.*\n/gm, ''), new_text: DIFF.replace(/^-.*\n/gm, '') },
  ],
  ['as a block', { content: `<<<<<<< SEARCH\n${LOOP}\n=======\n${LOOP_PUT}\n>>>>>>> REPLACE` }],
  [
    'with dots in both',
    {
      old_text: `    def total(self, items):\n        # ...\n${LINE}`,
      new_text: `    def total(self, items):\n        # ...\n${PUT}`,
    },
  ],
  [
    'with dots in the new text',
    { old_text: LOOP, new_text: `        for item in items:\n${PUT}\n        # ... rest unchanged ...` },
  ],
  [
    'as a whole file with dots',
    {
      type: 'write_full_file',
      content: `import os\n\n# ... existing code ...\n        for item in items:\n${PUT}\n# ... existing code ...\n`,
    },
  ],
  [
    'in two edits of which the second quotes what the first has changed',
    {
      edits: [
        { old_text: LINE, new_text: PUT },
        { old_text: LOOP, new_text: LOOP_PUT },
      ],
    },
  ],
])('a change comes %s', (_name, fields) => {
  // Blanks at the end of lines may differ between the forms, as in the diff's blank line. The file
  // has none of its own, so nothing that counts is lost by this.
  expect(after(FILE, fields).replace(/ +$/gm, '')).toBe(CHANGED);
  const windows = FILE.replaceAll('\n', '\r\n');
  // Most fields above come with plain breaks, yet the lines they put in must take over the file's
  // Windows breaks: a single bare one would make the texts differ.
  expect(after(windows, fields).replace(/ +(?=\r)/g, '')).toBe(CHANGED.replaceAll('\n', '\r\n'));
});

it('a change comes with the signs of code as a page has them', () => {
  const quoted = { old_text: 'if (a &lt; b &amp;&amp; b) {', new_text: 'if (a &lt;= b &amp;&amp; b) {' };
  // The file has `<` where the quote has `&lt;`, so the new text must be turned back as well, or
  // the file would get `&lt;=`.
  expect(after('if (a < b && b) {\n}\n', quoted)).toBe('if (a <= b && b) {\n}\n');
  // Here `&lt;` stands in the file itself. The old text fits as it is, and `&gt;` has to arrive
  // untouched.
  expect(after('a &lt; b\n', { old_text: 'a &lt; b', new_text: 'a &gt; b' })).toBe('a &gt; b\n');
});

// What may mean several places, or lines that nobody has named, is told and not guessed.
it.each<[string, object]>([
  ['a line that stands there twice', { old_text: 'return None', new_text: 'return 0' }],
  ['the same with other blanks', { old_text: 'return  None', new_text: 'return 0' }],
  ['a part of a word', { old_text: 'tot al', new_text: 'sum' }],
  ['a line that is not there', { old_text: 'return items[1]', new_text: 'return 0' }],
  [
    'dots for one of several blocks',
    {
      type: 'write_full_file',
      content:
        'import os\n\n# ... existing code ...\n        if not items:\n            return 0\n# ... existing code ...\n',
    },
  ],
])('nothing comes of %s', (_name, fields) => expect(() => after(FILE, fields)).toThrow());

it('dots that are code stay', () => {
  const stub = 'def a() -> int:\n    ...\n\n\ndef b() -> int:\n    ...\n';
  const more = 'def b() -> int:\n    ...\n\n\ndef c() -> int:\n    ...';
  // The new text repeats `b` and adds `c`, each with dots for a body. None of them stands for
  // something left out, so the result is the old file with `c` behind it.
  expect(after(stub, { old_text: 'def b() -> int:\n    ...', new_text: more })).toBe(
    `${stub}\n\ndef c() -> int:\n    ...\n`,
  );
  expect(after('def a():\n    pass\n', { old_text: '    pass', new_text: '    ...' })).toBe(
    'def a():\n    ...\n',
  );
  // A spread begins with dots, too, but is code.
  expect(after('f(a);\n', { old_text: 'f(a);', new_text: 'f({\n  ...a,\n});' })).toBe('f({\n  ...a,\n});\n');
});

it('dots that stand there already leave room for more', () => {
  // The comment that begins with dots is a line of the file, so finding it in the new text must
  // not count as a gap.
  const comment = '// ... for the shop\nfunction a() {\n  return 1;\n}\n\nfunction b() {\n  return 2;\n}\n';
  const method = (name: string) =>
    `    def ${name}(self, key: str) -> str:\n        """Does it."""\n        ...\n`;
  const protocol = `class Repo(Protocol):\n${method('get')}\n${method('put')}`;
  // Has no dots itself. The new text puts a class before it whose `get(self)` has dots for a body,
  // and these must not be taken for the `return 1` of the method with the same head.
  const repo = `class Repo:\n    def get(self):\n        return 1\n`;
  // Each new text is a whole file and must come out letter for letter: nothing filled in from the
  // old one, and no error either.
  for (const [text, content] of [
    [comment, comment.replace('function b', 'function c() {\n  return 3;\n}\n\nfunction b')],
    [protocol, `${protocol}\n${method('drop')}`],
    [repo, `class Any(Protocol):\n    def get(self):\n        ...\n\n\n${repo}`],
  ] as const)
    expect(after(text, { type: 'write_full_file', content })).toBe(content);
});

// The last column is the text wanted, or `undefined` where the dots can be read in two ways. After
// `import os`, they may stand for `import re` with `json` added, or `re` may have become `json`; a
// guess could lose a line, so an error is wanted.
it.each<[string, string, object, string | undefined]>([
  [
    'a few lines',
    'f() {\n  a();\n}\n',
    { new_text: 'f() {\n  // ...\n  c();\n}' },
    'f() {\n  a();\n  c();\n}\n',
  ],
  [
    'a few without a comment',
    'a = 1;\nb = 2;\nc = 3;\n',
    { new_text: 'a = 1;\n...\nc = 4;' },
    'a = 1;\nb = 2;\nc = 4;\n',
  ],
  [
    'a line that is only like a new one',
    'a {\n  color: red;\n  top: 0;\n}\n',
    { new_text: 'a {\n  /* ... */\n  left: 0;\n}' },
    'a {\n  color: red;\n  top: 0;\n  left: 0;\n}\n',
  ],
  [
    'nothing',
    'a();\nb();\n',
    { new_text: '// ... existing code ...\na();\nb();\nc();' },
    'a();\nb();\nc();\n',
  ],
  [
    'one line, or that became another',
    'import os\nimport re\n',
    { new_text: 'import os\n# ...\nimport json' },
    undefined,
  ],
  [
    'a body, or are the new one',
    'def f(a):\n    b = a + 1\n    return b\n',
    { new_text: 'def f(a) -> int:\n    ...' },
    undefined,
  ],
])('dots stand for %s', (_name, text, fields, wanted) => {
  // The old text is the whole file but for its last break, which is why each wanted text still
  // ends in one. It is a function because `toThrow` has to make the call itself.
  const change = () => after(text, { old_text: text.trimEnd(), ...fields });
  if (wanted === undefined) expect(change).toThrow('leaves out');
  else expect(change()).toBe(wanted);
});

// These hold back the leniency tested above: what looks like a line number, a sign of a diff, a
// divider or lost indentation is here a part of the text. `8080:` must not be cut off like the `7:
// ` of a numbered line. In the block with a heading, the first `=======` underlines the title, the
// second divides old from new, and the third underlines again. `else:` stays at the depth it came
// with, although the line it replaces is four blanks deep.
it.each<[string, string, object, string]>([
  [
    'a number at the beginning of a line',
    'ports:\n  8080: app\n',
    { old_text: '8080:  app', new_text: '9090: web' },
    'ports:\n  9090: web\n',
  ],
  [
    'the end of a block among new lines that come as deep as the old ones',
    'a {\n  & b {\n    top: 0;\n  }\n}\n',
    {
      old_text: '  & b {\n    top: 0;\n  }',
      new_text: '  & c {\n    left: 0;\n  }\n}\nd {\n  top: 0;',
    },
    'a {\n  & c {\n    left: 0;\n  }\n}\nd {\n  top: 0;\n}\n',
  ],
  ['dots in a list', '* a\n* b\n', { old_text: '* b', new_text: '* ...\n* c' }, '* a\n* ...\n* c\n'],
  [
    'the body of a new function',
    'a = 1\nb = 2\n',
    { old_text: 'b = 2', new_text: 'def f():\n    ...\n\n\nb = 3' },
    'a = 1\ndef f():\n    ...\n\n\nb = 3\n',
  ],
  ['the dash of a list', '- a\n- b\n- c\n', { old_text: '-  a\n-  b', new_text: '- d' }, '- d\n- c\n'],
  [
    'a line below a heading',
    'Title\n=======\nOld\n',
    { content: '<<<<<<< SEARCH\nTitle\n=======\nOld\n=======\nTitle\n=======\nNew\n>>>>>>> REPLACE' },
    'Title\n=======\nNew\n',
  ],
  [
    'a smaller depth',
    'for x in y:\n        t += x\n        return t\n',
    { old_text: '        return t', new_text: '    return t * 2' },
    'for x in y:\n        t += x\n    return t * 2\n',
  ],
  [
    'the end of a block',
    'if a:\n    b()\n    c()\n',
    { old_text: '    c()\n', new_text: 'else:\n    c()\n' },
    'if a:\n    b()\nelse:\n    c()\n',
  ],
])('%s belongs to the file', (_name, text, fields, wanted) => expect(after(text, fields)).toBe(wanted));
