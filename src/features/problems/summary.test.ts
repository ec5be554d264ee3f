/*
 * Gives the summary what checks by Node.js, Python and PHP print, and compares place and message
 * as one string.
 */
import { expect, test } from 'vitest';
import { summarizeLintParseError } from './summary.ts';

test.each([
  [
    'size [7].js',
    `/w/size [7].js:2\nconst a = ; // Error here\n          ^\n\nSyntaxError: Unexpected token ';'\n    at wrapSafe (node:internal/modules/cjs/loader:1464:18)\n\nNode.js v20.20.2`,
    "2:1 SyntaxError: Unexpected token ';'",
  ],
  [
    'größe/line 7.py',
    '  File "größe/line 7.py", line 3\n    def f(:\n          ^\nSyntaxError: invalid syntax',
    '3:1 SyntaxError: invalid syntax',
  ],
  [
    'a.py',
    'Sorry: IndentationError: unexpected indent (a.py, line 2)',
    '2:1 IndentationError: unexpected indent',
  ],
  [
    'a.php',
    '\nParse error: syntax error, unexpected token "{" in a.php on line 3\nErrors parsing a.php',
    '3:1 Parse error: syntax error, unexpected token "{"',
  ],
  [
    'a.php',
    'PHP Warning:  PHP Startup: Unable to load x.so\nPHP Parse error:  syntax error in a.php on line 3',
    '3:1 Parse error: syntax error',
  ],
  ['a.py', 'python3: command not found', undefined],
  ['a.py', "[Errno 13] Permission denied: '/w/__pycache__/a.cpython-311.pyc'", undefined],
  ['a.py', '', undefined],
])('%s: %j', (path, text, problem) => {
  const found = summarizeLintParseError(text, path);
  // Keeps undefined as it is, to be compared with the cases that expect no problem.
  expect(found && `${found.line}:${found.column} ${found.message}`).toBe(problem);
});
