/*
 * Runs real shell lines and Node scripts through `runCommand` in one temporary folder and checks
 * the result object it resolves with. `script` writes the program and returns the line that starts
 * it, so the tests share one script file and must run one after another. For the five-minute limit
 * two tests fake `setTimeout` and `clearTimeout` in this process only: the children go on in real
 * time, so each test waits for their output before it moves the clock.
 */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import type { Program } from '../../processes/host/life.ts';
import { runCommand } from './command.ts';

/**
 * The first test compares this with the child's `process.cwd()`, which has symbolic links
 * resolved; a temporary folder behind a link would not match.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'command-')));
afterAll(() => rmSync(folder, { recursive: true }));
// Also after a failed test, which never reaches its own call.
afterEach(() => void vi.useRealTimers());

/**
 * Overwrites the previous script, so run the returned line before calling this again. It finds the
 * file only with `folder` as working folder.
 */
const script = (text: string) => {
  writeFileSync(join(folder, 'script.cjs'), text);
  return 'node script.cjs';
};

test('runs in its folder with its environment and keeps the two outputs apart', async () => {
  const command = script(
    'console.log(process.cwd(), process.env.CI, process.env.MARK); console.error("no"); process.exit(2)',
  );
  expect(await runCommand(command, { folder, env: { MARK: '1' } })).toEqual({
    ok: false,
    exit_code: 2,
    stdout: `${folder} true 1\n`,
    stderr: 'no\n',
    error: '',
  });
});

test('a script may write to the places where its output goes, as in a terminal', async () => {
  const command = 'echo no > /dev/stderr; echo yes > /dev/stdout; exit 3';
  expect(await runCommand(command, { folder })).toMatchObject({
    exit_code: 3,
    stdout: 'yes\n',
    stderr: 'no\n',
  });
});

test('a line means what it does in a terminal', async () => {
  const command = String.raw`echo -e "a\nb" {1..3}`;
  expect((await runCommand(command, { folder })).stdout).toBe('a\nb 1 2 3\n');
});

// In UTF-8 this letter takes two bytes; decoded piece by piece, neither would give it.
test('a letter may arrive in two pieces', async () => {
  const command = script(`
    const [first, ...rest] = Buffer.from('ü');
    process.stdout.write(Buffer.from([first]));
    setTimeout(() => process.stdout.write(Buffer.from(rest)), 100);
  `);
  expect((await runCommand(command, { folder })).stdout).toBe('ü');
});

test('a text in UTF-16 is plain, so that its passwords are found', async () => {
  writeFileSync(join(folder, 'settings.txt'), Buffer.from('DB_PASSWORD=x7Kq92mVbn\n', 'utf16le'));
  expect((await runCommand('cat settings.txt', { folder })).stdout).toBe('DB_PASSWORD=x7Kq92mVbn\n');
});

test('too much output is cut at once, but heard whole', { timeout: 10_000 }, async () => {
  let heard = 0;
  const { stdout } = await runCommand(script('process.stdout.write("x".repeat(300_000))'), {
    folder,
    onOutput: (_, chunk) => (heard += chunk.length),
  });
  // Once the kept text is over the limit, later pieces leave it unchanged, so the notice stands
  // there once.
  expect(stdout).toBe(`${'x'.repeat(200_000)}\n… (truncated)`);
  expect(heard).toBe(300_000);
  // Some 750,000 characters, far over the limit, yet each `\r` replaces the state before it and
  // one short line stays.
  const bar = `for (let at = 0; at <= 50_000; at++) process.stdout.write('\\r' + at + ' of 50000'); console.log('\\nDone')`;
  expect(await runCommand(script(bar), { folder })).toMatchObject({ stdout: '50000 of 50000\nDone\n' });
});

test('a folder that is gone is told in the result', async () => {
  const result = await runCommand('ls', { folder: join(folder, 'gone') });
  expect(result).toMatchObject({ ok: false, exit_code: null, error: expect.stringContaining('ENOENT') });
});

test('what takes more than five minutes goes on where the person sees it, tests too', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  let said = '';
  let left: Program | undefined;
  const result = runCommand(script("console.log('http://localhost:1'); setInterval(() => {}, 1000)"), {
    folder,
    isTest: true,
    onOutput: (_, chunk) => (said += chunk),
    // Only the handover at five minutes passes `calculates` as true; one for a named server would
    // leave `left` undefined.
    takeServer: (program, _said, calculates) => {
      if (calculates) left = program;
      return () => {};
    },
  });
  await expect.poll(() => said).toBe('http://localhost:1\n');
  vi.advanceTimersByTime(4 * 60_000);
  expect(left).toBeUndefined();
  vi.advanceTimersByTime(2 * 60_000);
  expect(await result).toMatchObject({ exit_code: null, stdout: said });
  vi.useRealTimers();
  // Handed over, the program has no limit here that ends it, and its interval would keep it alive.
  left!.end();
  await left!.ended;
});

test.skipIf(process.platform === 'win32')('everything that a command started ends at its limit', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // One child in the group, one that has left it; both hold the output open.
  const command = script(`
    const { spawn } = require('node:child_process');
    const pids = [false, true].map((detached) => spawn('sleep', ['60'], { stdio: 'inherit', detached }).pid);
    console.log(pids.join(' '));
    setInterval(() => {}, 1000);
  `);
  let said = '';
  const ended = runCommand(command, { folder, onOutput: (_, chunk) => (said += chunk) });
  await expect.poll(() => said).toMatch(/\n$/);
  // Without `takeServer` nothing is handed over at five minutes; the program's own limit comes one
  // second later, hence the two extra seconds.
  const [inGroup, outside] = said.split(' ').map(Number);
  // The one outside the group does not hear of it, and gets no more than a moment.
  vi.advanceTimersByTime(5 * 60_000 + 2_000);
  expect(await ended).toMatchObject({
    ok: false,
    exit_code: -1,
    error: expect.stringMatching(/after 5 minutes/),
  });
  // Throws if that process is gone, so this also shows that it outlived the command.
  process.kill(outside!);
  vi.useRealTimers();
  // Gone, or dead and not yet taken off the list.
  const state = () => spawnSync('ps', ['-o', 'stat=', '-p', String(inGroup)]).stdout.toString();
  await expect.poll(state).toMatch(/^(Z|$)/);
});
