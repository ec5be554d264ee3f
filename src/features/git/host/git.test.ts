import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { gitAt } from '../../../../test/git.ts';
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
  const git = gitAt(root, host.home.env);
  mkdirSync(root);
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

test("a new branch does not take the name of a colleague's, which one can go to instead", async () => {
  const { ide, git, root } = await openRepository({ 'a.txt': 'one\n' });
  git('clone', '-q', root, '../theirs');
  const theirs = gitAt(join(root, '../theirs'));
  theirs('switch', '-qc', 'feature/prices');
  theirs('commit', '-qm', 'Prices', '--allow-empty');
  git('remote', 'add', 'origin', '../theirs');
  git('fetch', '-q', 'origin');
  expect(await ide.gitCreateBranch({ name: 'feature/prices' })).toMatchObject({
    ok: false,
    message: 'There is "origin/feature/prices" already. "Switch" leads there.',
  });
  expect(await ide.gitCreateBranch({ name: 'prices' })).toEqual({ ok: true });
  expect(await ide.gitSwitchBranch({ name: 'feature/prices' })).toMatchObject({ ok: true });
  expect(git('log', '-1', '--format=%s')).toBe('Prices\n');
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

  gitAt(join(host.home.folder, 'shop'))('update-ref', '-d', 'HEAD');
  await ide.gitStageAll();
  expect((await ide.getGitFiles()).files).toEqual([{ status: 'A ', filePath: 'a.txt' }]);
  expect(await ide.gitUnstageAll()).toEqual({ ok: true, areBound: false });
  expect(await ide.gitStageFile({ filePath: 'a.txt' })).toEqual({ ok: true });
  expect(await ide.gitUnstageFile({ filePath: 'a.txt' })).toEqual({ ok: true });
  expect((await ide.getGitFiles()).files).toEqual([{ status: '??', filePath: 'a.txt' }]);
});

test('a text in the letters of older programs is compared as one reads it', async () => {
  const { ide, root, git } = await openRepository({ 'old.html': '' });
  const write = (text: string) => writeFileSync(join(root, 'old.html'), Buffer.from(text, 'latin1'));
  write('Größe\n');
  git('commit', '-qam', 'Old');
  write('Größe L\n');
  expect(await ide.gitDiffFile({ filePath: 'old.html' })).toMatchObject({
    unstagedTexts: { before: 'Größe\n', after: 'Größe L\n' },
  });
});

test('a branch is never mistaken for a file or a tag of its name, nor switching for throwing changes away', async () => {
  const { ide, write, git } = await openRepository({ 'docs/a.txt': 'one\n' });
  const branches = async () =>
    (await ide.getGitBranches()).branches!.map(({ name, current }) => [name, current]);
  write('docs/a.txt', 'mine\n');
  expect(await ide.gitSwitchBranch({ name: 'docs' })).toMatchObject({ ok: false });
  expect(git('diff', '--name-only')).toBe('docs/a.txt\n');
  expect(await ide.gitCreateBranch({ name: 'feature/läden-2' })).toEqual({ ok: true });
  for (const name of ['my branch', '-x', '']) {
    expect(await ide.gitCreateBranch({ name })).toMatchObject({ ok: false });
  }
  expect(await ide.gitSwitchBranch({ name: '* main' })).toEqual({ ok: true, name: 'main' });
  git('switch', '-q', '--detach');
  git('commit', '-qm', 'On no branch', '--allow-empty');
  const { doubt } = await ide.gitSwitchBranch({ name: 'main' });
  expect(await ide.gitSwitchBranch({ name: 'main', sure: doubt!.message })).toMatchObject({ ok: true });
  git('worktree', 'add', '-q', '-b', 'side', '../side');
  expect(await branches()).toEqual([
    ['feature/läden-2', false],
    ['main', true],
    ['side', false],
  ]);
});

/** Both branches have changed "a b.txt", and "side" has deleted "gone.txt", which "main" has changed. */
async function openDivided() {
  const opened = await openRepository({ 'a b.txt': 'one\n', 'gone.txt': 'one\n', 'c.txt': 'one\n' }, {});
  const { git, write } = opened;
  const commit = (branch: string, text: string) => {
    write('a b.txt', text);
    git('add', '.');
    git('commit', '-qm', branch);
  };
  git('switch', '-qc', 'side');
  git('rm', '-q', 'gone.txt');
  commit('side', 'theirs\n');
  git('switch', '-q', 'main');
  write('gone.txt', 'two\n');
  commit('main', 'ours\n');
  git('tag', 'side', 'main');
  return opened;
}

test("neither a branch nor a pull replaces a file of one's own that git leaves out here", async () => {
  const { ide, git, write, root } = await openRepository({ '.gitignore': '.env\n', 'old.log': 'one\n' });
  git('switch', '-qc', 'side');
  write('.env', 'theirs\n');
  git('add', '-f', '.env');
  git('commit', '-qm', 'Theirs');
  git('clone', '-q', '--bare', '.', '../hub.git');
  git('remote', 'add', 'origin', '../hub.git');
  git('push', '-q', 'origin', 'side:main');
  git('switch', '-q', 'main');
  write('.env', 'mine\n');
  const attempts = [
    () => ide.gitMergeBranch({ branch: 'side' }),
    () => ide.gitPull({}),
    () => ide.gitSwitchBranch({ name: 'side' }),
  ];
  const tryAll = async () => {
    for (const attempt of attempts)
      expect(await attempt()).toMatchObject({ ok: false, message: expect.stringContaining('.env') });
    expect(readFileSync(join(root, '.env'), 'utf8')).toBe('mine\n');
  };
  await tryAll();
  git('rm', '-q', '--cached', 'old.log');
  git('commit', '-qm', 'Mine');
  await tryAll();
  rmSync(join(root, '.env'));
  expect(await ide.gitPull({})).toMatchObject({ ok: true });
  expect(readFileSync(join(root, 'old.log'), 'utf8')).toBe('one\n');
});

