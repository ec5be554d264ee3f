/*
 * Each test writes files into a home folder, opens a window and a workspace on it, and asks for
 * checks through the window's bridge. Checkers come from PATH, so a script put in front of it
 * decides what a check meets. What counts is both the diagnostics and the files left on disk,
 * which show whether any code has run.
 */
import { chmodSync, existsSync, readFileSync, utimesSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';

const BAD_SCRIPT = 'const a = 1;\nconst b = ;\n';

test('tells the problems of files on disk, and runs nothing of theirs', async () => {
  const host = await openHost({
    files: {
      'bin/php':
        '#!/bin/sh\ncase "$2" in *gone.php) rm "$2";; esac\necho "PHP Parse error:  syntax error, unexpected end of file in $2 on line 3" >&2\nexit 255\n',
      'w/größe/[...slug].js': BAD_SCRIPT,
      'w/page.js': 'export const page = <b>bold</b>;\n',
      'w/broken-module.js': 'import a from "a";\nexport const b = a(;\n',
      'w/module.js': 'import a from "a";\nawait a();\n',
      'w/tool.py': 'import os\ndef f(:\n  pass\n',
      // the name of a module that the check itself loads
      'w/traceback.py': 'open(__file__ + ".ran", "w")\n',
      'w/page.php': '<?php\n',
      'w/gone.php': 'deleted while it is looked at',
      'w/data/list.json': '{\n  "a": 1\n  "b": 2\n}',
      'w/tsconfig.json': '{\n  // why\n  "a": 1,\n}',
      'w/notes.txt': '{',
      'outside.json': '{',
    },
  });
  const bin = join(host.home.folder, 'bin');
  chmodSync(join(bin, 'php'), 0o755);
  process.env.PATH = bin + delimiter + process.env.PATH;
  const { desktopIDE } = await host.openWindow(async () => ({}));
  expect(await desktopIDE.lintFiles({ paths: ['a.py'] })).toMatchObject({
    ok: false,
    message: 'Open a workspace first',
  });
  await desktopIDE.openWorkspace({ folderPath: join(host.home.folder, 'w') });

  // Two of these are valid and must stay silent: page.js holds JSX, and module.js awaits at its
  // top level.
  const paths = [
    'größe/[...slug].js',
    'broken-module.js',
    'page.js',
    'module.js',
    'tool.py',
    'page.php',
    'data/list.json',
  ];
  const others = [
    'gone.php',
    'tsconfig.json',
    'notes.txt',
    '../outside.json',
    'missing.py',
    '/tool.py',
    '',
    'größe',
  ];
  const { diagnostics = [] } = await desktopIDE.lintFiles({ paths: [...paths, ...others] });
  expect(diagnostics.map((each) => [each.path, each.line, each.source, each.message])).toEqual([
    ['größe/[...slug].js', 2, 'node --check', "SyntaxError: Unexpected token ';'"],
    ['broken-module.js', 2, 'node --check', "SyntaxError: Unexpected token ';'"],
    ['tool.py', 2, 'python3 -m py_compile', expect.stringMatching(/^SyntaxError: /)],
    ['page.php', 3, 'php -l', 'Parse error: syntax error, unexpected end of file'],
    ['data/list.json', 3, 'json', 'Comma expected'],
  ]);
  // Had checking tool.py loaded traceback from the folder, that file would have written this one.
  expect(existsSync(join(host.home.folder, 'w/traceback.py.ran'))).toBe(false);
});

test('Python runs nothing in the place of a file that was only looked at before', async () => {
  const host = await openHost({ files: { 'w/main.py': 'import helper' } });
  const folder = join(host.home.folder, 'w');
  const { desktopIDE } = await host.openWindow(async () => ({}));
  await desktopIDE.openWorkspace({ folderPath: folder });
  // Archives keep the times of their files.
  const unpack = (text: string) => {
    host.home.write('w/helper.py', text);
    // Python by default takes compiled code as current when time and size of the source match.
    // Both texts have 18 characters and get the same time, so bytecode left beside helper.py by
    // the check would run "first" instead of "other".
    utimesSync(join(folder, 'helper.py'), 1_000_000, 1_000_000);
  };
  unpack('open("first", "w")');
  expect(await desktopIDE.lintFiles({ paths: ['helper.py'] })).toMatchObject({ diagnostics: [] });
  unpack('open("other", "w")');
  await desktopIDE.runStart({ runtime: 'python', targetPath: join(folder, 'main.py'), args: '' });
  // The program runs on after the start is answered; only once "other" exists does the absence of
  // "first" prove anything.
  await expect.poll(() => existsSync(join(folder, 'other'))).toBe(true);
  expect(existsSync(join(folder, 'first'))).toBe(false);
});

test('Python finds nothing compiled there that somebody else has left', async () => {
  const host = await openHost({
    files: { 'own/python3': '#!/bin/sh\nls -ld "$PYTHONPYCACHEPREFIX" > "$0.place"\n', 'w/a.py': '' },
  });
  const program = join(host.home.folder, 'own/python3');
  chmodSync(program, 0o755);
  process.env.PATH = dirname(program) + delimiter + process.env.PATH;
  const { desktopIDE } = await host.openWindow(async () => ({}));
  await desktopIDE.openWorkspace({ folderPath: join(host.home.folder, 'w') });
  await desktopIDE.lintFiles({ paths: ['a.py'] });
  // The script lists the cache folder it was given: only its owner may read, write or enter it.
  expect(readFileSync(`${program}.place`, 'utf8')).toMatch(/^drwx------/);
});
