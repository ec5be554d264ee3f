/** Looking at a repository of 50,000 files, of which 5,000 have changed. */
import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import type { App } from '../test/app.ts';
import { atMost, median, openApp } from './limit.ts';

/**
 * Builds a repository in which every tenth file differs from its commit, opens it, and times the
 * seven questions about it from within the page. `look` asks them one by one and then all
 * together; the test divides the second time by the slowest single one. That shows how much the
 * questions hold each other up, whatever the speed of the machine.
 */
const FOLDERS = 500;

let app: App;
beforeAll(async () => {
  app = await openApp();
  const folderPath = join(app.home.folder, 'big');
  const write = (files: number, text: string) => {
    for (let folder = 0; folder < FOLDERS; folder++) {
      const within = join(folderPath, `part-${folder}`);
      mkdirSync(within, { recursive: true });
      for (let file = 0; file < files; file++) writeFileSync(join(within, `file-${file}.ts`), text);
    }
  };
  // 100 files in each of 500 folders are committed; the second call, after the commit, overwrites
  // the first ten of each, which makes 5,000 changes.
  write(100, 'one\n');
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folderPath });
  git('init', '-q');
  git('add', '.');
  // The name and address hold for this command only, so it works where git knows no user.
  git('-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', 'commit', '-qm', 'Begin');
  write(10, 'other\n');
  await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  // The click waits for a button with this name, so the page has counted all changes before
  // anything is timed.
  await app.page.getByRole('button', { name: 'Git, 5000' }).click();
});
afterAll(() => app.close());

/** In ms: each question alone, and all of them at once as the panel asks them. */
const look = () =>
  app.page.evaluate(async () => {
    const ide = window.desktopIDE;
    const questions: (() => Promise<unknown>)[] = [
      ide.getGitStatus,
      ide.getGitFiles,
      ide.getGitBranches,
      ide.getGitHistory,
      ide.gitGetRemotes,
      ide.gitSyncStatus,
      ide.gitMergeStatus,
    ];
    const timeOf = async (run: () => Promise<unknown>) => {
      const start = performance.now();
      await run();
      return performance.now() - start;
    };
    const alone: number[] = [];
    // Strictly in turn, so no question waits for another.
    for (const ask of questions) alone.push(await timeOf(ask));
    return {
      slowest: Math.max(...alone),
      all: await timeOf(() => Promise.all(questions.map((ask) => ask()))),
    };
  });

test('a look at everything', async () => {
  const ratio = await median(9, async () => {
    const { slowest, all } = await look();
    // 130 ms for all with 100 ms for the slowest gives 1.3. Seven equally slow questions answered
    // one after the other would come near 7.
    return all / slowest;
  });
  atMost('a look at the repository, against its slowest question', ratio, 1.5);
});
