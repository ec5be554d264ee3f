import { expect, it } from 'vitest';
import type { ComposerMode } from '../prompt/modes.ts';
import { determineAiTaskType, normalizeAiContextTaskTypeForApi } from './task-type.ts';

it.each<[ComposerMode, string, string, boolean?]>([
  ['agent', 'change 1999 to 2000', 'edit'],
  ['agent', 'where is the login handler', 'search'],
  ['agent', 'relocate the footer', 'search'],
  ['agent', 'refactor the auth module', 'refactor'],
  ['agent', 'refactor src/auth.ts', 'edit'],
  ['agent', 'improve the architecture', 'architect'],
  ['agent', 'find the login form', 'search'],
  ['agent', 'find and replace Foo', 'edit'],
  ['agent', 'explain @app.py', 'edit'],
  ['agent', 'what is in the image', 'image_analysis', true],
  ['agent', 'build this page', 'general', true],
  ['agent', 'deploy it', 'image_analysis', true],
  ['agent', 'hello', 'general'],
  ['agent', 'go on [QAV_debug_mode]', 'edit'],
  ['plan', 'refactor the auth module', 'refactor'],
  ['plan', 'add a login page', 'architect'],
  ['ask', 'fix the crash in @app.py', 'general'],
  ['ask', 'what is in the image', 'image_analysis', true],
  ['debug', 'the sensor is silent', 'hardware_debug'],
  ['debug', 'it crashes', 'edit'],
])('in %s mode, "%s" is %s', (mode, prompt, type, hasImages) =>
  expect(determineAiTaskType(prompt, mode, hasImages)).toBe(type),
);

it.each([
  ['debug', 'edit'],
  [' Search', 'search'],
  ['', 'general'],
  [null, 'general'],
])('sends %j as %s', (value, type) => expect(normalizeAiContextTaskTypeForApi(value)).toBe(type));
