/** How soon the workbench takes keys after its launch, and what it asks of the machine. */
import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { chromium, type Page } from 'playwright-core';
import { test } from 'vitest';
import { BROWSER, startApp, startDisplay } from '../test/app.ts';
import { eventually } from '../test/eventually.ts';
import { firstPaint, loadedBeforePaint } from '../test/first-paint.ts';
import { makeHome } from '../test/home.ts';
import { atMost, median } from './limit.ts';

/** From its first paint on a page takes keys. */
const readyAt = async (page: Page): Promise<number> =>
  (await page.evaluate(() => performance.timeOrigin)) + (await firstPaint(page));

async function launchWorkbench(): Promise<number> {
  // The time of day, because the page's `timeOrigin` is one too: the two can be subtracted though
  // they come from different processes.
  const start = Date.now();
  const app = await startApp({ window: true });
  // Read before closing, so the shutdown is not part of the result.
  const ready = await readyAt(app.page);
  await app.close();
  return ready - start;
}

/** A page with one letter, in the same browser with a new profile. */
async function launchEmptyPage(): Promise<number> {
  const display = await startDisplay();
  const home = makeHome();
  const page = home.write('empty.html', '<!doctype html><title>Empty</title>a');
  const profile = join(home.folder, 'profile');
  // Chromium does not start as root with its sandbox on.
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  // Port 0 lets the browser pick a free one, which it then writes into its profile. The new
  // profile also keeps it from handing the page to a browser that is already running.
  const flags = ['--no-first-run', '--remote-debugging-port=0', `--user-data-dir=${profile}`, ...asRoot];
  // Only now, with display, page and profile folder prepared, does the clock start.
  const start = Date.now();
  const engine = spawn(BROWSER!, [...flags, `--app=file://${page}`], {
    env: { ...process.env, ...home.env, ...display.env },
    stdio: 'ignore',
  });
  const portFile = join(profile, 'DevToolsActivePort');
  // The file appears some time after the start; its first line is the port.
  const port = await eventually(
    () => existsSync(portFile) && readFileSync(portFile, 'utf8').split('\n')[0],
    'the empty page',
  );
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  // The page may not be listed yet right after connecting.
  const opened = await eventually(() => browser.contexts()[0]?.pages()[0], 'its page');
  const ready = await readyAt(opened);
  await browser.close();
  engine.kill();
  // The profile lies in the home folder, so the browser must be gone before that is removed.
  await new Promise((resolve) => engine.once('exit', resolve));
  await display.stop();
  home.remove();
  return ready - start;
}

test('opens quickly', async () => {
  // In turns, so that the machine's mood meets both.
  const ratio = await median(7, async () => {
    const empty = await launchEmptyPage();
    return (await launchWorkbench()) / empty;
  });
  atMost('launch to keys, against an empty page', ratio, 2.2);
});

test('loads little before the first paint', async () => {
  const app = await startApp();
  const { scripts, kilobytes } = await loadedBeforePaint(app.page);
  await app.close();
  atMost('scripts before the first paint', scripts, 4);
  atMost('the same, compressed', kilobytes, 60, 'kB');
});

test('leaves the machine to others', async () => {
  const app = await startApp({ window: true });
  // Lets the work of the launch die down, so the idle state is measured.
  await sleep(5_000);
  // Read while the host runs: its entry under `/proc` goes when the process ends.
  const status = readFileSync(`/proc/${app.host.process.pid}/status`, 'utf8');
  await app.close();
  // `VmRSS` is given in kB: 92,160 become 90 MB. Without that line the result is `NaN`, which
  // fails the limit as well.
  atMost('the idle host', Number(/VmRSS:\s+(\d+)/.exec(status)?.[1]) / 1024, 100, 'MB');
});
