/**
 * Some people double-click everything. The second click is meant for what the first one hit: it neither does that again nor
 * takes it back, and what has come under the pointer since does not get it.
 */
const CONTROL =
  'a, button, summary, [type="checkbox"], label:has([type="checkbox"]), [data-row], [role="tab"]';
/**
 * These get the second click as well. In rows and tabs it has a meaning of its own, a menu has been closed by its press, and the
 * others are there to be pressed again and again.
 */
const REPEATED = '[data-row], [role="tab"], [aria-haspopup], [data-repeats]';

/** What the first click has hit, where that was a control, and what it said then. */
let hit: Element | null = null;
let hitName = '';
let isStray = false;
let isSecond = false;

export const isSecondClick = (): boolean => isSecond;

export function heedDoubleClicks(): void {
  for (const type of ['mousedown', 'click', 'dblclick'] as const)
    window.addEventListener(type, hear, { capture: true });
}

function hear(event: MouseEvent): void {
  const { type, target, detail, button } = event;
  // A key that presses a button has no count.
  if (button !== 0 || !detail) return;
  if (type === 'mousedown') {
    const now = (target as Element).closest(CONTROL);
    const name = nameOf(now);
    // Who closes tab after tab goes on with the third.
    isSecond = detail % 2 === 0;
    isStray = isSecond && hit !== null && (hit !== now || hitName !== name || !hit.matches(REPEATED));
    if (!isSecond) [hit, hitName] = [now, name];
  }
  // What a click has opened, the next one would close again.
  const isClosing = isSecond && type === 'click' && hit?.matches('[aria-expanded]');
  if (!isStray && !isClosing) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** A button that says "Stop" by now is another one than the "Send" that was there. */
const nameOf = (control: Element | null): string =>
  control?.matches('button') ? (control.ariaLabel ?? control.textContent) : '';
