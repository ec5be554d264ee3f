/**
 * Knows whether somebody is in the middle of typing: a question that comes by itself must not take the keyboard from
 * them. A chord, a function key or a press is a command, and what that asks may open at once.
 */
import { FOR_DIALOG } from './early-keys.ts';

/** Where one types: fields, and what the editor takes its keys with. */
export const FIELD =
  'input, textarea, [contenteditable]:not([contenteditable="false"]), .native-edit-context';

/** What one types into by a press at this place of the page. */
export function fieldAt({ clientX, clientY }: MouseEvent): HTMLElement | null {
  const pressed = document.elementFromPoint(clientX, clientY);
  const around = pressed?.closest('.monaco-editor, .xterm, #aiComposer');
  return pressed?.closest<HTMLElement>(FIELD) ?? around?.querySelector<HTMLElement>(FIELD) ?? null;
}

const PAUSE_MS = 1000;
let lastKeyAt = Number.NEGATIVE_INFINITY;
let isPointerUsed = false;
let touches = 0;

const isText = (event: KeyboardEvent): boolean => {
  const { target, key } = event;
  if (!(target instanceof Element) || !target.matches(FIELD)) return false;
  // in a dialog, and in a field outside the editor, Enter is an answer
  if (target.closest(`dialog, ${FOR_DIALOG}`)) return false;
  if (key === 'Enter' && !event.shiftKey && !target.closest('.monaco-editor, .xterm')) return false;
  const isChord = (event.ctrlKey || event.metaKey || event.altKey) && !event.getModifierState('AltGraph');
  return !isChord && key !== 'Escape' && !/^F\d+$/.test(key);
};

export function watchTyping(): void {
  const options = { capture: true };
  const hear = (event: KeyboardEvent) => {
    lastKeyAt = isText(event) ? performance.now() : Number.NEGATIVE_INFINITY;
    isPointerUsed = false;
    touches++;
  };
  addEventListener('keydown', hear, options);
  const press = () => {
    lastKeyAt = Number.NEGATIVE_INFINITY;
    isPointerUsed = true;
    touches++;
  };
  addEventListener('pointerdown', press, options);
}

/** The person has pressed something with the pointer, and no key since. */
export const isPointerInUse = (): boolean => isPointerUsed;

/** The person asks for something at this moment. Called later, it says whether they still wait, and have touched nothing since. */
export function waitsFromNow(): () => boolean {
  const before = touches;
  return () => touches === before;
}

const left = () => lastKeyAt + PAUSE_MS - performance.now();

const isSomebodyTyping = (): boolean => left() > 0;

/** They have typed last, and the keyboard is still there: however long they pause, the next key goes on. */
export const isSomebodyAtText = (): boolean =>
  Number.isFinite(lastKeyAt) && document.activeElement?.matches(FIELD) === true;

/** Runs at once, or as soon as the person has paused. */
export function whenNobodyTypes(run: () => void): void {
  if (!isSomebodyTyping()) run();
  else setTimeout(() => whenNobodyTypes(run), left());
}
