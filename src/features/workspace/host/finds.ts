/**
 * What was found in files, kept for as long as each stands as it did: to read 20,000 of them takes seconds, to see that nobody has
 * written there a tenth of one.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { stateAt } from '../../../real-path.ts';

/** So long, in ms, all others wait for their turn. */
const TURN = 10;

/** Gives back what `find` has found in each of the files of today: each time all of them are meant. */
export function keepFinds<T>(find: (path: string) => T) {
  let known = new Map<string, { readonly state: string; readonly found: T }>();
  return async (paths: readonly string[]): Promise<(readonly [path: string, found: T])[]> => {
    const now: typeof known = new Map();
    let since = performance.now();
    for (const path of paths) {
      const state = stateAt(path);
      const last = known.get(path);
      now.set(path, last?.state === state ? last : { state, found: find(path) });
      if (performance.now() - since < TURN) continue;
      await nextTurn();
      since = performance.now();
    }
    known = now;
    return Array.from(now, ([path, { found }]) => [path, found]);
  };
}
