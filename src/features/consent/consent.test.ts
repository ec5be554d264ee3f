/*
 * Plays the person who answers each question with yes, and checks how far that answer reaches. One
 * test shows that a yes given for one feature also holds for another that starts the same command.
 * The other runs ordinary git repositories through many steps and counts the questions.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { gitAt } from '../../../test/git.ts';
import { openHost } from '../../../test/in-process.ts';
import type { MayAsk } from './channels.ts';

test('a yes counts for whatever starts a program, and for no other one', async () => {
  const host = await openHost({
    files: {
      'w/package.json': '{ "name": "launch-countdown-demo" }',
      'w/server.js': '',
      'w/lib/edge-deploy.js': '',
    },
  });
  const { desktopIDE: ide } = await host.openWindow(async () => ({}));
  await ide.openWorkspace({ folderPath: join(host.home.folder, 'w') });
  const named = async () => (await ide.guidedDemoMayStart({})).asks?.programs.map(({ what }) => what);
  expect(await named()).toEqual(['npm install', 'node server.js']);
  // A yes is kept by folder and by the text of the command, so this one removes `node server.js`
  // from the demo's question too. `npm install` was not allowed with it and is still named.
  await ide.allowPrograms((await ide.roboticsErEdgeCtl({ action: 'package' })).asks!);
  expect(await named()).toEqual(['npm install']);
});

const husky = (folder: string) => {
  mkdirSync(join(folder, '.husky/_'), { recursive: true });
  // Git skips a hook that is not executable, hence the mode.
  writeFileSync(join(folder, '.husky/_/pre-commit'), '#!/bin/sh\n', { mode: 0o755 });
  gitAt(folder)('config', 'core.hooksPath', '.husky/_');
};

test.each([
  ['settings of its own', 0, {}, (folder: string) => gitAt(folder)('config', 'alias.st', 'status')],
  [
    'Git LFS',
    0,
    { 'w/.gitattributes': '*.psd filter=lfs diff=lfs merge=lfs -text\n' },
    (folder: string) => gitAt(folder)('config', 'filter.lfs.clean', 'git-lfs clean -- %f'),
  ],
  [
    'hooks, and a submodule with more of them',
    1,
    {},
    (folder: string) => {
      const git = gitAt(folder);
      // Git refuses to clone a submodule from a local path unless this protocol is allowed. The
      // repository is added to itself, which needs the commit made before `prepare` runs.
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
  const line = (command: string) => () => ide.shellMayStart({ command });
  const steps = [
    ...['', 'npm test', 'go build .', 'git st', 'cmake -B build', 'git -C part commit'].map(line),
    ...[() => ide.gitStageFile({ filePath: 'a.txt' }), () => ide.gitCreateBranch({ name: 'mine' })],
  ];
  // The second pass takes the same steps backwards and expects no question, since each yes from
  // the first pass was kept. `toReversed` returns a new array, so `order === steps` holds only in
  // the first pass.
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
