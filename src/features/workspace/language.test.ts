/*
 * Runs `detectLanguage` over a table of file names, some with a text, and compares the language
 * id.
 */
import { expect, test } from 'vitest';
import { detectLanguage } from './language.ts';

// "Dockerfile.dev" has an unknown ending, so the part before the dot decides; "main.H" matches
// because names are lowercased first.
test.each([
  ['Dockerfile', 'dockerfile'],
  ['Dockerfile.dev', 'dockerfile'],
  ['MAKEFILE', 'makefile'],
  ['.env.local', 'shell'],
  ['main.H', 'cpp'],
  ['notes.markdown', 'plaintext'],
  ['go', 'go'],
  ['Gemfile', 'ruby'],
  ['config.ru', 'ruby'],
  ['requirements.txt', 'ini'],
  ['.gitignore', 'ini'],
  ['letter.txt', 'plaintext'],
  ['logo.svg', 'xml'],
  ['archive.tar.gz', 'plaintext'],
  ['backup.timer', 'ini'],
  ['sketch.pde', 'java'],
  ['deploy', 'shell', '#!/bin/bash\nset -e\n'],
  ['report', 'python', '#!/usr/bin/env python3\n'],
  ['notes', 'plaintext', 'We run #!/bin/sh here\n'],
])('%s is edited as %s', (name, language, text = '') => {
  expect(detectLanguage(name, text)).toBe(language);
});
