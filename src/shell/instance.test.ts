/*
 * Claims one temporary folder several times over real sockets, mostly within a single process, so
 * that a first claim answers the later ones. Each test releases the claim it still holds, and the
 * folder is then removed.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { claimInstance } from './instance.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'instance-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('later launches hand over their command lines, also early ones; after the end another may start', async () => {
  const first = await claimInstance(folder, []);
  // Nobody takes launches yet: the answer is empty, which still counts as handed over.
  expect(await claimInstance(folder, ['kuv-ide:a b', 'ä'])).toBeUndefined();
  const taken: (readonly string[])[] = [];
  // `push` gives the new length: the early launch replayed here counts 1, the next one is answered
  // with 2.
  first?.onLaunch((args) => String(taken.push(args)));
  const print = vi.spyOn(console, 'log').mockReturnValue();
  expect(await claimInstance(folder, [])).toBeUndefined();
  expect(print).toHaveBeenCalledWith('2');
  expect(taken).toEqual([['kuv-ide:a b', 'ä'], []]);

  first?.release();
  const next = await claimInstance(folder, []);
  expect(next).toBeDefined();
  next?.release();
});

test.skipIf(process.platform === 'win32')(
  'after a crash exactly one of several launches at once takes over',
  async () => {
    const path = join(folder, 'instance.sock');
    // SIGKILL leaves no time to remove the socket, so its file stays with nobody listening.
    const crash = `require('net').createServer().listen(${JSON.stringify(path)}, () => process.kill(process.pid, 'SIGKILL'))`;
    spawnSync(process.execPath, ['-e', crash]);
    expect(existsSync(path)).toBe(true);
    const launches = await Promise.all(Array.from({ length: 8 }, () => claimInstance(folder, [])));
    const running = launches.filter((instance) => instance !== undefined);
    expect(running).toHaveLength(1);
    // Dead sockets are renamed before they are removed; no such name may remain.
    expect(readdirSync(folder)).toEqual(['instance.sock']);
    running[0]?.release();
  },
);

test.runIf(process.platform === 'linux')('a deep folder is no hindrance', async () => {
  // Over 100 bytes, so each claim reaches the socket through its own descriptor of the folder.
  const deep = join(folder, 'a'.repeat(120));
  const first = await claimInstance(deep, []);
  expect(await claimInstance(deep, [])).toBeUndefined();
  first?.release();
});
