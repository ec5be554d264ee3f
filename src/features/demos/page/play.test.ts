/*
 * Plays whole demos in a workbench page, from the menu to the reply and the preview. A shell
 * script takes the place of npm and reads from a file how each installation ends, while a mock
 * answers for the demo server. Timers run 40 times faster, so the tests wait for text and state on
 * the page rather than for fixed times. Each test gets a new workbench and a mock without earlier
 * calls.
 */
import { chmodSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { packDemos } from '../../../../scripts/pack-demos.js';
import { openWorkbench, type Workbench } from '../../../../test/workbench.ts';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { serialChannels } from '../../serial/channels.ts';
import { demoChannels } from '../channels.ts';
import { demoNamed } from '../demos.ts';

/** Says how each installation goes, in turn; the last word holds. */
const NPM = `#!/bin/sh
what=$(head -n 1 "$HOME/npm.txt")
[ "$(wc -l < "$HOME/npm.txt")" -gt 1 ] && sed -i 1d "$HOME/npm.txt"
case "$what" in
  fail) echo "npm error code ENOTFOUND" >&2; exit 1 ;;
  hang) sleep 60 ;;
esac
`;

let workbench: Workbench;
const started = vi.fn();

beforeAll(() => {
  packDemos();
  // Kept before the stub goes in, since the stub would otherwise call itself. Dividing by 40 turns
  // the 40,000 ms wait of the first test into one real second.
  const wait = globalThis.setTimeout;
  // A demo takes its time, and this one has none.
  vi.stubGlobal('setTimeout', (run: () => void, ms = 0) => wait(run, ms / 40));
});
beforeEach(async () => {
  workbench = await openWorkbench({ files: { 'bin/npm': NPM, 'npm.txt': 'ok\n', 'own/a.txt': 'mine' } });
  chmodSync(join(workbench.home.folder, 'bin/npm'), 0o755);
  // The folder with the script comes first in the path, so `npm` finds it before the installed
  // one.
  vi.stubEnv('PATH', `${join(workbench.home.folder, 'bin')}:${process.env.PATH}`);
  vi.stubEnv('TERM', 'dumb');
  // The reset drops calls and one-time answers of the test before; the default answer lets a
  // server start succeed.
  started.mockReset().mockReturnValue({ port: 1, url: '' });
  workbench.bridge.handle(demoChannels.startGuidedDemoServer, (request) => started(request));
});
afterAll(() => {
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
});

async function play(): Promise<void> {
  await workbench.page.getByRole('menuitem', { name: 'Demos' }).click();
  await workbench.page.getByRole('menuitem', { name: 'Orbital Launch Pad Demo' }).click();
}

const composer = () => document.querySelector<HTMLTextAreaElement>('#aiPromptInput')!;
/**
 * The composer is read-only while a demo runs, so this waits for the demo's end, however it ended.
 * The `?.` allows for a page that has no composer yet.
 */
const isFree = () => expect.poll(() => composer()?.readOnly).toBe(false);
const shows = (text: string | RegExp) => workbench.page.getByText(text).first().waitFor();

test('plays from the menu to the offered preview, twice in a row, also when the first installation fails', async () => {
  // The installation that starts early reads `fail` and removes that line. The setup step then
  // tries again and reads `ok`, which stays as the last line and also serves the second round.
  workbench.home.write('npm.txt', 'fail\nok\n');
  for (const turn of [1, 2]) {
    await play();
    await expect.poll(() => composer()?.readOnly).toBe(true);
    await shows('Ran npm install, seeded data/launch.json');
    await workbench.page.getByRole('button', { name: 'Open Live Preview' }).waitFor();
    await isFree();
    // The typed prompt must not stay behind as a draft.
    expect(composer().value).toBe('');
    expect(started).toHaveBeenCalledTimes(turn);
    const { workspace } = await workbench.desktopIDE.getActiveWorkspace();
    expect(started).toHaveBeenLastCalledWith({ cwd: workspace, port: 3854 });
    await shows('dashboard.html');
    // Folders are named by the second.
    await new Promise((resolve) => setTimeout(resolve, 40_000));
  }

  const { desktopIDE, home, page } = workbench;
  const preview = page.getByRole('button', { name: 'Open Live Preview' });
  const { workspace = '' } = await desktopIDE.getActiveWorkspace();
  // The offer belongs to the demo's chat, so it goes with the folder and must return with it.
  await desktopIDE.openWorkspace({ folderPath: join(home.folder, 'own') });
  await expect.poll(() => preview.count()).toBe(0);
  await desktopIDE.openWorkspace({ folderPath: workspace });
  await preview.waitFor();
});

test('an installation that fails for good is told in the reply, and the composer comes back', async () => {
  // A single line is never removed, so both the early installation and its retry fail.
  workbench.home.write('npm.txt', 'fail\n');
  await play();
  await shows('Could not finish this demo step: npm could not reach its registry.');
  await isFree();
  // The setup step throws at the installation, before it comes to the server.
  expect(started).not.toHaveBeenCalled();
  expect(await workbench.page.getByRole('button', { name: 'Open Live Preview' }).count()).toBe(0);

  // Only the next start is refused. The second click gets the default answer, and the address then
  // carries the demo's own port 3854, not the 1 from the mock.
  started.mockReturnValueOnce({ ok: false, message: 'Still no packages.' });
  await workbench.page.getByRole('button', { name: 'Toggle Live Preview' }).click();
  await shows('Still no packages.');
  await workbench.page.getByRole('button', { name: 'Try again' }).click();
  const address = workbench.page.getByLabel('Address');
  await expect.poll(address.inputValue).toBe('http://127.0.0.1:3854/dashboard.html');
  expect(started).toHaveBeenCalledTimes(2);
});

test('Escape ends it at any point, a running installation included', async () => {
  // The script sleeps for a minute, so the demo can end in time only if Escape also breaks off the
  // wait for the installation.
  workbench.home.write('npm.txt', 'hang\n');
  await play();
  await shows('Installing npm packages…');
  window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', cancelable: true }));
  await shows('Demo stopped.');
  await isFree();
  expect(started).not.toHaveBeenCalled();
});

test('a demo on hold plays all the same once it is asked for, and connects its device', async () => {
  const { playDemo } = await import('./play.ts');
  const { iotMonitorConnected } = await import('../../serial/page/state.ts');
  // Called directly, because the menu entry of a demo on hold is disabled.
  await playDemo(demoNamed('factory-iot')!);
  await shows('connected the QAV Virtual Device');
  expect(iotMonitorConnected.value).toBe(true);
  await shows('[telemetry]');
});

test('a device that cannot be connected is told in the reply', async () => {
  const { playDemo } = await import('./play.ts');
  // The refusal reaches the reply as the player's own sentence about the device, without the words
  // `Port busy.`
  workbench.bridge.handle(serialChannels.iotConnect, () => {
    throw new Refusal('Port busy.');
  });
  await playDemo(demoNamed('smart-library')!);
  await shows('Could not finish this demo step: The QAV Virtual Device could not be connected.');
});

test('what stands in the composer is still there when its folder cannot be made, and goes along when it can', async () => {
  const { desktopIDE, home } = workbench;
  await desktopIDE.openWorkspace({ folderPath: join(home.folder, 'own') });
  await workbench.page.getByLabel('Prompt').fill('my own words');
  // A file where the demos' folder should be makes the preparation fail. That happens before the
  // player adopts a folder or opens a new chat, so draft and workspace stay as they were.
  home.write('Documents/QAV-Demos', 'a file in the way');
  await play();
  await isFree();
  expect(composer().value).toBe('my own words');
  expect(await desktopIDE.getActiveWorkspace()).toMatchObject({ workspace: join(home.folder, 'own') });
});
