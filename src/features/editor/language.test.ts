/*
 * Checks the choice by file name alone: no first line is passed, so a name that nothing matches
 * ends as plaintext.
 */
import { expect, test } from 'vitest';
import { detectLanguage } from './language.ts';

test.each([
  ['Dockerfile', 'dockerfile'],
  ['MAKEFILE', 'makefile'],
  ['.env.local', 'shell'],
  ['main.H', 'cpp'],
  ['notes.markdown', 'plaintext'],
  ['go', 'go'],
  ['logo.svg', 'xml'],
  ['archive.tar.gz', 'plaintext'],
])('%s is edited as %s', (name, language) => {
  expect(detectLanguage(name)).toBe(language);
});
