/*
 * Checks what an inline edit tells the AI: how much text around the selection goes along, and that
 * secrets do not. Cases mark a selection with two bars, which `sent` turns into offsets for
 * `surroundingsOf`. The first test then hands the surroundings on to `buildInlinePrompt`.
 */
import { expect, it } from 'vitest';
import { buildInlinePrompt, surroundingsOf } from './prompt.ts';

/** What is sent of a text whose selection stands between two bars. */
function sent(marked: string) {
  const [before = '', selected = '', after = ''] = marked.split('|');
  return surroundingsOf(before + selected + after, before.length, before.length + selected.length);
}

it('24 lines on each side go along, and of those no more than 2,500 characters', () => {
  const lines = Array.from({ length: 60 }, (_, index) => `line ${index + 1}`);
  lines[29] = `|${lines[29]}`;
  lines[31] = `${lines[31]}|`;
  const around = sent(lines.join('\n'))!;
  expect(around.before).toMatch(/^line 6\n[\s\S]*line 29\n$/);
  expect(around.selected).toBe('line 30\nline 31\nline 32');
  expect(around.after).toMatch(/^\nline 33\n[\s\S]*line 56$/);

  const wish = { fileName: 'a.js', language: 'javascript', instruction: ' sort ' };
  // Of these 3,001 characters the last 2,500 stay, 2,499 times "x" and the "<": the cut takes away
  // what is farthest from the selection.
  const prompt = buildInlinePrompt({ ...wish, ...around, before: `${'x'.repeat(3000)}<`, after: '' });
  expect(prompt).toContain(`User instruction: sort\n\nTask:`);
  expect(prompt).toContain(
    `Context before selection:\n${'x'.repeat(2499)}<\n\nSELECTED CODE TO REPLACE:\nline 30`,
  );
});

it.each([
  ['a secret in whole lines', 'a\n|password = hunter22\n|b', 'password = [REDACTED]\n'],
  ['the value alone', 'password = |hunter22|', '[REDACTED]'],
  ['code behind one on its line', 'password = hunter22 |+ salt|', '+ salt'],
  ['a value on the line after its name', 'password:\n|  hunter22|\nb', '  [REDACTED]'],
])('no secret leaves: %s', (_name, text, selected) => {
  const around = sent(text)!;
  expect(around.selected).toBe(selected);
  expect(Object.values(around).join('')).not.toContain('hunter22');
});

// Neither half looks whole here, so there is nothing to redact in place and the answer is
// undefined.
it('a selection that cuts through a secret is not sent', () =>
  expect(sent('x = sk-abcdefghij|klmnopqrstuvwxyz|')).toBeUndefined());
