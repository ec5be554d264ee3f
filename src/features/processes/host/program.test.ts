/*
 * Runs real programs through `runProgram`, `startProgram` and `startInTerminal`, and judges them
 * by what they print, by their exit codes and by what `ps` says of their process ids. Small Node
 * scripts are written into one temporary folder, which the tests share and which is removed after
 * the last. Output gathers in a string through `onOutput`, and `expect.poll` waits on it, since
 * pieces come whenever the system delivers them. Much of it rests on POSIX shells, signals and
 * groups, so those tests skip Windows.
 */
import { spawnSync } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { PageWindow } from '../../../bridge/host/bridge.ts';
import { openWorkspace } from '../../workspace/host/active.ts';
import { endPrograms, type Owner } from './life.ts';
import { runProgram, startProgram } from './program.ts';
import { startInTerminal } from './terminal.ts';

/**
 * Resolved, because a program reports its real working folder: where the system's temporary folder
 * is a link, the comparison with `process.cwd()` would fail.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'program-')));
afterAll(() => rmSync(folder, { recursive: true }));

/** A program of these lines; what follows are its arguments. */
let scripts = 0;
/**
 * The counter gives each script a file of its own, so one still running is never overwritten. The
 * ending `.cjs` lets `require` work whatever package surrounds it.
 */
function script(text: string, ...args: string[]): readonly [string, ...string[]] {
  const file = join(folder, `script-${++scripts}.cjs`);
  writeFileSync(file, text);
  return [process.execPath, file, ...args];
}

/** Gone, or dead and not yet taken off the list. */
const isGone = (pid: number) =>
  /^(Z|$)/.test(spawnSync('ps', ['-o', 'stat=', '-p', String(pid)]).stdout.toString());

test('arguments reach a program as they are, and both outputs stay apart', async () => {
  const words = ['two words', '$HOME', `it's "so"`, '*', ''];
  const command = script(
    'console.log(JSON.stringify(process.argv.slice(2)), process.cwd(), process.env.MARK); console.error("no"); process.exit(3)',
    ...words,
  );
  expect(await runProgram(command, { folder, env: { MARK: '1' } })).toEqual({
    code: 3,
    hasTimedOut: false,
    stdout: `${JSON.stringify(words)} ${folder} 1\n`,
    stderr: 'no\n',
  });
});

test.skipIf(process.platform === 'win32')('a text is a line for the shell', async () => {
  expect(await runProgram('echo one && echo two | tr t T', { folder })).toMatchObject({
    stdout: 'one\nTwo\n',
  });
});

test('it reads what it is given, and nothing where nothing is', async () => {
  const echo = script('process.stdin.pipe(process.stdout)');
  // Each "ü\n" is two characters but three bytes, so pieces may break inside a letter. A half
  // decoded alone would become replacement signs and the length would pass 200,000.
  expect((await runProgram(echo, { folder, input: 'ü\n'.repeat(100_000) })).stdout).toHaveLength(200_000);
  // Without input, `runProgram` sets it to '' and stdin is ignored. An open pipe would leave this
  // script waiting for ever.
  expect((await runProgram(echo, { folder })).stdout).toBe('');

  let said = '';
  const program = startProgram(echo, { folder, onOutput: (text) => (said += text) });
  program.write('early ');
  await expect.poll(() => said).toBe('early ');
  program.write('late');
  await expect.poll(() => said).toBe('early late');
  program.end();
  await program.ended;
  program.write('nobody hears this');
});

test('what cannot be started says why', async () => {
  const { code, failure } = await runProgram(['no-such-program', 'x'], { folder });
  expect([code, failure?.code]).toEqual([null, 'ENOENT']);
  // Node throws for a NUL in an argument instead of emitting an error; that too has to arrive as a
  // result, not as a rejection.
  expect((await runProgram(['node', 'a\0b'], { folder })).failure).toBeDefined();
});

