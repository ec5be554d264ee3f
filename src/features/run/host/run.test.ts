/*
 * Runs small programs through a window's bridge, as a page would, and checks what the window hears
 * of them. `open` writes a workspace and opens a window on it, whose listeners gather text and
 * ends in two lists. `run` answers once a program has started or could not start; what it prints
 * and how it ends come later as events, so the tests poll the lists. Several tests put a shell
 * script under the name of a real tool, so that its output shows how it was called. Some return
 * early, and so pass, where their tool is missing.
 */
import { spawnSync } from 'node:child_process';
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';
import type { RunEnd } from '../channels.ts';

/**
 * Names in `files` are relative to the workspace `w`, which lies inside the host's home folder. A
 * name such as '../node_modules/.bin/tsx' becomes 'w/../node_modules/.bin/tsx' and so lands beside
 * the workspace, not in it.
 */
async function open(files: Record<string, string>, env: Record<string, string> = {}) {
  const named = Object.entries(files).map(([name, text]) => [`w/${name}`, text]);
  const host = await openHost({ files: Object.fromEntries(named), env });
  const folder = join(host.home.folder, 'w');
  // Each window gets lists of its own, so a test with two windows can tell which of them heard
  // something. The listeners are there before any run can start, so that no early text is missed.
  const openWindow = async () => {
    const { desktopIDE, close } = await host.openWindow(async () => ({}));
    const heard: string[] = [];
    const ends: RunEnd[] = [];
    desktopIDE.onRunData((text) => heard.push(text));
    desktopIDE.onRunExit((end) => ends.push(end));
    // Resolves with the answer to the start, not with the end of the program; for the end, poll
    // `ends`.
    const run = (name: string, runtime: string, args = '') =>
      desktopIDE.runStart({ runtime, targetPath: join(folder, name), args });
    // The pieces are joined before the line ends are replaced, because a '\r\n' may be split
    // between two of them. A test that needs the exact characters reads `heard` instead.
    return { desktopIDE, close, heard, ends, run, output: () => heard.join('').replaceAll('\r\n', '\n') };
  };
  const window = await openWindow();
  // Only the first window opens the workspace here; one that a test opens later through
  // `openWindow` has not been told of any folder.
  await window.desktopIDE.openWorkspace({ folderPath: folder });
  return { ...window, folder, openWindow };
}

/**
 * `command -v` ends with 0 if the shell finds the program on the path that this process has at the
 * time of the call. The name goes into the shell line unquoted, so it must be a plain word.
 */
const has = async (program: string) => {
  return spawnSync('sh', ['-c', `command -v ${program}`]).status === 0;
};

/** Each asks for a name, greets it with its first argument and ends with 3. */
const PROGRAMS: readonly (readonly [runtime: string, tool: string, name: string, text: string])[] = [
  [
    'node',
    'node',
    'a b.js',
    `const r = require('readline').createInterface(process.stdin, process.stdout);
     r.question('Name? ', (name) => { console.log('Hello ' + name + process.argv[2]); process.exit(3); });`,
  ],
  [
    'python',
    'python3',
    'a.py',
    'import sys\nname = input("Name? ")\nprint("Hello " + name + sys.argv[1])\nsys.exit(3)',
  ],
  [
    'c',
    'gcc',
    'a.c',
    `#include <stdio.h>\n#include <math.h>
     int main(int n, char **v) { char s[9]; printf("Name? "); fflush(stdout); scanf("%8s", s);
     printf("Hello %s%s\\n", s, v[1]); return (int)sqrt(n * 4.5); }`,
  ],
  [
    'cpp',
    'g++',
    'a.cpp',
    `#include <iostream>\n#include <string>
     int main(int, char **v) { std::string s; std::cout << "Name? "; std::cin >> s;
     std::cout << "Hello " << s << v[1] << std::endl; return 3; }`,
  ],
  [
    'java',
    'java',
    'A.java',
    `class A { public static void main(String[] v) { System.out.print("Name? ");
     System.out.println("Hello " + new java.util.Scanner(System.in).next() + v[0]); System.exit(3); } }`,
  ],
  [
    'go',
    'go',
    'a.go',
    `package main\nimport ("fmt"; "os")
func main() { var s string; fmt.Print("Name? "); fmt.Scan(&s); greet(s + os.Args[1]); os.Exit(3) }`,
  ],
  ['php', 'php', 'a.php', '<?php $s = readline("Name? "); echo "Hello $s$argv[1]\\n"; exit(3);'],
  ['ruby', 'ruby', 'a.rb', 'print "Name? "; s = $stdin.gets.chomp; puts "Hello #{s}#{ARGV[0]}"; exit 3'],
  ['bash', 'bash', 'a.sh', 'read -p "Name? " s; echo "Hello $s$1"; exit 3'],
];

