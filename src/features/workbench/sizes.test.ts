import { expect, test } from 'vitest';
import {
  clampAssistantPanelWidthPx,
  clampPrimarySidebarWidthPx,
  clampTerminalPanelHeight,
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
  expect(clampPrimarySidebarWidthPx(1500, window)).toBe(most);
  expect(clampPrimarySidebarWidthPx(100, window)).toBe(212);
});

test.each([
  [600, 252, 300],
  [1000, 372, 388],
  [1000, 0, 720],
  [1460, 372, 720],
])('in a window of %i px beside a sidebar of %i the AI column may be %i px wide', (window, sidebar, most) => {
  expect(getAssistantPanelMaxPx(window, sidebar)).toBe(most);
  expect(clampAssistantPanelWidthPx(2000, window, sidebar)).toBe(most);
  expect(clampAssistantPanelWidthPx(1, window, sidebar)).toBe(280);
});

test.each([
  [1000, 0.55, 550],
  [900, 0.55, 495],
  [500, 0.55, 280],
  [300, 0.55, 280],
  [1000, 0.9, 620],
  [1000, 0, 550],
])('in a window %i px high with a share of %d the bottom panel may be %i px high', (window, ratio, most) => {
  expect(getTerminalPanelMaxHeightPx(window, ratio)).toBe(most);
  expect(clampTerminalPanelHeight(700, window, ratio)).toBe(most);
  expect(clampTerminalPanelHeight(100, window, ratio)).toBe(170);
});

test('what is stored counts only when it is a size', () => {
  expect(['950', '372px', 'abc', '0', '-5', '', null].map(readSize)).toEqual([950, 372, ...Array(5)]);
  expect(['0.5', '0.9', '0.95', '0.2', 'x', '', null].map(readRatio)).toEqual([0.5, 0.9, ...Array(5)]);
});
