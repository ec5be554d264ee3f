/*
 * Checks the rewriting of command lines as plain text, without starting a server. The first table
 * holds lines that gain the address of this machine, the second lines that must come back
 * unchanged.
 */
import { expect, test } from 'vitest';
import { stayingHere } from './staying.ts';

test.each([
  [
    'python3 -m http.server --directory site 80',
    'python3 -m http.server --bind 127.0.0.1 --directory site 80',
  ],
  ['npx http-server site -p 80', 'npx http-server -a 127.0.0.1 site -p 80'],
  ['npx -y live-server@1 site', 'npx -y live-server@1 --host=127.0.0.1 site'],
  ['npx serve', 'npx serve -l tcp://127.0.0.1:3000'],
  ['npx serve -s site -p 80', 'npx serve -s site -l tcp://127.0.0.1:80'],
  ['npx serve --listen=80 site', 'npx serve -l tcp://127.0.0.1:80 site'],
])('%s shows a folder to this machine alone', (command, worded) => expect(stayingHere(command)).toBe(worded));

// Three name an address themselves; the last installs the package and does not run it.
test.each([
  // Whoever wants to look at it with a phone reads so in the question.
  'python3 -m http.server 80 --bind 0.0.0.0',
  'npx http-server -a 0.0.0.0',
  'npx serve -l tcp://0.0.0.0:80',
  'npm install http-server',
])('%s runs as it stands', (command) => expect(stayingHere(command)).toBe(command));
