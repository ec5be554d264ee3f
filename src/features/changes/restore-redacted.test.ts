import { describe, expect, it } from 'vitest';
import { scrubText } from '../context/redact.ts';
import { restoreRedacted } from './restore-redacted.ts';

const FILE = [
  'const password = "hunter22";',
  'const api_key = `abcd1234`;',
  '<p>Write to jo@example.org or call</p>',
  'token:',
].join('\r\n');

describe('marks in an edit', () => {
  it.each([
    ['the whole file', scrubText(FILE), FILE],
    [
      'a line with another indentation',
      '    const PASSWORD = [REDACTED];',
      '    const password = "hunter22";',
    ],
    ['a part of a line', 'to [REDACTED_EMAIL] or', 'to jo@example.org or'],
    ['a line among new ones', 'a\nconst API_KEY = [REDACTED];\nb', 'a\nconst api_key = `abcd1234`;\nb'],
  ])('give way to the text of the file: %s', (_name, edit, restored) =>
    expect(restoreRedacted(edit, FILE)).toBe(restored),
  );

  it.each([
    ['the line was changed', 'const PASSWORD = [REDACTED] + salt;', FILE],
    ['the mark was moved into other code', 'connect("[REDACTED]");', FILE],
    ['several lines fit', 'PASSWORD: [REDACTED]', 'password: hunter22\npassword: hunter23'],
    ['the file is new', 'PASSWORD = "[REDACTED]"', ''],
    ['the address comes from another file', 'mail [REDACTED_EMAIL]', 'hello'],
  ])('fail it when %s', (_name, edit, file) =>
    expect(() => restoreRedacted(edit, file)).toThrow(/hidden from the AI/),
  );

  it.each([
    ['the file itself holds it', "log('[REDACTED_EMAIL]!')", "log('[REDACTED_EMAIL]')"],
    ['it is plain text of a file without secrets', "censor: '[REDACTED]'", 'export {}'],
  ])('stay when %s', (_name, edit, file) => expect(restoreRedacted(edit, file)).toBe(edit));
});
