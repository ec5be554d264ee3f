/*
 * Feeds keystrokes to `followTyped`, lets `withAdded` complete each entered line from the text
 * before the cursor, and keeps the lines that `isActivation` accepts. A row holds the keys, that
 * text and the activation expected, empty where none may be found.
 */
import { expect, test } from 'vitest';
import { followTyped, isActivation, withAdded } from './typed-line.ts';

test.each([
  ['. .venv/bin/activate\r', '', '. .venv/bin/activate'],
  ['. .venx\x7fv/bin/activate\r', '', '. .venv/bin/activate'],
  ['\x1b[200~source env/bin/activate\x1b[201~\r', '', 'source env/bin/activate'],
  ['. .v\tb\tac\t\r', '~/shop$ . .venv/bin/activate ', '. .venv/bin/activate'],
  ['conda activate shop\r', '', 'conda activate shop'],
  ['.venv\\Scripts\\activate\r', '', '.venv\\Scripts\\activate'],
  ['.venv/Scripts/Activate.ps1\r', '', '.venv/Scripts/Activate.ps1'],
  ['scripts/activate-accounts\r', '', ''],
  ['. scripts/activate-accounts\r', '', ''],
  ['./scripts/activate\r', '', ''],
  // What a file has written in the place of the command, or of the prompt.
  ['cat notes.txt\r', '$ $(reboot)/activate', ''],
  ['cat no\t\r', '$ cat no$(reboot)/activate', ''],
  ['\t\r', '$ . x/activate', ''],
  ['\r', '$ . x/activate', ''],
  ['. x/a\t\r', '$ . x/a$(reboot)/activate', ''],
  // An earlier line may be any.
  ['\x1b[A\r', '$ . x/activate', ''],
  ['. x/activate; reboot\r', '', ''],
])('%j begins an environment: %s %s', (keys, beforeCursor, activation) => {
  const found: string[] = [];
  const hear = followTyped((typed) => {
    const line = withAdded(typed, beforeCursor).trim();
    if (isActivation(line)) found.push(line);
  });
  // A bracketed paste and an arrow key must arrive whole, since `followTyped` looks for them
  // within one piece of data. The `s` flag lets the dot match the carriage return too.
  for (const key of keys.match(/\x1b\[200~.*\x1b\[201~|\x1b\[A|./gs)!) hear(key);
  expect(found.join()).toBe(activation);
});
