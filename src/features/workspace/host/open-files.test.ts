/*
 * Drives a real host with real files, git commands, pipes and devices, and looks at what reaches
 * the page. The first test collects each change that a window is told of and follows one folder
 * through the life of its repository, then switches to another. The second opens folders in which
 * a careless read would never return, so that finishing at all is part of the result.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { gitAt } from '../../../../test/git.ts';
import { openHost } from '../../../../test/in-process.ts';
import type { FilesChange } from '../channels.ts';

test('files and repository are told of together, whichever folder is open', async () => {
  const host = await openHost({ files: { 'w/a': 'a', 'other/b': 'b' } });
  const window = await host.openWindow(async () => ({}));
  const told: FilesChange[] = [];
  window.desktopIDE.onFilesChanged((change) => told.push(change));
  const [root, other] = ['w', 'other'].map((name) => join(host.home.folder, name)) as [string, string];
  const git = gitAt(root);
  const expectChange = async (act: () => unknown, change: Partial<FilesChange>) => {
    // Emptied before the act, so that a change from an earlier step cannot pass for this one.
    told.length = 0;
    act();
    await expect.poll(() => told).toContainEqual(expect.objectContaining(change));
  };

  await window.desktopIDE.openWorkspace({ folderPath: root });
  await window.desktopIDE.listFolderTree(root);
  await expectChange(() => git('init'), { root, git: true });
  await expectChange(() => writeFileSync(join(root, 'a'), 'b'), {
    folders: [root],
    listings: [],
    git: false,
  });
  await expectChange(() => git('add', '.'), { git: true });
  await expectChange(() => git('commit', '-m', 'one'), { git: true });
  // The repository has to be followed anew after this, or the `init` and `add` below would go
  // unheard.
  await expectChange(() => rmSync(join(root, '.git'), { recursive: true }), { git: true });
  await expectChange(() => git('init'), { git: true });
  await expectChange(() => git('add', '.'), { git: true });

  await window.desktopIDE.openWorkspace({ folderPath: other });
  await window.desktopIDE.listFolderTree(other);
  // Nothing is awaited between this and the emptying of `told`, so late word of it would still
  // arrive there and fail the last check.
  mkdirSync(join(root, 'unseen'));
  await expectChange(() => mkdirSync(join(other, 'c')), { root: other, listings: [other], git: false });
  expect(told.every((change) => change.root === other)).toBe(true);
});

test('a pipe or a device where the workbench looks by itself holds nothing up', async () => {
  const host = await openHost({ files: { 'pipes/a.txt': '', 'devices/a.txt': '' } });
  const at = (path: string) => join(host.home.folder, path);
  // Opening a pipe to read normally waits for a writer, and none ever comes.
  for (const name of ['pipes/.git', 'pipes/mcp.json']) execFileSync('mkfifo', [at(name)]);
  // This device has no end: reading until the file is over would go on forever.
  symlinkSync('/dev/zero', at('devices/.git'));
  symlinkSync('/dev/zero', at('devices/mcp.json'));
  const { desktopIDE } = await host.openWindow(async () => ({}));
  for (const folder of ['pipes', 'devices']) {
    mkdirSync(at(`${folder}/.qav`));
    symlinkSync('../mcp.json', at(`${folder}/.qav/mcp.json`));
    expect(await desktopIDE.openWorkspace({ folderPath: at(folder) })).toMatchObject({ ok: true });
    expect(await desktopIDE.mcpList()).toMatchObject({ ok: true, servers: [] });
  }
});
