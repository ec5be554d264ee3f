/**
 * Where the keyboard stands. It never stands nowhere. The parts of the workbench that it has been in make a trail: when the last
 * one hides, or Escape leads back from there, it goes on in the one before.
 */
import { FIELD, isPointerInUse } from '../../../ui/typing.ts';
import { beforeFolderChange } from '../../workspace/page/folder.ts';

const PARTS = '.sidebar, .bottom-panel, .side-panel, .assistant, .panes';
/** These come and go over the rest: one answers them and goes on where one was. */
const ABOVE = 'dialog, [popover], option, .early-keys, .review, .shadow-root-host';
/**
 * Who presses one goes on where they were: the next letters would choose something else or go nowhere, and a space between them
 * tick it again.
 */
const IN_PASSING = 'select, [type="checkbox"], [type="radio"], .serial-output, dialog .list';
/** However one came there; a dialog itself has the keyboard once one has marked words in it. */
const WITHOUT_LETTERS = 'dialog, .assistant :is(button, summary, select)';
/** Where one types or moves in each part: in the text, if there is one. */
const HOMES = [
  '.document-view, .monaco-editor :is(.inputarea, .native-edit-context)',
  '#aiPromptInput, .output-input, .xterm-helper-textarea:not(.output *), .serial-draft, .file-tree, #projectSearchInput, #gitCommitMessage',
];

interface Place {
  /** Null for the rest of the window. */
  readonly part: Element | null;
  /** What had the focus there last. */
  readonly element: HTMLElement;
}

/** Each part once; the last is where the keyboard is, or was before it was taken away. */
let trail: readonly Place[] = [];
/** Of `IN_PASSING`, while it has the keyboard by a press. */
let passed: Element | undefined;
/** Where the last key or button was pressed. */
let touched: Element | undefined;
/** It is where it is by itself: a button was pressed, there or elsewhere, or a part has hidden, and nothing typed since. */
let isLed = false;
/** The part in which a button was pressed last. */
let pressedIn: Element | null = null;
/** With a part: because one has pressed something there. */
export const isKeyboardLed = (by?: string): boolean => isLed && (!by || pressedIn?.matches(by) === true);

export function followFocus(): void {
  // Where one was in another project leads nowhere in this one.
  beforeFolderChange(() => {
    trail = trail.slice(-1);
  });
  document.addEventListener('focusin', remember);
  document.addEventListener('focusout', ({ target, relatedTarget }) => {
    // Who presses on words, to select some, leaves it on purpose.
    if (relatedTarget || isPressing) return;
    // By then whoever took it away has given the focus to something else, or has not.
    setTimeout(() => comeBack(target as HTMLElement));
  });
  settleLater();
  document.addEventListener('keydown', type, { capture: true });
  document.addEventListener('pointerdown', press, { capture: true });
  for (const type of ['pointerup', 'pointercancel'] as const)
    document.addEventListener(type, () => (isPressing = false), { capture: true });
}

let isPressing = false;

/** Buttons leave the keyboard where it is, also those of other parts. */
function press({ target }: PointerEvent): void {
  isPressing = true;
  look();
  const pressed = target as Element;
  touched = pressed;
  if (pressed.closest(ABOVE)) return;
  pressedIn = pressed.closest(PARTS);
  isLed = !trail.at(-1)?.part?.contains(pressed);
}

function remember({ target }: Event): void {
  look();
  const element = target as HTMLElement;
  const part = element.closest(PARTS);
  // A button of the frame is pressed in passing: back there, a space would press it again.
  const isFrame = !part || element.closest('.activity-bar') !== null;
  passed = isPointerInUse() && element.matches(IN_PASSING) ? element : undefined;
  if (element.closest(ABOVE) || passed || (isFrame && element.matches('button'))) return;
  const isBack = trail.at(-1)?.element === element;
  trail = [...without(part), { part, element }];
  if (isBack) return;
  const pressed = element.closest('.monaco-editor, .xterm') ?? element;
  isLed = isPointerInUse() && !pressed.matches(':hover');
}

/** Whether one types in a place, given by its selector, or goes back there from a dialog. */
export const isIn = (place: string): boolean => trail.at(-1)?.element.closest(place) != null;

/** Whether one works in a place, and has not gone through a menu or a dialog since. */
export const isBusyIn = (place: string): boolean => isIn(place) && touched?.closest(place) != null;

/** Brings what has come into view, but moves nothing under the hands of who has gone on in a field by then. */
export const showNews = (news: Element | null): void =>
  void (isBusyIn(FIELD) || news?.scrollIntoView({ block: 'nearest' }));

const without = (part: Element | null) => trail.filter((place) => place.part !== part);

/** What a program has said that takes no answer: one can only read and copy there. */
export const SAID = '.output:not(:has(.output-input:not([readonly]))) .xterm-helper-textarea';
/** No letter is of use there. */
const WITHOUT_TEXT = `${SAID}, .empty-state`;
/** That was so when one went there. Who was still typing for a program when it ended does not mean a text. */
let isToRead = false;
const look = () => void (isToRead = document.activeElement?.matches(WITHOUT_TEXT) ?? false);

/** Where the keyboard goes on once it leaves the part in which it is. */
const placeBefore = () => trail.slice(0, -1).findLast(({ part }) => !part || part.checkVisibility());

