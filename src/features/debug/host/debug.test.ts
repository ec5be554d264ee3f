import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';
import type { Breakpoint, DebugAction, DebugEvent, DebugStart, Stop } from '../channels.ts';

async function open(files: Record<string, string>) {
  const named = Object.entries(files).map(([name, text]) => [`my wörk/${name}`, text]);
  const host = await openHost({ files: Object.fromEntries(named) });
  const folder = join(host.home.folder, 'my wörk');
  const { desktopIDE } = await host.openWindow(async () => ({}));
  await desktopIDE.openWorkspace({ folderPath: folder });
  const events: DebugEvent[] = [];
  desktopIDE.onDebugEvent((event) => void events.push(event));
  let seen = 0;
  const at = (name: string, line: number): Breakpoint => ({ filePath: join(folder, name), line });
  return {
    desktopIDE,
    at,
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
      if (action) await desktopIDE.debugCommand({ action });
      const isIt = ({ type }: DebugEvent) => type === 'paused' || type === 'exit';
      await expect.poll(() => events.slice(seen).some(isIt), { timeout: 15_000 }).toBe(true);
      seen += events.slice(seen).findIndex(isIt) + 1;
      const event = events[seen - 1]!;
      return event.type === 'paused' ? short(event.stop, folder) : event;
    },
    output: () => events.map((event) => (event.type === 'output' ? event.chunk : '')).join(''),
  };
}

const short = ({ frames, variables, watches }: Stop, folder: string) => ({
  stack: frames.map(({ name, path, line }) => `${name} ${path.replace(`${folder}/`, '')}:${line}`),
  variables: variables.map(({ name, value }) => `${name}=${value}`),
  watches: watches.map(({ name, value }) => `${name}=${value}`),
});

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
run(sys.argv[1])`,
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
    wrong: 'ReferenceError: nothing is not defined',
    end: null,
  },
  {
    runtime: 'python',
    main: 'main.py',
    cart: 'lib/cart.py',
    stack: ['total lib/cart.py:5', 'run main.py:3', '<module> main.py:6'],
    first: ['lines=[5, 7]', 'cents=0', 'line=5'],
    wrong: "NameError: name 'nothing' is not defined",
    end: 0,
  },
] as const)(
  '$runtime: stops in another file, tells what is there, steps and ends',
  async (language) => {
    const { runtime, main, cart, stack, first, wrong, end } = language;
    const { start, next, at, desktopIDE, output } = await open(SHOP[runtime]);
    // A line without code stands for the next one that has some.
    const breakpoints = [at(cart, 4)];
    const watches = ['cents + 1', 'nothing', '"a;;b"'];
    expect(await start(runtime, main, { args: ' Ada  x', breakpoints, watches })).toMatchObject({ ok: true });
    expect(await start(runtime, main)).toMatchObject({ message: 'A debug session is already active' });
    expect(await next()).toMatchObject({ stack: [expect.stringContaining(`${main}:1`)] });

    const stop = await next('cont');
    expect(stop).toMatchObject({ stack });
    expect(new Set((stop as { variables: string[] }).variables)).toEqual(new Set(first));
    expect((stop as { watches: string[] }).watches.slice(0, 2)).toEqual(['cents + 1=1', `nothing=${wrong}`]);

    expect(await next('over')).toMatchObject({
      stack: [expect.stringContaining(`${cart}:3`), ...stack.slice(1)],
    });
    expect(await next('cont')).toMatchObject({ variables: expect.arrayContaining(['cents=5']) });
    desktopIDE.debugFollow({ breakpoints: [], watches: ['cents'] });
    expect(await next()).toMatchObject({ watches: ['cents=5'] });
    expect(await next('out')).toBeTruthy();
    expect(await next('cont')).toEqual({ type: 'exit', code: end });
    expect(output()).toContain('sum Ada 12');
    expect(output()).not.toMatch(/__KUV_VAR__|exec\(|restarted|disconnect/);
    expect(await start(runtime, main)).toMatchObject({ ok: true });
    expect(await desktopIDE.debugStop()).toMatchObject({ ok: true });
    expect(await desktopIDE.debugStop()).toMatchObject({ message: 'No active debug session' });
  },
  60_000,
);

test('node: shows what is undefined, but nothing that the program has yet to declare', async () => {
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
  await start('node', 'a.mjs', { breakpoints: [at('a.mjs', 4), at('b.mjs', 2)], watches: ['double'] });
  await next();
  const variables = async (action: DebugAction) =>
    ((await next(action)) as { variables: string[] }).variables
      .filter((variable) => !variable.startsWith('log='))
      .toSorted();
  expect(await variables('cont')).toEqual(['one=1', 'price=undefined']);
  expect(await variables('over')).toEqual(['double=2', 'one=1', 'price=undefined']);
  expect(await variables('cont')).toEqual(['values=[ undefined, 2 ]']);
  expect(await variables('out')).toEqual(expect.arrayContaining(['price=undefined']));
  const again = await next('cont');
  expect(again).toMatchObject({ watches: ['double=not declared yet'] });
  expect(again).not.toMatchObject({ variables: expect.arrayContaining([expect.stringContaining('double')]) });
}, 60_000);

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
  expect(await next('cont')).toMatchObject({
    stack: ['half a.js:2', '(anonymous) a.js:4'],
    variables: ['one=1'],
  });
  expect(output()).toContain('Uncaught Error: no 1');
  expect(await next('cont')).toMatchObject({ type: 'exit' });
  await start('node', 'b.js');
  expect(await next()).toMatchObject({ type: 'exit' });
  expect(output()).toContain('It ended before its first line');
}, 60_000);

test('python: the program reads what is typed; what it fails with can be looked at where it happened', async () => {
  const { start, next, desktopIDE, output } = await open({
    'a.py': `def half(text):
    value = int(text)
    return 1 / value
