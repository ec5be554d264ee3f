/** Presses in the text for which the component would do nothing, or something else than was meant. */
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
 * Who drags with Alt into other lines marks a column, as in most editors. The component would mark these lines whole, beside the
 * cursor that was there, and the next letter would take their place; with Shift, too, it would begin at that cursor.
 */
export function markColumns(editor: Monaco.editor.IStandaloneCodeEditor): void {
  const pane = editor.getContainerDomNode();
  let start: Monaco.Position | null | undefined;
  const press = ({ clientX, clientY, button, altKey, ctrlKey, metaKey }: PointerEvent) => {
    const isMeant = button === 0 && altKey && !(ctrlKey || metaKey);
    start = isMeant ? editor.getTargetAtClientPoint(clientX, clientY)?.position : undefined;
  };
  const move = ({ clientX, clientY, buttons }: PointerEvent) => {
    const { position } = (start && buttons && editor.getTargetAtClientPoint(clientX, clientY)) || {};
    if (!start || !position || position.lineNumber === start.lineNumber) return;
    const addCursorsWith = (multiCursorModifier: 'alt' | 'ctrlCmd') =>
      editor.updateOptions({ multiCursorModifier });
    // With this one, a drag with Alt is what marks a column.
    addCursorsWith('ctrlCmd');
    addEventListener('pointerup', () => addCursorsWith('alt'), { once: true });
    editor.setPosition(start);
    start = undefined;
  };
  pane.addEventListener('pointerdown', press, { capture: true });
  pane.addEventListener('pointermove', move, { capture: true });
}

/** A press in one of several marked texts ends them all: the component would keep the others, and the next letter go there, too. */
export function endOtherMarks(editor: Monaco.editor.IStandaloneCodeEditor): void {
  const press = ({ target, clientX, clientY, button, altKey, ctrlKey, metaKey, shiftKey }: PointerEvent) => {
    const marked = editor.getSelections() ?? [];
    const isPlain = !(button || altKey || ctrlKey || metaKey || shiftKey);
    if (marked.length < 2 || !isPlain || !(target as Element).closest('.view-lines')) return;
    const { position } = editor.getTargetAtClientPoint(clientX, clientY) ?? {};
    if (position) editor.setPosition(position);
  };
  editor.getContainerDomNode().addEventListener('pointerdown', press, { capture: true });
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
