import fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { scrubText } from '../secrets/texts.ts';
import { createAudit, noteKeptBack, sanitizeContext, sayHidden } from './redact.ts';

const VENDOR_KEY = `sk-${'a1B2'.repeat(6)}`;
const OTHER_VENDOR_KEY = `AIza${'x'.repeat(34)}-`;

describe('texts that leave', () => {
  it.each([
    ['password: hunter22', 'password: [REDACTED]'],
    ['const password = "hunter22";', 'const password = "[REDACTED]";'],
    ['Api-Key=abcd1234, x', 'Api-Key=[REDACTED], x'],
    ['password: abc', 'password: abc'],
    ['password:\nsecret: hunter22', 'password:\nsecret: [REDACTED]'],
    [`secret = ${VENDOR_KEY}`, 'secret = [REDACTED]'],
    [`use ${VENDOR_KEY}.`, 'use [REDACTED_API_KEY].'],
    [`use ${OTHER_VENDOR_KEY}"`, 'use [REDACTED_API_KEY]"'],
    ['// ask jo.doe+x@mail.example.org.', '// ask [REDACTED_EMAIL].'],
    ['@app.route("/")', '@app.route("/")'],
  ])('%j leaves as %j', (text, scrubbed) => expect(scrubText(text)).toBe(scrubbed));

  it('are the same after a second pass, which counts nothing', () => {
    const piece = fc.constantFrom(
      ...['password', 'secret', 'api_key', ':', '=', ' ', '\n', '"', "'", 'hunter22', 'a@b.com', '-x@c.de'],
      ...['.', '_', '[REDACTED]', VENDOR_KEY, 'x', '://', '@'],
      ...[
        '--',
        'Bearer ',
        'value',
        '<',
        '>',
        '\\',
        ';',
        ',',
        '(',
        'KEY',
        '-----BEGIN PRIVATE KEY-----',
        '-----END PRIVATE KEY-----',
      ],
    );
    fc.assert(
      fc.property(fc.array(piece, { maxLength: 14 }), (pieces) => {
        const once = scrubText(pieces.join(''));
        const audit = createAudit();
        expect(scrubText(once, audit)).toBe(once);
        expect(audit.totalRedactions).toBe(0);
      }),
      { numRuns: 3000 },
    );
  });
});

describe('the context of a request', () => {
  const secret = 'token: x\npassword: hunter22';

  it('carries no secret in any of its texts', () => {
    const context = {
      active_file: { path: 'a.ts', content: secret },
      files: [{ path: 'b.ts', content: secret }],
      current_selection: { start_line: 1, text: secret },
      project_index: secret,
      project_rules: secret,
      rag_hits: [{ path: 'c.ts', preview: secret }],
      rag_chunks: [{ path: 'c.ts', content: secret }],
      git_context: { diff: secret },
      debug_session: {
        active: true,
        console_tail: secret,
        variables: [{ name: 'password', value: 'hunter22' }],
      },
      iot_serial_monitor: { log_tail: secret },
      lint_diagnostics: [{ path: 'a.ts', message: secret }],
      mentioned_folders: [{ path: 'src', files: [secret] }],
      qav_memories: [{ text: secret }],
    };
    const before = structuredClone(context);
    const clean = sanitizeContext(context);
    expect(JSON.stringify(clean)).not.toContain('hunter22');
    expect(clean.debug_session.active).toBe(true);
    expect(context).toEqual(before);
  });

  it('names no blocked file, and notes each that would have gone along', () => {
    const audit = createAudit();
    const clean = sanitizeContext(
      {
        active_file: { path: '.env', content: 'A=1' },
        files: [
          { path: '.env', content: 'A=1' },
          { path: 'a.ts', content: '' },
        ],
        workspace_tree: ['src', 'node_modules', 'me@home.com'],
        rag_chunks: [{ path: 'tls/site.key', content: 'x' }],
      },
      audit,
    );
    expect(clean).toEqual({
      active_file: null,
      files: [{ path: 'a.ts', content: '' }],
      workspace_tree: ['src', 'me@home.com'],
      rag_chunks: [],
    });
    expect([...audit.keptBack.keys()].sort()).toEqual(['.env', 'tls/site.key']);
  });
});

it('notes why a file was not sent, and how much was hidden in the others', () => {
  const audit = createAudit();
  expect(sayHidden(audit)).toBe('');
  noteKeptBack(audit, 'notes.md', 'outside');
  for (const path of ['keys\\1.pem', 'keys/1.pem', 'vendor/a.php', 'fine.ts']) noteKeptBack(audit, path);
  expect([...audit.keptBack]).toEqual([
    ['notes.md', 'outside'],
    ['keys/1.pem', 'secrets'],
    ['vendor/a.php', 'not own'],
  ]);
  scrubText('password: hunter22', audit);
  expect(sayHidden(audit)).toBe('Secrets or e-mail addresses were hidden in 1 place.');
});
