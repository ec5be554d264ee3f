import { chmodSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { gitAt } from '../../../test/git.ts';
import { openHost } from '../../../test/in-process.ts';
import { openUserData } from '../userdata/host/userdata.ts';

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