/** The repository follows `main` of another one, in which this commits files. */
async function openFollowing(files: Record<string, string>) {
  const opened = await openRepository(files);
  const { git, root } = opened;
  git('clone', '-q', '.', '../hub');
  git('remote', 'add', 'origin', '../hub');
  git('fetch', '-q');
  git('branch', '-q', '-u', 'origin/main');
  const commitThere = (theirs: Record<string, string>) => {
    for (const [name, text] of Object.entries(theirs)) {
      const path = join(root, '../hub', name);
      rmSync(path, { recursive: true, force: true });
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, text);
    }
    git('-C', '../hub', 'add', '.');
    git('-C', '../hub', 'commit', '-qm', 'Theirs');
  };
  return { ...opened, commitThere };
}

test("a pull keeps a file of one's own from a folder of its name, also before the first commit", async () => {
  const { ide, git, write, root, commitThere } = await openFollowing({ 'lib/a.js': 'one\n' });
  commitThere({ lib: 'now a file\n' });
  expect(await ide.gitPull({})).toMatchObject({ ok: true });

  write('.git/info/exclude', 'notes\n');
  write('notes', 'mine\n');
  commitThere({ 'notes/a.txt': 'theirs\n' });
  expect(await ide.gitPull({})).toMatchObject({ message: expect.stringContaining('not in git: notes.') });
  git('update-ref', '-d', 'HEAD');
  git('rm', '-q', '--cached', 'lib');
  rmSync(join(root, 'lib'));
  git('config', 'merge.ff', 'false');
  expect(await ide.gitPull({})).toMatchObject({ message: expect.stringContaining('not in git: notes.') });
  rmSync(join(root, 'notes'));
  expect(await ide.gitPull({})).toMatchObject({ ok: true });
  expect(git('ls-files')).toBe('lib\nnotes/a.txt\n');
});

test('a pull says why nothing came: a merge is under way, or the branch has gone', async () => {
  const { ide, git, write, commitThere } = await openFollowing({ 'a.txt': 'one\n' });
  commitThere({ 'a.txt': 'theirs\n', 'new.txt': 'theirs\n' });
  write('a.txt', 'ours\n');
  git('commit', '-qam', 'Ours');
  expect(await ide.gitPull({})).toMatchObject({ conflict: true });
  expect(await ide.gitPull({})).toMatchObject({
    message: 'A merge is already in progress. Continue or Abort first.',
  });
  git('merge', '--abort');
  git('-C', '../hub', 'branch', '-m', 'trunk');
  expect(await ide.gitPull({})).toMatchObject({
    message: 'The branch that this one follows is gone from origin.',
  });
});

test('a merge waits until each conflict is settled, whatever else is staged', async () => {
  const { ide, git, statuses, write } = await openDivided();
  expect(await ide.gitMergeBranch({ branch: 'main' })).toMatchObject({
    message: 'Already on main — pick another branch to merge',
  });
  const conflicts = ['a b.txt', 'gone.txt'];
  expect(await ide.gitMergeBranch({ branch: 'side' })).toMatchObject({
    ok: false,
    conflict: true,
    conflicts,
  });
  expect(await ide.gitMergeStatus()).toMatchObject({ mergeInProgress: true, conflicts, canContinue: false });
  write('c.txt', 'two\n');
  await ide.gitStageAll();
  expect(await statuses()).toEqual({ 'a b.txt': 'UU', 'gone.txt': 'UD', 'c.txt': 'M ' });
  expect(await ide.gitMergeContinue()).toMatchObject({ message: 'Still 2 unresolved conflict file(s)' });

  expect(await ide.gitResolveConflict({ filePath: 'a b.txt', strategy: ' Ours' as 'ours' })).toMatchObject({
    message: 'Resolved with ours: a b.txt',
    conflicts: ['gone.txt'],
  });
  write('a b.txt', 'edited since\n');
  expect(await ide.gitResolveConflict({ filePath: 'a b.txt', strategy: 'theirs' })).toMatchObject({
    ok: false,
  });
  expect(git('diff', '--name-only')).toContain('a b.txt');
  // The other side has deleted it.
  await ide.gitResolveConflict({ filePath: 'gone.txt', strategy: 'theirs' });
  expect(await ide.gitMergeStatus()).toMatchObject({ canContinue: true });
  expect(await ide.gitMergeContinue()).toMatchObject({ ok: true });
  expect(git('log', '-1', '--format=%s')).toBe("Merge branch 'side'\n");
  expect(git('ls-tree', '--name-only', 'HEAD')).toBe('a b.txt\nc.txt\n');
  expect(git('show', 'HEAD:a b.txt')).toBe('edited since\n');
  expect(await ide.gitMergeAbort({})).toMatchObject({ message: 'No merge in progress to abort' });
});

