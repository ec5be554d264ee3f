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
  await keysAfter(wholePage);
  return run();
}

/** Keeps back what a person presses while this goes on: it is meant for what comes. A question in between gets its keys. */
export async function keysAfter<T>(run: () => Promise<T>): Promise<T> {
  awaited++;
  try {
    return await run();
  } finally {
    setTimeout(() => --awaited || pressAgain());
  }
}

let awaited = 0;
const keptBack: KeyboardEvent[] = [];

function keepBack(event: KeyboardEvent): void {
  if (!(awaited || keptBack.length) || !event.isTrusted || document.querySelector(':modal')) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  keptBack.push(event);
}

/** The browser cannot write into the editors for a script. False where one is not in them. */
let writeInEditor = (_: string): boolean => false;
export const writeInEditorsWith = (write: typeof writeInEditor): void => void (writeInEditor = write);

/** Each key finds what the one before it has opened. */
function pressAgain(): void {
  const event = awaited ? undefined : keptBack.shift();
  if (!event) return;
  const { key, ctrlKey, metaKey, altKey } = event;
  const isFree = (document.activeElement ?? document.body).dispatchEvent(new KeyboardEvent('keydown', event));
  const isText = key.length === 1 && !ctrlKey && !metaKey && !altKey;
  // A key that a script presses writes nothing by itself.
  if (isFree && (isText || key === 'Enter') && !writeInEditor(isText ? key : '\n') && isText) {
    document.execCommand('insertText', false, key);
  }
  if (isFree && key === 'Backspace') document.execCommand('delete');
  setTimeout(pressAgain);
}
