/**
 * A bench is a test that measures and holds its result against a limit. What it times it holds against something
 * else timed in the same run, in turns: a busy machine slows both.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { type App, type StartOptions, startApp } from '../test/app.ts';

/** Prints a measured ratio (or amount) and fails above its limit. */
export function atMost(what: string, measured: number, limit: number, unit = '×'): void {
  const line = `${measured <= limit ? '✓' : '✗'} ${what}: ${round(measured)} ${unit} (at most ${limit} ${unit})`;
  process.stdout.write(`${line}\n`);
  expect(measured, what).toBeLessThanOrEqual(limit);
}

/** The middle of several timings of the same thing, in ms. */
export async function median(runs: number, time: () => Promise<number>): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < runs; run++) times.push(await time());
  return times.sort((a, b) => a - b)[Math.floor(runs / 2)]!;
}

/**
 * What the page works while something goes on, in ms of processor time: where several processes wait for each other
 * on a busy machine, the clock says little.
 */
export async function pageTime(page: Page, work: () => Promise<unknown>): Promise<number> {
  const engine = await page.context().browser()!.newBrowserCDPSession();
  const spent = async () => {
    const { processInfo } = await engine.send('SystemInfo.getProcessInfo');
    return processInfo.reduce(
      (sum, { type, cpuTime }) => (type === 'renderer' ? sum + cpuTime * 1000 : sum),
      0,
    );
  };
  const before = await spent();
  await work();
  const after = await spent();
  await engine.detach();
  return after - before;
}

/** The longest time between two frames while something goes on, in ms. */
export async function longestFrame(page: Page, work: () => Promise<unknown>): Promise<number> {
  const watched = await page.evaluateHandle(() => {
    const watched = { longest: 0, isOver: false };
    let last = performance.now();
    const watch = (now: number) => {
      watched.longest = Math.max(watched.longest, now - last);
      last = now;
      if (!watched.isOver) requestAnimationFrame(watch);
    };
    requestAnimationFrame(watch);
    return watched;
  });
  await work();
  return watched.evaluate((watched) => {
    watched.isOver = true;
    return watched.longest;
  });
}

/**
 * The application as a person has it. The test's browser client has the engine copy all that comes over a page's socket for it,
 * which costs the page more than taking it: nobody listens so to a person's page.
 */
export async function openApp(options?: StartOptions): Promise<App> {
  const app = await startApp(options);
  const { _connection: client } = app.page as unknown as Client;
  await client.toImpl(app.page).delegate._mainFrameSession._client.send('Network.disable');
  return app;
}

interface Client {
  readonly _connection: {
    toImpl(page: Page): {
      delegate: { _mainFrameSession: { _client: { send(method: string): Promise<unknown> } } };
    };
  };
}

const round = (value: number) => Math.round(value * 100) / 100;