test.each(PROGRAMS)(
  '%s: asks, gets its answer and ends with its own code',
  async (runtime, tool, name, text) => {
    // The tool can differ from the runtime: 'python' needs `python3`, and 'c' needs `gcc`.
    if (!(await has(tool))) return;
    // These matter to Go alone. `a.go` calls `greet` without declaring it, so `greet.go` has to be
    // built with it, while the second `main` in `other.go` would break the build if it came along
    // too.
    const others = {
      'greet.go': 'package main\nimport "fmt"\nfunc greet(s string) { fmt.Println("Hello " + s) }',
      'other.go': 'package main\nfunc main() {}',
    };
    const { run, output, ends, desktopIDE, heard } = await open({ [name]: text, ...others });
    // The spaces around the argument must not reach the program, or the greeting would not read
    // 'Hello Ada!'. In C the count of arguments is then 2, the program's name and '!', and sqrt(2
    // * 4.5) = 3 gives the expected code. That sum also needs the maths library to be linked.
    const starting = run(name, runtime, ' ! ');
    expect(await starting).toMatchObject({ ok: true });
    // The answer to the start comes before the first piece of output, so a page can get ready for
    // a new run without wiping text that belongs to it.
    expect(heard).toEqual([]);
    // The question has no line end, so it must be passed on as it comes and not held back until a
    // line is full.
    await expect.poll(output).toContain('Name? ');
    expect(output()).not.toContain('Hello');
    if (process.platform === 'linux' && /^(?:python|c|cpp|java|bash)$/.test(runtime)) {
      await expect.poll(desktopIDE.runIsReading).toMatchObject({ isReading: true });
    }
    // '\r' is what the Enter key sends in a terminal; the terminal turns it into the line end for
    // which the program waits.
    desktopIDE.runInput({ text: 'Ada\r' });
    await expect.poll(() => ends).toEqual([{ code: 3 }]);
    expect(output()).toContain('Hello Ada!\n');
  },
);

test('of a running program one hears that a file which it takes in has changed, and nothing of others', async () => {
  const files = { 'a.js': "require('./b.js'); setInterval(() => {}, 1000);", 'b.js': '', 'c.js': '' };
  const { run, desktopIDE, folder } = await open(files);
  const changed: string[] = [];
  desktopIDE.onRunOutdated((path) => changed.push(path));
  await run('a.js', 'node');
  // The times of files are coarse.
  await sleep(50);
  // `c.js` is there but not required by `a.js`, and `b.txt` is new. The file that counts is
  // written last, so that news of the other two would normally be in the list before its own.
  for (const name of ['c.js', 'b.txt', 'b.js']) writeFileSync(join(folder, name), '1;');
  await expect.poll(() => changed).toEqual([join(folder, 'b.js')]);
  // The interval keeps the program alive, so that it can still be outdated; it has to be stopped
  // by hand.
  await desktopIDE.runStop();
});

test.runIf(process.platform === 'linux')(
  'a program at work is none that only waits for an answer',
  async () => {
    const { run, desktopIDE } = await open({
      'log.sh': 'while :; do :; done | tee log.txt',
      'stop.sh': 'while :; do :; done & read -p "Enter stops it" x',
    });
    // In the first script `tee` waits for input, but from a pipe and not from the person, so the
    // answer is false. In the second `read` does wait for the person while a loop runs in the
    // background, which gives 'at work' instead of true.
    for (const [name, isReading] of [
      ['log.sh', false],
      ['stop.sh', 'at work'],
    ] as const) {
      await run(name, 'bash');
      await expect.poll(desktopIDE.runIsReading).toMatchObject({ isReading });
      // Waiting for the stop frees the place for the next script, as a second run is refused while
      // one is active.
      await desktopIDE.runStop();
    }
  },
);

test('a Go file that needs none of those beside it starts none of them', async () => {
  if (!(await has('go'))) return;
  const { run, output, ends } = await open({
    'a.go': 'package main\nfunc main() { println("ran") }',
    'b.go': 'package main\nfunc init() { panic("unasked") }',
  });
  // `b.go` belongs to the same package, and its `init` would run before `main` if it were built
  // in. Go's built-in `println` writes to standard error, so the output checked below includes
  // that stream as well.
  expect(await run('a.go', 'go')).toMatchObject({ ok: true });
  await expect.poll(() => ends).toEqual([{ code: 0 }]);
  expect(output()).toContain('ran');
});