/** Whether one has come from a place that still shows, to where one types now. */
export const cameFrom = (place: string): boolean => placeBefore()?.element.closest(place) != null;

/** Who has selected some text to copy it writes on, or pastes it, where they were. A space may be meant to scroll. */
function type(event: KeyboardEvent): void {
  isPressing = false;
  touched = event.target as Element;
  const { key, ctrlKey, metaKey, altKey } = event;
  // A line that the arrows have brought back is no less one's own than a typed one.
  if (key === 'Enter' && touched === trail.at(-1)?.element) isLed = false;
  const isPaste = (ctrlKey || metaKey) && key.toLowerCase() === 'v';
  if (key.length !== 1 || key === ' ' || ((ctrlKey || metaKey) && !isPaste) || altKey) return;
  // What was meant for a text that has just closed would run there.
  if (document.activeElement?.matches('.empty-state') && placeBefore()?.element.matches('.xterm *')) return;
  const control = document.activeElement;
  if (isToRead && goBackFrom(WITHOUT_TEXT, false)) event.stopPropagation();
  else if (control && (control === passed || control.matches(WITHOUT_LETTERS))) leave(control);
  else settle();
  isLed = false;
}

/** Takes the keyboard to where letters are meant: the field of a question, the prompt beside the agent, else where one was. */
function leave(control: Element): void {
  const question = control.closest('dialog');
  const column = control.closest('.assistant');
  if (question) firstIn(question, 'input[autofocus]:not([type="checkbox"])')?.focus();
  else if (control.closest(ABOVE)) return;
  else if (column) firstIn(column, ...HOMES)?.focus();
  else goOn(false);
}

/** After an element has lost the focus to nothing: it was taken away, or only moved within the page. */
function comeBack(lost: HTMLElement): void {
  if (document.activeElement === document.body) lost.focus();
  if (!settle()) settleLater();
}

let later: MutationObserver | undefined;
/** Where nothing can take the focus yet, as while a folder opens, what comes first does. */
function settleLater(): void {
  later ??= new MutationObserver(() => settle() && later!.disconnect());
  later.observe(document.body, { childList: true, subtree: true });
}

/**
 * Where the keyboard stands nowhere, or in what has just been hidden, which the engine only notices when it draws, takes it
 * back; tells whether it stands somewhere then.
 */
export function settle(): boolean {
  const { activeElement, body } = document;
  if ((activeElement !== body && activeElement?.checkVisibility()) || document.querySelector(':modal'))
    return true;
  const before = trail.at(-1)?.part;
  const isSettled = goOn(false);
  if (trail.at(-1)?.part !== before) isLed = true;
  return isSettled;
}

const canHaveFocus = (element: Element) => element.checkVisibility() && !element.matches(':disabled');

/** What can take the focus there, of the first kind that there is. */
const firstIn = (around: Element, ...kinds: string[]): HTMLElement | undefined =>
  kinds.flatMap((kind) => [...around.querySelectorAll<HTMLElement>(kind)]).find(canHaveFocus);

/**
 * Takes the keyboard to the end of the trail. Where that element has gone, to where one types around it, or else in the text;
 * tells whether there was anything. To a button or a list only who has asked for it: what others type would press or choose.
 */
function goOn(isAsked: boolean): boolean {
  trail = trail.filter(({ part }) => !part || part.checkVisibility());
  const { element, part } = trail.at(-1) ?? {};
  const isThere = element && canHaveFocus(element) && (isAsked || !element.matches('button, select'));
  const around = part && firstIn(part, ...HOMES);
  const to = isThere ? element : (around ?? firstIn(document.body, ...HOMES));
  to?.focus();
  return to !== undefined;
}

/** What F6 leads through: what shows, also what an editor says of a name, and the strips from which one chooses that. */
const STOPS =
  '.activity-bar, .workbench-place, .pane-place, .pane-place .old-name, .side-panel, .panel-bar, .assistant';
/** Where a part has none of the homes. */
const CONTROLS = [
  '[aria-pressed="true"], [aria-selected="true"]',
  'input, select',
  'button',
  '[tabindex="0"]',
];

/** Takes the keyboard from one part to the next, where it was there last. */
export function goAround(step: 1 | -1): void {
  if (document.activeElement?.closest(ABOVE)) return;
  const stops = [...document.querySelectorAll<HTMLElement>(STOPS)].filter(canHaveFocus);
  const from = stops.findLastIndex((stop) => stop.contains(document.activeElement));
  const next = from < 0 ? stops : [...stops.slice(from + 1), ...stops.slice(0, from)];
  for (const stop of step > 0 ? next : next.reverse()) {
    const last = trail.findLast(({ element }) => element.closest(STOPS) === stop && canHaveFocus(element));
    const first = stop.tabIndex < 0 ? firstIn(stop, ...HOMES, ...CONTROLS) : stop;
    const to = last?.element ?? first;
    to?.focus();
    if (to) return;
  }
}

/** Takes the keyboard from a control, given by its selector, to where it came from; tells whether it was there. */
export function goBackFrom(control: string, isAsked = true): boolean {
  const focused = document.activeElement!;
  if (!focused.matches(control)) return false;
  trail = without(focused.closest(PARTS));
  goOn(isAsked);
  return true;
}

/** Takes the keyboard somewhere: it is there on purpose, even if it was there before by itself. */
export function goThere(go: () => void): void {
  go();
  isLed = false;
}
