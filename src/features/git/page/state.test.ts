import { chmodSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { gitAt } from '../../../../test/git.ts';
import { openHost } from '../../../../test/in-process.ts';
import { findProgram } from '../../../search-path.ts';

test.skipIf(process.platform === 'win32')(
  'after a save git looks at files alone, and a commit from a terminal shows',
  async () => {
    // Writes its arguments to bin/git.log and hands over to the real git. That one is looked up
    // before PATH changes below, or the script would call itself.
    const program = `#!/bin/sh\necho "$*" >> "$0.log"\nexec ${findProgram('git', process.env)} "$@"\n`;
    const host = await openHost({ files: { 'shop/a.txt': 'one\n', 'bin/git': program } });
    const at = (path: string) => join(host.home.folder, path);
    const git = gitAt(at('shop'));
    git('init', '-q');
    git('add', '.');
    git('commit', '-qm', 'Begin');
    chmodSync(at('bin/git'), 0o755);
    process.env.PATH = `${at('bin')}:${process.env.PATH}`;
    const page = await host.openWindow(async () => ({
      ...(await import('./state.ts')),
      ...(await import('../../workspace/page/folder.ts')),
    }));
    await page.desktopIDE.openWorkspace({ folderPath: at('shop') });
    await page.adoptFolder(at('shop'));
    page.followRepository();
    const { repository } = page;
    await expect.poll(() => repository.value?.commits.length).toBe(1);

    // Emptied before the save, so that the log holds only what the save has caused.
    writeFileSync(at('bin/git.log'), '');
    writeFileSync(at('shop/a.txt'), 'two\n');
    await expect.poll(() => repository.value?.files.length).toBe(1);
    const started = readFileSync(at('bin/git.log'), 'utf8');
    expect(started).toContain(' status ');
    expect(started).not.toMatch(/ (?:log|remote|for-each-ref) /);

    git('commit', '-qam', 'Go on');
    await expect
      .poll(() => repository.value?.commits.map(({ message }) => message))
      .toEqual(['Go on', 'Begin']);
  },
);

test('of a folder without a repository git is asked once, until it has one', async () => {
  const host = await openHost({ files: { 'shop/a.txt': 'one\n' } });
  const shop = join(host.home.folder, 'shop');
  const page = await host.openWindow(async () => ({
    ...(await import('./state.ts')),
    ...(await import('../../status/page/status.ts')),
    ...(await import('../../workspace/page/folder.ts')),
  }));
  await page.desktopIDE.openWorkspace({ folderPath: shop });
  await page.adoptFolder(shop);
  page.followRepository();
  await expect.poll(() => page.repository.value?.isMissing).toBe(true);
  const told = page.devLog.value.length;
  // Listens before the file is written, or the news could pass unheard.
  const heard = new Promise<void>((resolve) => page.desktopIDE.onFilesChanged(() => resolve()));
  writeFileSync(join(shop, 'a.txt'), 'two\n');
  await heard;
  // A look would have begun by then.
  await new Promise((resolve) => setTimeout(resolve, 1500));
  expect(page.devLog.value).toHaveLength(told);
  gitAt(shop)('init', '-q');
  await expect.poll(() => page.repository.value?.files.length).toBe(1);
});
