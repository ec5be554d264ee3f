/*
 * Runs real git commands in temporary repositories and waits for the listener given to
 * `followRepository` to be called. The same steps run from the top of a repository, from a folder
 * in it, and from a second working tree whose git directory is not the shared one. Two writes that
 * must stay unheard follow, and in the first case the loss of the git directory.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, afterEach, expect, it, vi } from 'vitest';
import { gitAt } from '../../../../test/git.ts';
import { followRepository, type Repository } from './repository.ts';

const home = realpathSync(mkdtempSync(join(tmpdir(), 'repository-')));
afterAll(() => rmSync(home, { recursive: true }));

const git = (folder: string, ...args: string[]) => gitAt(folder)(...args);
const commit = (folder: string) => git(folder, 'commit', '--allow-empty', '-m', 'x');

let repository: Repository;
afterEach(() => repository.close());

// With `recursive`, mkdirSync returns the first folder it had to make, so the second case follows
// `main/a`, not `main/a/b`.
it.each([
  ['a repository', (main: string) => main],
  ['a folder in one', (main: string) => mkdirSync(join(main, 'a/b'), { recursive: true }) ?? main],
  [
    'another working tree',
    (main: string) => {
      git(main, 'worktree', 'add', '../tree');
      return join(home, 'tree');
    },
  ],
])('%s: tells of what is staged, committed and branched, and of nothing else', async (kind, open) => {
  const main = join(home, `main-${kind.replaceAll(' ', '-')}`);
  mkdirSync(main);
  git(main, 'init', '-b', 'main');
  commit(main);
  const folder = open(main);
  const tell = vi.fn();
  repository = followRepository(folder, tell);
  const steps: [string, () => unknown][] = [
    ['stage', () => git(folder, 'add', '.')],
    ['commit', () => commit(folder)],
    ['branch', () => git(folder, 'branch', 'feature/one')],
    ['branch below', () => git(folder, 'branch', 'feature/two')],
    ['pack', () => git(folder, 'pack-refs', '--all')],
    ['a branch made elsewhere', () => git(main, 'branch', 'other')],
    ['another copy', () => git(folder, 'config', 'remote.origin.url', kind)],
  ];
  writeFileSync(join(folder, 'file'), 'x');
  for (const [step, run] of steps) {
    // Late events of the step before arrive during this pause and are then cleared; otherwise they
    // could pass for this step's.
    await sleep(100);
    tell.mockClear();
    run();
    await expect.poll(() => tell.mock.calls, { message: step }).toContainEqual([false]);
  }
  await sleep(100);
  tell.mockClear();
  // This writes below `objects` alone, and `description` is not among the names listened for.
  git(folder, 'hash-object', '-w', 'file');
  writeFileSync(join(main, '.git', 'description'), 'x');
  await sleep(100);
  expect(tell).not.toHaveBeenCalled();
  if (folder === main) {
    rmSync(join(main, '.git'), { recursive: true });
    await expect.poll(() => tell.mock.calls).toContainEqual([true]);
  }
});