test.skipIf(process.platform === 'win32')('what lies in the folder does not start by its name', async () => {
  const own = join(folder, 'own');
  mkdirSync(join(own, 'bin'), { recursive: true });
  for (const name of ['a-tool', 'bin/a-tool']) {
    writeFileSync(join(own, name), '#!/bin/sh\necho started\n');
    chmodSync(join(own, name), 0o755);
  }
  const path = process.env.PATH!;
  // An empty entry, at either end, means the current folder just as "." does, and "bin" is looked
  // up from there. With "." alone `sh` must still be found below: 127 is a shell's own answer, a
  // failed start would give null.
  for (const PATH of [`.:${path}`, `:${path}`, `${path}:`, `bin:./bin:${path}`, '.']) {
    const options = { folder: own, env: { PATH } };
    expect((await runProgram(['a-tool'], options)).failure?.code).toBe('ENOENT');
    expect((await startInTerminal(['a-tool'], options).ended).failure?.code).toBe('ENOENT');
    // Neither for what it starts in turn.
    expect((await runProgram('a-tool', options)).code).toBe(127);
    expect((await runProgram(['sh', '-c', 'a-tool'], options)).code).toBe(127);
    // A name with a slash is a path and is not looked up, so asking for the file outright still
    // works.
    expect((await runProgram(['./a-tool'], options)).stdout).toBe('started\n');
  }
  expect((await runProgram(['a-tool'], { folder, env: { PATH: join(own, 'bin') } })).stdout).toBe(
    'started\n',
  );
  // By its whole path there is nothing left to look up, also where a system would begin in the folder.
  expect((await runProgram(['node', '-p', 'process.argv0'], { folder: own })).stdout).toMatch(/^\/.*node\n$/);
});

test.skipIf(process.platform !== 'linux')('no library of the folder is loaded into a program', async () => {
  const own = join(folder, 'libraries');
  mkdirSync(own);
  // A program that finds it cannot start.
  writeFileSync(join(own, 'libc.so.6'), 'no library');
  for (const LD_LIBRARY_PATH of [':/opt/cuda/lib64', '/opt/cuda/lib64:', '/opt/cuda/lib64;', '.', '']) {
    const { code, stderr } = await runProgram(['git', '--version'], {
      folder: own,
      env: { LD_LIBRARY_PATH },
    });
    expect([code, stderr]).toEqual([0, '']);
  }
  const env = { LD_LIBRARY_PATH: ':/opt/cuda/lib64', PYTHONPATH: ':/opt/lib' };
  // Only a shell that really ran can answer 3; one stopped by the false library would end with
  // another code.
  expect((await startInTerminal(['sh', '-c', 'exit 3'], { folder: own, env }).ended).code).toBe(3);
  // Python runs it before whatever it is to run.
  writeFileSync(join(own, 'sitecustomize.py'), 'open("started", "w")');
  await startInTerminal(['python3', '-c', ''], { folder: own, env }).ended;
  expect(existsSync(join(own, 'started'))).toBe(false);
});

test('a program waits while its listener is behind', async () => {
  let heard = 0;
  const waiting: (() => void)[] = [];
  const program = startProgram(script('const w = () => process.stdout.write("x".repeat(65536), w); w()'), {
    folder,
    // No promise resolves yet, so every piece stays unconfirmed. In `paceOutput`, sixteen pieces
    // of 65,536 characters make exactly 1,048,576, the most allowed; a seventeenth is kept back
    // and pauses the source.
    onOutput(text) {
      heard += text.length;
      return new Promise<void>((resolve) => void waiting.push(resolve));
    },
  });
  await expect.poll(() => heard).toBeGreaterThan(800_000);
  await sleep(300);
  const before = heard;
  expect(before).toBeLessThan(2 * 1024 * 1024);
  for (const take of waiting) take();
  await expect.poll(() => heard).toBeGreaterThan(before);
  // Pieces heard since the loop are still unconfirmed, and the end must come all the same.
  program.end();
  await program.ended;
});