half(input('Value? '))`,
  });
  await start('python', 'a.py');
  await next();
  await desktopIDE.debugCommand({ action: 'cont' });
  await expect.poll(output).toContain('Value? ');
  // A step is no answer.
  await desktopIDE.debugCommand({ action: 'over' });
  desktopIDE.debugInput({ line: '0' });
  expect(await next()).toEqual({
    stack: ['half a.py:3', '<module> a.py:4'],
    variables: ["text='0'", 'value=0'],
    watches: [],
  });
  expect(output()).toContain('ZeroDivisionError');
  // At its prompt the debugger takes lines of one's own.
  desktopIDE.debugInput({ line: 'value + 41' });
  await next();
  expect(output()).toContain('41');
  expect(await next('cont')).toEqual({ type: 'exit', code: 1 });
}, 60_000);

// Where it is not installed there is nothing to talk to.
test.skipIf(spawnSync('phpdbg', ['--version']).error)(
  'php: stops, steps and ends with the code of the program',
  async () => {
    const { start, next, at, output } = await open({
      'a.php':
        "<?php\nrequire __DIR__ . '/b.php';\n$sum = total([5, 7]);\necho $argv[1], $sum, PHP_EOL;\nexit(3);",
      'b.php': `<?php
function total($lines) {
    $cents = 0;
    foreach ($lines as $line) {
        $cents += $line;
    }
    return $cents;
}`,
    });
    const watches = ['$cents + 1', '$nothing', "'it\\'s'"];
    await start('php', 'a.php', { args: 'Sum:', breakpoints: [at('b.php', 5)], watches });
    expect(await next()).toEqual({
      stack: ['total b.php:5', '{main} a.php:3'],
      variables: ['$lines=Array ( [0] => 5 [1] => 7 )', '$cents=0', '$line=5'],
      watches: ['$cents + 1=1', '$nothing=Undefined variable $nothing', "'it\\'s'='it\\'s'"],
    });
    expect(await next('over')).toMatchObject({ stack: ['total b.php:4', '{main} a.php:3'] });
    expect(await next('cont')).toMatchObject({ watches: expect.arrayContaining(['$cents + 1=6']) });
    expect(await next('out')).toMatchObject({ stack: ['{main} a.php:3'] });
    expect(await next('cont')).toEqual({ type: 'exit', code: 3 });
    expect(output()).toContain('Sum:12');
    expect(output()).not.toMatch(/__KUV_VAR__|Script ended|Clearing|added|^1$/m);
  },
  60_000,
);