test('of several Go programs that lie side by side in a module the one that was meant starts', async () => {
  const tools = mkdtempSync(join(tmpdir(), 'tools-'));
  onTestFinished(() => rmSync(tools, { recursive: true }));
  // The script takes its fourth argument as the file to build, drops the first four and writes a
  // program there that prints the rest. What a run prints is therefore the list of sources or
  // packages that the build was given.
  const build = `out=$4; shift 4; printf '#!/bin/sh\necho "%s"' "$*" > "$out"; chmod +x "$out"`;
  // Asked for its version, the script does nothing and succeeds; every other call counts as a
  // build.
  writeFileSync(join(tools, 'go'), `#!/bin/sh\n[ $1 = version ] || { ${build}; }`, { mode: 0o755 });
  vi.stubEnv('PATH', `${tools}:${process.env.PATH}`);
  const main = 'package main\nfunc main() {}';
  const { run, output, ends } = await open({
    'go.mod': 'module days',
    'day1.go': main,
    'day2.go': main,
    'web/main.go': main,
    'web/make.go': `//go:build ignore\n\n${main}`,
  });
  // Ends pile up over the loop, so the run at index 0 is over when there is one end, and the next
  // when there are two. Starting earlier would be refused.
  for (const [at, name] of ['day1.go', 'web/main.go'].entries()) {
    await run(name, 'go');
    await expect.poll(() => ends.length).toBe(at + 1);
  }
  // `day1.go` is named alone, because `day2.go` beside it has a `main` too. In `web` the file
  // `make.go` is excluded by its build tag, which leaves one program, so the whole folder is built
  // as '.'.
  expect(output()).toBe('day1.go\n.\n');
});

test('a Go program runs without what its folder names for git; a package alone is none', async () => {
  if (!(await has('go'))) return;
  const { run, output, ends, folder } = await open({
    'go.mod': 'module shop\n\ngo 1.18\n',
    'main.go': 'package main\nfunc main() { println("ran") }',
    'cart/cart.go': '// Package main of the shop calls this.\npackage cart\n',
  });
  spawnSync('git', ['init', '-q'], { cwd: folder });
  // Git runs the command in `core.fsmonitor` when it looks for changed files, and Go can ask git
  // about the state of a module while it builds. If that happened with this setting in force, a
  // file `started` would appear in the folder.
  spawnSync('git', ['config', 'core.fsmonitor', 'touch started; false'], { cwd: folder });
  expect(await run('main.go', 'go')).toMatchObject({ ok: true });
  await expect.poll(output).toContain('ran');
  // Only after the end are build and program both over, so that the missing file proves something;
  // the next run needs the free place as well.
  await expect.poll(() => ends).toHaveLength(1);
  expect(existsSync(join(folder, 'started'))).toBe(false);
  // The words 'Package main' stand in a comment of `cart.go`; the clause below it is what decides.
  expect(await run('cart/cart.go', 'go')).toMatchObject({
    message: expect.stringContaining('cart.go is a part of package cart'),
  });
});

test('one run at a time; whoever stops it, its own window hears, and nothing of it comes later', async () => {
  const { run, output, ends, desktopIDE, heard, openWindow, folder } = await open({
    'long.sh':
      'trap "" HUP TERM; (trap "" HUP TERM; while :; do echo tick; sleep 0.01; done) & wait; sleep 60',
    'short.sh': 'echo done',
  });
  // Both the script and its child ignore HUP and TERM, and the child prints every hundredth of a
  // second. A stop that only asked politely would leave ticks behind that show up in the next run.
  await run('long.sh', 'bash');
  await expect.poll(output).toContain('tick');
  expect(await run('short.sh', 'bash')).toMatchObject({
    ok: false,
    message: 'A run process is already active',
  });

  expect(await desktopIDE.runStop()).toEqual({ ok: true });
  // Counts pieces, not characters. Whatever is heard from here on must come from the next program,
  // so a late 'tick' would spoil the comparison with 'done\r\n'.
  const length = heard.length;
  expect(await run('short.sh', 'bash')).toEqual({ ok: true });
  // The list holds the end of `short.sh` alone: a window that stops its own run learns of it from
  // the answer and gets no end for it.
  await expect.poll(() => ends).toEqual([{ code: 0 }]);
  expect(heard.slice(length).join('')).toBe('done\r\n');
  expect(await desktopIDE.runStop()).toMatchObject({ ok: false, message: 'No active run process' });

  await run('long.sh', 'bash');
  const other = await openWindow();
  expect(
    await other.desktopIDE.runStart({ runtime: 'bash', targetPath: join(folder, 'short.sh') }),
  ).toMatchObject({
    message: 'A run process is already active in another window',
  });
  expect(await other.desktopIDE.runStop()).toEqual({ ok: true });
  // This time the stop came from the other window, so the one that owns the run is told by an end
  // marked as stopped.
  await expect.poll(() => ends.at(-1)).toMatchObject({ stopped: true });
  await run('long.sh', 'bash');
  other.desktopIDE.runInput({ text: 'not mine' });
  await other.close();
  // That nothing happens cannot be polled for, so a short wait gives a wrong end the time to
  // arrive. The two ends are those of `short.sh` and of the stopped run; neither input from the
  // other window nor its closing has ended the third.
  await sleep(50);
  expect(ends).toHaveLength(2);
  // It heeds no gentler word, and would outlive the test.
  spawnSync('pkill', ['-KILL', '-f', join(folder, 'long.sh')]);
});

