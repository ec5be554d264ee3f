/*
 * Feeds short replies through `parseReply` and compares the resulting tree with one written out by
 * hand. `blocksOf` first thins out the blocks, and the small builders below make the expected ones
 * in the same thinned form, so both sides have to change together. Further cases look at what is
 * lifted out of the text before there are blocks: told lines, status and fix markers, and the
 * plain text that is given back. The last ones hold the parser to a time limit on long repeated
 * input and check the one-line form.
 */
import { describe, expect, it } from 'vitest';
import { processorTime } from '../../../test/quick.ts';
import { inOneLine, parseReply } from './markup.ts';

/** The blocks as they read, without what they lack. */
const blocksOf = (text: string, told?: string[]) =>
  parseReply(text, told).blocks.map(({ isClose: _, ...block }) =>
    JSON.parse(JSON.stringify(block, (key, value) => (MAY_LACK.has(key) && !value ? undefined : value))),
  );
/**
 * These keys are dropped at any level when they are false, empty or 0, so a plain paragraph at
 * depth 0 reads as kind and children alone. Other falsy values stay: a change with `removed: 0`
 * still shows it.
 */
const MAY_LACK = new Set(['isQuote', 'sign', 'depth']);

/**
 * With no children given it yields an empty list, which is what an empty quote line ">" parses to.
 */
const line = (kind: string, more: object, ...children: unknown[]) => ({ kind, ...more, children });
const paragraph = (...children: unknown[]) => line('paragraph', {}, ...children);
/**
 * Spreading a depth of 0 adds nothing, which matches `blocksOf`, where a depth of 0 is dropped.
 */
const point = (sign: string, depth: number, ...children: unknown[]) =>
  line('point', { sign, ...(depth && { depth }) }, ...children);
const code = (...children: unknown[]) => ({ kind: 'code', children });
/**
 * A node within a line, such as the brackets of a link; the `sign` of a point is a string field on
 * its block instead.
 */
const sign = (text: string) => ({ kind: 'sign', text });