test('a side is taken where both have changed the same lines, and what is corrected after that goes along', async () => {
  const lines = (first: string, last: string) => `${first}\n2\n3\n4\n${last}\n`;
  const { ide, git, write } = await openRepository({ 'a.txt': lines('1', '5') });
  git('switch', '-qc', 'side');
  write('a.txt', lines('theirs', '5 theirs'));
  git('commit', '-qam', 'Theirs');
  git('switch', '-q', 'main');
  write('a.txt', lines('ours', '5'));
  git('commit', '-qam', 'Ours');
  await ide.gitMergeBranch({ branch: 'side' });
  await ide.gitResolveConflict({ filePath: 'a.txt', strategy: 'ours' });
  expect(git('show', ':a.txt')).toBe(lines('ours', '5 theirs'));
  write('a.txt', lines('both', '5 theirs'));
  expect(await ide.gitMergeContinue()).toMatchObject({ ok: true });
  expect(git('show', 'HEAD:a.txt')).toBe(lines('both', '5 theirs'));
});

test('whatever is unstaged in a merge, its commit has what others have changed, and conflicts stay open', async () => {
  const { ide, write, git, statuses } = await openRepository({ 'a.txt': 'one\n', 'b.txt': 'one\n' });
  const commit = (text: string, ...names: readonly string[]) => {
    for (const name of names) write(name, text);
    git('add', '.');
    git('commit', '-qm', text);
  };
  git('switch', '-qc', 'side');
  commit('Theirs', 'a.txt', 'b.txt', 'new.txt');
  git('switch', '-q', 'main');
  commit('Ours', 'a.txt');
  await ide.gitMergeBranch({ branch: 'side' });
  write('mine.txt', 'mine\n');
  await ide.gitStageAll();
  expect(await ide.gitUnstageAll()).toEqual({ ok: true, areBound: true });
  expect(await ide.gitUnstageFile({ filePath: 'b.txt' })).toMatchObject({ ok: false });
  expect(await statuses()).toEqual({ 'a.txt': 'UU', 'b.txt': 'M ', 'new.txt': 'A ', 'mine.txt': '??' });
});

test('a merge is not taken back unasked where somebody has begun to settle it', async () => {
  const { ide, root, git, write } = await openRepository({ 'a.txt': '', 'b.txt': '', 'c.txt': '' });
  git('switch', '-qc', 'side');
  for (const name of ['a.txt', 'c.txt']) write(name, 'theirs\n');
  git('commit', '-qam', 'Theirs');
  git('switch', '-q', 'main');
  write('a.txt', 'ours\n');
  git('commit', '-qam', 'Ours');
  await ide.gitMergeBranch({ branch: 'side' });
  write('b.txt', 'beside it\n');
  const left = readFileSync(join(root, 'a.txt'), 'utf8');
  write('a.txt', `${left}Hours of work\n`);
  write('new.txt', 'one\n');
  git('add', 'new.txt');
  const message = 'What has been changed in a.txt and new.txt since it began would be lost.';
  expect(await ide.gitMergeAbort({})).toMatchObject({ ok: false, doubt: { message } });
  // Some ways to merge keep nothing to compare with: who takes a side there is asked, and "Mark" settles the file.
  const record = join(root, '.git/AUTO_MERGE');
  const kept = readFileSync(record);
  rmSync(record);
  write('a.txt', 'both\n');
  const side = { filePath: 'a.txt', strategy: 'ours' } as const;
  expect(await ide.gitResolveConflict(side)).toMatchObject({ doubt: { confirmLabel: 'Replace' } });
  expect(await ide.gitMergeContinue()).toMatchObject({ ok: false, conflicts: ['a.txt'] });
  expect(await ide.gitMergeAbort({})).toMatchObject({ ok: false });
  writeFileSync(record, kept);
  write('a.txt', left);
  git('rm', '-qf', 'new.txt');
  expect(await ide.gitMergeAbort({})).toMatchObject({ ok: true });
  expect(readFileSync(join(root, 'b.txt'), 'utf8')).toBe('beside it\n');
});

test('what one has made of a file that one side has deleted is not replaced unasked', async () => {
  const { ide, write, git, root } = await openDivided();
  await ide.gitMergeBranch({ branch: 'side' });
  write('gone.txt', 'Hours of work\n');
  for (const strategy of ['ours', 'theirs'] as const) {
    expect(await ide.gitResolveConflict({ filePath: 'gone.txt', strategy })).toMatchObject({
      doubt: { message: expect.stringContaining('What stands there now would be lost') },
    });
  }
  expect(readFileSync(join(root, 'gone.txt'), 'utf8')).toBe('Hours of work\n');
  git('merge', '--abort');
});

test('a rebase is not taken back unasked with the conflicts that were settled before', async () => {
  const { ide, write, git } = await openRepository({ 'a.txt': 'one\n', 'b.txt': 'one\n', 'c.txt': 'one\n' });
  const commit = (message: string, ...names: readonly string[]) => {
    for (const name of names) write(name, `${message}\n`);
    git('commit', '-qam', message);
  };
  git('switch', '-qc', 'side');
  commit('Carts', 'c.txt');
  commit('Prices', 'a.txt');
  commit('Taxes', 'b.txt');
  git('switch', '-q', 'main');
  commit('Theirs', 'a.txt', 'b.txt');
  git('switch', '-q', 'side');
  expect(() => git('rebase', 'main')).toThrow();
  write('a.txt', 'Hours of work\n');
  expect(await ide.gitMergeContinue()).toMatchObject({ conflicts: ['b.txt'] });
  const message = 'What has been changed in the commit “Prices” since it began would be lost.';
  expect(await ide.gitMergeAbort({})).toMatchObject({ doubt: { message } });
  expect(await ide.gitMergeAbort({ sure: message })).toMatchObject({ ok: true });
  // Nobody has settled anything yet.
  expect(() => git('rebase', 'main')).toThrow();
  expect(await ide.gitMergeAbort({})).toMatchObject({ ok: true });
});

