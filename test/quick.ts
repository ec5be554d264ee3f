/** How quickly a rule judges a long text: it runs while a person waits, and the text may be a pasted log. */

const LENGTH = 100_000;

/** A rule may take 50 ms. A busy machine needs up to five times as long, one that grows out of hand far more. */
const LIMIT_MS = 250;

/** A text of full length made of one unit. */
export const repeated = (unit: string): string =>
  unit.repeat(Math.ceil(LENGTH / unit.length)).slice(0, LENGTH);

/** The best of a few tries counts. */
export const isQuick = (work: () => unknown): boolean =>
  Array.from({ length: 5 }).some(() => processorTime(work) < LIMIT_MS);

/** How long the work takes, in ms, without the time that other programs take meanwhile. */
export function processorTime(work: () => unknown): number {
  const before = process.cpuUsage();
  work();
  const { user, system } = process.cpuUsage(before);
  return (user + system) / 1000;
}
