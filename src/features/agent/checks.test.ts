import { expect, test } from 'vitest';
import { formatLintDiagnosticPreviewLine, preferredVerificationCommandsForPaths } from './checks.ts';

test('checks are chosen by the kind of file, three at most', () => {
  expect(
    preferredVerificationCommandsForPaths(['src/a.js', '/src/a.js', 'a.css', 'b.py', 'c.php', 'd.mjs']),
  ).toEqual(['node --check src/a.js', 'python3 -m py_compile b.py', 'php -l c.php']);
});

test('a path in a command cannot be taken for anything else', () => {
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
