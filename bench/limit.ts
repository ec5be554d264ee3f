/** A bench is a test that measures and holds its result against a limit. */
import { expect } from 'vitest';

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

const round = (value: number) => Math.round(value * 100) / 100;
