/*
 * Checks the starters read from `snippets.txt` by running each body through the editor's own
 * snippet parser. First the counts and the order of one pack are pinned, then the tab stops of
 * each body, and last the first line that some of them write. The rows are made while the module
 * loads, so each starter becomes a test of its own.
 */
import { expect, test } from 'vitest';
import { KEYWORD_PACKS, PACKS } from './packs.ts';

// the component's own reader of starters
const { SnippetParser } = await import(`${'monaco-editor/editor/contrib/snippet/browser/snippetParser.js'}`);

const all = [...PACKS].flatMap(([language, pack]) => pack.map((snippet) => ({ language, ...snippet })));

test('there are starters for 25 languages and words for five', () => {
  // Whoever adds or removes a starter changes 107 here, too.
  expect([PACKS.size, all.length, KEYWORD_PACKS.size]).toEqual([25, 107, 5]);
  expect(PACKS.get('javascript')?.map(({ prefix }) => prefix)).toEqual([
    'log',
    'fn',
    'afn',
    'iife',
    'fetch',
    'try',
    'rfc',
    'useState',
    'useEffect',
    'express',
  ]);
});

test.each(all)(
  '$language $prefix: stops in order, and the cursor ends where one writes on',
  ({ body, label, detail }) => {
    const { placeholders } = new SnippetParser().parse(body);
    const stops: number[] = placeholders.map(({ index }: { index: number }) => index);
    // A stop that recurs counts once, where it first stands: 1, 2, 1, 0 gives [1, 2] and passes,
    // while 2, 1, 0 gives [2, 1] and fails.
    const first = [...new Set(stops.filter((index) => index > 0))];
    expect(first).toEqual(first.map((_, index) => index + 1));
    expect(stops.filter((index) => index === 0)).toHaveLength(1);
    expect(label && detail).toBeTruthy();
  },
);

// An empty stop leaves nothing behind, hence the two blanks after `std::cout <<`. A "$" that
// belongs to the language, as in `$args` or `"$@"`, must come out as text.
test.each([
  ['javascript', 'rfc', 'function Component({ }) {'],
  ['php', 'fn', 'function name($args)'],
  ['scss', 'mixin', '@mixin name($arg: value) {'],
  ['cpp', 'for', 'for (int i = 0; i < n; ++i) {'],
  ['cpp', 'cout', "std::cout <<  << '\\n';"],
  ['graphql', 'query', 'query Name($id: ID!) {'],
  ['shell', 'for', 'for item in "$@"; do'],
])('%s %s begins with %s', (language, prefix, line) => {
  const { body } = PACKS.get(language)!.find((snippet) => snippet.prefix === prefix)!;
  expect(new SnippetParser().parse(body).toString().split('\n')[0]).toBe(line);
});
