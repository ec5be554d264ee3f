/*
 * Drives the tasks section of a whole workbench through its Command field, its buttons and the
 * registered commands. Each test opens a workbench first and only then imports the page's modules,
 * and its folders are made of a few tiny files. What must not happen is checked after something
 * that can be waited for, such as an answer on the page or a reported file change, since a check
 * made too early would pass by itself.
 */
import { chmodSync, existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { gitAt } from '../../../../test/git.ts';
import { button, openWorkbench, says } from '../../../../test/workbench.ts';

// The same section is shown twice, first on request and then just because a folder opens; only the
// first may take the focus.
test('the line for a command has the keyboard once somebody asks for the tasks, and never by itself', async () => {
  const { page, openProject } = await openWorkbench();
  await openProject('shop', { 'a.txt': '' });
  const { runCommand } = await import('../../workbench/page/commands.ts');
  const command = page.getByRole('textbox', { name: 'Command', exact: true });
  const isThere = () => command.evaluate((field) => field === document.activeElement);
  runCommand('open-tasks-panel');
  await expect.poll(isThere).toBe(true);
  runCommand('close-folder');
  // The old field has to be gone, so that the next look is at the one made for the second folder.
  await expect.poll(command.count).toBe(0);
  await openProject('garden', { 'b.txt': '' });
  expect(await isThere()).toBe(false);
});

// Git runs the program named in core.fsmonitor during "git status". Here that is a script which
// leaves watch.sh.started beside itself, so the file tells whether it ran.
test('a task asks first what the folder would start with it', async () => {
  const { page, openProject, close } = await openWorkbench();
  const folder = await openProject('shop', {
    'watch.sh': '#!/bin/sh\ntouch "$0.started"\n',
  });
  // Git could not start the script without this, and the absent file would prove nothing.
  chmodSync(join(folder, 'watch.sh'), 0o755);
  const git = gitAt(folder);
  git('init', '-q');
  git('config', 'core.fsmonitor', './watch.sh');
  const { runCommand } = await import('../../workbench/page/commands.ts');
  runCommand('open-tasks-panel');
  const run = async (line: string) => {
    await page.getByRole('textbox', { name: 'Command', exact: true }).fill(line);
    await button('Run Task').click();
  };
  await run('git status');
  await says('core.fsmonitor = ./watch.sh');
  await button('Not now').click();
  await says('[error] Not started');
  expect(existsSync(join(folder, 'watch.sh.started'))).toBe(false);

  // A line that starts nothing of the folder's runs through without a question, also right after a
  // refusal.
  await run('echo the task');
  await says('[task exited: 0]');
  await close();
});

test('a server that runs on is started anew in its own folder alone: elsewhere its line means the program of another', async () => {
  const { page, openProject, desktopIDE, close } = await openWorkbench();
  const files = { 'server.js': "require('./cart.js'); setInterval(() => {}, 1000)", 'cart.js': '' };
  const own = await openProject('own', files);
  const { runCommand } = await import('../../workbench/page/commands.ts');
  runCommand('open-tasks-panel');
  await page.getByRole('textbox', { name: 'Command', exact: true }).fill('node server.js');
  await button('Run Task').click();
  await says('Task started');
  const { task } = await import('./tasks.ts');
  const offered = () => task.offer.value?.hint;

  const mailed = await openProject('mailed', files);
  // Listening begins before the write, so the event cannot be missed.
  const isHeard = new Promise<void>((resolve) => void desktopIDE.onFilesChanged(() => resolve()));
  writeFileSync(join(mailed, 'cart.js'), '1');
  await isHeard;
  expect(offered()).toBeUndefined();

  await desktopIDE.openWorkspace({ folderPath: own });
  writeFileSync(join(own, 'cart.js'), '1');
  await expect.poll(offered).toContain('cart.js was changed');
  await desktopIDE.openWorkspace({ folderPath: mailed });
  await expect.poll(offered).toBeUndefined();
  await close();
});
