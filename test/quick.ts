/** How quickly a rule judges a long text: it runs while a person waits, and the text may be a pasted log. */

const LENGTH = 100_000;

/** A rule may take 50 ms. A busy machine needs up to three times as long, one that grows out of hand far more. */
const LIMIT_MS = 150;

/** A text of full length made of one unit. */
export const repeated = (unit: string): string =>
  unit.repeat(Math.ceil(LENGTH / unit.length)).slice(0, LENGTH);

/** Counts the processor's time, not that of other programs; the best of a few tries counts. */
export function isQuick(work: () => unknown): boolean {
  return Array.from({ length: 5 }).some(() => {
    const before = process.cpuUsage();
    work();
    const { user, system } = process.cpuUsage(before);
    return (user + system) / 1000 < LIMIT_MS;
  });
}
