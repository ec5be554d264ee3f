/**
 * The page comes in two halves: what the welcome screen needs, and after the first paint the rest. What cannot do without
 * the rest waits for it here, which also brings it on at once.
 */
import { type ReadonlySignal, signal } from '@preact/signals';

declare global {
  interface Window {
    /** Of `public/early-chords.js`. */
    readonly earlyChords?: readonly KeyboardEvent[];
    readonly keepEarlyChord?: (event: KeyboardEvent) => void;
  }
}

const there = signal(true);
let load = () => Promise.resolve();
let loading: Promise<void> | undefined;
let ready: () => Promise<unknown> = wholePage;

/** False until the rest is there. */
export const isWhole: ReadonlySignal<boolean> = there;

/**
 * Called once, before anything waits or hears keys; `loadRest` runs when the rest is first asked for. What a person asks for
 * meanwhile may be about the folder that opens with the page: `settle` waits for that.
 */
export function bringLater(loadRest: () => Promise<void>, settle: () => Promise<unknown>): void {
  there.value = false;
  load = loadRest;
  ready = () => wholePage().then(settle);
  addEventListener('keydown', keepBack, { capture: true });
  if (window.keepEarlyChord) removeEventListener('keydown', window.keepEarlyChord, { capture: true });
  keptBack.push(...(window.earlyChords ?? []));
  if (keptBack.length) void whenWhole(() => {}).catch(() => {});
}

/** Resolves once all of the page is there, and fails where the rest cannot be loaded. */
export function wholePage(): Promise<void> {
  loading ??= load().then(() => void (there.value = true));
  return loading;
}

/** Does what a person has asked for before the page could; what they press after that comes after it, too. */
export async function whenWhole<T>(run: () => T): Promise<T> {
  if (there.peek()) return run();
  if (!isAwaited) {
    const release = () => setTimeout(pressAgain);
    ready().then(release, release);
  }
  isAwaited = true;
  await ready();
  return run();
}

let isAwaited = false;
const keptBack: KeyboardEvent[] = [];

function keepBack(event: KeyboardEvent): void {
  if (!isAwaited || !event.isTrusted) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  keptBack.push(event);
}

/** Each key finds what the one before it has opened. */
function pressAgain(): void {
  const event = keptBack.shift();
  if (!event) return removeEventListener('keydown', keepBack, { capture: true });
  const { key, ctrlKey, metaKey, altKey } = event;
  const isFree = (document.activeElement ?? document.body).dispatchEvent(new KeyboardEvent('keydown', event));
  const isText = key.length === 1 && !ctrlKey && !metaKey && !altKey;
  // A key that a script presses writes nothing by itself.
  if (isFree && isText) document.execCommand('insertText', false, key);
  if (isFree && key === 'Backspace') document.execCommand('delete');
  setTimeout(pressAgain);
}
