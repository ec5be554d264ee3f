import { setTimeout as sleep } from 'node:timers/promises';

/** Waits until there is something to give back. */
export async function eventually<T>(look: () => T | Promise<T>, what: string): Promise<NonNullable<T>> {
  for (const start = Date.now(); Date.now() - start < 60_000; await sleep(20)) {
    const found = await look();
    if (found) return found;
  }
  throw new Error(`There is still no sign of ${what}.`);
}