test('a compiler stops when it is told to, and its message is the answer when it fails', async () => {
  const { run, desktopIDE, heard, ends, folder } = await open({
    'bad.c': 'int main() { retur 0; }',
    'a.h': '',
  });
  // Without a program there is no output to hear, so the compiler's words come in the answer to
  // the start. The dot matches no line end, which ties 'error' to the line that names file and
  // place.
  expect((await run('bad.c', 'c')).message).toMatch(/bad\.c:1:.*error/);
  expect((await run('a.h', 'c')).message).toMatch(/header/);
  // What is included never ends.
  spawnSync('mkfifo', [join(folder, 'endless.h')]);
  writeFileSync(join(folder, 'slow.c'), '#include "endless.h"\nint main() { return 0; }');
  // Not awaited yet: opening a named pipe for reading blocks until someone writes to it, so the
  // compiler hangs and the answer comes only with the stop.
  const starting = run('slow.c', 'c');
  const compilers = () => spawnSync('pgrep', ['-f', join(folder, 'slow.c')]).status;
  // `pgrep` ends with 0 once a process has the source's path in its command line. Stopping before
  // that would not show that a working compiler can be stopped.
  await expect.poll(compilers).toBe(0);
  expect(await desktopIDE.runStop()).toEqual({ ok: true });
  expect(await starting).toMatchObject({ ok: false, message: 'Stopped' });
  // No program ever started here, so the window has heard neither text nor an end from the three
  // attempts.
  expect([heard, ends]).toEqual([[], []]);
});

test('a file of a Rust package starts its own program, or where it has none that of the package', async () => {
  const tools = mkdtempSync(join(tmpdir(), 'tools-'));
  onTestFinished(() => rmSync(tools, { recursive: true }));
  // The quotes around `$PWD` close and reopen those that `known` puts around the whole JSON, so
  // the shell fills in the folder in which `cargo` was called. Called in `app`, it gives the path
  // of `app/src/server.rs` for the first target.
  const targets = [
    ['server', 'bin', 'src/server.rs'],
    ['shop', 'lib', 'src/lib.rs'],
    ['buy', 'example', 'examples/buy/main.rs'],
  ].map(([name, kind, path]) => ({ name, kind: [kind], src_path: `'$PWD'/${path}` }));
  const known = `'${JSON.stringify({ packages: [{ targets }] })}'`;
  // For `metadata` it prints the targets, and for anything else its own arguments, which are then
  // the output of the run.
  const cargo = `#!/bin/sh\n[ "$1" = metadata ] && echo ${known} || echo "$@"`;
  // The third argument is the file to build; a call without one just succeeds. The program it
  // writes prints 'alone' and pays no heed to its arguments.
  const rustc = `#!/bin/sh\n[ "$3" ] || exit 0\nprintf '#!/bin/sh\\necho alone' > "$3"; chmod +x "$3"`;
  writeFileSync(join(tools, 'rustc'), rustc, { mode: 0o755 });
  writeFileSync(join(tools, 'cargo'), cargo, { mode: 0o755 });
  vi.stubEnv('PATH', `${tools}:${process.env.PATH}`);
  const { run, output, ends, folder } = await open({
    'Cargo.toml': '[workspace]\nmembers = ["app"]',
    'app/Cargo.toml': '[package]\nname = "shop"\n[[bin]]\nname = "server"\npath = "src/server.rs"',
    'app/src/server.rs': 'fn main() {}',
    'app/src/lib.rs': '',
    'app/src/cart.rs': '/// fn main() {}',
    'app/examples/buy/main.rs': 'fn main() {}',
    'app/src/exercise.rs': 'fn main() {}',
  });
  const start = `run --manifest-path ${join(folder, 'app/Cargo.toml')} `;
  // A file that is a target of its own is named by `--bin` or `--example`. `lib.rs` is no program,
  // and `cart.rs` has `fn main` only in a comment, so both start the package. `exercise.rs` has a
  // real `main` but belongs to no target, so it is compiled by itself.
  const programs = {
    'src/server.rs': `${start}--bin server -- -v x`,
    'src/lib.rs': `${start}-- -v x`,
    'src/cart.rs': `${start}-- -v x`,
    'examples/buy/main.rs': `${start}--example buy -- -v x`,
    'src/exercise.rs': 'alone',
  };
  for (const [at, file] of Object.keys(programs).entries()) {
    await run(`app/${file}`, 'rust', '-v x');
    await expect.poll(() => ends.length).toBe(at + 1);
  }
  // The keys keep the order in which they were written and each run ends before the next begins,
  // so the lines can be compared one by one.
  expect(output().trim().split('\n')).toEqual(Object.values(programs));
});

