/** Presses in the text for which the component would do nothing. */
import type * as Monaco from 'monaco-editor/editor.js';

/**
 * The marks around brackets come a moment after the first click of a double one. Were they drawn only while the second is judged,
 * that would have hit a letter which is gone, and the next key would break the word instead of taking its place.
 */
export function drawBeforePress(editor: Monaco.editor.IStandaloneCodeEditor): void {
  editor.getContainerDomNode().addEventListener('pointerdown', () => editor.render(), { capture: true });
}

/** In px: on a line that folds its arrow has the rest of the strip. */
const HAIR = 4;

/** Who marks a line often begins a hair before its first letter: on the strip beside the text, where nothing would begin. */
export function markFromEdge(editor: Monaco.editor.IStandaloneCodeEditor): void {
  const pane = editor.getContainerDomNode();
  const press = (event: MouseEvent) => {
    const { clientX, clientY, button, buttons, detail, shiftKey } = event;
    const target = event.target as Element;
    const { decorationsLeft, contentLeft } = editor.getLayoutInfo();
    const { left } = pane.getBoundingClientRect();
    const text = left + contentLeft;
    const isOnStrip = clientX >= left + decorationsLeft && clientX < text && target.closest('.margin');
    const isOnArrow = target.matches('[class*="-folding-"]') && clientX < text - HAIR;
    if (button !== 0 || !isOnStrip || isOnArrow) return;
    event.preventDefault();
    event.stopPropagation();
    const place = { clientX: text + 1, clientY, bubbles: true, cancelable: true };
    const pressed = new MouseEvent('mousedown', { buttons, detail, shiftKey, ...place });
    pane.querySelector('.view-lines')!.dispatchEvent(pressed);
  };
  pane.addEventListener('mousedown', press, { capture: true });
}

/**
 * What describes a word covers the lines above it. Who writes on after a press there means the text behind it; until then they may
 * mark something in it with a double click.
 */
export function writeThroughHover(editor: Monaco.editor.IStandaloneCodeEditor): void {
  const pane = editor.getContainerDomNode();
  let pressed: MouseEvent | undefined;
  const press = (event: MouseEvent) => {
    pressed = event;
  };
  const write = ({ target, key, ctrlKey, metaKey, altKey }: KeyboardEvent) => {
    const isWriting = /^(?:.|Enter|Backspace|Delete)$/u.test(key) && !(ctrlKey || metaKey || altKey);
    if (!isWriting || !pressed || !(target as Element).closest('.monaco-hover')) return;
    editor.trigger('mouse', 'editor.action.hideHover', null);
    editor.render();
    const { position } = editor.getTargetAtClientPoint(pressed.clientX, pressed.clientY) ?? {};
    if (position) editor.setPosition(position);
    editor.focus();
  };
  pane.addEventListener('mousedown', press, { capture: true });
  pane.addEventListener('keydown', write, { capture: true });
}
