/*
 * Checks which prompts yield a fact to remember and in what form, with an empty string wherever
 * none is to be kept.
 */
import { expect, test } from 'vitest';
import { extractRememberFactFromPrompt } from './memory.ts';

// `remember to` leaves only two letters, "Do you remember" does not begin its line with an
// opening, and 401 letters are one too many.
test.each([
  ['remember that we use yarn', 'we use yarn'],
  [
    'Fix the build.\n  Please remember to run the linter\nbefore committing ',
    'run the linter before committing',
  ],
  ['remember: amounts are whole cents', 'amounts are whole cents'],
  ['always use strict mode', 'use strict mode'],
  ['From now on, "remember that tabs win"', 'tabs win'],
  ['note to self:`npm ci` first', '`npm ci` first'],
  ['Do you remember that we use yarn?', ''],
  ['remember to', ''],
  ['from  now on use tabs', ''],
  [`remember ${'x'.repeat(401)}`, ''],
  [`remember ${'x'.repeat(400)}`, 'x'.repeat(400)],
  ['', ''],
])('%s', (prompt, fact) => {
  expect(extractRememberFactFromPrompt(prompt)).toBe(fact);
});
