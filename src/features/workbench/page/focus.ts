/**
 * Where the keyboard came from. A part of the window that is hidden gives it back, and a chord that leads to a control
 * leads back from there.
 */

const PARTS = '.sidebar, .bottom-panel, .side-panel, .assistant';

/** By part: what had the focus before it came in. */
const origins = new WeakMap<Element, HTMLElement>();
/** What had the focus last, and the part that it was in; it may have been taken away since. */
let last: { readonly element: HTMLElement; readonly part: Element | null } | undefined;
let isGoingBack = false;

function remember({ target }: Event): void {
  const element = target as HTMLElement;
  // This one only holds the keys for a part that still loads.
  if (element.matches('.early-keys')) return;
  const part = element.closest(PARTS);
  if (part && last && last.part !== part && !isGoingBack) origins.set(part, last.element);
  last = { element, part };
}

export function followFocus(): void {
  document.addEventListener('focusin', remember);
  const giveBack = ({ target }: MutationRecord) => {
    const part = target as HTMLElement;
    const { activeElement, body } = document;
    const hadFocus = last?.part === part && (activeElement === body || part.contains(activeElement));
    if (part.hidden && hadFocus) goBack(part);
  };
  const watch = new MutationObserver((changes) => changes.forEach(giveBack));
  watch.observe(document.body, { subtree: true, attributeFilter: ['hidden'] });
}

/** Takes the focus to where it was before it came into a part; tells whether that is still there. */
function goBack(part: Element): boolean {
  const origin = origins.get(part);
  if (!origin?.checkVisibility()) return false;
  isGoingBack = true;
  origin.focus();
  isGoingBack = false;
  return true;
}

/** Takes the keyboard to a control, given by its selector, or back from there; tells whether it went there. */
export function goThereOrBack(control: string, go: () => void): boolean {
  const focused = document.activeElement as HTMLElement;
  if (!focused.matches(control)) {
    go();
    return true;
  }
  const part = focused.closest(PARTS);
  if (!part || !goBack(part)) focused.blur();
  return false;
}
