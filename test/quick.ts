/** How quickly a rule judges a long text: it runs while a person waits, and the text may be a pasted log. */

const LENGTH = 100_000;
const LIMIT_MS = 50;

/** A text of full length made of one unit. */
export const repeated = (unit: string): string =>
  unit.repeat(Math.ceil(LENGTH / unit.length)).slice(0, LENGTH);

/** Counts the processor's time, and the best of a few tries, so that a busy machine fails nothing. */
export function isQuick(work: () => unknown): boolean {
  return Array.from({ length: 10 }).some(() => {
    const before = process.cpuUsage();
    work();
    const { user, system } = process.cpuUsage(before);
    return (user + system) / 1000 < LIMIT_MS;
  });
}