test('a text in conflict is known by its marks also where the project has longer ones', async () => {
  const attributes = '*.md conflict-marker-size=12\n*.txt conflict-marker-size=20\n';
  const names = ['a.md', 'a.txt'];
  const { ide, git, write } = await openRepository({ '.gitattributes': attributes, 'a.md': '', 'a.txt': '' });
  const commit = (title: string) => {
    for (const name of names) write(name, `${title}\n=======\n`);
    git('commit', '-qam', title);
  };
  git('switch', '-qc', 'side');
  commit('Theirs');
  git('switch', '-q', 'main');
  commit('Ours');
  await ide.gitMergeBranch({ branch: 'side' });
  expect(await ide.gitMergeContinue()).toMatchObject({ ok: false, conflicts: names });
  for (const filePath of names) await ide.gitResolveConflict({ filePath, strategy: 'ours' });
  expect(await ide.gitMergeContinue()).toMatchObject({ ok: true });
  for (const name of names) expect(git('show', `HEAD:${name}`)).toBe('Ours\n=======\n');
});

test('a conflict of which one mark was overlooked is not settled, and an underlined heading is no mark', async () => {
  const files = { 'a.md': 'Title\n=======\n', 'b.js': 'one\n' };
  const { ide, git, write } = await openRepository(files);
  const commit = (title: string) => {
    write('a.md', `${title}\n=======\n`);
    write('b.js', `${title}\n`);
    git('commit', '-qam', title);
  };
  git('switch', '-qc', 'side');
  commit('Theirs');
  git('switch', '-q', 'main');
  commit('Ours');
  await ide.gitMergeBranch({ branch: 'side' });
  write('a.md', 'Both\n=======\n');
  write('b.js', 'Ours\n=======\nTheirs\n');
  expect(await ide.gitMergeContinue()).toMatchObject({ ok: false, conflicts: ['b.js'] });
  write('b.js', 'Ours\nTheirs\n');
  expect(await ide.gitMergeContinue()).toMatchObject({ ok: true });
});

test.each([
  ['Begin', 'utf16le', 'utf16le'],
  // Only one side has saved it so.
  ['Begin', 'utf8', 'utf16le'],
  ['\0', 'utf8', 'utf8'],
] as const)(
  'a text that git cannot merge is not taken for settled: %j, %s, %s',
  async (first, ours, theirs) => {
    const { ide, root, git } = await openRepository({ 'a.txt': first });
    const commit = (text: string, encoding: BufferEncoding) => {
      writeFileSync(join(root, 'a.txt'), Buffer.from(text, encoding));
      git('commit', '-qam', text);
    };
    git('switch', '-qc', 'side');
    commit('theirs', theirs);
    git('switch', '-q', 'main');
    commit('ours', ours);
    await ide.gitMergeBranch({ branch: 'side' });
    expect(await ide.gitMergeContinue()).toMatchObject({ ok: false, conflicts: ['a.txt'] });
    expect(await ide.gitCommit({ message: 'Both' })).toMatchObject({ ok: false, conflicts: ['a.txt'] });
  },
);

test('what a rebase, a cherry-pick or a stash leaves half done is settled, with the sides as the person sees them', async () => {
  const { ide, git, write } = await openRepository({ 'a.txt': 'one\n', 'b.txt': 'one\n' });
  const commit = (name: string, text: string) => {
    write(name, text);
    git('commit', '-qam', text);
  };
  git('switch', '-qc', 'own');
  commit('a.txt', 'mine');
  commit('b.txt', 'mine too');
  git('switch', '-q', 'main');
  commit('a.txt', 'theirs');
  commit('b.txt', 'theirs too');
  git('switch', '-q', 'own');
  expect(() => git('rebase', '-q', 'main')).toThrow();

  expect(await ide.gitMergeStatus()).toMatchObject({ underway: 'rebase', conflicts: ['a.txt'] });
  expect((await ide.gitSyncStatus()).summary).toContain('Rebase in progress');
  expect(await ide.gitPush({})).toMatchObject({ message: expect.stringContaining('A rebase is already') });
  await ide.gitResolveConflict({ filePath: 'a.txt', strategy: 'ours' });
  expect(await ide.gitMergeContinue()).toMatchObject({
    conflicts: ['b.txt'],
    message: 'The next commit has conflicts too — resolve them, then Continue',
  });
  await ide.gitResolveConflict({ filePath: 'b.txt', strategy: 'theirs' });
  expect(await ide.gitMergeContinue()).toMatchObject({ ok: true });
  expect([git('branch', '--show-current'), git('show', 'HEAD:a.txt'), git('show', 'HEAD:b.txt')]).toEqual([
    'own\n',
    'mine',
    'theirs too',
  ]);

  git('switch', '-q', 'main');
  commit('a.txt', 'newer');
  expect(() => git('cherry-pick', 'own')).toThrow();
  expect(await ide.gitMergeStatus()).toMatchObject({ underway: 'cherry-pick', canContinue: false });
  expect(await ide.gitMergeAbort({})).toMatchObject({ ok: true });
  expect(await ide.gitMergeStatus()).toMatchObject({ mergeInProgress: false, conflicts: [] });
  expect(() => git('cherry-pick', 'own')).toThrow();
  await ide.gitResolveConflict({ filePath: 'a.txt', strategy: 'ours' });
  expect(await ide.gitMergeContinue()).toMatchObject({ ok: true });
  expect(await ide.gitMergeStatus()).toMatchObject({ mergeInProgress: false });

  write('a.txt', 'stashed');
  git('stash', '-q');
  commit('a.txt', 'newest');
  expect(() => git('stash', 'pop')).toThrow();
  await ide.gitResolveConflict({ filePath: 'a.txt', strategy: 'ours' });
  expect(git('show', ':a.txt')).toBe('stashed');

  git('reset', '-q', '--hard');
  expect(() => git('merge', '--squash', 'own')).toThrow();
  await ide.gitResolveConflict({ filePath: 'a.txt', strategy: 'ours' });
  expect(git('show', ':a.txt')).toBe('newest');
});