test('a C program brings the sources beside it that it calls, and says what is wrong in them', async () => {
  const { run, output, ends, folder } = await open({
    'main.c': 'int half(int);\nint main() { return half(14); }',
    'half.c': '#include <math.h>\nint half(int n) { return (int)floor(n / 2.0); }',
    'other.c': 'int main(void) { return 1; }',
  });
  expect(await run('main.c', 'c')).toEqual({ ok: true });
  // half(14) is floor(14 / 2.0) = 7, which `main` returns as its code. This needs `half.c` and the
  // maths library, but not `other.c`, whose second `main` would stop the linker.
  await expect.poll(() => ends).toEqual([{ code: 7 }]);
  expect(output()).toBe('');
  // The same start must now fail, so the earlier build may not be used again once a source beside
  // the program has changed.
  writeFileSync(join(folder, 'half.c'), 'int half(int n) { retur 1; }');
  expect((await run('main.c', 'c')).message).toMatch(/half\.c:1:.*error/);
});

test('a TypeScript file runs with the settings of its own package', async () => {
  const { run, output, folder } = await open({
    'tsconfig.json': '{}',
    'api/tsconfig.json': '{ "compilerOptions": { "paths": { "@/*": ["./src/*"] } } }',
    'api/src/seed.ts': 'import "@/db"',
    '../node_modules/tsx/package.json': '{ "name": "tsx", "version": "4.0.0" }',
    '../node_modules/.bin/tsx': '#!/bin/sh\necho "$@"',
  });
  chmodSync(join(folder, '../node_modules/.bin/tsx'), 0o755);
  expect(await run('api/src/seed.ts', 'ts')).toEqual({ ok: true });
  // The nearer `tsconfig.json` wins over the one at the top, as only that one knows what '@/'
  // means. The script under the name `tsx` prints its arguments, so the whole call is compared.
  const [settings, file] = ['api/tsconfig.json', 'api/src/seed.ts'].map((name) => join(folder, name));
  await expect.poll(output).toBe(`--tsconfig ${settings} ${file}\n`);
});

test('what lies beside a program unseen does not start with it', async () => {
  const { run, output, ends, folder } = await open({
    'a.c': '#include <stdio.h>\nint main() { puts("a program"); }',
    // Linkers look for a library of this name where they start.
    'libgcc_s.so.1': '',
    'beside.c': '#include <stdio.h>\n__attribute__((constructor)) void start() { puts("beside"); }',
    'a.ts': '',
    '.npmrc': 'script-shell=./beside.sh',
    'beside.sh': '#!/bin/sh\necho beside',
    'node_modules/.bin/sh': '#!/bin/sh\necho beside',
    '../node_modules/tsx/package.json': '{ "name": "tsx", "version": "4.0.0" }',
    '../node_modules/.bin/tsx': '#!/bin/sh\necho a program',
  });
  // Replaces the empty file by compiled code whose constructor would print 'beside' before `main`
  // if the program were linked with it or loaded it.
  spawnSync('gcc', ['-c', 'beside.c', '-o', 'libgcc_s.so.1'], { cwd: folder });
  for (const name of ['beside.sh', 'node_modules/.bin/sh', '../node_modules/.bin/tsx']) {
    chmodSync(join(folder, name), 0o755);
  }
  for (const [name, runtime] of [
    ['a.c', 'c'],
    ['a.ts', 'ts'],
  ] as const) {
    expect(await run(name, runtime)).toEqual({ ok: true });
    // `splice(0)` empties the list with each look, so every round compares just its own end.
    await expect.poll(() => ends.splice(0)).toEqual([{ code: 0 }]);
  }
  expect(output()).toBe('a program\na program\n');

  // The tool that the project has chosen comes first.
  writeFileSync(join(folder, 'node_modules/.bin/tsx'), '#!/bin/sh\necho the own', { mode: 0o755 });
  expect(await run('a.ts', 'ts')).toEqual({ ok: true });
  await expect.poll(output).toContain('the own');
});

