/*
 * Drives real debuggers through the API of a window, from the start of a session to its exit, with
 * small programs that `open` lays into a folder for the test. The events of all sessions of a test
 * gather in one list. `next` walks along that list from stop to stop, so a stop that no `next` has
 * taken is what the following `next` returns. `short` turns a stop into strings that can be
 * compared, with paths relative to the folder. Tests that need Go, Ruby, PHP or Flask are skipped
 * where these do not start.
 */
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { packDemos } from '../../../../scripts/pack-demos.js';
import { openHost } from '../../../../test/in-process.ts';
import type { Breakpoint, DebugAction, DebugEvent, DebugStart, Stop } from '../channels.ts';

// Vitest would wait for a promise returned here and would call a returned function as clean-up.
// `void` gives it neither, so the tests begin as soon as the call returns.
beforeAll(() => void packDemos());

/**
 * Opens a host and a window on a new folder with these files, and returns what a test needs to run
 * sessions there. Sessions of one test share the window, its events and its output.
 */
async function open(files: Record<string, string>) {
  // The folder's name has a space and a letter outside ASCII. `short` cuts off exactly this path,
  // so one that came back from a debugger in another form would show in the expected stacks.
  const named = Object.entries(files).map(([name, text]) => [`my wörk/${name}`, text]);
  const host = await openHost({ files: Object.fromEntries(named) });
  const folder = join(host.home.folder, 'my wörk');
  const { desktopIDE } = await host.openWindow(async () => ({}));
  await desktopIDE.openWorkspace({ folderPath: folder });
  const events: DebugEvent[] = [];
  // Listening begins before a session can start, so the first stop is in the list even if it comes
  // before the test asks for it.
  desktopIDE.onDebugEvent((event) => void events.push(event));
  // How many events `next` has passed. They stay in the list, since `output` reads it from the
  // beginning.
  let seen = 0;
  // The line is handed on as it is, also where it has no code or the file does not exist; several
  // tests rely on that.
  const at = (name: string, line: number): Breakpoint => ({ filePath: join(folder, name), line });
  return {
    desktopIDE,
    at,
    // `more` comes last, so a test can also replace `targetPath`, as the one that starts a
    // relative path does.
    start: (runtime: string, name: string, more: Partial<DebugStart> = {}) =>
      desktopIDE.debugStart({
        runtime,
        targetPath: join(folder, name),
        breakpoints: [],
        watches: [],
        ...more,
      }),
    /** The next stop or the end, in short. */
    async next(action?: DebugAction) {
      // The answer to the command is awaited first. A stop that arrives meanwhile is not lost,
      // because the search below starts at `seen` and not at the end of the list.
      if (action) await desktopIDE.debugCommand({ action });
      const isIt = ({ type }: DebugEvent) => type === 'paused' || type === 'exit';
      await expect.poll(() => events.slice(seen).some(isIt)).toBe(true);
      // The index counts from `seen`, and the 1 steps past the event that was found. With `seen`
      // at 2 and then output, running and paused, the index is 2, `seen` becomes 5 and the stop is
      // `events[4]`.
      seen += events.slice(seen).findIndex(isIt) + 1;
      const event = events[seen - 1]!;
      // An end is returned as the event itself, a stop without a `type`. Loops in the tests tell
      // the two apart by `'type' in`.
      return event.type === 'paused' ? short(event.stop, folder) : event;
    },
    // Text of earlier sessions of the same test is still in here, so a text awaited after a second
    // start should be one that the first has not written.
    output: () => events.map((event) => (event.type === 'output' ? event.chunk : '')).join(''),
  };
}

/**
 * `callers` leaves out the innermost frame, whose variables have their own list, and holds
 * undefined for a caller of which the debugger tells nothing. A frame with an empty path reads
 * like `name :12`.
 */
const short = ({ frames, variables, watches, hasFailed }: Stop, folder: string) => ({
  hasFailed,
  stack: frames.map(({ name, path, line }) => `${name} ${path.replace(`${folder}/`, '')}:${line}`),
  callers: frames.slice(1).map((frame) => frame.variables?.map(({ name, value }) => `${name}=${value}`)),
  variables: variables.map(({ name, value }) => `${name}=${value}`),
  watches: watches.map(({ name, value }) => `${name}=${value}`),
});

/** Where a debugger is not installed there is nothing to talk to. */
const needs = (skip: (condition: boolean, note: string) => void, program: string, ...args: string[]) =>
  skip(spawnSync(program, args).status !== 0, `"${[program, ...args].join(' ')}" fails: not installed`);

const SHOP = {
  node: {
    'main.js': `const { total } = require('./lib/cart.js');
function run(name) {
  const sum = total([{ price: 5 }, { price: 7 }]);
  console.log('sum', name, sum);
}
run(process.argv[2]);`,
    'lib/cart.js': `exports.total = (lines) => {
  let cents = 0;
  for (const line of lines) {
    // one by one
    cents += line.price;
  }
  return cents;
};`,
  },
  python: {
    'main.py': `from lib.cart import total
def run(name):
    sum = total([5, 7])
    print('sum', name, sum)
import sys
run(sys.argv[1])
done = True`,
    'lib/cart.py': `def total(lines):
    cents = 0
    for line in lines:
        # one by one
        cents += line
    return cents`,
  },
};