test('commits go to another repository and come from there, with what is in the way told', async () => {
  const { ide, root, git, write } = await openRepository({ 'a.txt': 'one\n' });
  const summary = async () => (await ide.gitSyncStatus()).summary;
  expect(await summary()).toBe('No remote yet — set a GitHub/Bitbucket URL');
  git('init', '-q', '--bare', '../hub.git');
  git('remote', 'add', 'hub', '../hub.git');
  expect(await summary()).toBe('Remote set · push to publish main');
  git('remote', 'rename', 'hub', 'origin');
  git('tag', 'main');
  expect(await ide.gitPull({})).toMatchObject({
    message: 'origin has no branch main yet. Push to publish it.',
  });
  expect(await ide.gitPush({})).toMatchObject({ ok: true, branch: 'main', remote: 'origin' });
  expect(await summary()).toBe('In sync with origin/main');

  const other = join(root, '..', 'other');
  git('clone', '-q', '../hub.git', other);
  writeFileSync(join(other, 'a.txt'), 'theirs\n');
  git('-C', other, 'commit', '-qam', 'Theirs');
  git('-C', other, 'push', '-q');
  write('a.txt', 'ours\n');
  expect(await ide.gitPull({})).toMatchObject({
    message: expect.stringMatching(/^error: Your local changes/),
  });
  git('commit', '-qam', 'Ours');
  const refused = await ide.gitPush({});
  expect(refused.message).toContain('rejected');
  expect(refused.message).toContain('Tip: Pull (or fetch) first');
  expect(refused.message).not.toContain('hint:');
  expect(await ide.gitFetch({})).toMatchObject({ ok: true });
  expect(await summary()).toBe('1 ahead · 1 behind origin/main');
  expect(await ide.gitPull({})).toMatchObject({ ok: false, conflict: true, conflicts: ['a.txt'] });
  await ide.gitResolveConflict({ filePath: 'a.txt', strategy: 'theirs' });
  await ide.gitMergeContinue();
  expect(await ide.gitPush({})).toMatchObject({ ok: true });
  git('init', '-q', '--bare', '../copy.git');
  git('remote', 'add', 'copy', '../copy.git');
  expect(await ide.gitPush({ remote: 'copy' })).toMatchObject({ ok: true });
  expect(await summary()).toBe('In sync with origin/main');
  git('switch', '-q', '--detach');
  expect(await ide.gitPush({})).toMatchObject({ message: 'Checkout a named branch before pushing' });
  for (const branch of [':main', '+main', '-f'])
    expect(await ide.gitPush({ branch })).toMatchObject({ ok: false });
});

test('who has rewritten what they have pushed is not told to pull the old commits back', async () => {
  const { ide, git, write } = await openRepository({ 'a.txt': 'one\n' });
  git('init', '-q', '--bare', '../hub.git');
  git('remote', 'add', 'origin', '../hub.git');
  expect(await ide.gitPush({})).toMatchObject({ ok: true });
  write('a.txt', 'two\n');
  git('commit', '-qa', '--amend', '-m', 'Anew');
  const { message } = await ide.gitPush({});
  expect(message).toContain('git push --force-with-lease');
  expect(message).not.toContain('Pull (or fetch) first');
});

test("a fetch keeps branches that a server lacks, also where its branches pass for one's own", async () => {
  const { ide, git } = await openRepository({ 'a.txt': 'one\n' });
  git('clone', '-q', '--bare', '.', '../hub.git');
  git('remote', 'add', '--mirror=fetch', 'origin', '../hub.git');
  git('switch', '-qc', 'idea');
  git('commit', '-q', '--allow-empty', '-m', 'Days of work');
  expect(await ide.gitFetch({})).toMatchObject({ ok: true });
  expect(git('log', '-1', '--format=%s')).toBe('Days of work\n');
});