describe.skipIf(process.platform === 'win32')('the end of a program', () => {
  /** One child that ends when asked, one that does not listen; the program says their numbers and its own. */
  const family = script(`
    const { spawn } = require('node:child_process');
    const start = (text) => spawn(process.execPath, ['-e', text + '; setInterval(() => {}, 1000); console.log(process.pid)'], { stdio: 'inherit' });
    start('');
    start('process.on("SIGTERM", () => {})');
    console.log(process.pid);
    setInterval(() => {}, 1000);
  `);

  async function startFamily(owner?: Owner, limitMs?: number) {
    let said = '';
    const program = startProgram(family, {
      folder,
      ...(limitMs && { limitMs }),
      ...(owner && { owner }),
      onOutput: (text) => (said += text),
    });
    // The line break is part of the pattern so that no half-arrived number counts. The deaf child
    // prints its number after setting its handler, so from here on it surely ignores SIGTERM.
    await expect.poll(() => said.match(/\d+\n/g)).toHaveLength(3);
    return { program, areGone: () => said.match(/\d+/g)!.every((pid) => isGone(Number(pid))) };
  }

  test.each<[string, () => { owner: Owner | undefined; leave: () => void }]>([
    [
      'its window',
      () => {
        let leave = () => {};
        return {
          owner: { onClosed: (end) => void (leave = end) } as Partial<PageWindow> as PageWindow,
          // Looked up at the call: `onClosed` replaces the variable only once a program starts,
          // and passing it directly would keep the empty function.
          leave: () => leave(),
        };
      },
    ],
    [
      'the folder',
      () => {
        openWorkspace(folder);
        return { owner: 'folder', leave: () => openWorkspace(tmpdir()) };
      },
    ],
    [
      'whoever asked',
      () => {
        const asked = new AbortController();
        return { owner: asked.signal, leave: () => asked.abort() };
      },
    ],
  ])('comes with %s, and takes its children along', async (_, open) => {
    const { owner, leave } = open();
    const { program, areGone } = await startFamily(owner);
    // Shows that the check can fail, which gives the later `true` its meaning.
    expect(areGone()).toBe(false);
    leave();
    expect(await program.ended).toEqual({ code: null, hasTimedOut: false });
    await expect.poll(areGone).toBe(true);
    const after = startProgram(family, { folder, owner: owner! });
    // A closed window or an aborted signal can own nothing more, so this one ends without another
    // `leave`. For the folder it is not awaited, just ended by hand.
    if (owner !== 'folder') expect(await after.ended).toMatchObject({ code: null });
    after.end();
  });

  test('comes with the host, unless it belongs to nobody', async () => {
    const [ours, free] = await Promise.all([startFamily(), startFamily('nobody')]);
    await endPrograms();
    // Asked once, without polling: when `endPrograms` resolves, the family must already be gone.
    expect([ours.areGone(), free.areGone()]).toEqual([true, false]);
    free.program.end();
    await expect.poll(free.areGone).toBe(true);
  });

  test('comes with its time limit', async () => {
    // Before the start, or the limit would run on a real timer. The false clock also moves with
    // real time, so that other timeouts still fire.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
    onTestFinished(() => void vi.useRealTimers());
    const { program, areGone } = await startFamily(undefined, 600_000);
    vi.advanceTimersByTime(600_000);
    expect(await program.ended).toEqual({ code: null, hasTimedOut: true });
    await expect.poll(areGone).toBe(true);
  });
});

test.skipIf(process.platform === 'win32')(
  'a terminal names what runs in it besides the shell, and takes it along',
  async () => {
    let said = '';
    const shell = startInTerminal(['/bin/sh', '-i'], {
      folder,
      env: { PS1: '$ ' },
      onOutput: (text) => (said += text),
    });
    shell.resize(90, 20);
    // `stty` says rows before columns, hence "20 90". The terminal echoes this line too, but with
    // "<$!>", which the pattern for digits passes over.
    shell.write('stty size; sleep 61 & echo "<$!>"; sleep 62\r');
    await expect.poll(() => said).toMatch(/20 90[\s\S]*<\d+>/);
    await expect.poll(shell.children).toEqual(['sleep 61', 'sleep 62']);
    // Ctrl+C reaches only the foreground group; an interactive shell gives its background job
    // another, so `sleep 61` stays.
    shell.write('\x03');
    await expect.poll(shell.children).toEqual(['sleep 61']);
    shell.end();
    await shell.ended;
    const background = Number(/<(\d+)>/.exec(said)![1]);
    await expect.poll(() => isGone(background)).toBe(true);
  },
);

test.skipIf(process.platform === 'win32')(
  'what a program says last is heard, also by a busy host',
  async () => {
    const last = script('process.stdout.write("x".repeat(30_000) + "!")');
    let said = '';
    const program = startInTerminal(last, {
      folder,
      onOutput(text) {
        said += text;
        // Longer than the component waits after a program's end.
        const until = Date.now() + 250;
        // Spinning blocks the event loop, as a busy host would; an awaited pause would let reading
        // go on.
        while (Date.now() < until);
      },
    });
    expect(await program.ended).toMatchObject({ code: 0 });
    expect(said).toHaveLength(30_001);
  },
);
