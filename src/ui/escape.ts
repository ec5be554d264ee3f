/** A menu or a list shows over the page: Escape closes that first. */
export const isPopoverOpen = (): boolean => document.querySelector(':popover-open:not(.tip)') !== null;

/**
 * Runs when Escape is pressed anywhere on the page and nothing else has a use for it; what has none itself gives back
 * false. Gives back what ends that.
 */
export function onFreeEscape(run: () => unknown): () => void {
  const hear = (event: KeyboardEvent) => {
    const isFree = !event.defaultPrevented && !isPopoverOpen() && !document.querySelector(':modal');
    if (event.key === 'Escape' && isFree && run() !== false) event.preventDefault();
  };
  addEventListener('keydown', hear);
  return () => removeEventListener('keydown', hear);
}

/** `run` where nothing is open that closes with this very key, which is still on its way. */
export function ifFreeEscape(pressed: KeyboardEvent, run: () => unknown): void {
  const hear = (event: KeyboardEvent) => {
    if (event !== pressed || event.defaultPrevented) return;
    event.preventDefault();
    run();
  };
  // It comes behind all that listen already.
  addEventListener('keydown', hear, { once: true });
}

let last = Number.NEGATIVE_INFINITY;
let startedAt = Number.NEGATIVE_INFINITY;
let isMeantElsewhere = false;

/**
 * Many press it twice: the second time means nothing that the first one has brought to light. And what a function key has started, a
 * game for example, takes a moment to get the keys that are meant for it.
 */
export const isEscapeOfBefore = (): boolean => isMeantElsewhere;

export function heedEscapes(): void {
  const hear = (event: KeyboardEvent) => {
    const { key, timeStamp, target } = event;
    // Keys in the list of a field belong to that list alone: Escape closes nothing else with it.
    if (target instanceof HTMLOptionElement) event.stopPropagation();
    if (/^F\d+$/.test(key)) startedAt = timeStamp;
    if (key !== 'Escape') return;
    // It closes what shows over the page, and does nothing more where one types.
    const over = document.querySelector('[popover="auto"]:popover-open');
    if (over && !over.contains(target as Node)) event.stopPropagation();
    isMeantElsewhere = timeStamp - last < 500 || timeStamp - startedAt < 2_000;
    last = timeStamp;
  };
  addEventListener('keydown', hear, { capture: true });
}