test('a branch that follows none pulls the one of its name, also where both were begun apart', async () => {
  const { ide, root, git, write } = await openRepository({ 'a.txt': 'one\n' });
  const hub = join(root, '..', 'hub');
  git('init', '-q', hub);
  writeFileSync(join(hub, 'README.md'), 'Shop\n');
  git('-C', hub, 'add', '.');
  git('-C', hub, 'commit', '-qm', 'Begin there');
  git('remote', 'add', 'origin', hub);
  const { doubt } = await ide.gitPull({});
  expect(await ide.gitPull({ sure: doubt!.message })).toMatchObject({ ok: true });
  expect(git('ls-files')).toBe('README.md\na.txt\n');
  write('a.txt', 'two\n');
  writeFileSync(join(hub, 'README.md'), 'Book shop\n');
  git('-C', hub, 'commit', '-qam', 'Say which');
  expect(await ide.gitPull({})).toMatchObject({ ok: true });
  expect(git('show', 'HEAD:README.md')).toBe('Book shop\n');
  git('switch', '-q', '--detach');
  expect(await ide.gitPull({})).toMatchObject({ message: 'Checkout a named branch before pulling' });
});

test('the address of a remote is kept and shown without its password', async () => {
  const { ide, git } = await openRepository({});
  const url = 'https://github.com/ada/shop.git';
  const pasted = 'git clone --depth 1 https://ada:pa55@github.com/ada/shop.git';
  expect(await ide.gitSetRemote({ name: 'my hub', url })).toMatchObject({ message: 'Invalid remote name' });
  expect(await ide.gitSetRemote({ url: 'shop' })).toMatchObject({ ok: false });
  expect(await ide.gitSetRemote({ url: pasted })).toEqual({ ok: true, name: 'origin', url, updated: false });
  expect(git('remote', 'get-url', 'origin')).toBe(`${url}\n`);
  git('remote', 'set-url', 'origin', 'https://ada:pa55@github.com/ada/shop.git');
  expect(await ide.gitGetRemotes()).toMatchObject({ remotes: [{ name: 'origin', url }], originUrl: url });
});

test('commits go to the address that somebody gives a remote, and no longer to its others', async () => {
  const { ide, git } = await openRepository({});
  const [company, own] = ['https://github.com/company/shop.git', 'https://github.com/ada/shop.git'];
  const pushed = () => git('remote', 'get-url', '--push', '--all', 'origin').toString();
  git('remote', 'add', 'origin', company);
  git('remote', 'set-url', '--add', 'origin', 'https://github.com/company/mirror.git');
  git('remote', 'set-url', '--push', 'origin', 'git@github.com:company/shop.git');
  expect(await ide.gitSetRemote({ url: own })).toMatchObject({ ok: true, updated: true });
  expect(pushed()).toBe(`${own}\n`);
  git('remote', 'set-url', '--push', 'origin', 'no_push');
  await ide.gitSetRemote({ url: company });
  expect(pushed()).toBe('no_push\n');
});

