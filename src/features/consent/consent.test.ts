import { chmodSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { gitAt } from '../../../test/git.ts';
import { openHost } from '../../../test/in-process.ts';
import { openUserData } from '../userdata/host/userdata.ts';
import type { MayAsk } from './channels.ts';

const FILES = {
  'w/package.json': '{ "name": "launch-countdown-demo" }',
  'w/server.js': '',
  'w/lib/edge-deploy.js': '',
  'w/one/src/a.rs': '',
  'w/one/Cargo.toml': '[package]\nname = "a"\nbuild = "b.rs"',
  'w/.git/hooks/post-commit': '#!/bin/sh\n',
};

async function openFolder() {
  const host = await openHost({ files: FILES });
  const { desktopIDE: ide } = await host.openWindow(async () => ({}));
  const folder = join(host.home.folder, 'w');
  chmodSync(join(folder, '.git/hooks/post-commit'), 0o755);
  gitAt(folder, host.home.env)('init', '-q');
  await ide.openWorkspace({ folderPath: folder });
  const steps = {
    git: () => ide.shellMayStart({ command: 'git status' }),
    run: () => ide.runMayStart({ runtime: 'rust', targetPath: join(folder, 'one/src/a.rs') }),
    demo: () => ide.guidedDemoMayStart({}),
    edge: () => ide.roboticsErEdgeCtl({ action: 'package' }),
  };
  return { ide, folder, steps, trustIn: openUserData(host.home.userData).trustIn };
}

test.each([
  ['git', 'git-consent.json', { isAllowed: true }],
  ['run', 'run-allowed.json', ['two/Cargo.toml']],
  ['demo', 'demo-allowed.json', true],
  ['edge', 'edge-allowed.json', true],
] as const)('what an earlier version has kept of a yes to %s goes on counting', async (kind, file, kept) => {
  const { folder, steps, trustIn } = await openFolder();
  expect((await steps[kind]()).asks).toBeDefined();
  trustIn(folder, kind === 'git' ? join(folder, '.git') : folder).writeJson(file, kept);
  expect((await steps[kind]()).asks).toBeUndefined();
});

test('a question names all that the folder brings; a yes counts for whatever starts it, and for no other program', async () => {
  const { ide, steps } = await openFolder();
  const named = async () => (await steps.demo()).asks?.programs.map(({ what }) => what);
  expect(await named()).toEqual(['npm install', 'node server.js', 'Cargo.toml', '.git/hooks/post-commit']);
  await ide.allowPrograms((await steps.edge()).asks!);
  expect(await named()).toEqual(['npm install']);
  for (const step of [steps.git, steps.run]) expect(await step()).toEqual({ ok: true });
});

test('who has agreed to something of a folder is not asked about the hooks that they install there later', async () => {
  const { ide, folder, steps } = await openFolder();
  const hook = join(folder, '.git/hooks/post-commit');
  rmSync(hook);
  const { asks } = await steps.run();
  expect(asks).toMatchObject({ programs: [{ what: 'Cargo.toml' }] });
  await ide.allowPrograms(asks!);
  writeFileSync(hook, '#!/bin/sh\n', { mode: 0o755 });
  expect(await steps.git()).toEqual({ ok: true });
});

test('who opens a shell is asked once, whatever the folder and the repositories in it bring', async () => {
  const { ide, folder } = await openFolder();
  const nested = join(folder, 'one');
  gitAt(nested)('init', '-q');
  for (const place of [folder, nested]) gitAt(place)('config', 'core.fsmonitor', './x');
  await ide.openWorkspace({ folderPath: folder });
  symlinkSync('../../..', join(folder, 'up'));
  const { asks } = await ide.shellMayStart({ command: '' });
  expect(asks).toMatchObject({ folder });
  const named = asks!.programs.map(({ what }) => what);
  expect(named).toEqual([...new Set(named)]);
  for (const what of [/^up → /, /^core.fsmonitor = /, /^one: core.fsmonitor = /])
    expect(named).toContainEqual(expect.stringMatching(what));
  expect(await ide.allowPrograms(asks!)).toEqual({ ok: true });
  expect(await ide.shellMayStart({ command: '' })).toEqual({ ok: true });
});

const husky = (folder: string) => {
  mkdirSync(join(folder, '.husky/_'), { recursive: true });
  writeFileSync(join(folder, '.husky/_/pre-commit'), '#!/bin/sh\n', { mode: 0o755 });
  gitAt(folder)('config', 'core.hooksPath', '.husky/_');
};

test.each([
  [
    'settings as in many a project',
    0,
    {
      'w/.devcontainer/compose.yml': 'volumes:\n  - ../..:/workspaces:cached\n',
      'w/.travis.yml': 'script: cmake ..\n',
      'w/pytest.ini': '[pytest]\npythonpath = ..\n',
      'w/test/--help': '',
      'w/Cargo.toml': '[package]\nname = "a"\nversion = "0.1.0"\n\n[dependencies]\n',
      'w/src/main.rs': '',
    },
    (folder: string) => gitAt(folder)('config', 'alias.st', 'status'),
  ],
  [
    'Git LFS',
    0,
    { 'w/.gitattributes': '*.psd filter=lfs diff=lfs merge=lfs -text\n' },
    (folder: string) => gitAt(folder)('config', 'filter.lfs.clean', 'git-lfs clean -- %f'),
  ],
  [
    'hooks, a submodule with more of them, and languages that start something',
    1,
    { 'w/Cargo.toml': '[package]\nbuild = "b.rs"\n', 'w/src/main.rs': '', 'w/.Rprofile': '', 'w/a.R': '' },
    (folder: string) => {
      const git = gitAt(folder);
      git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', folder, 'part');
      for (const place of [folder, join(folder, 'part')]) husky(place);
    },
  ],
] as const)('an ordinary repository asks once in its life or never: %s', async (_, most, files, prepare) => {
  const host = await openHost({ files: { 'w/a.txt': 'one\n', ...files } });
  const { desktopIDE: ide } = await host.openWindow(async () => ({}));
  const folder = join(host.home.folder, 'w');
  const git = gitAt(folder, host.home.env);
  git('init', '-q');
  git('add', 'a.txt');
  git('commit', '-qm', 'One');
  prepare(folder);
  await ide.openWorkspace({ folderPath: folder });
  const run = (runtime: string, path: string) => () =>
    ide.runMayStart({ runtime, targetPath: join(folder, path) });
  const line = (command: string) => () => ide.shellMayStart({ command });
  const steps = [
    ...['', 'npm test', 'git st', 'cmake -B build', 'git -C part commit'].map(line),
    ...[run('rust', 'src/main.rs'), run('r', 'a.R'), run('python', 'a.py')],
    ...[() => ide.gitStageFile({ filePath: 'a.txt' }), () => ide.gitCreateBranch({ name: 'mine' })],
  ];
  for (const order of [steps, steps.toReversed()]) {
    let asked = 0;
    for (const step of order) {
      const { asks } = (await step()) as MayAsk;
      if (asks) await ide.allowPrograms(asks);
      if (asks) asked++;
    }
    expect(asked).toBe(order === steps ? most : 0);
  }
});
