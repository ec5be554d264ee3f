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

let last = Number.NEGATIVE_INFINITY;
let isSecond = false;

/** Many press it twice: the second time means nothing that the first one has brought to light. */
export const isSecondEscape = (): boolean => isSecond;

export function heedEscapes(): void {
  const hear = (event: KeyboardEvent) => {
    const { key, timeStamp, target } = event;
    // Keys in the list of a field belong to that list alone: Escape closes nothing else with it.
    if (target instanceof HTMLOptionElement) event.stopPropagation();
    if (key !== 'Escape') return;
    // It closes what shows over the page, and does nothing more where one types.
    const over = document.querySelector('[popover="auto"]:popover-open');
    if (over && !over.contains(target as Node)) event.stopPropagation();
    isSecond = timeStamp - last < 500;
    last = timeStamp;
  };
  addEventListener('keydown', hear, { capture: true });
}
