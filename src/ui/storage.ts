/** Page storage whose failures (full, or switched off) never stop the work at hand. */
import { type Signal, signal } from '@preact/signals';
import { parseJson } from '../json.ts';

export function readText(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

export function writeText(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {
    // It is asked for again, or has its default, after the next start.
  }
}

/** A stored record; undefined when there is none or it cannot be read. */
export const readStored = (key: string): unknown => parseJson(readText(key) ?? 'null') ?? undefined;

export const writeStored = (key: string, value: unknown): void => writeText(key, JSON.stringify(value));

/** What is on or off until the person changes it, in every window that opens later. */
export function storedSwitch(key: string, isUsuallyOn: boolean): Signal<boolean> {
  const other = isUsuallyOn ? '0' : '1';
  const stored = () => (readText(key) === other) !== isUsuallyOn;
  const state = signal(stored());
  state.subscribe((isOn) => {
    if (isOn !== stored()) writeText(key, isOn ? '1' : '0');
  });
  return state;
}
