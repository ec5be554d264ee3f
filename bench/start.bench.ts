/** How soon the workbench takes keys after its launch, and what it asks of the machine. */
import { spawn } from 'node:child_process';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { gzipSync } from 'node:zlib';
import { chromium, type Page } from 'playwright-core';
import { test } from 'vitest';
import { BROWSER, startApp, startDisplay } from '../test/app.ts';
import { eventually } from '../test/eventually.ts';
import { makeHome } from '../test/home.ts';
import { atMost, median } from './limit.ts';

/** The moment of the page's first paint: from then on it takes keys. */
const firstPaint = (page: Page): Promise<number> =>
  eventually(
    () =>
      page.evaluate(() => {
        const paint = performance.getEntriesByName('first-contentful-paint')[0];
        return paint && performance.timeOrigin + paint.startTime;
      }),
    'the first paint',
  );

async function launchWorkbench(): Promise<number> {
  const start = Date.now();
  const app = await startApp({ window: true });
  const ready = await firstPaint(app.page);
  await app.close();
  return ready - start;
}

/** A page with one letter, in the same browser with a new profile. */
async function launchEmptyPage(): Promise<number> {
  const display = await startDisplay();
  const home = makeHome();
  const page = home.write('empty.html', '<!doctype html><title>Empty</title>a');
  const profile = join(home.folder, 'profile');
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  const flags = ['--no-first-run', '--remote-debugging-port=0', `--user-data-dir=${profile}`, ...asRoot];
  const start = Date.now();
  const engine = spawn(BROWSER!, [...flags, `--app=file://${page}`], {
    env: { ...process.env, ...home.env, ...display.env },
    stdio: 'ignore',
  });
  const portFile = join(profile, 'DevToolsActivePort');
  const port = await eventually(
    () => existsSync(portFile) && readFileSync(portFile, 'utf8').split('\n')[0],
    'the empty page',
  );
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const opened = await eventually(() => browser.contexts()[0]?.pages()[0], 'its page');
  const ready = await firstPaint(opened);
  await browser.close();
  engine.kill();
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
  atMost('launch to keys, against an empty page', ratio, 2.5);
});

test('loads little before the first paint', () => {
  const folder = join(import.meta.dirname, '..', 'dist', 'page');
  const page = readFileSync(join(folder, 'index.html'), 'utf8');
  const first = readdirSync(join(folder, 'assets')).filter(
    (name) => name.endsWith('.js') && page.includes(name),
  );
  const bytes = first.reduce(
    (sum, name) => sum + gzipSync(readFileSync(join(folder, 'assets', name))).length,
    0,
  );
  atMost('the first script, compressed', bytes / 1000, 300, 'kB');
});

test('leaves the machine to others', async () => {
  const app = await startApp({ window: true });
  await sleep(5_000);
  const status = readFileSync(`/proc/${app.host.process.pid}/status`, 'utf8');
  await app.close();
  atMost('the idle host', Number(/VmRSS:\s+(\d+)/.exec(status)?.[1]) / 1024, 120, 'MB');
});
