/**
 * What a browser does by itself and a workbench must not: leave the page for a dropped file or a link, zoom with the wheel,
 * undo in another field, mark all that the page says, offer to reload and save the page, take the keyboard away for a press on
 * nothing, or paste out of sight. A feature that uses the event first is not disturbed.
 */
import { closedUp } from '../unseen.ts';
import { FIELD } from './typing.ts';

/** Where people paste with the middle button. */
const TEXT = `${FIELD}, .monaco-editor, .xterm`;
/** Where one writes. The names that the prompt offers for "@" go with a press beside them. */
const WRITING = '.native-edit-context, input, textarea:not([aria-controls])';
/** What has a use for a press. */
const PRESSED = `${TEXT}, a, select, label, [tabindex="0"], [draggable="true"]`;
/** Where the right button opens a menu. */
const WITH_MENU = `${TEXT}, .list`;
/** Pressed in passing: with the keyboard there, a letter would go nowhere and a space press it again. */
const BUTTON = 'button:not([role="tab"], [draggable="true"]), summary';
/** A link that would take the workbench's place. */
const LEAVING = 'a[href]:not([download], [href^="#"])';
const isIn = (event: Event, places: string) =>
  event.target instanceof Element && event.target.closest(places) !== null;

export function stopBrowserHabits(): void {
  const on = <Name extends keyof WindowEventMap>(
    name: Name,
    isFine: (event: WindowEventMap[Name]) => boolean,
  ) => window.addEventListener(name, (event) => isFine(event) || event.preventDefault(), { passive: false });

  // An input method has its own use for Enter, the arrows and Escape while it composes a word: nothing else acts on them.
  const compose = (event: KeyboardEvent) => {
    if (event.isComposing && !isIn(event, '.monaco-editor, .xterm')) event.stopPropagation();
  };
  window.addEventListener('keydown', compose, { capture: true });
  // Text may be dragged within a field; a file dropped beside every target would open in a window of an ordinary browser. One that
  // is dropped in passing has only entered.
  const isTextForField = (event: DragEvent) =>
    isIn(event, FIELD) && !event.dataTransfer?.types.includes('Files');
  for (const type of ['dragenter', 'dragover', 'drop'] as const) on(type, isTextForField);
  // What is dropped there stays selected, and the next letter would take its place.
  window.addEventListener('input', (event) => {
    const field = event.target as HTMLTextAreaElement;
    if ((event as InputEvent).inputType === 'insertFromDrop' && field.selectionEnd)
      field.selectionStart = field.selectionEnd;
  });
  // Else the page would load again with what stands in the form; that of a question only closes it.
  on('submit', (event) => isIn(event, '[method="dialog"]'));
  on('click', (event) => !isIn(event, LEAVING));
  on('auxclick', (event) => !isIn(event, LEAVING));
  // A palm on the touchpad is enough, and what one types next would go nowhere.
  on('mousedown', (event) =>
    event.button === 2
      ? isIn(event, WITH_MENU)
      : event.button < 2 &&
        !isIn(event, BUTTON) &&
        (!document.activeElement?.matches(WRITING) ||
          isIn(event, PRESSED) ||
          getComputedStyle(event.target as Element).userSelect !== 'none'),
  );
  // On Linux it pastes what was selected last, in whatever program, into what has the focus: a tab may be closed beside it.
  on('mouseup', (event) => event.button !== 1 || isIn(event, TEXT));
  // Those for back and forth would lead the preview to what it has shown before, of whichever project.
  on('mouseup', ({ button }) => button < 3);
  // A command or address from a website may have another one far before the end that shows.
  on('paste', (event) => {
    const text = event.clipboardData?.getData('text/plain') ?? '';
    if (!(event.target instanceof HTMLInputElement) || closedUp(text) === text) return true;
    document.execCommand('insertText', false, closedUp(text));
    return false;
  });
  // Once a field has nothing left to undo, it would go on in another one and take the keyboard there.
  on(
    'beforeinput',
    ({ inputType, target }) => !/^history/.test(inputType) || target === document.activeElement,
  );
  // A copy would take along what the agent has said: all of it is what one reads there, and nothing from a file in the tree.
  on('keydown', (event) => {
    if (!(event.ctrlKey || event.metaKey) || event.key !== 'a' || isIn(event, TEXT)) return true;
    const read = event.target instanceof Element && event.target.closest('.document-view, .serial-output');
    if (read) getSelection()?.selectAllChildren(read);
    return false;
  });
  // Over a number that one has just set, it would count on.
  on('wheel', (event) => !event.ctrlKey && !isIn(event, '[type="number"]:focus'));
  // Fields and selected text keep the menu that copies and pastes.
  on('contextmenu', (event) => isIn(event, FIELD) || String(getSelection()) !== '');
}
