/** Folders from strangers, whose configuration and hooks name a program that would leave a mark. */
import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { type Host, openHost } from '../../../../test/in-process.ts';

const ADA = `[user]
	name = Ada
	email = ada@example.com
[init]
	defaultBranch = main
[protocol "file"]
	allow = always
`;

const writeAt = (path: string, text: string, mode = 0o644) => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
  chmodSync(path, mode);
};

/** "shop" has one commit and a submodule "part"; `mark` is the file that no program may write unasked. */
async function openShop(host: Host) {
  const root = join(host.home.folder, 'shop');
  const mark = join(host.home.folder, 'mark');
  const env = { ...process.env, ...host.home.env };
  const gitIn = (cwd: string, ...args: string[]) => execFileSync('git', args, { cwd, env, encoding: 'utf8' });
  const git = (...args: string[]) => gitIn(root, ...args);
  if (!existsSync(root)) {
    const part = join(host.home.folder, 'part');
    for (const folder of [part, root]) {
      writeAt(join(folder, 'a.txt'), 'one\n');
      gitIn(folder, 'init', '-q');
      gitIn(folder, 'add', '.');
      gitIn(folder, 'commit', '-qm', 'Begin');
    }
    git('submodule', '--quiet', 'add', part, 'libs/part');
    git('commit', '-qm', 'Add the part');
    git('remote', 'add', 'origin', part);
  }
  const { desktopIDE: ide } = await host.openWindow(async () => ({}));
  await ide.openWorkspace({ folderPath: root });
  const hook = (path: string) => writeAt(join(root, path), `#!/bin/sh\necho ran >>"${mark}"\n`, 0o755);
  return { ide, root, mark, git, gitIn, hook };
}

type Shop = Awaited<ReturnType<typeof openShop>>;

const CASES: readonly (readonly [string, (shop: Shop, program: string) => void])[] = [
  ['a hook', ({ hook }) => hook('.git/hooks/post-commit')],
  [
    'hooks among the files',
    ({ hook, git }) => {
      hook('.husky/_/post-commit');
      git('config', 'core.hooksPath', '.husky/_');
    },
  ],
  ['fsmonitor', ({ git }, program) => void git('config', 'core.fsmonitor', program)],
  [
    'a filter',
    ({ git, root }, program) => {
      writeAt(join(root, '.gitattributes'), '* filter=x\n');
      git('config', 'filter.x.clean', `${program}; cat`);
    },
  ],
  [
    'a program that signs',
    ({ git, root }, program) => {
      writeAt(join(root, '../sign'), `#!/bin/sh\n${program}\n`, 0o755);
      git('config', 'gpg.program', join(root, '../sign'));
      git('config', 'commit.gpgSign', 'true');
    },
  ],
  [
    'settings from another file',
    ({ git, root }, program) => {
      writeAt(join(root, 'settings'), `[core]\n\tfsmonitor = "${program.replaceAll('"', '\\"')}"\n`);
      git('config', 'include.path', '../settings');
    },
  ],
  [
    'a submodule in use',
    ({ gitIn, root }, program) => void gitIn(join(root, 'libs/part'), 'config', 'core.fsmonitor', program),
  ],
];

test.each(CASES)('%s starts after a yes only, and then for good', async (_, bring) => {
  const host = await openHost({ files: { '.gitconfig': ADA } });
  const shop = await openShop(host);
  const { ide, root, mark, git } = shop;
  bring(shop, `echo ran >>"${mark}"`);
  writeFileSync(join(root, 'a.txt'), 'two\n');
  const refused = async (steps: readonly (() => Promise<unknown>)[]) => {
    for (const step of steps) {
      expect(await step()).toMatchObject({
        ok: false,
        message: expect.stringContaining('Nothing was done: this repository brings programs'),
        asks: { folder: root },
      });
    }
  };
  await refused([
    () => ide.gitStageFile({ filePath: 'a.txt' }),
    () => ide.gitCommit({ message: 'Two' }),
    () => ide.gitCreateBranch({ name: 'other' }),
    () => ide.gitFetch({}),
  ]);
  expect(existsSync(mark)).toBe(false);
  await refused([
    () => ide.gitStageAll(),
    () => ide.gitSwitchBranch({ name: 'main' }),
    () => ide.gitPull({}),
    () => ide.gitPush({}),
    () => ide.gitMergeBranch({ branch: 'side' }),
  ]);

  const { asks } = (await ide.gitStageAll()) as unknown as { asks: { folder: string; id: string } };
  expect(await ide.gitAllowPrograms({ ...asks, id: 'other' })).toMatchObject({ ok: false });
  expect(await ide.gitStageAll()).toMatchObject({ ok: false });
  expect(await ide.gitAllowPrograms(asks)).toEqual({ ok: true });
  expect(await ide.gitStageAll()).toEqual({ ok: true });
  await ide.gitCommit({ message: 'Two' });
  expect(existsSync(mark)).toBe(true);

  rmSync(mark, { force: true });
  host.kill();
  const again = await openShop(await openHost({ home: host.home }));
  writeFileSync(join(root, 'a.txt'), 'three\n');
  expect(await again.ide.gitStageAll()).toEqual({ ok: true });
  await again.ide.gitCommit({ message: 'Three' });
  expect(existsSync(mark)).toBe(true);
  if (!_.startsWith('a program')) expect(git('log', '-1', '--format=%s')).toBe('Three\n');
});
