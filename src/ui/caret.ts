/** The caret blinks while somebody is there, and then stands still: each blink wakes the processor. */
import { type ReadonlySignal, signal } from '@preact/signals';

const REST_MS = 10_000;

const still = signal(false);
export const caretIsStill: ReadonlySignal<boolean> = still;

export function restCaret(): void {
  let timer: number | undefined;
  const blink = () => {
    clearTimeout(timer);
    still.value = false;
    timer = window.setTimeout(() => (still.value = true), REST_MS);
  };
  for (const event of ['keydown', 'pointerdown', 'focusin'])
    addEventListener(event, blink, { capture: true });
  blink();
  // The editors draw theirs themselves. Set on the whole page, it would have the next key wait until all of that is styled anew.
  let field: Element | null = null;
  still.subscribe((is) => {
    if (is) field = document.activeElement;
    field?.toggleAttribute('data-still-caret', is);
  });
}