test.each([
  {
    runtime: 'node',
    main: 'main.js',
    cart: 'lib/cart.js',
    stack: ['exports.total lib/cart.js:5', 'run main.js:3', '(anonymous) main.js:6'],
    first: ['lines=[ { price: 5 }, { price: 7 } ]', 'cents=0', 'line={ price: 5 }'],
    left: '(anonymous) main.js:6',
    wrong: 'ReferenceError: nothing is not defined',
    end: null,
  },
  {
    runtime: 'python',
    main: 'main.py',
    cart: 'lib/cart.py',
    stack: ['total lib/cart.py:5', 'run main.py:3', '<module> main.py:6'],
    first: ['lines=[5, 7]', 'cents=0', 'line=5'],
    left: '<module> main.py:7',
    wrong: "NameError: name 'nothing' is not defined",
    end: 0,
  },
] as const)('$runtime: stops in another file, tells what is there, steps and ends', async (language) => {
  const { runtime, main, cart, stack, first, left, wrong, end } = language;
  const { start, next, at, desktopIDE, output } = await open(SHOP[runtime]);
  // A line without code stands for the next one that has some.
  const breakpoints = [at(cart, 4)];
  // In pdb `;;` separates two commands, also within quotes. The third watch would be torn apart if
  // it went there as it is, and could upset the answers to the two before it.
  const watches = ['cents + 1', 'nothing', '"a;;b"'];
  // The blanks before and between the arguments must not become arguments of their own: the
  // program prints its first one, and `sum Ada 12` is expected at the end.
  expect(await start(runtime, main, { args: ' Ada  x', breakpoints, watches })).toMatchObject({ ok: true });
  // A second start is refused while the first session lives, and the stops below show that the
  // first goes on undisturbed.
  expect(await start(runtime, main)).toMatchObject({ message: 'A debug session is already active' });
  expect(await next()).toMatchObject({ stack: [expect.stringContaining(`${main}:1`)] });

  const stop = await next('cont');
  expect(stop).toMatchObject({ stack });
  // Compared as sets, because the order in which the variables come does not matter here.
  expect(new Set((stop as { variables: string[] }).variables)).toEqual(new Set(first));
  expect((stop as { watches: string[] }).watches.slice(0, 2)).toEqual(['cents + 1=1', `nothing=${wrong}`]);

  expect(await next('over')).toMatchObject({
    stack: [expect.stringContaining(`${cart}:3`), ...stack.slice(1)],
  });
  // The second round: 5 has been added, 7 has not.
  expect(await next('cont')).toMatchObject({ variables: expect.arrayContaining(['cents=5']) });
  // This is sent without an answer. A paused session tells the new values with another stop, which
  // the bare `next` takes up; left in the list, it would be mistaken for the result of the step
  // after it. With the breakpoint gone, `out` can also run to the end of the loop.
  desktopIDE.debugFollow({ breakpoints: [], watches: ['cents'] });
  expect(await next()).toMatchObject({ watches: ['cents=5'] });
  // The line is left open, since a debugger may stand on the call again or already behind it.
  expect(await next('out')).toMatchObject({ stack: [expect.stringContaining(`run ${main}:`), stack[2]] });
  expect(await next('out')).toMatchObject({ stack: [left] });
  expect(await next('cont')).toEqual({ type: 'exit', code: end });
  expect(output()).toContain('sum Ada 12');
  // The commands and helpers by which the host questions the debugger must not show among the
  // output of the program.
  expect(output()).not.toMatch(/__KUV_VAR__|exec\(|restarted|disconnect/);
  // A session that came to its end by itself has to make room for the next one, without a stop in
  // between.
  expect(await start(runtime, main)).toMatchObject({ ok: true });
  expect(await desktopIDE.debugStop()).toMatchObject({ ok: true });
  // Stopping twice is answered with a message and does not throw.
  expect(await desktopIDE.debugStop()).toMatchObject({ message: 'No active debug session' });
});

test('node: shows the variables of blocks, functions and modules, also what is undefined', async () => {
  const { start, next, at } = await open({
    'a.mjs': `import { log } from './b.mjs';
let price;
for (const one of [1, 2]) {
  const double = one * 2;
  log(price, double);
}
let later = 3;`,
    'b.mjs': 'export function log(...values) {\n  return values.length;\n}',
  });
  await start('node', 'a.mjs', {
    breakpoints: [at('a.mjs', 4), at('b.mjs', 2)],
  });
  await next();
  expect(await next('into')).toMatchObject({ stack: ['(anonymous) b.mjs:3'] });
  // Sorting makes the lists below independent of the order in which scopes are told; the imported
  // `log` is left out.
  const variables = async (action: DebugAction) =>
    ((await next(action)) as { variables: string[] }).variables
      .filter((variable) => !variable.startsWith('log='))
      .toSorted();
  // `later` is known before its line is reached, and `price` is declared without a value. Both
  // have to be listed as undefined and not be dropped.
  const outside = ['later=undefined', 'one=1', 'price=undefined'];
  expect(await variables('cont')).toEqual(['double=undefined', ...outside]);
  expect(await variables('over')).toEqual(['double=2', ...outside]);
  // `price` was handed over without a value and `double` as 2, so the rest parameter holds both,
  // the undefined one included.
  expect(await variables('cont')).toEqual(['values=[ undefined, 2 ]']);
  expect(await variables('out')).toEqual(expect.arrayContaining(['price=undefined']));
});

test('node: a step into the language itself comes out again, unseen', async () => {
  const { start, next, output } = await open({
    'a.js': "console.log('one');\nconsole.log('two');",
    'b.js': "function read(name) {\n  return require('fs').readFileSync(name);\n}\nread('none');",
  });
  await start('node', 'a.js');
  await next();
  // Steps until the session ends. The loop has no bound of its own: steps that went astray within
  // `console.log` would run into the time limit of the test.
  while (!('type' in (await next('into'))));
  expect(output()).toContain('two');
  expect(output()).not.toContain('node:');
  // But what fails there shows where the person's code asked for it.
  await start('node', 'b.js');
  await next();
  // `readFileSync` throws within Node itself. The frames above `read` are left out, and the
  // variables are those of `read`, the first function of the program.
  expect(await next('cont')).toMatchObject({
    stack: ['read b.js:2', '(anonymous) b.js:4'],
    variables: ["name='none'"],
  });
});

test('node: Pause stops a program where it is, also while it only waits', async () => {
  // `turns++` gives 0 in the first round alone, so the busy loop writes one line and then just
  // turns until the clock passes a million milliseconds. The name and `runs` are separate
  // arguments, so the joined text awaited below does not occur in the source.
  const { start, next, output, desktopIDE } = await open({
    'busy.js':
      "const { performance } = require('perf_hooks');\nfor (let turns = 0; performance.now() < 1e6; ) turns++ || console.log('busy.js', 'runs');",
    'idle.js': "setInterval(() => {}, 20);\nsetTimeout(() => console.log('idle.js', 'runs'));",
  });
  for (const [name, expected] of [
    ['busy.js', expect.stringMatching(/ busy\.js:2$/)],
    ['idle.js', expect.stringMatching(/^\w+ :\d+$/)],
  ] as const) {
    await start('node', name);
    await next();
    // Sent as a bare command, because `next` would wait for a stop that does not come.
    await desktopIDE.debugCommand({ action: 'cont' });
    // The program must really be running before Pause is pressed, or the pause might meet it
    // before its own code has begun.
    await expect.poll(output).toContain(`${name} runs`);
    expect(await next('pause')).toMatchObject({ stack: expect.arrayContaining([expected]) });
    // Neither program ends within the test, and the next start would be refused while this session
    // lives.
    await desktopIDE.debugStop();
  }
});

test('a breakpoint that is set while the program runs holds at once, or from its next stop', async () => {
  const { start, next, at, desktopIDE, output } = await open({
    'a.js': `let turns = 0;
setInterval(() => {
  turns++;
}, 5);`,
    'a.py': `def turn(name):
    return name
turn(input('Name? '))
turn('Ada')`,
  });
  await start('node', 'a.js');
  await next();
  await desktopIDE.debugCommand({ action: 'cont' });
  // Time for many turns of the 5 ms timer without a breakpoint, so the stop that follows is due to
  // the one set afterwards.
  await new Promise((resolve) => setTimeout(resolve, 200));
  desktopIDE.debugFollow({ breakpoints: [at('a.js', 3)], watches: [] });
  expect(await next()).toMatchObject({ stack: [expect.stringMatching(/ a\.js:3$/)] });
  await desktopIDE.debugStop();

  await start('python', 'a.py', { breakpoints: [at('a.py', 4)] });
  await next();
  await desktopIDE.debugCommand({ action: 'cont' });
  await expect.poll(output).toContain('Name? ');
  desktopIDE.debugFollow({ breakpoints: [at('a.py', 2), at('a.py', 4)], watches: [] });
  await expect.poll(output).toContain('takes breakpoints when the program stops next');
  desktopIDE.debugInput({ line: 'Bo' });
  expect(await next()).toMatchObject({ stack: ['<module> a.py:4'] });
  expect(await next('cont')).toMatchObject({ stack: ['turn a.py:2', '<module> a.py:4'] });
});

test('node: stops where it fails, and says so of a file that cannot even begin', async () => {
  const { start, next, output } = await open({
    'a.js': `const half = (one) => {
  throw new Error('no ' + one);
};
half(1);`,
    'b.js': 'const = 3;',
  });
  await start('node', 'a.js');
  await next();
  // No breakpoint is set: the uncaught error alone holds the program, at the place where it was
  // thrown and with `one` still at hand.
  expect(await next('cont')).toMatchObject({
    stack: ['half a.js:2', '(anonymous) a.js:4'],
    variables: ['one=1'],
    hasFailed: true,
  });
  expect(output()).toContain('Uncaught Error: no 1');
  expect(await next('cont')).toMatchObject({ type: 'exit' });
  await start('node', 'b.js');
  // The file does not parse, so there is no first line to wait at, and the end is the first event
  // that `next` finds.
  expect(await next()).toMatchObject({ type: 'exit' });
  expect(output()).toContain('It ended before its first line');
});

test('node: the program reads what is typed, and goes on to its breakpoint', async () => {
  const { start, next, at, desktopIDE, output } = await open({
    'a.js': `process.stdin.once('data', (text) => {
  const name = String(text).trim();
  console.log('Hello', name);
  process.exit();
});
process.stdout.write('Shop\\n\\nYour name? ');`,
  });
  // `targetPath` replaces the absolute path with a relative one, which has to be found in the open
  // folder.
  await start('node', 'a.js', { breakpoints: [at('a.js', 3)], targetPath: 'a.js' });
  await next();
  await desktopIDE.debugCommand({ action: 'cont' });
  await expect.poll(output).toContain('Your name?');
  // The program is running, so the line goes to its standard input. The quotes and the `ë` must
  // arrive unchanged, as `name` shows at the breakpoint.
  desktopIDE.debugInput({ line: 'Zoë "Z"' });
  expect(await next()).toMatchObject({ variables: expect.arrayContaining([`name='Zoë "Z"'`]) });
  // The program is paused now, so the same channel feeds the debugger. `Zoë "Z"` has 7 characters,
  // which makes 70.
  desktopIDE.debugInput({ line: 'name.length * 10' });
  // A line typed to the debugger brings another stop, since it may have changed values. It has to
  // be taken before the session goes on.
  await next();
  expect(output()).toMatch(/^70$/m);
  await desktopIDE.debugCommand({ action: 'cont' });
  await expect.poll(output).toContain('Hello Zoë "Z"');
  expect(output()).toContain('< Shop\n< \n< Your name? ');
  // Node's debugger marks the program's lines with `< `. The one empty line allowed is that which
  // the program itself wrote before its question.
  expect(output()).not.toMatch(/^< $(?!\n< Your)/m);
});

test('keys pressed in quick succession are as many steps', async () => {
  const { start, next, desktopIDE } = await open({ 'a.py': 'a = 1\nb = 2\nc = 3\nd = 4\ne = 5\n' });
  await start('python', 'a.py');
  await next();
  for (let pressed = 0; pressed < 3; pressed++) void desktopIDE.debugCommand({ action: 'over' });
  for (const line of [2, 3, 4]) expect(await next()).toMatchObject({ stack: [`<module> a.py:${line}`] });
});

test('python: the program reads what is typed; what it fails with can be looked at where it happened', async () => {
  const { start, next, desktopIDE, output } = await open({
    'a.py': `def half(text):
    value = int(text)
    return 1 / value
import json
print(json.dumps({ 'half': half(input('Value? ')) }))`,
    'b.py': `from dataclasses import dataclass
@dataclass
class Point:
    x: int
print(Point(1))`,
    'c.py': 'import d',
    'd.py': 'none = 0\n1 / none',
  });
  await start('python', 'a.py');
  await next();
  await desktopIDE.debugCommand({ action: 'cont' });
  await expect.poll(output).toContain('Value? ');
  const isReading = async () => (await desktopIDE.debugIsReading()).isReading;
  // On Linux the host can tell that the program waits for a line. Elsewhere the expected answer is
  // false, though the program waits there as well.
  await expect.poll(isReading).toBe(process.platform === 'linux');
  // A step is no answer.
  await desktopIDE.debugCommand({ action: 'over' });
  desktopIDE.debugInput({ line: '0' });
  expect(await next()).toMatchObject({
    stack: ['half a.py:3', '<module> a.py:5'],
    hasFailed: true,
    variables: ["text='0'", 'value=0'],
    watches: [],
  });
  expect(output()).toContain('ZeroDivisionError');
  // Now the debugger waits at its prompt and not the program, so this must not count as reading.
  expect(await isReading()).toBe(false);
  // At its prompt the debugger takes lines of one's own.
  desktopIDE.debugInput({ line: 'value + 41' });
  await next();
  expect(output()).toContain('41');
  // Python ends with code 1 after an uncaught exception, and the session passes that on.
  expect(await next('cont')).toEqual({ type: 'exit', code: 1 });
  // Also in a file that is still being imported.
  await start('python', 'c.py');
  await next();
  // Between the two files lie the frames of Python's own import machinery; they are not to appear
  // in the stack.
  expect(await next('cont')).toMatchObject({
    stack: ['<module> d.py:2', '<module> c.py:1'],
    hasFailed: true,
  });
  expect(await next('cont')).toEqual({ type: 'exit', code: 1 });
  // A library that runs the person's code does not let a step run away.
  await start('python', 'b.py');
  for (const line of [1, 2, 3, 2, 4, 2])
    expect(await next(line === 1 ? undefined : 'into')).toMatchObject({
      stack: expect.arrayContaining([expect.stringMatching(`:${line}$`)]),
    });
});

test('go: the program reads what is typed', async ({ skip }) => {
  needs(skip, 'go', 'version');
  needs(skip, 'dlv', 'version');
  const { start, next, desktopIDE, output } = await open({
    'a.go': `package main

import "fmt"

func main() {
	var name string
	fmt.Println("Your name?")
	fmt.Scanln(&name)
	fmt.Println("Hello", name)
}`,
  });
  await start('go', 'a.go');
  await next();
  await desktopIDE.debugCommand({ action: 'cont' });
  await expect.poll(output).toContain('Your name?');
  // Asked on Linux alone, where the system lets the host see that a process waits for input.
  if (process.platform === 'linux') {
    await expect.poll(desktopIDE.debugIsReading).toMatchObject({ isReading: true });
  }
  desktopIDE.debugInput({ line: 'Zoë' });
  // No command is needed here: the program is running, reads its line and ends by itself.
  expect(await next()).toEqual({ type: 'exit', code: 0 });
  expect(output()).toContain('Hello Zoë');
});

test('go: a server ends with its debugger, also while it runs', async ({ skip }) => {
  needs(skip, 'go', 'version');
  needs(skip, 'dlv', 'version');
  const { start, next, at, desktopIDE, output } = await open({
    'go.mod': 'module example.org/shop\n\ngo 1.19\n',
    'main.go':
      'package main\n\nimport "example.org/shop/internal/web"\n\nfunc main() {\n\tweb.Server{}.Run()\n}\n',
    'internal/web/web.go': `package web

import (
	"fmt"
	"os"
	"time"
)

type Server struct{}

func (Server) Run() {
	fmt.Println("serves as", os.Getpid(), ".")
	time.Sleep(time.Hour)
}`,
  });
  // The breakpoint lies in another package of the module, in a folder below the main file.
  await start('go', 'main.go', { breakpoints: [at('internal/web/web.go', 12)] });
  await next();
  expect(await next('cont')).toMatchObject({
    stack: ['web.Server.Run internal/web/web.go:12', 'main.main main.go:6'],
  });
  await desktopIDE.debugCommand({ action: 'cont' });
  // The full stop behind the number makes sure that all its digits have arrived, as output may
  // come in pieces. Until then the result is undefined.
  const said = () => /serves as (\d+) \./.exec(output())?.[1];
  await expect.poll(said).toBeDefined();
  await desktopIDE.debugStop();
  // A process that has ended but has not been collected by its parent keeps its entry in `/proc`,
  // though no open files. Its standard input therefore tells the end where the entry itself would
  // not.
  await expect.poll(() => existsSync(`/proc/${said()}/fd/0`)).toBe(false);
});

test('go: stops where it fails, and says why', async ({ skip }) => {
  needs(skip, 'go', 'version');
  needs(skip, 'dlv', 'version');
  const { start, next, output } = await open({
    'a.go':
      'package main\n\nfunc half(x int) int {\n\treturn 1 / x\n}\n\nfunc main() {\n\tprintln(half(0))\n}',
  });
  await start('go', 'a.go');
  await next();
  // The panic is raised in Go's runtime, but the stack has to begin with the function that divided
  // by zero.
  expect(await next('cont')).toMatchObject({
    hasFailed: true,
    stack: ['main.half a.go:4', 'main.main a.go:8'],
  });
  expect(output()).toContain('integer divide by zero');
  // The debugger stands in the runtime at that moment, and its listing of that source must not
  // reach the output.
  expect(output()).not.toContain('func fatalpanic');
});

test('go: goes through a program of several files, and ends with its code', async ({ skip }) => {
  needs(skip, 'go', 'version');
  needs(skip, 'dlv', 'version');
  // Two files make up one package here, in a folder with a space in its name, so building the
  // target file alone would miss `total`.
  const { start, next, at, output, desktopIDE } = await open({
    'my shop/main.go': String.raw`package main

import "os"

type Line struct {
	Name  string
	Price int
}

func main() {
	sum := total([]*Line{{"a b", 5}, {"\"c", 7}})
	println("sum", os.Args[1], sum)
	os.Exit(3)
}`,
    'my shop/cart.go': `package main

func total(lines []*Line) (cents int) {
	for _, line := range lines {
		// one by one
		cents += line.Price
	}
	later := cents
	return later
}`,
  });
  const cart = 'my shop/cart.go';
  const watches = ['cents + 1', 'nothing', 'lines[1].Name', 'line.Price'];
  const breakpoints = [at(cart, 3), at(cart, 5), at(cart, 6), at('elsewhere.go', 1)];
  await start('go', 'my shop/main.go', { args: 'Ada', breakpoints, watches });
  expect(await next()).toMatchObject({ stack: ['main.main my shop/main.go:10'], variables: [] });
  expect(await next('cont')).toMatchObject({
    variables: [expect.stringContaining('lines=')],
    watches: expect.arrayContaining(['cents + 1=cents is not set yet']),
  });
  expect(await next('cont')).toMatchObject({
    stack: [`main.total ${cart}:6`, 'main.main my shop/main.go:11'],
    variables: [
      'lines=[]*main.Line len: 2, cap: 2, [*{Name: "a b", Price: 5},*{Name: "\\"c", Price: 7}]',
      'cents=0',
      'line=*main.Line {Name: "a b", Price: 5}',
    ],
    watches: [
      'cents + 1=1',
      'nothing=could not find symbol value for nothing',
      'lines[1].Name="\\"c"',
      'line.Price=5',
    ],
  });
  expect(await next('over')).toMatchObject({ stack: [`main.total ${cart}:4`, expect.anything()] });
  expect(await next('cont')).toMatchObject({ watches: expect.arrayContaining(['cents + 1=6']) });
  desktopIDE.debugFollow({ breakpoints: [], watches: [] });
  await next();
  // `sum` is not listed: the call has returned, but its result has not been assigned yet.
  expect(await next('out')).toMatchObject({ stack: ['main.main my shop/main.go:11'], variables: [] });
  // The code comes from `os.Exit(3)`, so it is that of the program and not of the debugger.
  expect(await next('cont')).toEqual({ type: 'exit', code: 3 });
  expect(output()).toContain('sum Ada 12');
  expect(output()).not.toMatch(/kuv|KUV|watched|failed|exited/);
});

test('ruby: stops, steps, stops where it fails and ends with the code of the program', async ({ skip }) => {
  // Loads the debug gem and runs an empty program, which fails where Ruby is there but the gem is
  // not.
  needs(skip, 'ruby', '-r', 'debug/session', '-e', '0');
  const { start, next, at, output, desktopIDE } = await open({
    'a.rb': `require 'json'; require_relative 'b'
sum = total([{ price: 5 }, { price: 7 }])
text = STDIN.gets
puts "#{ARGV[0]} #{sum} #{text}"
half = nil
JSON.parse(text)
at_last = 1`,
    'b.rb': `def total(lines)
  cents = 0
  lines.each do |line|
    # one by one
    cents += line[:price]
  end
  later = cents
  later
end`,
  });
  // A plain string in TypeScript, so `#{line}` reaches Ruby and is filled in there.
  const watches = ['cents + 1', 'nothing', '"#{line}"', 'later'];
  await start('ruby', 'a.rb', { args: 'Sum:', breakpoints: [at('b.rb', 4), at('none.rb', 1)], watches });
  // Ruby knows the local variables of a file from its beginning, with nil until they are assigned.
  const unset = ['sum=nil', 'text=nil', 'half=nil', 'at_last=nil'];
  expect(await next()).toMatchObject({ stack: ['<main> a.rb:1'], variables: unset });
  expect(await next('into')).toMatchObject({ stack: ['<top (required)> b.rb:1', '<main> a.rb:1'] });
  expect(await next('cont')).toMatchObject({
    stack: ['block in total b.rb:5', 'total b.rb:3', '<main> a.rb:2'],
    variables: ['line={:price=>5}', 'lines=[{:price=>5}, {:price=>7}]', 'cents=0', 'later=nil'],
    watches: [
      'cents + 1=1',
      expect.stringMatching(/^nothing=NameError: undefined local variable/),
      '"#{line}"="{:price=>5}"',
      'later=nil',
    ],
  });
  expect(await next('cont')).toMatchObject({ watches: expect.arrayContaining(['cents + 1=6']) });
  desktopIDE.debugFollow({ breakpoints: [], watches: ['cents'] });
  expect(await next()).toMatchObject({ watches: ['cents=5'] });
  expect(await next('over')).toMatchObject({ stack: ['total b.rb:7', '<main> a.rb:2'] });
  expect(await next('out')).toMatchObject({
    stack: ['<main> a.rb:3'],
    variables: ['sum=12', ...unset.slice(1)],
  });
  await desktopIDE.debugCommand({ action: 'cont' });
  // Sent right after `cont`, without waiting for `gets`. The line must reach the program and not
  // be taken as a command.
  desktopIDE.debugInput({ line: 'typed' });
  // The parser fails within the library, but the stack begins where the program called it. `text`
  // keeps its line break, as `gets` returns it.
  expect(await next()).toMatchObject({
    stack: ['<main> a.rb:6'],
    hasFailed: true,
    variables: ['sum=12', 'text="typed\\n"', 'half=nil', 'at_last=nil'],
  });
  expect(await next('cont')).toEqual({ type: 'exit', code: 1 });
  expect(output()).toContain('Sum: 12 typed');
  expect(output()).toContain('Uncaught JSON::ParserError');
  expect(output()).not.toMatch(/KUV|KuvIde|eval|warn/);
});

test('ruby: within a method its own object is there, and no listing between what is said', async ({
  skip,
}) => {
  needs(skip, 'ruby', '-r', 'debug/session', '-e', '0');
  const { start, next, at, output } = await open({
    'a.rb': `class Cart
  def initialize = @items = [5, 7]
  def total(extra)
    @items.sum + extra
  end
end
puts Cart.new.total(1)`,
  });
  await start('ruby', 'a.rb', { breakpoints: [at('a.rb', 4)] });
  await next();
  // `self` shows the instance variables, which would otherwise appear nowhere among the local
  // ones.
  expect(await next('cont')).toMatchObject({
    variables: [expect.stringMatching(/^self=#<Cart:.* @items=\[5, 7\]>$/), 'extra=1'],
  });
  expect(output()).not.toContain('@items.sum');
});

test('php: within a method its own object is there', async ({ skip }) => {
  needs(skip, 'phpdbg', '--version');
  const { start, next, at } = await open({
    'a.php': `<?php
class Cart {
    private $items = [5, 7];
    private static $rate = 2;
    function total($extra) {
        return array_sum($this->items) + $extra;
    }
    static function rate() {
        return self::$rate;
    }
}
echo (new Cart())->total(1);
echo Cart::rate();`,
  });
  // Both reach for private members, so they give a value only if they are evaluated within the
  // class.
  const watches = ['count($this->items)', 'self::$rate'];
  await start('php', 'a.php', { breakpoints: [at('a.php', 6), at('a.php', 9)], watches });
  await next();
  expect(await next('cont')).toMatchObject({
    variables: [expect.stringMatching(/^\$this=Cart Object .*7/), '$extra=1'],
    watches: ['count($this->items)=2', 'self::$rate=2'],
  });
  // A static method has no `$this`: nothing is listed, and what the first watch says is left open.
  // The private static property must still be found.
  expect(await next('cont')).toMatchObject({ variables: [], watches: [expect.anything(), 'self::$rate=2'] });
});

test('php: stops, steps and ends with the code of the program', async ({ skip }) => {
  needs(skip, 'phpdbg', '--version');
  const { start, next, at, output, desktopIDE } = await open({
    'a.php':
      '<?php\nrequire __DIR__ . \'/"b".php\';\n$sum = total([5, 7]);\necho $argv[1], $sum, PHP_EOL;\nexit(3);',
    '"b".php': `<?php
function total($lines) {
    $cents = 0;
    foreach ($lines as $line) {
        // one by one
        $cents += $line;
    }
    return $cents;
}`,
  });
  // `ö` takes two bytes in UTF-8 and `strlen` counts bytes, hence 600. The expression is longer
  // than the 490 bytes that the debugger takes as one command, so as a watch it has to get there
  // in another way.
  const long = `strlen('${'ö'.repeat(300)}')`;
  const watches = ['$cents + 1', '$nothing', "'it\\'s'", long];
  // The quotes in the file's name test that a path is passed on without ending a quoted string too
  // early.
  await start('php', 'a.php', { args: 'Sum:', breakpoints: [at('"b".php', 5)], watches });
  expect(await next()).toMatchObject({ stack: ['{main} a.php:2'], variables: [] });
  desktopIDE.debugFollow({ breakpoints: [], watches });
  await next();
  expect(await next('over')).toMatchObject({ stack: ['{main} a.php:3'] });
  expect(await next('over')).toMatchObject({ stack: ['{main} a.php:4'], variables: ['$sum=12'] });
  await desktopIDE.debugStop();
  // The breakpoint was removed in the session before; a new one has it again because the start
  // carries its own list.
  await start('php', 'a.php', { args: 'Sum:', breakpoints: [at('"b".php', 5)], watches });
  await next();
  expect(await next('cont')).toMatchObject({
    stack: ['total "b".php:6', '{main} a.php:3'],
    variables: ['$lines=Array ( [0] => 5 [1] => 7 )', '$cents=0', '$line=5'],
    watches: ['$cents + 1=1', '$nothing=Undefined variable $nothing', "'it\\'s'='it\\'s'", `${long}=600`],
  });
  // Typed by hand, the same expression is refused with a notice. No stop follows, so there is none
  // to take before the next step.
  desktopIDE.debugInput({ line: `ev ${long}` });
  await expect.poll(output).toContain('[the debugger takes commands of up to 490 bytes]');
  expect(await next('over')).toMatchObject({ stack: ['total "b".php:4', '{main} a.php:3'] });
  expect(await next('cont')).toMatchObject({ watches: expect.arrayContaining(['$cents + 1=6']) });
  // The breakpoint is still set, but 7 was the last item, so leaving the function does not meet it
  // again.
  expect(await next('out')).toMatchObject({ stack: ['{main} a.php:3'] });
  expect(await next('cont')).toEqual({ type: 'exit', code: 3 });
  expect(output()).toContain('Sum:12');
  expect(output()).not.toMatch(/__KUV_VAR__|Script ended|Clearing|added|^1$/m);
});

test('python: a program runs freely until a file begins in which it may stop', async () => {
  const { start, next, at, output } = await open({
    'a.py': `import sys
print('free', sys.gettrace() is None)
from b import half
print(half(4))`,
    'b.py': `def half(n):
    return n // 2`,
  });
  await start('python', 'a.py', { breakpoints: [at('b.py', 2)] });
  await next();
  expect(await next('cont')).toMatchObject({ stack: ['half b.py:2', '<module> a.py:4'] });
  expect(output()).toContain('free True');
  expect(await next('cont')).toEqual({ type: 'exit', code: 0 });
});

test('python: follows only functions in which it may stop, also those that get a breakpoint once they have begun', async () => {
  const { start, next, at, output, desktopIDE } = await open({
    'a.py': `import sys
def half(n):
    return n // 2
def free():
    return sys._getframe().f_trace is None
def twice(n):
    n = half(n)
    return half(n)
print('free', free())
print(twice(8))`,
  });
  await start('python', 'a.py', { breakpoints: [at('a.py', 3)] });
  await next();
  // `free` has run before this stop; it reads its own frame and finds no trace function there, as
  // it has no breakpoint.
  expect(await next('cont')).toMatchObject({ stack: ['half a.py:3', 'twice a.py:7', '<module> a.py:10'] });
  desktopIDE.debugFollow({ breakpoints: [at('a.py', 8)], watches: [] });
  await next();
  expect(await next('cont')).toMatchObject({ stack: ['twice a.py:8', '<module> a.py:10'] });
  expect(await next('cont')).toEqual({ type: 'exit', code: 0 });
  expect(output()).toContain('free True');
});

test('python: stops in each thread, and ends when all of them have', async () => {
  const { start, next, at, output, desktopIDE } = await open({
    'a.py': `import threading
def work(n):
    x = n * 2
    print('got', x)
for n in (1, 2):
    threading.Thread(target=work, args=(n,)).start()
print('begun ' + input('Go? '))`,
  });
  await start('python', 'a.py', { breakpoints: [at('a.py', 4)], watches: ['x'] });
  await next();
  // The threads hold 1 and 2, so `x` is 2 at the first stop and 4 at the second, which tells which
  // thread is meant.
  expect(await next('cont')).toMatchObject({ watches: ['x=2'] });
  // Meanwhile the program waits for an answer, and gets nothing but that.
  await expect.poll(output).toContain('Go? ');
  expect(await next('cont')).toMatchObject({ watches: ['x=4'] });
  await desktopIDE.debugCommand({ action: 'cont' });
  desktopIDE.debugInput({ line: 'yes' });
  // The main thread ends after its answer, and the session then has to see the end of the whole
  // process.
  expect(await next()).toEqual({ type: 'exit', code: 0 });
  expect(output()).toContain('begun yes');
});

test('python: stops in the answers of a server, also of one that would start itself anew', async ({
  skip,
}) => {
  needs(skip, 'python3', '-c', 'import flask');
  // `debug=True` makes Flask start the program anew in a second process, which the debugger would
  // not be in. With port 0 the system picks a free port, so the address has to be read from the
  // output.
  const { start, next, at, output, desktopIDE } = await open({
    'app.py': `from flask import Flask
app = Flask(__name__)
@app.route('/<name>')
def greet(name):
    text = 'Hello ' + name
    return text
app.run(port=0, debug=True)`,
  });
  await start('python', 'app.py', { breakpoints: [at('app.py', 5)], watches: ['name'] });
  await next();
  await desktopIDE.debugCommand({ action: 'cont' });
  // White space must follow the port, so an address that has arrived in part is not taken.
  const address = /http:\/\/127\.0\.0\.1:\d+(?=\s)/;
  await expect.poll(output).toMatch(address);
  const page = (name: string) =>
    fetch(`${address.exec(output())![0]}/${name}`).then((answer) => answer.text());
  // Not awaited here: both answers are held up at the breakpoint and come after the stops below
  // have been continued.
  const pages = Promise.all([page('Ada'), page('Bo')]);
  const first = await next();
  expect(first).toMatchObject({ stack: expect.arrayContaining(['greet app.py:5']) });
  // Either request may be first, so the name is compared with that of the stop before. The step
  // has to stay in its thread although the other one reaches the same line.
  expect(await next('over')).toMatchObject({ watches: (first as { watches: string[] }).watches });
  expect(await next('cont')).toMatchObject({ stack: expect.arrayContaining(['greet app.py:5']) });
  await desktopIDE.debugCommand({ action: 'cont' });
  expect(await pages).toEqual(['Hello Ada', 'Hello Bo']);
  // What is set while it serves holds for its next answer.
  desktopIDE.debugFollow({ breakpoints: [at('app.py', 6)], watches: [] });
  // The threads that serve later requests take up the new breakpoint when they begin, so the
  // request is made after this message.
  await expect.poll(output).toContain('for new threads at once');
  const late = page('Zoë');
  expect(await next()).toMatchObject({ stack: expect.arrayContaining(['greet app.py:6']) });
  await desktopIDE.debugCommand({ action: 'cont' });
  expect(await late).toBe('Hello Zoë');
  // The server does not end by itself.
  await desktopIDE.debugStop();
});

test('python: stops also where the output of the program is caught, as test runners do', async () => {
  const { start, next, at, output } = await open({
    'a.py': `import os, tempfile
said = os.dup(1)
with tempfile.TemporaryFile() as file:
    os.dup2(file.fileno(), 1)
    text = 'caught'
    print(text)
    os.dup2(said, 1)
print('heard')`,
  });
  await start('python', 'a.py', { breakpoints: [at('a.py', 6)], watches: ['text.upper()'] });
  await next();
  expect(await next('cont')).toMatchObject({
    stack: ['<module> a.py:6'],
    watches: ["text.upper()='CAUGHT'"],
  });
  expect(await next('cont')).toEqual({ type: 'exit', code: 0 });
  expect(output()).toContain('heard');
});

test('python: stops where the program itself calls for a debugger, in each thread', async () => {
  const { start, next, at } = await open({
    'a.py': `import pdb, threading
def work():
    part = 1
    breakpoint()
    return part
thread = threading.Thread(target=work)
thread.start()
thread.join()
pdb.set_trace()
done = True
print('done')`,
  });
  // Once without breakpoints, where nothing but the program's own calls can stop it, and once with
  // one on the last line, which must still hold after those calls.
  for (const breakpoints of [[], [at('a.py', 11)]]) {
    await start('python', 'a.py', { breakpoints });
    await next();
    expect(await next('cont')).toMatchObject({ variables: ['part=1'] });
    // Newer versions stand at the call, others behind it.
    expect(await next('cont')).toMatchObject({ stack: [expect.stringMatching(/^<module> a\.py:(?:9|10)$/)] });
    // Present in the second round alone; without a breakpoint the program runs from the call to
    // its end.
    if (breakpoints.length) expect(await next('cont')).toMatchObject({ stack: ['<module> a.py:11'] });
    expect(await next('cont')).toEqual({ type: 'exit', code: 0 });
  }
});

test('python: tests run once, and end with what came of them', async () => {
  // The file defines a test but starts no runner, so the session has to run it as tests. 5 + 7 is
  // not 13, which gives the failing code 1.
  const { start, next, at, output } = await open({
    'test_shop.py': `import unittest
class TestShop(unittest.TestCase):
    def test_sum(self):
        print('adding')
        self.assertEqual(5 + 7, 13)`,
  });
  await start('python', 'test_shop.py', { breakpoints: [at('test_shop.py', 5)] });
  await next();
  expect(await next('cont')).toMatchObject({ stack: expect.arrayContaining(['test_sum test_shop.py:5']) });
  expect(await next('cont')).toEqual({ type: 'exit', code: 1 });
  // The end of the line in the pattern keeps the source line `print('adding')` from being counted,
  // should the output contain it.
  expect(output().match(/adding$/gm)).toHaveLength(1);
});

test('python: tells what each caller knows, and asks what is handed on only once', async () => {
  const { start, next, at } = await open({
    'a.py': `class Load:
    asked = 0
    def __repr__(self):
        self.asked += 1
        return f'load {self.asked}'
def inner(x, load):
    return x + 1
def outer(load):
    unit = 'N'
    return inner(3, load)
outer(Load())`,
  });
  await start('python', 'a.py', { breakpoints: [at('a.py', 7)] });
  await next();
  // The object counts how often it is written out, and two frames hold it. `load 1` in both shows
  // that it was asked once for this stop; asked for each frame, one would say `load 2`.
  expect(await next('cont')).toMatchObject({
    variables: ['x=3', 'load=load 1'],
    callers: [['load=load 1', "unit='N'"], expect.anything()],
  });
});

test('python: of a long list only the beginning is written out at each step', async () => {
  const { start, next, at } = await open({
    'a.py': `class Row:
    written = 0
    def __repr__(self):
        Row.written += 1
        return 'row'
rows = [Row() for _ in range(100_000)]
few = [(1,), {'a': [2.5, None]}, {3}, '', 'it\\'s', ()]
few.append(few)
done = True`,
  });
  // The watch counts how many rows have been written out. Writing the whole list would take
  // 100,000 calls and make it False.
  await start('python', 'a.py', { breakpoints: [at('a.py', 9)], watches: ['Row.written < 1_000'] });
  await next();
  const stop = await next('cont');
  expect(stop).toMatchObject({ watches: ['Row.written < 1_000=True'] });
  const { variables } = stop as { variables: string[] };
  expect(variables.find((one) => one.startsWith('rows='))).toMatch(/^rows=\[(row, ){300}/);
  // `few` contains itself, so writing it must come to an end. The values before that keep Python's
  // own form, such as the comma in `(1,)` and the double quotes around `it's`.
  expect(variables.find((one) => one.startsWith('few='))).toContain(
    `few=[(1,), {'a': [2.5, None]}, {3}, '', "it's", (), [`,
  );
});

test('python: a line that goes through a list stops once, and not for each of its items', async () => {
  const { start, next, at } = await open({
    'a.py': `all = [1, 2, 3]
print(sum(one * 2 for one in all), [one for one in all])
more = list(
    one
    for one in all
)`,
  });
  await start('python', 'a.py', { breakpoints: [at('a.py', 2), at('a.py', 4)] });
  await next();
  expect(await next('cont')).toMatchObject({ stack: ['<module> a.py:2'] });
  // Here the item has a line of its own within the generator, so the breakpoint on it stops for
  // one item after the other.
  expect(await next('cont')).toMatchObject({ variables: expect.arrayContaining(['one=1']) });
  expect(await next('cont')).toMatchObject({ variables: expect.arrayContaining(['one=2']) });
});

// `test.for` passes the test context as a second argument, from which `skip` comes; `test.each`
// does not. The Python folder has files named like modules of the standard library. The program
// must get its own `queue.py`, while the debugger must not load `code.py` or `linecache.py` from
// there. `.pdbrc` and `.phpdbginit` are start files that pdb and phpdbg read by themselves.
test.for<{ runtime: string; program: string; files: Record<string, string> }>([
  {
    runtime: 'python',
    program: 'python3',
    files: {
      'main.py': 'from queue import total\nprint("sum", total([5, 7]))',
      'queue.py': 'def total(lines): return sum(lines)',
      'code.py': 'print("another program")',
      'linecache.py': 'print("another program")',
      '.pdbrc': '!print("another program")\n',
    },
  },
  {
    runtime: 'php',
    program: 'phpdbg',
    files: { 'main.php': '<?php\necho "sum ", 12, "\\n";', '.phpdbginit': 'ev print("another program")\n' },
  },
])('$program starts nothing else that lies in the folder', async ({ runtime, program, files }, { skip }) => {
  needs(skip, program, '--version');
  const ide = await open(files);
  // The program to start has to be the first key of `files`.
  const main = Object.keys(files)[0]!;
  await ide.start(runtime, main, { breakpoints: [ide.at(main, 2)] });
  expect(await ide.next()).toMatchObject({ stack: [expect.stringContaining(`${main}:`)] });
  // How many stops come before the end is left open, as it is of no matter here.
  while (!('type' in (await ide.next('cont'))));
  expect(ide.output()).toContain('sum 12');
  expect(ide.output()).not.toContain('another program');
});
