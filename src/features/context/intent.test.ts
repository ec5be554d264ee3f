/*
 * Checks how the words of a prompt turn into points for files, which file comes out first and
 * which others are gathered around it. `fileAt` makes project files out of plain paths, and
 * `infer` hands them on, with an open file where a case needs one. What comes back is then the
 * start for the gathering. Everything works on strings, so none of these files has to exist.
 */
import { expect, test } from 'vitest';
import { isQuick, repeated } from '../../../test/quick.ts';
import { gatherProactiveContextFilePaths, inferPromptWorkspaceIntent } from './intent.ts';

const fileAt = (path: string) => ({ path, place: path, lower: path.toLowerCase() });
const infer = (prompt: string, paths: string[], active?: string) =>
  inferPromptWorkspaceIntent(prompt, paths.map(fileAt), active ? fileAt(active) : undefined);

const SHOP = [
  'public/js/buyer.js',
  'public/js/api.js',
  'public/about.html',
  'public/buyer.html',
  'server.js',
];

// At equal points the order of the paths decides: both buyer files have 11, and the script stands
// first in SHOP. An open file alone has 6, which is not above the limit, but it is what remains
// when nothing is clearer.
test.each<[string, string[], string | undefined, string, string[]]>([
  ['fix the checkout page', ['about.html', 'checkout.html'], undefined, 'checkout.html', []],
  ['show the buyer', SHOP, undefined, 'public/js/buyer.js', ['public/buyer.html']],
  ['change the color', ['a.js', 'theme.css', 'node_modules/theme.css', '.env'], undefined, 'theme.css', []],
  ['hello there', [], 'a.js', 'a.js', []],
  ['hello there', [], undefined, '', []],
  [
    'new component',
    ['components/nav.vue', 'src/components/nav.vue'],
    undefined,
    'src/components/nav.vue',
    ['components/nav.vue'],
  ],
])('"%s" in %j', (prompt, paths, active, primary, related) => {
  const intent = infer(prompt, paths, active);
  expect(intent.primary).toBe(primary);
  expect(intent.related.slice(0, 1)).toEqual(related);
});

// For checkout.html, the word in its name gives 2 + 4 + 5, the rule for shops 22, and "field" 6
// for being a page: 39. The other page has only the last 6.
test('the points add up, and the summary tells them', () => {
  const { summary } = infer('add a coupon field to the checkout page', ['about.html', 'checkout.html']);
  expect(summary).toBe(
    'QAV inferred likely targets from plain English: checkout.html (score 39), about.html (score 6)',
  );
});

test('likely files bring along what belongs to them, and come first', () => {
  const files = SHOP.map(fileAt);
  const gather = (prompt: string) => gatherProactiveContextFilePaths(infer(prompt, SHOP), files);
  expect(gather('rename the about page').slice(0, 1)).toEqual(['public/about.html']);
  expect(gather('what is this').length).toBe(0);
  expect(gather('fix the buyer page').sort()).toEqual([...SHOP].sort());
});

test.each(['in a ', 'page ', 'add the ', 'a b-', ' ', 'on'])('a long prompt of %j takes no time', (piece) => {
  const paths = Array.from({ length: 5_000 }, (_, at) => `src/part-${at}/page${at}.html`);
  const files = paths.map(fileAt);
  expect(isQuick(() => inferPromptWorkspaceIntent(repeated(piece), files, undefined))).toBe(true);
});