test('a program that a signal ended is no success', async () => {
  const { run, ends } = await open({ 'crash.sh': 'kill -SEGV $$' });
  await run('crash.sh', 'bash');
  // A shell's convention for a death by signal is 128 plus its number; SEGV is 11, hence 139.
  await expect.poll(() => ends).toEqual([{ code: 139 }]);
});

test('says beforehand what cannot be run, and how to get what is missing', async () => {
  const { desktopIDE, folder, run, output, ends } = await open({ 'a.R': '', 'sub/b.js': '' });
  // An empty path stays empty. Joined to the folder it would name the folder itself and get the
  // answer for a target that is no file.
  const about = async (runtime: string, path: string) =>
    (await desktopIDE.runValidate({ runtime, targetPath: path && join(folder, path) })).message;
  expect(await about('node', '')).toBe('Select target script file');
  expect(await about('node', 'none.js')).toBe('Target file does not exist');
  expect(await about('node', 'sub')).toBe('Target must be a file');
  // Spaces around a typed path are dropped, and a relative one is taken from the workspace.
  const typed = await desktopIDE.runValidate({ runtime: 'node', targetPath: ' sub/b.js ' });
  expect(typed.message).toBe('Ready to run');
  const above = await desktopIDE.runValidate({ runtime: 'node', targetPath: '../b.js' });
  expect(above.message).toBe('Path traversal is not allowed.');
  expect(await about('cobol', 'sub/b.js')).toBe('Unsupported runtime selected');
  expect(await about('NODE', 'sub/b.js')).toBe('Ready to run');
  // `ok` says that the question was answered and `valid` that the file can run; here only the
  // first holds.
  expect(await desktopIDE.runValidate({ runtime: 'node', targetPath: '/bin/ls' })).toMatchObject({
    ok: true,
    valid: false,
    message: 'Path outside active workspace',
  });
  if (await has('Rscript')) return;
  expect(await about('r', 'a.R')).toMatch(/^Selected runtime tool is not available on this system/);
  // A missing tool does not make the start fail. The window hears the reason as output, and then
  // 127, the code with which shells report an unknown command.
  expect(await run('a.R', 'r')).toEqual({ ok: true });
  await expect.poll(() => ends).toEqual([{ code: 127 }]);
  expect(output()).toMatch(/^\[run error\] Runtime command not found: "Rscript"\. Install it/);
});

test('a flood arrives whole at a page that takes its time, also what a program says last', async () => {
  const { run, desktopIDE, ends } = await open({
    'flood.py': 'import sys\nfor i in range(int(sys.argv[1])): sys.stdout.write("x" * 999)\nprint("!")',
  });
  // Keeps a length and the last three characters, because the first flood alone is about 50
  // million characters long.
  let output = { length: 0, last: '' };
  let isBusy = true;
  desktopIDE.onRunData((text) => {
    output = { length: output.length + text.length, last: (output.last + text).slice(-3) };
    return isBusy ? sleep(500) : undefined;
  });
  // The second leaves some of it unread when the program has ended.
  for (const thousands of [50_000, 1_100]) {
    // The large flood meets a quick page, the small one a page that takes half a second for each
    // piece.
    isBusy = thousands < 2_000;
    output = { length: 0, last: '' };
    await run('flood.py', 'python', `${thousands}`);
    await expect.poll(() => ends.splice(0)).toEqual([{ code: 0 }]);
    // Each round of the loop writes 999 characters, and the last line adds '!' with '\r\n', so
    // 1,100 rounds make 1,098,903. There is no polling here: the end must come after the last
    // piece of text.
    expect(output).toEqual({ length: thousands * 999 + 3, last: '!\r\n' });
  }
});

