/*
 * Pins down the helpers behind the agent's follow-up turns: which prompts ask for proof, which
 * commands check the changed files, and how a fault is worded. The cases are plain strings
 * compared with exact results, so a change to a pattern or to the output format shows up here.
 */
import { expect, test } from 'vitest';
import {
  asksForCheck,
  formatLintDiagnosticPreviewLine,
  preferredVerificationCommandsForPaths,
} from './checks.ts';

test('who wants proof is told from who wants a test or a check written', () => {
  const yes = [
    'fix app.py and verify it',
    'Fix app.py & test.',
    'fix the null check, then check the syntax',
    'add a login page. Verify that it works',
    'fix it, verification is a must',
    'please test the change',
  ];
  // These hold the same verbs, but in the wrong place or before an object that is not on the list,
  // as in "verify the email address".
  const no = [
    'add a test',
    'write tests for the cart',
    'fix the null check in app.py',
    'validate the email field in the form',
    'verify the email address on sign-up',
    'create test.py and check.py',
    'make the check boxes bigger',
  ];
  expect([...yes, ...no].filter(asksForCheck)).toEqual(yes);
});

test('checks are chosen by the kind of file, three at most', () => {
  // Both spellings of `a.js` give one command, `a.css` has no check, and `d.mjs` would be the
  // fourth.
  expect(
    preferredVerificationCommandsForPaths(['src/a.js', '/src/a.js', 'a.css', 'b.py', 'c.php', 'd.mjs']),
  ).toEqual(['node --check src/a.js', 'python3 -m py_compile b.py', 'php -l c.php']);
});

test('a path in a command cannot be taken for anything else', () => {
  // Spaces and brackets are quoted and a leading dash gets `./`, but a path with `;` or `$` yields
  // no command at all.
  expect(
    preferredVerificationCommandsForPaths(['my app (1).py', '-c.py', 'a;reboot.py', '$(reboot).js']),
  ).toEqual(['python3 -m py_compile "my app (1).py"', 'python3 -m py_compile ./-c.py']);
});

test.each([
  [{ path: ' ', line: 0, message: '' }, '(unknown):1:1\nCompiler/linter error'],
  [
    {
      path: 'a.js',
      line: 3,
      column: 7,
      message: 'at wrap (node:internal/x:1:2)\n SyntaxError: Unexpected token\n\nNode.js v20.1.0',
    },
    'a.js:3:7\nSyntaxError: Unexpected token',
  ],
  [{ path: 'a.py', message: 'x'.repeat(300) }, `a.py:1:1\n${'x'.repeat(240)}`],
])('a diagnostic reads in two lines: %j', (diagnostic, text) => {
  expect(formatLintDiagnosticPreviewLine(diagnostic)).toBe(text);
});
