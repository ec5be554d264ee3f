/*
 * Checks the pure text functions behind the terminal help, without a terminal or a page: finding
 * an error in output, reading output as a screen shows it, taking one command from an answer, and
 * telling shells from other programs.
 */
import { describe, expect, it } from 'vitest';
import { linesOnScreen, stripAnsiSequences } from '../processes/output.ts';
import { extractTerminalCommand, takeCommands } from './command.ts';
import { shellErrorIn } from './shell-errors.ts';

describe('an error in the output', () => {
  // Permission is tested first, so it wins although the other error comes later. The last row puts
  // 8000 characters behind the error, which fills the scanned tail and leaves the error outside.
  it.each([
    ['bash: foo: command not found', 'not_found'],
    ['zsh: command not found: foo', 'not_found'],
    ["'foo' is not recognized as an internal or external command,", 'not_found'],
    ['bash: ./a.sh: Permission denied\nfoo: command not found', 'permission'],
    ['sh: 1: foo: not found', undefined],
    ['Not Found: /favicon.ico', undefined],
    [`foo: command not found\n${'x'.repeat(8000)}`, undefined],
  ])('%j', (output, kind) => expect(shellErrorIn(output)).toBe(kind));

  // Of a title sequence only the escape and the bracket go, so "0;title" and the bell remain.
  it('is read without colours and cursor moves; titles stay', () =>
    expect(stripAnsiSequences('\x1b[1;31mfoo\x1b[0m\x1b[?25l\x1b]0;title\x07\x1bM')).toBe('foo0;title\x07'));
});

// Two backspaces take "la" away before the x, the bell vanishes, and " 20%" replaces " 10%". The
// final line break leaves an empty last line.
it('lines read as they do on the screen', () =>
  expect(linesOnScreen('$ ls -la\b\b\x07x\r\r\n 10%\r 20%\r\n')).toEqual(['$ ls -x', ' 20%', '']));

describe('the command in an answer', () => {
  // The first line that is neither empty nor a comment wins, and a lone carriage return ends a
  // line too. "shutdown" keeps its "sh", since a language on the command's own line needs a space
  // behind it. Backquotes go only when they enclose the whole command.
  it.each([
    ['```shell\nls -la\n```', 'ls -la'],
    ['# lists files\n\n  ls  \nrm -r .', 'ls'],
    ['ls -la\rrm -r .', 'ls -la'],
    ['ls\x0f\x1b -la\t.\x03', 'ls -la .'],
    [' \n# nothing', ''],
    [
      '```bash\nffmpeg -i a.mov \\\n  -vf scale=640:-1 \\\r\n  a.mp4\nls\n```',
      'ffmpeg -i a.mov -vf scale=640:-1 a.mp4',
    ],
    ['```console\n$ ls\n```', 'ls'],
    ['```shutdown now```', 'shutdown now'],
    ['`ls -la`', 'ls -la'],
    ['echo `date`', 'echo `date`'],
    ['```\n$ npm test\n```', 'npm test'],
  ])('%j', (answer, command) => expect(extractTerminalCommand(answer)).toBe(command));
});

it('a command is typed where a shell reads it, not where each letter is an order', () => {
  const shells = [
    'bash --norc',
    'ssh ann@example.org',
    'docker exec -it web /bin/sh',
    'sudo -s',
    'vagrant ssh',
    'docker run -it ubuntu',
    'python3 /usr/bin/poetry shell',
    'bash --rcfile /tmp/nix-shell.1',
    'C:\\Windows\\System32\\cmd.exe',
  ];
  for (const shell of shells) expect(takeCommands([shell]), shell).toBe(true);
  // No programs besides the shell itself means that the shell is reading.
  expect(takeCommands([])).toBe(true);
  // "push" and "watch.sh" end in "sh" but have a letter or a dot before it, where the pattern
  // wants the start, a space, a slash or a hyphen.
  const others = ['node vitest', 'git push', 'sh watch.sh', 'flutter run', 'python3', 'docker compose up'];
  for (const other of others) expect(takeCommands([other]), other).toBe(false);
});
