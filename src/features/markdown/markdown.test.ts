/*
 * Compares the HTML that `renderMarkdownToHtml` gives with exact strings, first for marks within a
 * line, then for blocks of lines. The last two tests guard its limits: how deep quotes nest, and
 * that the time taken does not grow with the square of the text.
 */
import { expect, test } from 'vitest';
import { processorTime } from '../../../test/quick.ts';
import { renderMarkdownToHtml } from './markdown.ts';

/**
 * `address` and `label` go in as they are, so a row has to pass them already escaped, like `&amp;`
 * for `&`.
 */
const link = (address: string, label: string) =>
  `<a class="md-link" href="${address}" target="_blank" rel="noopener noreferrer">${label}</a>`;
/**
 * What becomes of a link whose address is refused: the label stays, but there is no `href` to
 * follow.
 */
const inert = (label: string) => `<a class="md-link">${label}</a>`;
const code = (text: string) => `<code class="md-inline-code">${text}</code>`;

// Stars between letters stay text in "Leser*innen" and "un**sicht**bar", yet mark words in
// Japanese and Korean, which put no spaces around them. The address with a tab is refused because
// browsers drop tabs, which would leave `javascript:`.
test.each([
  ['a__b and `c__d`', `<p>a__b and ${code('c__d')}</p>`],
  ['`<b>` & "c"', `<p>${code('&lt;b&gt;')} &amp; &quot;c&quot;</p>`],
  ['**a** *b* __c__ _d_', '<p><strong>a</strong> <em>b</em> <strong>c</strong> <em>d</em></p>'],
  ['a_b_c', '<p>a<em>b</em>c</p>'],
  ['5 * 3 * 2, x**2 + y**2', '<p>5 * 3 * 2, x**2 + y**2</p>'],
  ['Leser*innen und *alle* Hörer*innen', '<p>Leser*innen und <em>alle</em> Hörer*innen</p>'],
  ['これは**重要**です', '<p>これは<strong>重要</strong>です</p>'],
  ['*중요*합니다', '<p><em>중요</em>합니다</p>'],
  ['un**sicht**bar? un**sichtbar**!', '<p>un**sicht**bar? un<strong>sichtbar</strong>!</p>'],
  ['[a_b_](x_y_z?a=1&b=2)', `<p>${link('x_y_z?a=1&amp;b=2', 'a<em>b</em>')}</p>`],
  ['**[`a*`](b)**', `<p><strong>${link('b', code('a*'))}</strong></p>`],
  [
    '[![one](a_b_c.png)](d)',
    `<p>${link('d', '<img class="md-image" src="a_b_c.png" alt="one" loading="lazy">')}</p>`,
  ],
  ['([a](b_(c)#d)) [a](b(c)', `<p>(${link('b_(c)#d', 'a')}) ${link('b(c', 'a')}</p>`],
  ['[a](http://b/ "c d")', `<p>${link('http://b/', 'a')}</p>`],
  ['[](a) [b]() [c] (d)', '<p>[](a) [b]() [c] (d)</p>'],
  ['[a](javascript:alert(1))', `<p>${inert('a')}</p>`],
  ['[a](java\tscript:x) [b](data:text/html,x)', `<p>${inert('a')} ${inert('b')}</p>`],
  ['[a](" onclick="x)', `<p>${link('&quot; onclick=&quot;x', 'a')}</p>`],
])('within a line: %s', (text, html) => {
  expect(renderMarkdownToHtml(text)).toBe(html);
});

// A numbered list starts at its first number and counts on by itself, so "3." twice gives one list
// from 3. A block between `---` lines at the top becomes YAML, while the pair with a blank line
// before its end gives two rules.
test.each([
  [' \n ', '<p class="md-empty">Nothing to preview</p>'],
  ['# a\r\nb\r\nc\n\n####### d', '<h1>a</h1>\n<p>b c</p>\n<p>####### d</p>'],
  ['- a\n  - [x] b\n1. c\n2. d', '<ul><li>a</li><li>[x] b</li></ul>\n<ol><li>c</li><li>d</li></ol>'],
  [
    '12. November\n\n3. c\n3. d',
    '<ol start="12"><li>November</li></ol>\n<ol start="3"><li>c</li><li>d</li></ol>',
  ],
  ['- - -\n\n---', '<ul><li>- -</li></ul>\n<hr>'],
  [
    '---\ntitle: a\n---\nb',
    '<div class="md-code-block"><div class="md-code-head">yaml</div><pre><code>title: a</code></pre></div>\n<p>b</p>',
  ],
  ['---\nb\n\n---', '<hr>\n<p>b</p>\n<hr>'],
  [
    '* [x] a\n* [ ] b',
    '<ul class="md-task-list"><li class="md-task md-task--done"><span class="md-task-box">✓</span><span>a</span></li>' +
      '<li class="md-task"><span class="md-task-box"></span><span>b</span></li></ul>',
  ],
  ['> a\n>\n> > b', '<blockquote><p>a</p>\n<blockquote><p>b</p></blockquote></blockquote>'],
  [
    '| a | b | c |\n|:-|-|-|\n| 1 |  | 3 |',
    '<div class="md-table-wrap"><table class="md-table"><thead><tr><th>a</th><th>b</th><th>c</th></tr></thead>' +
      '<tbody><tr><td>1</td><td></td><td>3</td></tr></tbody></table></div>',
  ],
  [
    'a\n``` js title\n  <b>\n\n# c',
    '<p>a</p>\n<div class="md-code-block"><div class="md-code-head">js title</div>' +
      '<pre><code>  &lt;b&gt;\n\n# c</code></pre></div>',
  ],
  [
    '````md\n```\na\n```\n````\nb',
    '<div class="md-code-block"><div class="md-code-head">md</div>' +
      '<pre><code>```\na\n```</code></pre></div>\n<p>b</p>',
  ],
])('lines: %j', (text, html) => {
  expect(renderMarkdownToHtml(text)).toBe(html);
});

test('of thirty quotes in each other the innermost stay text', () => {
  const html = renderMarkdownToHtml(`${'>'.repeat(30)} deep`);
  // Splitting at 25 opening tags gives 26 parts. The other five of the thirty signs appear escaped
  // in the innermost quote.
  expect(html.split('<blockquote>')).toHaveLength(26);
  expect(html).toContain('>&gt;&gt;&gt;&gt;&gt; deep</blockquote>');
});

// Mostly openings that are never closed: a renderer that searched the rest of the text anew for
// each would take time with the square of the length.
test.each(['[', '![', '[a](', '[a]', '**a', '_', '__a', '`a', '> ', '|', '# ', '- [x] ', '\0'])(
  'takes time only as the text grows: %j',
  (piece) => {
    const timeOf = (times: number) => {
      const text = piece.repeat(times);
      // The least of three runs, since a disturbance can only add time.
      return Math.min(...[1, 2, 3].map(() => processorTime(() => renderMarkdownToHtml(text))));
    };
    // A first run whose time is thrown away, so that warming up does not inflate the small
    // measurement and with it the limit.
    timeOf(20_000);
    const [small, large] = [timeOf(20_000), timeOf(200_000)];
    // Ten times the text; were it the square, it would be a hundred times the time.
    expect(large).toBeLessThan(Math.max(small, 2) * 70);
  },
);
