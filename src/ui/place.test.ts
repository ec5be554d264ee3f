/*
 * Checks the corner that `place` computes from plain boxes; the window's size is passed in, so no
 * page is needed.
 */
import { expect, test } from 'vitest';
import { place } from './place.ts';

const window = { width: 1000, height: 600 };
const menu = { width: 200, height: 300 };
const button = (left: number, top: number) => ({ left, top, width: 80, height: 20 });

// With gap 4 and margin 8, a button at top 500 would put the menu's end at 824, past 592, so it
// goes to 500 - 4 - 300 = 196.
test.each([
  ['under its button', 'below', button(100, 100), { left: 100, top: 124 }],
  ['with its right edge on the button’s', 'below-end', button(500, 100), { left: 380, top: 124 }],
  ['over it where there is no room below', 'below', button(100, 500), { left: 100, top: 196 }],
  ['under it where there is no room above', 'above', button(100, 100), { left: 100, top: 124 }],
  ['inside the window', 'below', button(950, 100), { left: 792, top: 124 }],
  ['to the right', 'beside', button(100, 100), { left: 184, top: 100 }],
  [
    'to the left at the right edge, not below the lower one',
    'beside',
    button(900, 500),
    { left: 696, top: 292 },
  ],
] as const)('a menu opens %s', (_, rule, anchor, corner) => {
  expect(place(anchor, menu, rule, 4, window)).toEqual(corner);
});