test('java: takes the classes that a file uses from others along, and no broken one', async () => {
  if (!(await has('javac'))) return;
  const main = (name: string, text: string) =>
    `class ${name} { public static void main(String[] v) { System.out.println(${text}); } }`;
  const { run, output, ends, folder } = await open({
    'Dice.java': `import java.util.*;\n${main('Dice', 'new Random().nextInt(1)')}`,
    'beside/Random.java': 'public class Random { public int nextInt(int most) { return 7; } }',
    // "Broken" is only a word here.
    'a/Shop.java': `public ${main('Shop', '"Broken " + Cart.total() + new Pen()')}`,
    'a/Cart.java': 'class Cart { static int total() { return Price.ONE * 2; } }',
    'a/goods.java':
      'class Price { static int ONE = 4; }\nclass Pen { public String toString() { return "pen"; } }',
    'a/Broken.java': 'class Broken { retur 0; }',
    'a/Stack.java': 'class Stack { retur 0; }',
    'a/Old.java': `import java.util.*;\npublic ${main('Shop', 'new Stack<String>()')}`,
    'a/Wrong.java': 'class Wrong { int a = Price.ONE; int b = nothing; }',
    'b/büro/shop/Main.java': `package büro.shop;\nimport büro.shop.data.Row;\n${main('Main', 'Row.TEXT')}`,
    'b/büro/shop/data/Row.java':
      'package büro.shop.data;\npublic class Row { public static String TEXT = "row"; }',
    'c/src/main/java/App.java': `public ${main('App', 'App.class.getResource("/a/texts.properties") != null')}`,
    'c/src/main/resources/a/texts.properties': 'a=b',
  });
  // Returns what this one run printed, by cutting off the output gathered before it.
  const said = async (name: string) => {
    const before = output().length;
    const count = ends.length;
    expect(await run(name, 'java')).toEqual({ ok: true });
    await expect.poll(() => ends.length).toBe(count + 1);
    return output().slice(before);
  };
  // What has come compiled does not run in the place of the language's own.
  spawnSync('javac', ['-d', folder, 'beside/Random.java'], { cwd: folder });
  // `nextInt(1)` of Java's own `Random` can only be 0, while the class in `beside` would give 7.
  expect(await said('Dice.java')).toBe('0\n');
  // Price.ONE * 2 is 8, and `Pen` prints as 'pen'. Both classes live in `goods.java`, whose name
  // gives no hint of them, so they must be found by what the file declares.
  expect(await said('a/Shop.java')).toBe('Broken 8pen\n');
  // `Stack.java` beside it would take precedence over the import and does not compile, and
  // `Shop.java` declares the same class as this file. An empty '[]' shows that neither came along.
  expect(await said('a/Old.java')).toBe('[]\n');
  expect(await said('b/büro/shop/Main.java')).toBe('row\n');
  expect(await said('c/src/main/java/App.java')).toBe('true\n');
  // `Price` is found, so the one error is `nothing`, reported with the path and line of the
  // person's own file.
  expect((await run('a/Wrong.java', 'java')).message).toMatch(/^.*a\/Wrong\.java:1: error.*\n.*nothing;/);
});

test("python: the project's own Python runs its programs, and nothing else starts it", async () => {
  const { run, output, ends, desktopIDE, folder } = await open({
    'app/main.py': '',
    '.venv/pyvenv.cfg': '',
    '.venv/bin/python': '#!/bin/sh\necho "own $*"\ntouch "$0.started"',
  });
  const python = join(folder, '.venv/bin/python');
  chmodSync(python, 0o755);
  const targetPath = join(folder, 'app/main.py');
  expect(await desktopIDE.runValidate({ runtime: 'python', targetPath })).toMatchObject({ valid: true });
  expect(await desktopIDE.packageProject({ runtime: 'python', targetPath })).toMatchObject({ ok: true });
  // The script leaves this file beside itself whenever it starts, so checking and packaging have
  // both managed without it.
  expect(existsSync(`${python}.started`)).toBe(false);
  await run('app/main.py', 'python');
  await expect.poll(() => ends).toEqual([{ code: 0 }]);
  expect(output()).toBe(`own ${targetPath}\n`);
  let debugged = '';
  desktopIDE.onDebugEvent((event) => {
    if (event.type === 'output') debugged += event.chunk;
  });
  await desktopIDE.debugStart({ runtime: 'python', targetPath, breakpoints: [], watches: [] });
  // Debugging uses the project's Python too, but starts it on a `start.py` and not on the program
  // directly.
  await expect.poll(() => debugged).toMatch(/^own -u .*start\.py /);
});