// Each row goes through the whole parser, so the order of its steps counts. In the row with a mark
// of our own, both U+FFFC characters are first swapped for mark 0; the "0; " that the text had
// behind the first one therefore stays text and is not read as the end of a mark.
describe('the markup of a reply', () => {
  // For the row on points: the indents 0, 3 and 5 give depths 0, 1 and 2, since each is at least
  // two more than the point above. "   text" has indent 3, which drops the points at 5 and 3 and
  // keeps the one at 0, hence depth 1. "10) d" at indent 0 drops that too and starts again at
  // depth 0.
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
      'headings, whatever follows the sign',
      '# A **b**\n###Plan\n##标题\n#1 is no heading',
      [
        line('heading', {}, 'A ', { kind: 'bold', children: ['b'] }),
        line('heading', {}, 'Plan'),
        line('heading', {}, '标题'),
        paragraph('#1 is no heading'),
      ],
    ],
    [
      'points by how far they are indented, and what belongs to them',
      'Do:\n1. a\n   more\n   - b\n     * c\n\n   text\n10) d\nafter',
      [
        paragraph('Do:'),
        point('1. ', 0, 'a\n   more'),
        point('- ', 1, 'b'),
        point('* ', 2, 'c'),
        line('paragraph', { depth: 1 }, '   text'),
        point('10) ', 0, 'd'),
        paragraph('after'),
      ],
    ],
    [
      'what only looks like a point',
      '**a** b\n-1 is less\n2024. A year',
      [paragraph({ kind: 'bold', children: ['a'] }, ' b\n-1 is less\n2024. A year')],
    ],
    [
      'italics between words, and no other stars',
      'The *first* one (*not* `b`), *all of `c`*.\n2*3*4, 2 * 3 * 4, *.js,*.ts, src/*.js, lib/*.ts, f(*a, *b), char *p,*q, *open',
      [
        paragraph(
          'The ',
          { kind: 'italic', children: ['first'] },
          ' one (',
          { kind: 'italic', children: ['not'] },
          ' ',
          { kind: 'code', children: ['b'] },
          '), ',
          { kind: 'italic', children: ['all of ', { kind: 'code', children: ['c'] }] },
          '.\n2*3*4, 2 * 3 * 4, *.js,*.ts, src/*.js, lib/*.ts, f(*a, *b), char *p,*q, *open',
        ),
      ],
    ],
    [
      'a quote line by line',
      '> a\n> - b\n>\nc\n\n---',
      [
        line('paragraph', { isQuote: true }, 'a'),
        line('point', { isQuote: true, sign: '- ' }, 'b'),
        line('paragraph', { isQuote: true }),
        paragraph('c'),
        line('rule', {}),
      ],
    ],
    [
      'a table, also while its last row is on its way',
      '| a | `b|c` |\n|---|--:|\n| d \\| `e \\| f`',
      [
        {
          kind: 'table',
          aligns: ['start', 'end'],
          hasHead: true,
          rows: [[['a'], [code('b|c')]], [['d | ', code('e | f')]]],
        },
      ],
    ],
    [
      'a link as text',
      'see [a b](https://c.d)',
      [paragraph('see ', sign('['), 'a b', sign('](https://c.d)'))],
    ],
    [
      'bold and code',
      'Use **a `b<c` d** now',
      [paragraph('Use ', { kind: 'bold', children: ['a ', code('b<c'), ' d'] }, ' now')],
    ],
    ['code as it is written', '`x**2 + y**2`', [paragraph(code('x**2 + y**2'))]],
    [
      'a code block without blank lines around it, its first indent kept',
      'See:\n```python \n\n  **x** [[file:a]]\n y\n\n```\ndone',
      [
        paragraph('See:'),
        { kind: 'code-block', language: 'python', code: '  **x** [[file:a]]\n y' },
        paragraph('done'),
      ],
    ],
    [
      'the code block of a point without what it is indented with it',
      '- a\n  ```\n  b\n    c\n  ```',
      [point('- ', 0, 'a'), { kind: 'code-block', language: '', code: 'b\n  c', depth: 1 }],
    ],
    [
      'a code block that is on its way',
      'a\n```js\n# b\n``',
      [paragraph('a'), { kind: 'code-block', language: 'js', code: '# b' }],
    ],
    [
      'a quoted Markdown file with its own blocks',
      'a\n```md\n# b\n\n```sh\nc\n```\nd\n```\ne',
      [
        paragraph('a'),
        { kind: 'code-block', language: 'md', code: '# b\n\n```sh\nc\n```\nd' },
        paragraph('e'),
      ],
    ],
    [
      'blocks within more backticks',
      '````md\n```\nc\n```\n````\ne',
      [{ kind: 'code-block', language: 'md', code: '```\nc\n```' }, paragraph('e')],
    ],
    ['an open code block within a line as text', 'a ```js\nb', [paragraph('a ```js\nb')]],
    ['no log markers', 'a [log: reading b]c', [paragraph('a c')]],
    [
      'a file to open',
      'in [[file: src/a.ts ]].',
      [paragraph('in ', { kind: 'file', path: 'src/a.ts' }, '.')],
    ],
    ['paragraphs, and lines within them', 'a\n  b\n\n\nc', [paragraph('a\n  b'), paragraph('c')]],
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
      [paragraph('\uFFFC', '0; ', code('x'), ' ', '\uFFFC')],
    ],
  ])('shows %s', (_name, text, blocks) => {
    // `isClose` is left out by `blocksOf`, so no row here notices whether a blank line stood
    // before a block.
    expect(blocksOf(text)).toEqual(blocks);
  });

  // The code block is already a mark when lines are compared with the told ones, so the same words
  // inside it are not seen. The first line differs from the told one in case and spacing and still
  // counts as told.
  it('leaves out the lines that already stand above the reply, but not in code', () => {
    const text = 'running  NPM test\nGood.\n```\nRunning npm test\n```';
    expect(blocksOf(text, ['Running npm test'])).toEqual([
      paragraph('Good.'),
      { kind: 'code-block', language: '', code: 'Running npm test' },
    ]);
  });

  it('takes status and fix markers out of the text, but not out of code', () => {
    // Two spaces or a ">" make a line a detail, the blank line between them is dropped, and
    // "Prose." ends the status. The blank title of the fix still counts, because it is tested
    // before it is trimmed.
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
    // The summary keeps its backticks, since inline code is taken out after the markers have been
    // read.
    const { statuses, fixes } = parseReply(text);
    expect({ statuses, fixes }).toEqual({
      statuses: [{ summary: 'Reading `a.py`', details: ['line 1', 'line 2'] }],
      fixes: [{ title: '', bullets: ['one'] }],
    });
    expect(blocksOf(text)).toEqual([
      paragraph('Prose.'),
      { kind: 'code-block', language: '', code: '[status: 200]' },
    ]);
  });

  it('gives the text of all that shows, as it came', () => {
    const shown = '# A\n\nb `c`\n  1. d\n```\ne\n```\n> f\n| g\n| h';
    // `replace` with a string changes the first "b" alone, so the log marker lands in front of the
    // paragraph. The trim allows for the line break between the thought and the status line.
    expect(
      parseReply(`<thought>hm</thought>\n[status: x]\n${shown.replace('b', '[log: `y`]b')}`).text.trim(),
    ).toBe(shown);
  });

  // Mostly openings without their end, where a search that starts anew at each one and runs to the
  // end of the text would take quadratic time.
  it.each([
    '```',
    '`````x',
    '[[FILE_ACTION: CREATE | ',
    '[log:',
    '[[file:',
    '[[todo]]',
    '<thought>',
    '**a',
    '`a',
    '### ',
    '- ',
    '- a\n',
    '| a\n',
    '> ',
    '|',
    '[a](',
    '  ',
    '\uFFFC',
    '\uFFFC1;',
    '[status: ',
    '\n',
    '\n \n',
    ' ',
    'a ]',
  ])('reads a long text of %j in little time', (piece) => {
    // `repeat` cuts a fraction off its count: the nine characters of "<thought>" come 22,222
    // times, which makes 199,998.
    const text = piece.repeat(200_000 / piece.length);
    // The "x" puts something other than the piece at the end. The limit is wide for linear work,
    // while a quadratic search of 200,000 characters would need some 20 billion steps.
    expect(processorTime(() => parseReply(`${text}x`))).toBeLessThan(3000);
  });
});

it('reads in one line without its marks', () => {
  // The code block has no children and adds no words, and the "- " is held in the point's `sign`,
  // outside its children. The stars in "2*3*4" stay because they stand between digits, not between
  // words.
  const reply = '## Plan\n\n- **`vat`** takes *7 %* of 2*3*4.\n\n```js\nx\n```';
  expect(inOneLine(reply)).toBe('Plan vat takes 7 % of 2*3*4.');
});
