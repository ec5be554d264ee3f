/**
 * A bench is a test that measures and holds its result against a limit. What it times it holds against something
 * else timed in the same run, in turns: a busy machine slows both.
 */
import { readFileSync } from 'node:fs';
import { expect } from 'vitest';
import type { App } from '../test/app.ts';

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
 * What the application's processes work while something goes on, in ms of processor time: where several of them
 * have to wait for a busy machine, the clock says little.
 */
export async function processorTime(app: App, work: () => Promise<unknown>): Promise<number> {
  const engine = await app.page.context().browser()!.newBrowserCDPSession();
  const spent = async () => {
    const { processInfo } = await engine.send('SystemInfo.getProcessInfo');
    const pages = processInfo.reduce((sum, { cpuTime }) => sum + cpuTime * 1000, 0);
    // In hundredths of a second, behind the name, which may hold blanks.
    const host = readFileSync(`/proc/${app.host.process.pid}/stat`, 'utf8').replace(/.*\) /s, '').split(' ');
    return pages + (Number(host[11]) + Number(host[12])) * 10;
  };
  const before = await spent();
  await work();
  const after = await spent();
  await engine.detach();
  return after - before;
}

const round = (value: number) => Math.round(value * 100) / 100;
