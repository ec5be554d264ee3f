import { describe, expect, it } from 'vitest';
import { processorTime } from '../../../test/quick.ts';
import { parseReply } from './markup.ts';

const blocksOf = (text: string) => parseReply(text).blocks;
const paragraph = (...children: unknown[]) => ({ kind: 'paragraph', children });

describe('the markup of a reply', () => {
  it.each<[name: string, text: string, blocks: unknown[]]>([
    [
      'a file action in any letter case',
      '[[file_action: create | src/main.py | +12 -0]]',
      [{ kind: 'change', action: 'CREATE', path: 'src/main.py', added: 12, removed: 0 }],
    ],
    [
      'no file action of another kind',
      '[[FILE_ACTION: RENAME | a | +1 -1]]',
      [paragraph('[[FILE_ACTION: RENAME | a | +1 -1]]')],
    ],
    [
      'the plan heading, and the rest of its line',
      '### plan for today',
      [{ kind: 'plan' }, paragraph(' for today')],
    ],
    ['no other heading', '### Planning', [paragraph('### Planning')]],
    [
      'bold and code',
      'Use **a `b<c` d** now',
      [
        paragraph(
          'Use ',
          { kind: 'bold', children: ['a ', { kind: 'code', children: ['b<c'] }, ' d'] },
          ' now',
        ),
      ],
    ],
    ['code as it is written', '`x**2 + y**2`', [paragraph({ kind: 'code', children: ['x**2 + y**2'] })]],
    [
      'a code block without blank lines around it, its first indent kept',
      'See:\n```python \n\n  **x** [[file:a]]\n y\n\n```\ndone',
      [
        paragraph('See:'),
        { kind: 'code-block', language: 'python', code: '  **x** [[file:a]]\n y' },
        paragraph('done'),
      ],
    ],
    ['an open code block as text', 'a ```js\nb', [paragraph('a ```js\nb')]],
    ['no log markers', 'a [log: reading b]c', [paragraph('a ', 'c')]],
    ['a step as its body', '[[step:1|Read| the file ]]', [paragraph('the file')]],
    [
      'a group',
      '[[group:Create|a/b.py|| ||c.txt]]',
      [{ kind: 'group', label: 'Create', paths: ['a/b.py', 'c.txt'] }],
    ],
    ['no empty group', 'a[[group: | ]]', [paragraph('a')]],
    [
      'a file to open',
      'in [[file: src/a.ts ]].',
      [paragraph('in ', { kind: 'file', path: 'src/a.ts' }, '.')],
    ],
    ['paragraphs, and lines within them', 'a\n  - b\n\n\nc', [paragraph('a\n  - b'), paragraph('c')]],
    [
      'only the second thought',
      '<thought>x</thought>a <Thought>y</thought>',
      [paragraph('a <Thought>y</thought>')],
    ],
    ['no thinking block', '```thinking\nhm\n```\nyes', [paragraph('yes')]],
    ['no to-do block', 'a\n[[todo]]\n- [ ] b\n[[/TODO]]\nc', [paragraph('a'), paragraph('c')]],
    [
      'text that looks like a mark of our own',
      '\uFFFC0; `x` \uFFFC',
      [paragraph('\uFFFC', '0; ', { kind: 'code', children: ['x'] }, ' ', '\uFFFC')],
    ],
  ])('shows %s', (_name, text, blocks) => {
    expect(blocksOf(text)).toEqual(blocks);
  });

  it('leaves out the lines that already stand above the reply, but not in code', () => {
    const { blocks } = parseReply('running  NPM test\nGood.\n```\nRunning npm test\n```', [
      'Running npm test',
    ]);
    expect(blocks).toEqual([
      paragraph('Good.'),
      { kind: 'code-block', language: '', code: 'Running npm test' },
    ]);
  });

  it('takes status and fix markers out of the text, but not out of code', () => {
    const text = [
      '[Status: Reading `a.py`]',
      '  - line 1',
      '',
      '> line 2',
      'Prose.',
      '[fix:  ]',
      '- one',
      '```',
      '[status: 200]',
      '```',
    ].join('\n');
    expect(parseReply(text)).toEqual({
      statuses: [{ summary: 'Reading `a.py`', details: ['line 1', 'line 2'] }],
      fixes: [{ title: '', bullets: ['one'] }],
      blocks: [paragraph('Prose.'), { kind: 'code-block', language: '', code: '[status: 200]' }],
    });
  });

  it.each([
    '```',
    '`````x',
    '[[FILE_ACTION: CREATE | ',
    '[log:',
    '[[step:1|',
    '[[step:1|a|',
    '[[group:',
    '[[group:a|',
    '[[file:',
    '[[todo]]',
    '<thought>',
    '**a',
    '`a',
    '### ',
    '\uFFFC1;',
    '[status: ',
    '\n',
    '\n \n',
    ' ',
    'a ]',
  ])('reads a long text of %j in little time', (piece) => {
    const text = piece.repeat(200_000 / piece.length);
    expect(processorTime(() => parseReply(`${text}x`))).toBeLessThan(3000);
  });
});
