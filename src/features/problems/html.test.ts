/*
 * Runs whole snippets through `lintHtmlTextLocally` and compares the full list of findings, so one
 * report too many fails a case just as a missing one does.
 */
import { expect, test } from 'vitest';
import { lintHtmlTextLocally } from './html.ts';

/** As "line severity message". */
const check = (text: string) =>
  lintHtmlTextLocally(text).map(
    ({ start, severity, message }) => `${text.slice(0, start).split('\n').length} ${severity} ${message}`,
  );

// Those with `{%` or `<?php` come back empty before a single tag is read; the others go through
// the tag matching itself.
test.each([
  '<!doctype html><title>a < b</title><ul><li>one<li>two</ul><p>text<table><tr><td>1<td>2</table>',
  '<!-- <div> --><script>if (a < b) document.write("<div>")</script><style>/* <b> */</style>',
  '<img src=a.png><br/><a title="a > b" data-x=\'"\'>x</a><svg><path d="M0 0"/></svg><A>b</a>',
  '<p>one<div>two</div></p></body></html>',
  '{% if a %}<div class="a">{% else %}<div>{% endif %}</div>',
  '<?php if ($a): ?><b><?php endif ?>',
  '<p>It\'s 5 o\'clock, a < b</p><p class="a"">slip</p>',
])('is sound: %s', (text) => {
  expect(check(text)).toEqual([]);
});

test.each([
  ['<h1>Title</h2>', ['1 error Mismatched tag: expected </h1>, found </h2>']],
  ['<main>\n<div>\n<span>text\n</div>\n</main>', ['4 error Mismatched tag: expected </span>, found </div>']],
  ['<div>text\n</span></div>', ['2 error Mismatched tag: expected </div>, found </span>']],
  ['<p>\n</div>', ['2 error Unexpected closing tag </div>']],
  ['<div>\n<section>', ['1 warning Unclosed <div> tag', '2 warning Unclosed <section> tag']],
  ['<p>\n<div class="a"\n<b>x</b></div>', ['2 warning Unclosed <div> tag']],
  ['<a href="x>one</a>\n<p>two', ['1 warning Unclosed <a> tag']],
])('is broken: %s', (text, problems) => {
  expect(check(text)).toEqual(problems);
});

test('tells the last eight of many unclosed tags', () => {
  expect(check('<b>'.repeat(10))).toHaveLength(8);
});
