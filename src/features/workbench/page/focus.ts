/**
 * Where the keyboard stands. It never stands nowhere: what is hidden or goes gives it back to where it came from, or to
 * where one types in the same part. A chord that leads to a control leads back from there.
 */

const PARTS = '.sidebar, .bottom-panel, .side-panel, .assistant';
/** These come and go over the rest: one answers them and goes on where one was. */
const ABOVE = 'dialog, [popover], .early-keys, .review';
const TEXT = '.document-view, .monaco-editor :is(.inputarea, .native-edit-context)';
/** Where one types or moves in each part. */
const HOMES = `${TEXT}, #aiPromptInput, .xterm-helper-textarea, .serial-draft, .file-tree, #projectSearchInput, #gitCommitMessage`;

interface Place {
  readonly element: HTMLElement;
  /** What stays when the element is drawn anew: its part, or the half of the editors that it is in. */
  readonly around: Element | null;
  /** It was seen to have the focus: a button that was clicked is not. */
  readonly isSeen: boolean;
}

/** By part: what had the focus before it came in. */
const origins = new WeakMap<Element, Place>();
/** What had the focus last; it may have been taken away since. */
let last: Place | undefined;
/** The part that it was in. */
let lastPart: Element | null = null;
let isGoingBack = false;
/** Where the keyboard went by itself, from another part or after a click on what has gone: the person may not know. */
let unnoticed: Element | null = null;
/** The button or tab that was pressed last, until the next key. */
let pressed: Element | null = null;
/** Whether the keyboard came into its part only with such a press: nobody has chosen yet to type there. */
let isLed = false;

function remember({ target }: Event): void {
  const element = target as HTMLElement;
  const part = element.closest(PARTS);
  // A button of the frame is pressed in passing: back there, a space would press it again.
  const isFrame = !part || element.closest('.activity-bar') !== null;
  if (element.closest(ABOVE) || (isFrame && element.matches('button'))) return;
  if (part && last && lastPart !== part && !isGoingBack) origins.set(part, last);
  if (lastPart !== part) isLed = pressed !== null;
  unnoticed = isLed ? element : null;
  const isSeen = element.matches(':focus-visible');
  last = { element, around: part ?? element.closest('.monaco-editor'), isSeen };
  lastPart = part;
}

export function followFocus(): void {
  document.addEventListener('focusin', remember);
  const choose = () => {
    unnoticed = null;
    isLed = false;
  };
  document.addEventListener('input', choose);
  const press = ({ target }: Event) => {
    pressed = (target as Element).closest('button, [role="tab"]');
    if (unnoticed?.contains(target as Element)) choose();
  };
  document.addEventListener('pointerdown', press, { capture: true });
  document.addEventListener('keydown', () => (pressed = null), { capture: true });
  document.addEventListener('focusout', ({ target, relatedTarget }) => {
    // By then whoever took it away has given the focus to something else, or has not.
    if (!relatedTarget) setTimeout(() => comeBack(target as HTMLElement));
  });
  later.observe(document.body, { childList: true, subtree: true });
  // Who has selected some text to copy it writes on where they were. A space may be meant to scroll.
  const isLetter = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
    key.length === 1 && key !== ' ' && !ctrlKey && !metaKey && !altKey;
  document.addEventListener('keydown', (event) => void (isLetter(event) && settle()), { capture: true });
}

/** After an element has lost the focus to nothing. One that is still there was left on purpose. */
function comeBack(lost: HTMLElement): void {
  if (canHaveFocus(lost) || settle()) return;
  later.observe(document.body, { childList: true, subtree: true });
}

/** Where nothing can take the focus yet, as while a folder opens, what comes first does. */
const later = new MutationObserver(() => settle() && later.disconnect());

/** Where the keyboard stands nowhere, takes it back; tells whether it stands somewhere then. */
export function settle(): boolean {
  if (document.activeElement !== document.body || document.querySelector(':modal')) return true;
  const isKnown = last?.isSeen;
  const part = lastPart;
  const isSettled = goTo(lastPart && !lastPart.checkVisibility() ? origins.get(lastPart) : last);
  const now = document.activeElement!;
  if (!isKnown || now.closest(PARTS) !== part) unnoticed = now;
  return isSettled;
}

const canHaveFocus = (element: Element) => element.checkVisibility() && !element.matches(':disabled');

/** Where that is gone, to where one types around it, or else in the text; tells whether there was anything. */
function goTo(place: Place | undefined): boolean {
  const homes = [place?.around, document].flatMap((around) => [
    ...(around?.querySelectorAll<HTMLElement>(TEXT) ?? []),
    ...(around?.querySelectorAll<HTMLElement>(HOMES) ?? []),
  ]);
  const to = [...(place ? [place.element] : []), ...homes].find(canHaveFocus);
  isGoingBack = true;
  to?.focus();
  isGoingBack = false;
  return to !== undefined;
}

/** Takes the keyboard from a control, given by its selector, to where it came from; tells whether it was there. */
export function goBackFrom(control: string): boolean {
  const focused = document.activeElement!;
  const part = focused.closest(PARTS);
  if (!part || !focused.matches(control)) return false;
  goTo(origins.get(part));
  return true;
}

/**
 * Takes the keyboard to a control, or back from there; tells whether it went there. Where it got there by itself the
 * person means to go there: what they type next would land in the text.
 */
export function goThereOrBack(control: string, go: () => void): boolean {
  const isKnown = document.activeElement !== unnoticed;
  unnoticed = null;
  if (isKnown && goBackFrom(control)) return false;
  go();
  return true;
}
