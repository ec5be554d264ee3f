/**
 * The page comes in two halves: what the welcome screen needs, and after the first paint the rest. What cannot do without
 * the rest waits for it here, which also brings it on at once.
 */
import { type ReadonlySignal, signal } from '@preact/signals';

const there = signal(true);
let load = () => Promise.resolve();
let loading: Promise<void> | undefined;

/** False until the rest is there. */
export const isWhole: ReadonlySignal<boolean> = there;

/** Called once, before anything waits or hears keys; `loadRest` runs when the rest is first asked for. */
export function bringLater(loadRest: () => Promise<void>): void {
  there.value = false;
  load = loadRest;
  addEventListener('keydown', keepBack, { capture: true });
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
    wholePage().then(release, release);
  }
  isAwaited = true;
  await wholePage();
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
