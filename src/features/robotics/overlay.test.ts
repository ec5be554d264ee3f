/*
 * Checks the placing arithmetic with plain numbers and no canvas: marks must follow the picture
 * through scaling and the bars around it, and labels must keep within the edges.
 */
import { expect, test } from 'vitest';
import { cutLabel, placeLabel, placeMark } from './overlay.ts';

const PICTURE = { width: 200, height: 100 };
test.each([
  ['the same size', { width: 200, height: 100 }, { x: 50, y: 50 }],
  ['half as large', { width: 100, height: 50 }, { x: 25, y: 25 }],
  ['bars at the sides', { width: 300, height: 100 }, { x: 100, y: 50 }],
  ['bars above and below', { width: 200, height: 300 }, { x: 50, y: 150 }],
])('a mark stands on its place: %s', (_, element, place) => {
  expect(placeMark({ x: 0.25, y: 0.5 }, element, PICTURE)).toEqual(place);
});

test('a label stays inside, whatever corner its mark is in', () => {
  expect(placeLabel({ x: 100, y: 50 }, 40, PICTURE)).toEqual({ x: 110, y: 40 });
  expect(placeLabel({ x: 199, y: 0 }, 40, PICTURE)).toEqual({ x: 150, y: 14 });
  // The right-hand limit for x is 200 - 400 - 10 = -210; the left margin of 4 wins over it, so a
  // label that is too wide keeps its start in sight.
  expect(placeLabel({ x: 0, y: 150 }, 400, PICTURE)).toEqual({ x: 4, y: 94 });
  expect(cutLabel('x'.repeat(28))).toBe('x'.repeat(28));
  expect(cutLabel('x'.repeat(40))).toBe(`${'x'.repeat(27)}…`);
});
