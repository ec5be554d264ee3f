/*
 * Cuts small sources into chunks and compares kinds, names and lines, then looks at what the short
 * form of `cut` leaves out: content, ids and hashes. Symbols come first in each result, pattern by
 * pattern, and the sections of what is left follow. The last tests hold the limits: the length of
 * a chunk, the size of the symbol map, and the time that hostile repetition may take.
 */
import { expect, test } from 'vitest';
import { isQuick, repeated } from '../../../../test/quick.ts';
import { buildSymbolMapText, parseFileIntoChunks } from './chunks.ts';

/** Each chunk in one line: kind, name and lines. */
const cut = (path: string, text: string) =>
  parseFileIntoChunks(path, text).map(
    ({ kind, name, startLine, endLine }) => `${kind} ${name} ${startLine}-${endLine}`,
  );

// Lines are counted by splitting at "\n", so a closing line break adds an empty last line:
// "run();\n" is 1-2. A method takes the blank lines before it, which is why `close` starts at 5
// and not at 7.
test.each<[string, string, string[]]>([
  ['a.js', 'run();\n', ['file a.js 1-2']],
  ['a.js', 'async function one() {}', ['function one 1-1']],
  // its names of one letter would fill the map of the project
  ['a.min.js', 'function e(){}function t(){}', ['file a.min.js 1-1']],
  [
    'a.ts',
    'export class Shop {\n  sell(item) {\n    if (item) {}\n  }\n\n\n  async close() {}\n}',
    ['class Shop 1-8', 'method sell 2-4', 'method close 5-7'],
  ],
  [
    'a.ts',
    'const add = async (a, b) => {\n};\nlet old = function () {}',
    ['function add 1-2', 'function old 3-3'],
  ],
  ['a.js', 'function f(options = {}, more) {\n  work();\n}', ['function f 1-1', 'file_section a.js:2-3 2-3']],
  ['a.js', 'const f = (a) => {\n  return a.split(/[/{]/) / 2 + a.replace(/"/g, "");\n}', ['function f 1-3']],
  ['a.jsx', 'function f() {\n  return <a b={1} /> / <b>{"}"}</b>;\n}', ['function f 1-3']],
  ['a.js', 'function f() { // }\n  return \'}\' + `}` + "\\"}"; /* } */\n}', ['function f 1-3']],
  ['a.jsx', 'save(a);\nif (b) {}\nfunction f() { g({}); }', ['function f 3-3', 'file_section a.jsx:1-2 1-2']],
  [
    'a.php',
    '<?php\nclass Cart {\n  $x;\n\n  public static function add() {}\n}',
    ['class Cart 2-6', 'function add 3-5', 'file_section a.php:1-1 1-1'],
  ],
  [
    'a.py',
    'import os\nclass A(B):\n  def f(self):\n    pass\n\n@wrap\ndef g():\n  pass\nasync def h():\n  pass',
    ['class A 2-5', 'function g 7-10', 'file_section a.py:1-6 1-6'],
  ],
  ['.env', 'A=1', ['file .env 1-1']],
  [
    'notes.md',
    'x\n'.repeat(101),
    ['file_section notes.md:1-100 1-100', 'file_section notes.md:101-102 101-102'],
  ],
  ['a.js', ' \n', []],
])('%s with %j', (path, text, chunks) => expect(cut(path, text)).toEqual(chunks));

test('what stands around functions is found, too, and the end of a long class', () => {
  const routes =
    "const hash = (text) => {\n  return sha(text);\n};\n\napp.post('/login', async (request) => {\n});";
  expect(parseFileIntoChunks('server.js', routes).map(({ content }) => content)).toEqual([
    'const hash = (text) => {\n  return sha(text);\n}',
    "app.post('/login', async (request) => {\n});",
  ]);
  const python = `@app.route('/')\ndef home():\n  pass\n\n@app.route('/login')\ndef login():\n  pass\n`;
  expect(parseFileIntoChunks('app.py', python).at(-1)!.content).toBe(
    "@app.route('/')\n…\n@app.route('/login')",
  );
  // About 7,700 characters: too few to be truncated at 12,000, but more than the 5,500 that count
  // as told. The lines after those come again in sections, where the last method stands near
  // enough to the beginning.
  const methods = Array.from({ length: 200 }, (_, at) => `  def method${at}(self):\n    return ${at}\n`);
  const long = parseFileIntoChunks('a.py', `class A:\n${methods.join('\n')}`);
  expect(long.some(({ content }) => content.slice(0, 5_500).includes('method199'))).toBe(true);
});

// The id covers the start line, the content hash only the text. A method would not do here, as the
// blank line before it is part of its content.
test('a moved symbol is another chunk with the same text; a long one is cut', () => {
  const [here] = parseFileIntoChunks('a.js', 'function f() {}');
  const [there] = parseFileIntoChunks('a.js', '\nfunction f() {}');
  expect(there!.id).not.toBe(here!.id);
  expect(there!.contentHash).toBe(here!.contentHash);
  const [long] = parseFileIntoChunks('a.js', `function f() {${'x'.repeat(20_000)}}`);
  expect(long!.content).toHaveLength(12_000 + '\n/* … truncated */'.length);
});

// Two heading lines, 1,200 symbols and the line that counts the other 50 make 1,203.
test('the map of symbols ends somewhere', () => {
  const [chunk] = parseFileIntoChunks('a.js', 'function f() {}');
  const lines = buildSymbolMapText(Array.from({ length: 1_250 }, () => chunk!)).split('\n');
  expect(lines[2]).toBe('a.js | function | f | 1-1');
  expect(lines.slice(-1)).toEqual(['# … 50 more symbols omitted']);
  expect(lines).toHaveLength(1_203);
});

// Most pieces open something that is never closed, where a new search to the end for each would
// take quadratic time.
test.each([
  ['a.js', 'function f(){"'],
  ['a.js', 'function f(){'],
  ['a.js', 'f(){"\\'],
  ['a.js', '\n'],
  ['a.js', 'a('],
  ['a.js', 'function f(){ =/['],
  ['a.js', 'function f(){(/a   '],
  ['a.js', '\na( '],
  ['a.js', 'const a = ('],
  ['a.js', "function f(){'{"],
  ['a.php', 'static '],
  ['a.php', 'function f(){/*'],
  ['a.py', 'def f(): '],
  ['a.py', '\ndef f():'],
])('%s made of %j alone takes no time', (path, piece) => {
  // It must stay within `MAX_FILE_BYTES`: a longer text gives no chunks at once, and the test
  // would measure nothing.
  const text = repeated(piece);
  expect(isQuick(() => parseFileIntoChunks(path, text))).toBe(true);
});