test('a clone opens its folder, unless the person has gone on to another', async () => {
  const { ide, root, git } = await openRepository({ 'a.txt': 'one\n' });
  git('branch', 'dev');
  const lines: string[] = [];
  ide.onCloneProgress(({ message }) => void lines.push(message));
  const targetParent = join(root, '..');
  const clone = (destinationName: string) => ide.cloneRepo({ repoUrl: root, targetParent, destinationName });
  const folderPath = join(targetParent, 'My-Copy');
  expect(await clone('My Copy!')).toEqual({ ok: true, folderPath, isOpen: true });
  expect(await ide.getActiveWorkspace()).toMatchObject({ workspace: folderPath });
  expect(lines.join()).toContain('Cloning into');
  expect(await clone('My Copy')).toMatchObject({ message: 'Destination folder already exists' });

  const waits = clone('second');
  await ide.openWorkspace({ folderPath: root });
  expect(await waits).toMatchObject({ ok: true, isOpen: false });
  expect(await ide.getActiveWorkspace()).toMatchObject({ workspace: root });
  const repoUrl = `git clone -b dev "${root}"`;
  expect(await ide.cloneRepo({ repoUrl, targetParent, destinationName: 'third' })).toMatchObject({
    ok: true,
  });
  expect(git('-C', join(targetParent, 'third'), 'branch', '--show-current')).toBe('dev\n');
  expect(
    await ide.cloneRepo({ repoUrl: 'https://a:b@127.0.0.1:9/x.git', targetParent, destinationName: '' }),
  ).toMatchObject({ ok: false, message: expect.not.stringContaining('a:b') });
  expect(
    await ide.cloneRepo({ repoUrl: `file://${root}/gone`, targetParent, destinationName: '' }),
  ).toMatchObject({
    message: expect.stringMatching(/^fatal: .*gone' does not appear to be a git repository/),
  });
});

test('a clone has its files also where the server names a branch that nobody has pushed', async () => {
  const { ide, root, git } = await openRepository({ 'a.txt': 'one\n' });
  git('init', '-q', '--bare', '--initial-branch=trunk', '../hub.git');
  git('push', '-q', '../hub.git', 'HEAD:refs/heads/our/main');
  const request = {
    repoUrl: join(root, '../hub.git'),
    targetParent: join(root, '..'),
    destinationName: 'copy',
  };
  expect(await ide.cloneRepo(request)).toMatchObject({ ok: true });
  expect(git('-C', '../copy', 'status', '-sb')).toBe('## our/main...origin/our/main\n');
});

test('submodules come with a clone, and follow a pull unless somebody has moved them', async () => {
  const { ide, root, git, write, home } = await openRepository({ 'a.txt': 'one\n' });
  home.write('.gitconfig', `${ADA}[protocol "file"]\n\tallow = always\n`);
  const part = join(root, '..', 'part');
  const commitPart = (text: string) => {
    writeFileSync(join(part, 'p.txt'), text);
    git('-C', part, 'add', '.');
    git('-C', part, 'commit', '-qm', text);
  };
  git('init', '-q', part);
  commitPart('one');
  git('submodule', '--quiet', 'add', part, 'my parts/(a)');
  git('commit', '-qm', 'Add the part');
  const targetParent = join(root, '..');
  expect(await ide.cloneRepo({ repoUrl: root, targetParent, destinationName: 'copy' })).toMatchObject({
    ok: true,
  });
  const copy = join(targetParent, 'copy/my parts/(a)');
  const text = () => readFileSync(join(copy, 'p.txt'), 'utf8');
  expect(text()).toBe('one');

  const move = (to: string) => {
    commitPart(to);
    git('-C', 'my parts/(a)', 'pull', '-q');
    write('a.txt', to);
    git('commit', '-qam', to);
  };
  move('two');
  expect(await ide.gitPull({})).toMatchObject({ ok: true });
  expect(text()).toBe('two');

  // A new one comes along.
  git('submodule', '--quiet', 'add', part, 'second');
  git('commit', '-qm', 'Add another');
  expect(await ide.gitPull({})).toMatchObject({ ok: true });
  expect(existsSync(join(targetParent, 'copy/second/p.txt'))).toBe(true);

  git('-C', '../copy/my parts/(a)', 'switch', '-q', '--detach', 'HEAD~1');
  move('three');
  expect(await ide.gitPull({})).toMatchObject({ ok: true });
  expect(text()).toBe('one');
});

test('what is told of the work at hand holds no secret, and of all but code only how much has changed', async () => {
  const old = {
    'orders.json': '[{"name":"Emil"}]\n',
    'left.json': '[{"name":"Emil"}]',
    'notes.md': 'Emil\n',
  };
  const files = { 'a.js': 'one\n', '.env': 'A=1\n', 'patients.csv': 'name\n', ...old };
  const { ide, write, root } = await openRepository(files);
  expect(await ide.gitCommitContext({})).toMatchObject({
    message: 'No changes to summarize. Stage files first.',
  });
  write('new.js', 'one\n');
  expect(await ide.gitCommitContext({})).toMatchObject({ status: '?? new.js', diff: '', usedUnstaged: true });
  for (const name of ['orders.json', 'patients.csv', 'notes.md']) write(name, 'Hilde\n');
  rmSync(join(root, 'left.json'));
  expect(await ide.gitCommitContext({})).toMatchObject({ diff: '', usedUnstaged: true });
  write('.env', 'TOKEN=abcdefgh\n');
  write('a.js', 'password = "hunter22"\n');
  const context = await ide.gitCommitContext({});
  expect(context).toMatchObject({ ok: true, branch: 'main', usedUnstaged: true, recentMessages: ['Begin'] });
  expect(context.diff).toContain('password = "[REDACTED]"');
  expect(context.diffStat).toMatch(/orders\.json +\| 2/);
  expect(JSON.stringify(context)).not.toMatch(/hunter22|abcdefgh|\.env|Hilde|Emil/);
  // Somebody may have deleted in the editor what stands there.
  const unsaved = [join(root, 'a.js')];
  expect(await ide.gitCommitContext({ unsaved })).toMatchObject({ status: context.status, diff: '' });
});

test('what is a password in a row that has changed, the head of its table tells', async () => {
  const rows = Array.from({ length: 40 }, (_, at) => `  ('ann${at}', 'Brook${at}x'),`);
  const text = (of: readonly string[]) =>
    ['db.query(`INSERT INTO users (name, password) VALUES', ...of, "  ('bob', 'Brook')`);", ''].join('\n');
  const { ide, write } = await openRepository({ 'users.js': text(rows) });
  write('users.js', text(rows.with(9, "  ('eve', 'Brook9y'),").with(30, "  ('eve', 'Brook30y'),")));
  const { diff = '' } = { diff: '', ...(await ide.gitCommitContext({})) };
  expect(diff).not.toContain('Brook');
  const hidden = (name: string) => `  ('${name}', '[REDACTED]'),`;
  expect(diff.split('\n').slice(6, -1)).toEqual([
    ...['ann6', 'ann7', 'ann8'].map((name) => ` ${hidden(name)}`),
    `-${hidden('ann9')}`,
    `+${hidden('eve')}`,
    ...['ann10', 'ann11', 'ann12'].map((name) => ` ${hidden(name)}`),
    '@@',
    ...['ann27', 'ann28', 'ann29'].map((name) => ` ${hidden(name)}`),
    `-${hidden('ann30')}`,
    `+${hidden('eve')}`,
    ...['ann31', 'ann32', 'ann33'].map((name) => ` ${hidden(name)}`),
  ]);
});

test('the agent is told of the open folder alone, wherever its repository begins', async () => {
  const files = { 'notes.js': 'old diary\n', 'lib/a.js': 'one\n' };
  const { ide, write, git } = await openRepository(files, { open: 'lib' });
  git('commit', '-qm', 'Keep a diary', '--allow-empty');
  write('notes.js', 'new diary\n');
  write('lib/a.js', 'two\n');
  const told = [await ide.gitCommitContext({}), await ide.gitCommitContext({ inFolder: true })];
  expect(told.map((all) => JSON.stringify(all).match(/diary|notes|\+two/g)?.length)).toEqual([10, 1]);
  expect(told[1]).toMatchObject({ status: ' M lib/a.js', recentMessages: ['Begin'] });
});

test('new files of secrets are staged by name alone, and named when all else is', async () => {
  const { ide, write, statuses } = await openRepository({ '.env.local': 'A=1\n' });
  for (const name of ['.env', '.env.local', 'a.txt', 'web/b.txt', 'web/deep/tls.key', 'certs/ca.pem']) {
    write(name, 'A=2\n');
  }
  expect(await ide.gitStageFile({ filePath: 'web/' })).toEqual({ ok: true, left: ['web/deep/tls.key'] });
  expect(await ide.gitStageAll()).toEqual({ ok: true, left: ['.env', 'certs/ca.pem', 'web/deep/tls.key'] });
  const staged = { '.env.local': 'M ', 'a.txt': 'A ', 'web/b.txt': 'A ' };
  expect(await statuses()).toEqual({ ...staged, '.env': '??', 'certs/': '??', 'web/deep/': '??' });
  for (const filePath of ['.env', 'certs/', 'web/deep/']) {
    expect(await ide.gitStageFile({ filePath })).toEqual({ ok: true });
  }
  expect(Object.values(await statuses())).not.toContain('??');
  write('.qav/mcp.json', '{ "env": { "GITHUB_TOKEN": "ghp_1a2B3c4D5e6F7g8H9i0JkLmNoPqRsTuVwXyZ" } }');
  write('web/mcp.json', '{ "command": "node" }');
  write('.qav/memories.json', '{ "memories": [{ "text": "Meyer pays late" }] }');
  // As cloud services name what they let people download.
  write('shop-4f2a1b.json', '{ "private_key": "-----BEGIN PRIVATE KEY-----\\nMIIEvQIBADAN" }');
  expect(await ide.gitStageAll()).toEqual({
    ok: true,
    left: ['.qav/mcp.json', '.qav/memories.json', 'shop-4f2a1b.json'],
  });
});

test('installed packages are staged by name alone, unless git knows the folder already', async () => {
  const { ide, write, statuses } = await openRepository({ 'action/node_modules/core/a.js': 'one\n' });
  const installed = [
    'node_modules/express/a.js',
    'api/node_modules/cors/a.js',
    'venv/pyvenv.cfg',
    'venv/lib/a.py',
  ];
  for (const name of [...installed, 'api/index.js', 'action/node_modules/new/a.js']) write(name, 'two\n');
  const packages = ['api/node_modules/', 'node_modules/', 'venv/'];
  expect(await ide.gitStageAll()).toEqual({ ok: true, left: packages });
  expect(await statuses()).toEqual({
    'action/node_modules/new/a.js': 'A ',
    'api/index.js': 'A ',
    ...Object.fromEntries(packages.map((name) => [name, '??'])),
  });
  expect(await ide.gitStageFile({ filePath: 'node_modules/' })).toEqual({ ok: true });
  expect(await statuses()).toMatchObject({ 'node_modules/express/a.js': 'A ' });
});

test("one's own files beside a Python environment are staged with all else", async () => {
  const { ide, write, statuses } = await openRepository({ 'api/app.py': 'one\n' });
  for (const name of ['api/app.py', 'api/pyvenv.cfg', 'api/new.py']) write(name, 'two\n');
  expect(await ide.gitStageAll()).toEqual({ ok: true });
  expect(await statuses()).toEqual({ 'api/app.py': 'M ', 'api/new.py': 'A ', 'api/pyvenv.cfg': 'A ' });
});

test('a repository within another one is staged in no way: others would get an empty folder', async () => {
  const { ide, write, git, statuses } = await openRepository({ 'a.txt': 'one\n' });
  for (const name of ['web/a.txt', 'web/kit/a.txt', 'begun/a.txt']) write(name, 'two\n');
  for (const name of ['web/kit', 'begun']) git('init', '-q', name);
  git('-C', 'web/kit', 'add', '.');
  git('-C', 'web/kit', 'commit', '-qm', 'Begin');
  expect(await ide.gitStageFile({ filePath: 'web/' })).toEqual({ ok: true, inner: ['web/kit/'] });
  expect(await ide.gitStageAll()).toEqual({ ok: true, inner: ['begun/', 'web/kit/'] });
  expect(await ide.gitStageFile({ filePath: 'web/kit/' })).toMatchObject({ ok: false });
  expect(await statuses()).toEqual({ 'web/a.txt': 'A ', 'begun/': '??', 'web/kit/': '??' });
});

test("a repository around all of a person's files has no others staged with those of a project", async () => {
  const { ide, write, statuses, git, root } = await openRepository({});
  const home = join(root, '..');
  git('init', '-q', home);
  rmSync(join(root, '.git'), { recursive: true });
  write('a.txt', 'one\n');
  write('../Documents/letter.txt', 'Dear Hilde\n');
  await ide.openWorkspace({ folderPath: root });
  expect(await ide.gitStageAll()).toEqual({ ok: true, within: 'shop' });
  expect(await statuses()).toMatchObject({ 'shop/a.txt': 'A ', 'Documents/': '??' });
  await ide.openWorkspace({ folderPath: home });
  expect(await ide.gitStageAll()).toMatchObject({ ok: false });
});
