/*
 * Checks that scrubbing removes secrets and leaves the text around them as it was. Most examples
 * come from `texts.txt`, where each line marks its own secrets; the tests below build what such a
 * line shows badly, such as colour codes, diffs, long logs and endless words.
 */
import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { isQuick, repeated } from '../../../test/quick.ts';
import { asksForSecret, scrubPart, scrubText } from './texts.ts';

/**
 * The sign for a line break is replaced after the split, so one line of the file can stand for a
 * text of several.
 */
const lines = readFileSync(new URL('texts.txt', import.meta.url), 'utf8')
  .split('\n')
  .filter((line) => line && !/^# |^## /.test(line))
  .map((line) => line.replaceAll('¶', '\n'));

it.each(lines)('%s', (line) => {
  // `password=~~hunter22~~` is sent as `password=hunter22` and should come back as `password=[…]`.
  const [sent, wanted] = [line.replace(/~~(.*?)~~/g, '$1'), line.replace(/~~.*?~~/g, '[…]')];
  const scrubbed = scrubText(sent);
  expect(scrubbed.replace(/\[REDACTED(?:_API_KEY)?\]/g, '[…]')).toBe(wanted);
  // A second pass must change nothing, so the marker itself may not be taken for a secret.
  expect(scrubText(scrubbed)).toBe(scrubbed);
});

it('secrets are found behind the colours of a log, and these stay', () => {
  // The codes cut `password` into `pass` and `word`, so the name is found only if they are looked
  // past.
  const [red, off] = ['\x1b[1;31m', '\x1b[0m'];
  const line = (value: string) =>
    `${off}user=${red}ann${off} ${red}pass${off}word${off}=${red}${value}${off} 'token': ${red}'${value}'${off}\n`;
  expect(scrubText(line('a81bc81bdead4e5d'))).toBe(line('[REDACTED]'));
});

it('a difference tells neither the old password nor the new one', () => {
  // The name stands on an unchanged line above, and the `port` lines must survive, since the whole
  // text is compared.
  const difference = (old: string, now: string) =>
    `@@ -1,4 +1,4 @@
 variable "db_password" {
   type = string
-  default = "${old}"
+  default = "${now}"
 }
-port = 1
+port = 2`;
  expect(scrubText(difference('umbrella', 'raincoat'))).toBe(difference('[REDACTED]', '[REDACTED]'));
});

it.each([
  ['[sudo] password for ann: ', true],
  ['[sudo] Passwort für ann: ', true],
  ['Bitte Passwort eingeben: ', true],
  ['[sudo] contraseña para ann: ', true],
  ['Digite sua senha: ', true],
  ['Mot de passe : ', true],
  ['Username: ', false],
  ['Wie viele Gäste? ', false],
])('whoever answers "%s" tells a secret: %s', (said, isSecret) => expect(asksForSecret(said)).toBe(isSecret));

it('judges a part of a long log by what stands around it alone', () => {
  const log = repeated(
    '2027-01-01T00:00:00Z INFO request 12 served in 12 ms for somebody at /shop/items\n',
  ).repeat(50);
  const text = `${log}password = "hunter22"\n${log}`;
  // The range covers just the eight characters of `hunter22`; the name that gives it away lies
  // outside.
  const at = text.indexOf('hunter');
  expect(scrubPart(text, at, at + 8)).toBe('[REDACTED]');
  expect(isQuick(() => scrubPart(text, at, at + 8))).toBe(true);
});

// Both parts begin patterns for sign-in calls that go on with a run of word characters, which
// could be tried again from every repeat.
it.each(['wifi', 'create_'])('a word that goes on and on with "%s" takes no time', (part) =>
  expect(isQuick(() => scrubText(repeated(part)))).toBe(true),
);
