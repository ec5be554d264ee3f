/**
 * A short list in page storage, the newest entry first, that all windows share: each change begins from what stands
 * there now.
 */
import { type ReadonlySignal, signal } from '@preact/signals';
import { readStored, readText, writeText } from './storage.ts';

export interface StoredList<T> {
  readonly entries: ReadonlySignal<readonly T[]>;
  /** False when storage has not taken it: it then lasts until the window closes. */
  change(next: (now: readonly T[]) => readonly T[]): boolean;
}

export function openStoredList<T>(key: string, isEntry: (value: unknown) => value is T): StoredList<T> {
  const entries = signal(read());
  let isKept = true;

  function read(): readonly T[] {
    const stored = readStored(key);
    return Array.isArray(stored) ? stored.filter(isEntry) : [];
  }

  addEventListener('storage', (event) => {
    if (event.key === key && isKept) entries.value = read();
  });

  return {
    entries,
    change(next) {
      entries.value = next(isKept ? read() : entries.peek());
      const text = JSON.stringify(entries.peek());
      writeText(key, text);
      isKept = readText(key) === text;
      return isKept;
    },
  };
}

export const isText = (value: unknown): value is string => typeof value === 'string';

/** Puts a value first, once; blank ones are left out. */
export function pushUniqueHistory(list: StoredList<string>, value: string, most: number): void {
  const added = value.trim();
  if (added) list.change((now) => [added, ...now.filter((other) => other !== added)].slice(0, most));
}
