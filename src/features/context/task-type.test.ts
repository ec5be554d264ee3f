/*
 * Feeds prompt, mode and images to the classifier and compares the one type that comes back. Since
 * the first rule that fits wins, many rows differ from a neighbour in one respect, such as a file
 * name or the mode.
 */
import { expect, it } from 'vitest';
import type { ComposerMode } from '../prompt/modes.ts';
import { determineAiTaskType } from './task-type.ts';

// A mention counts even in a question, but a bare name does not: "where is the total in price.js?"
// remains a search.
it.each<[ComposerMode, string, string, boolean?]>([
  ['agent', 'where is the login handler', 'search'],
  ['agent', 'refactor the auth module', 'refactor'],
  ['agent', 'refactor src/auth.ts', 'edit'],
  ['agent', 'explain @app.py', 'edit'],
  ['agent', 'Explain the code in app.py, key logic, edge cases, and possible risks.', 'general'],
  ['agent', 'where is the total in price.js?', 'search'],
  ['agent', 'what is in the image', 'image_analysis', true],
  ['agent', 'was ist auf dem Bild?', 'image_analysis', true],
  ['agent', 'build this page', 'general', true],
  ['agent', 'hello', 'general'],
  ['plan', 'refactor the auth module', 'refactor'],
  ['plan', 'add a login page', 'architect'],
  ['ask', 'fix the crash in @app.py', 'general'],
  ['ask', 'what is in the image', 'image_analysis', true],
  ['debug', 'the sensor is silent', 'hardware_debug'],
  ['debug', 'it crashes', 'edit'],
])('in %s mode, "%s" is %s', (mode, prompt, type, hasImages) =>
  expect(determineAiTaskType(prompt, mode, hasImages)).toBe(type),
);
