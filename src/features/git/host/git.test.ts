import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';

const ADA = '[user]\n\tname = Ada\n\temail = ada@example.com\n[init]\n\tdefaultBranch = main\n';

/** A repository with one commit, and the page's way to it; `open` is the folder that is open, inside it. */
async function openRepository(files: Record<string, string>, { open = '' } = {}) {
  const host = await openHost({ files: { '.gitconfig': ADA } });
  const root = join(host.home.folder, 'shop');
  const write = (name: string, text: string) => {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), text);
  };
  const git = (...args: string[]) =>
    execFileSync('git', args, { cwd: root, env: { ...process.env, ...host.home.env }, encoding: 'utf8' });
  for (const [name, text] of Object.entries(files)) write(name, text);
  git('init', '-q');
  git('add', '.');
  git('commit', '-qm', 'Begin', '--allow-empty');
  const { desktopIDE: ide } = await host.openWindow(async () => ({}));
  await ide.openWorkspace({ folderPath: join(root, open) });
  const statuses = async () =>
    Object.fromEntries((await ide.getGitFiles()).files!.map(({ status, filePath }) => [filePath, status]));
  return { ide, root, write, git, statuses, home: host.home };
}

const ODD = ['my file.txt', 'café.txt', 'a "b".txt', '*.txt', ':(top)x', '-f'];

test('files of every name, and outside the open folder, are listed, staged, compared and unstaged', async () => {
  const { ide, write, statuses } = await openRepository(
    { ...Object.fromEntries(ODD.map((name) => [name, 'one\n'])), 'docs/new.txt': 'one\n', 'z.txt': 'one\n' },
    { open: 'docs' },
  );
  for (const filePath of [...ODD, 'docs/new.txt']) {
    write(filePath, 'two\n');
    expect(await statuses()).toEqual({ [filePath]: ' M' });
    expect(await ide.gitDiffFile({ filePath })).toMatchObject({
      unstagedTexts: { before: 'one\n', after: 'two\n' },
      staged: '',
    });
    expect(await ide.gitStageFile({ filePath })).toEqual({ ok: true });
    expect(await statuses()).toEqual({ [filePath]: 'M ' });
    expect(await ide.gitDiffFile({ filePath })).toMatchObject({
      stagedTexts: { before: 'one\n', after: 'two\n' },
    });
    expect(await ide.gitUnstageFile({ filePath })).toEqual({ ok: true });
    expect(await statuses()).toEqual({ [filePath]: ' M' });
    write(filePath, 'one\n');
  }
  write('z.txt', 'two\n');
  await ide.gitStageAll();
  expect(await ide.gitCommit({ message: ' Change "z"\n' })).toMatchObject({ ok: true });
  expect(await ide.gitCommit({ message: 'Again' })).toMatchObject({ ok: false });
  const { commits } = await ide.getGitHistory();
  expect(commits?.map(({ message }) => message)).toEqual(['Change "z"', 'Begin']);
});

test('a renamed file is one change, with both its names', async () => {
  const { ide, git } = await openRepository({ 'old name.txt': 'one\ntwo\nthree\n' });
  git('mv', 'old name.txt', 'new name.txt');
  const file = { filePath: 'new name.txt', oldPath: 'old name.txt' };
  expect((await ide.getGitFiles()).files).toEqual([{ status: 'R ', ...file }]);
  expect(await ide.gitDiffFile(file)).toMatchObject({ staged: expect.stringContaining('rename from') });
  expect(await ide.gitStageFile(file)).toEqual({ ok: true });
  expect(await ide.gitUnstageFile(file)).toEqual({ ok: true });
  expect(git('diff', '--cached')).toBe('');
});

test('a repository begins here: what is staged before its first commit can be unstaged', async () => {
  const host = await openHost({ files: { 'shop/a.txt': 'one' } });
  const { desktopIDE: ide } = await host.openWindow(async () => ({}));
  expect(await ide.getGitStatus()).toMatchObject({ ok: false, message: 'Open a workspace first' });
  await ide.openWorkspace({ folderPath: join(host.home.folder, 'shop') });
  expect(await ide.getGitStatus()).toMatchObject({ ok: false, notRepo: true });
  expect(await ide.gitInit()).toMatchObject({ ok: true, message: 'Initialized Git repository' });
  expect(await ide.gitInit()).toMatchObject({ ok: true, already: true });
  const [{ message } = { message: '' }] = (await ide.getGitHistory()).commits!;
  expect(message).toBe('Initial commit');

  execFileSync('git', ['update-ref', '-d', 'HEAD'], { cwd: join(host.home.folder, 'shop') });
  await ide.gitStageAll();
  expect((await ide.getGitFiles()).files).toEqual([{ status: 'A ', filePath: 'a.txt' }]);
  expect(await ide.gitUnstageAll()).toEqual({ ok: true });
  expect(await ide.gitStageFile({ filePath: 'a.txt' })).toEqual({ ok: true });
  expect(await ide.gitUnstageFile({ filePath: 'a.txt' })).toEqual({ ok: true });
  expect((await ide.getGitFiles()).files).toEqual([{ status: '??', filePath: 'a.txt' }]);
});
