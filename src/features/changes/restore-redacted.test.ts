import { describe, expect, it } from 'vitest';
import { scrubText } from '../secrets/texts.ts';
import { addressesFor, restoreRedacted, withAddresses } from './restore-redacted.ts';

const FILE = [
  'const password = "hunter22";',
  'const api_key = `abcd1234`;',
  '<p>Write to jo@example.org or call</p>',
  'token:',
].join('\r\n');

/** The same line in two places. */
const STAGES = [
  'dev:',
  '  user: app',
  '  password: hunter22',
  'prod:',
  '  user: app',
  '  password: hunter23',
];
const HIDDEN = scrubText(STAGES.join('\n')).split('\n');
const pick = (lines: readonly string[], places: readonly number[]) =>
  places.map((at) => lines[at]).join('\n');

const PEM = [
  '-----BEGIN PRIVATE KEY-----',
  'MIIEvQIBADANBg',
  'BKcwggSjAgEAAo',
  'IBAQ==',
  '-----END PRIVATE KEY-----',
];
const HIDDEN_PEM = scrubText(PEM.join('\n')).split('\n');

describe('marks in an edit', () => {
  it.each([
    ['the whole file', scrubText(FILE), FILE],
    [
      'a line with another indentation',
      '    const password = "[REDACTED]";',
      '    const password = "hunter22";',
    ],
    ['a part of a line', 'to [REDACTED_EMAIL] or', 'to jo@example.org or'],
    ['a line among new ones', 'a\nconst api_key = `[REDACTED]`;\nb', 'a\nconst api_key = `abcd1234`;\nb'],
    ['a changed line', "  password: '[REDACTED]', // later", "  password: 'hunter22', // later"],
    [
      'two lines made one',
      'f({ password: "[REDACTED]", api_key: "[REDACTED]" })',
      'f({ password: "hunter22", api_key: "abcd1234" })',
    ],
    [
      'a line written twice',
      'password = "[REDACTED]"\npassword = "[REDACTED]"',
      'password = "hunter22"\npassword = "hunter22"',
    ],
  ])('give way to the text of the file: %s', (_name, edit, restored) =>
    expect(restoreRedacted(edit, FILE)).toBe(restored),
  );

  it.each([
    ['stay in their places', [0, 1, 2, 3, 4, 5]],
    ['one has gone', [3, 4, 5]],
  ])('are told apart by their headings when equal lines %s', (_name, places) =>
    expect(restoreRedacted(pick(HIDDEN, places), STAGES.join('\n'))).toBe(pick(STAGES, places)),
  );

  it('are known in a table that has got another column', () => {
    const file = 'name;user;password\nGate;admin;hunter22\nDoor;admin;hunter23';
    const edit = scrubText(file).replaceAll('\n', ';new\n');
    expect(restoreRedacted(edit, file)).toBe(file.replaceAll('\n', ';new\n'));
  });

  it('mean what the new text takes the place of', () => {
    const file = STAGES.join('\n');
    const inProd = (line: string) => [...HIDDEN.slice(0, 5), line].join('\n');
    expect(restoreRedacted(inProd('  dbPassword: [REDACTED]'), file)).toContain('dbPassword: hunter23');
    expect(() => restoreRedacted(inProd('connect("[REDACTED]")'), file)).toThrow('a secret where');
  });

  it('bring a private key back as a whole or not at all', () => {
    const file = `{\n\n${PEM.join('\n')}\nb`;
    expect(restoreRedacted(scrubText(file), file)).toBe(file);
    expect(restoreRedacted(`new\n${HIDDEN_PEM.join('\n')}`, file)).toBe(`new\n${PEM.join('\n')}`);
    for (const places of [
      [0, 1, 4],
      [0, 1, 2, 4],
      [1, 2],
      [0, 1, 2, 3, 3, 4],
    ]) {
      expect(() => restoreRedacted(pick(HIDDEN_PEM, places), file)).toThrow(/hidden from the AI/);
    }
  });

  it.each([
    ['the mark was moved into other code', 'connect("[REDACTED]");', FILE],
    ['the name is another one', 'const secret = "[REDACTED]";', FILE],
    ['several lines fit', 'password: [REDACTED]', 'password: hunter22\npassword: hunter23'],
    ['a third line is like two others', pick(HIDDEN, [0, 1, 2, 1, 2, 3, 4, 5]), STAGES.join('\n')],
    ['equal lines change places', pick(HIDDEN, [3, 4, 5, 0, 1, 2]), STAGES.join('\n')],
    [
      'equal names come together, and one would get the text of another name',
      'password: [REDACTED]\npassword: [REDACTED]\nhost: db\napi_key: [REDACTED]',
      'password: hunter22\napi_key: abcd1234\nhost: db\npassword: hunter23',
    ],
    ['nothing tells which of them it is', 'x\n  password: [REDACTED]\ny', STAGES.join('\n')],
    ['the file is new', 'PASSWORD = "[REDACTED]"', ''],
    ['a new file has it in an address', 'url: postgres://ann:[REDACTED]@db/shop', ''],
    ['the address comes from another file', 'mail [REDACTED_EMAIL]', 'hello'],
  ])('fail it when %s', (_name, edit, file) =>
    expect(() => restoreRedacted(edit, file)).toThrow(/hidden from the AI/),
  );

  it.each([
    ['the file itself holds it', "log('[REDACTED_EMAIL]!')", "log('[REDACTED_EMAIL]')"],
    ['it is plain text of a file without secrets', "censor: '[REDACTED]'", 'export {}'],
  ])('stay when %s', (_name, edit, file) => expect(restoreRedacted(edit, file)).toBe(edit));
});

describe('addresses in a page that is made like others', () => {
  const footer = '<a href="mailto:jo@example.org">jo@example.org</a>';
  const jobs = 'Jobs: ann@example.org';
  it.each([
    ['a line of another page', `  ${footer}`, [footer, jobs], `  ${footer}`],
    ['the only one that there is', 'mail jo@example.org!', [footer, footer], 'mail jo@example.org!'],
    ['one of several', 'mail jo@example.org', [footer, jobs], 'mail [REDACTED_EMAIL]'],
    ['perhaps one of a command', 'mail jo@example.org', [footer, scrubText(jobs)], 'mail [REDACTED_EMAIL]'],
  ])('come back where they are clear: %s', (_name, text, seen, result) => {
    const sent = scrubText(text);
    expect(withAddresses(sent, addressesFor(sent, seen))).toBe(result);
  });
});
