/*
 * Checks how the code to insert is taken out of a model's answer, and what white space goes before
 * new code. `from` runs an answer against a small JavaScript selection unless a case names another
 * file. An empty string stands for an answer that is turned down.
 */
import { describe, expect, it } from 'vitest';
import { extractInlineReplacement, newLineAfter } from './replacement.ts';

const block = (label: string, body: string) => `\`\`\`${label}\n${body}\n\`\`\``;

describe('the replacement in an answer', () => {
  const from = (answer: string, selected = 'let a = 1;', fileName = 'cart.js', language = 'javascript') =>
    extractInlineReplacement(answer, { fileName, language, selected });

  // Several blocks compete by score. "src/cart.js" ends with and contains the file's name and gets
  // 9, while "css" gets 1. Two "js" blocks get 1 each, below the 4 that is needed, so neither is
  // taken.
  it.each([
    ['is the bare answer', '\n let a = 2;\n', 'let a = 2;'],
    ['comes without a greeting', 'Sure, here it is:\nlet a = 2;', 'let a = 2;'],
    ['comes without a fence that nothing closes', '```js\nlet a = 2;', 'let a = 2;'],
    ['is the only block, whatever its label', `Done.\n${block('rust', '  let a = 2;')}\nBye`, '  let a = 2;'],
    ['is the block named after the file', `${block('css', 'b {}')}\n${block('src/cart.js', 'x')}`, 'x'],
    [
      'is the block that holds the selection',
      `${block('', 'b')}\n${block('', 'let a = 1; // one')}`,
      'let a = 1; // one',
    ],
    ['is missing among blocks of which none fits', `${block('js', 'a')}\n${block('js', 'b')}`, ''],
    ['is missing where folders are drawn', 'src\n├── index.js', ''],
    ['is missing where a project is described', 'package.json starts src/index.js', ''],
  ])('%s', (_name, answer, expected) => expect(from(answer)).toBe(expected));

  // The first line is dropped as a greeting only where the selection does not begin like one too.
  it('keeps a first line like the one that it replaces', () =>
    expect(
      from('Here is our address:\nMain Street', 'Here is our adress:\nMain Street', 'a.txt', 'plaintext'),
    ).toBe('Here is our address:\nMain Street'));

  // A row with undefined expects the answer back unchanged, through the default of `expected`.
  it.each([
    ['keeps its own code blocks', `New text.\n${block('js', 'a()')}\nMore.`, undefined],
    [
      'comes out of the fence around it',
      block('markdown', `# A\n${block('', 'b')}`),
      `# A\n${block('', 'b')}`,
    ],
    ['is no drawing of folders', 'README\n└── docs', ''],
  ])('in Markdown %s', (_name, answer, expected = answer) =>
    expect(from(answer, `Text.\n${block('js', 'a()')}`, 'README.md', 'markdown')).toBe(expected),
  );
});

// Only a line that ends in ";", "{" or "}" is finished, and "{" adds a step to the indentation.
it.each([
  ['  a();', '\n  '],
  ['  if (a) { ', '\n    '],
  ['  a = ', ''],
  ['  ', ''],
])('behind %j new code begins with %j', (line, start) => expect(newLineAfter(line, '  ')).toBe(start));
