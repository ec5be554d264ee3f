/*
 * Checks the pixel limits of the workbench's panels and the reading of stored sizes, at the points
 * where a floor, a reserve or a cap takes over.
 */
import { expect, test } from 'vitest';
import {
  getAssistantPanelMaxPx,
  getPrimarySidebarMaxPx,
  getTerminalPanelMaxHeightPx,
  readRatio,
  readSize,
} from './sizes.ts';

test.each([
  [600, 252],
  [800, 380],
  [1000, 580],
  [1280, 860],
  [1920, 900],
])('in a window of %i px the sidebar may be %i px wide', (window, most) => {
  expect(getPrimarySidebarMaxPx(window)).toBe(most);
});

test.each([
  [348, 300],
  [1000, 580],
  [1228, 720],
])('where the sidebar leaves %i px the AI column may be %i px wide', (room, most) => {
  expect(getAssistantPanelMaxPx(room)).toBe(most);
});

// A share of 0.9 is held to 0.62, and 0 falls back to the default 0.55. At 300 px the floor of 280
// wins.
test.each([
  [1000, 0.55, 550],
  [900, 0.55, 495],
  [500, 0.55, 280],
  [300, 0.55, 280],
  [1000, 0.9, 620],
  [1000, 0, 550],
])('in a window %i px high with a share of %d the bottom panel may be %i px high', (window, ratio, most) => {
  expect(getTerminalPanelMaxHeightPx(window, ratio)).toBe(most);
});

test('what is stored counts only when it is a size', () => {
  // The five holes of `Array(5)` spread to undefined, one for each refused value.
  expect(['950', '372px', 'abc', '0', '-5', '', null].map(readSize)).toEqual([950, 372, ...Array(5)]);
  expect(['0.5', '0.9', '0.95', '0.2', 'x', '', null].map(readRatio)).toEqual([0.5, 0.9, ...Array(5)]);
});