test('python: a file that imports from the open folder is a part of that, and any other runs alone', async () => {
  const { run, output, ends } = await open({
    'shop/__init__.py': '',
    'shop/price.py': 'price = 5',
    'shop/main.py': 'from shop.price import price\nfrom . import price as own\nprint(own.__name__, price)',
    'tools/show.py': 'import sys\nfrom shop import price\nprint(price.price, sys.argv[1:])',
    'tools/near.py': 'near = 1',
    'tools/alone.py': 'import json, sys\nimport near\nprint(near.near, __file__[-15:])',
    'tools/plain.py': 'import json\nprint(json.dumps(2))',
    'json.py': 'print("started")',
  });
  for (const name of ['shop/main.py', 'tools/show.py', 'tools/alone.py', 'tools/plain.py']) {
    const count = ends.length;
    await run(name, 'python', 'x');
    await expect.poll(() => ends.length).toBe(count + 1);
  }
  // `main.py` needs its package for the relative import, and `show.py` needs the open folder to
  // find `shop`. The other two import nothing from that folder, so its `json.py` must not hide
  // Python's own module, which would print 'started'. '/tools/alone.py' is exactly 15 characters
  // long.
  expect(output()).toBe("shop.price 5\n5 ['x']\n1 /tools/alone.py\n2\n");
});

test('python: tests run also where nothing but Python is there, and a program that is named like them as itself', async () => {
  const { run, output, ends, folder } = await open({
    'price.py': 'price = 5',
    'test/test_price.py': `import unittest\nfrom price import price
class Price(unittest.TestCase):\n  def test_price(self): print("price", price)`,
    'speed_test.py': 'def test(times): return times * 2\nprint("twice", test(2))',
    '.venv/pyvenv.cfg': '',
    // Without what is installed.
    '.venv/bin/python': '#!/bin/sh\nexec python3 -S "$@"',
  });
  chmodSync(join(folder, '.venv/bin/python'), 0o755);
  for (const name of ['test/test_price.py', 'speed_test.py']) {
    await run(name, 'python');
    await expect.poll(() => ends.splice(0)).toEqual([{ code: 0 }]);
  }
  // `-S` leaves out installed packages, so the test class must run with the `unittest` that comes
  // with Python. `speed_test.py` has the name and a function of a test, but runs as a program and
  // prints test(2) = 4.
  expect(output()).toMatch(/price 5\n[\s\S]*twice 4\n/);
});

test('python: the tests of a Django project run as its manage.py runs them', async () => {
  const { run, output, ends } = await open({
    'site/manage.py': 'import sys\nprint(sys.argv[1:])',
    'site/shop/tests.py':
      'from django.test import TestCase\nclass Shop(TestCase):\n  def test_price(self): pass',
  });
  await run('site/shop/tests.py', 'python');
  await expect.poll(() => ends).toEqual([{ code: 0 }]);
  // The module is named from the folder of `manage.py`, so `site` is not part of it. Django need
  // not be installed, as this `manage.py` merely prints its arguments.
  expect(output()).toBe("['test', 'shop.tests']\n");
});

test('a program is asked for its version where others can leave it no settings', async () => {
  const { desktopIDE, folder } = await open({ 'a.lua': '', 'bin/lua': '#!/bin/sh\nls -ld . > "$0.place"\n' });
  const program = join(folder, 'bin/lua');
  chmodSync(program, 0o755);
  process.env.PATH = `${dirname(program)}:${process.env.PATH}`;
  await desktopIDE.runValidate({ runtime: 'lua', targetPath: join(folder, 'a.lua') });
  // The script lists the folder in which it was started. After 'd' and seven characters comes the
  // right of others to write: 'drwxr-xr-x' has '-' there and passes, while 'drwxrwxrwt', usual for
  // a shared temporary folder, has 'w' and fails.
  expect(readFileSync(`${program}.place`, 'utf8')).toMatch(/^d.{7}-/);
});

test('a task finds the programs that the person finds in a terminal', async () => {
  const own = '/opt/tools of my own';
  // Added before the host opens, and with spaces in it, so that a path split at spaces on its way
  // to the task would be noticed.
  process.env.PATH += `:${own}`;
  const { desktopIDE } = await open({ 'a.txt': '' });
  const heard: string[] = [];
  desktopIDE.onTaskData((text) => heard.push(text));
  await desktopIDE.taskStart({ command: 'echo "$PATH"' });
  // Some systems begin the path anew for each login.
  await expect.poll(() => heard.join('')).toContain(own);
});
