import { afterAll, afterEach, beforeEach } from 'vitest';

/**
 * Starts what all tests of a file use before its first one, and anew after each that failed: what such a one
 * leaves behind would fail its second try and all that follow. `start` returns what ends it.
 */
export function share(start: () => Promise<() => unknown>): void {
  let end: (() => unknown) | undefined;
  const stop = async () => {
    const last = end;
    end = undefined;
    await last?.();
  };
  beforeEach(async () => void (end ??= await start()));
  afterEach(({ task }) => (task.result?.state === 'fail' ? stop() : undefined));
  afterAll(stop);
}
