/**
 * What page storage holds and all windows share: each change begins from what stands there now. Most of it is short lists,
 * the newest entry first.
 */
import { computed, type ReadonlySignal, signal } from '@preact/signals';
import { readStored, readText, writeText } from './storage.ts';

export interface Shared<T> {
  readonly now: ReadonlySignal<T>;
  /** False when storage has not taken it: it then lasts until the window closes. */
  change(next: (now: T) => T): boolean;
}

/** `keyOf` and `read` may follow signals: what belongs to the open folder, for example. */
export function openShared<T>(keyOf: () => string, read: () => T): Shared<T> {
  const changes = signal(0);
  /** By key. */
  const untaken = new Map<string, T>();
  const now = (): T => untaken.get(keyOf()) ?? read();

  addEventListener('storage', ({ key }) => {
    if (key === keyOf()) changes.value++;
  });

  return {
    now: computed(() => {
      void changes.value;
      return now();
    }),
    change(next) {
      const key = keyOf();
      const value = next(now());
      const text = JSON.stringify(value);
      writeText(key, text);
      const isKept = readText(key) === text;
      if (isKept) untaken.delete(key);
      else untaken.set(key, value);
      changes.value++;
      return isKept;
    },
  };
}

export const openStoredList = <T>(
  key: string,
  isEntry: (value: unknown) => value is T,
): Shared<readonly T[]> =>
  openShared(
    () => key,
    () => {
      const stored = readStored(key);
      return Array.isArray(stored) ? stored.filter(isEntry) : [];
    },
  );

export const isText = (value: unknown): value is string => typeof value === 'string';

/** Puts a value first, once; blank ones are left out. */
export function pushUniqueHistory(list: Shared<readonly string[]>, value: string, most: number): void {
  const added = value.trim();
  if (added) list.change((now) => [added, ...now.filter((other) => other !== added)].slice(0, most));
}
