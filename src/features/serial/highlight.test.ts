/*
 * Puts each answer through hint extraction and then line matching, so the two are checked as a
 * pair; a second test pins the cap on hints.
 */
import { expect, test } from 'vitest';
import { extractIotLogHighlightHintsFromAiText, iotLogLineMatchesHighlight } from './highlight.ts';

const FAULT = "[E][i2c] Guru Meditation Error: Core 1 panic'ed";

test.each([
  ['Look at the `[E][i2c]` line.', FAULT, true],
  ['It went wrong at [12:00:01.250].', `[12:00:01.250] hello`, true],
  ['It went wrong at 12:00:01.', `[12:00:02.250] hello`, false],
  ['A guru meditation.', FAULT, true],
  ['All is well.', FAULT, false],
  ['The `abcd` line.', '  ', false],
])('%j speaks of %j: %s', (answer, line, isMeant) => {
  expect(iotLogLineMatchesHighlight(line, extractIotLogHighlightHintsFromAiText(answer))).toBe(isMeant);
});

test('an answer full of quotes gives 24 hints', () => {
  // The quotes must differ, as equal hints are merged before the cut to 24.
  const quotes = Array.from({ length: 30 }, (_, index) => `\`line ${index}\``).join(' and ');
  expect(extractIotLogHighlightHintsFromAiText(quotes)).toHaveLength(24);
});
