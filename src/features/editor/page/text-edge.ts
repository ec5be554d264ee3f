/** Who marks a line often begins a hair before its first letter: on the strip beside the text, where nothing would begin. */
import type * as Monaco from 'monaco-editor/editor.js';

/** In px: on a line that folds its arrow has the rest of the strip. */
const HAIR = 4;

export function markFromEdge(
  { editor: { MouseTargetType } }: typeof Monaco,
  editor: Monaco.editor.IStandaloneCodeEditor,
): void {
  const pane = editor.getContainerDomNode();
  const press = (event: MouseEvent) => {
    const { clientX, clientY, target, button, buttons, detail, shiftKey } = event;
    const text = pane.getBoundingClientRect().left + editor.getLayoutInfo().contentLeft;
    const isOnStrip =
      editor.getTargetAtClientPoint(clientX, clientY)?.type === MouseTargetType.GUTTER_LINE_DECORATIONS;
    const isOnArrow = (target as Element).matches('[class*="-folding-"]') && clientX < text - HAIR;
    if (button !== 0 || !isOnStrip || isOnArrow) return;
    event.preventDefault();
    event.stopPropagation();
    const pressed = {
      buttons,
      detail,
      shiftKey,
      clientX: text + 1,
      clientY,
      bubbles: true,
      cancelable: true,
    };
    pane.querySelector('.view-lines')!.dispatchEvent(new MouseEvent('mousedown', pressed));
  };
  pane.addEventListener('mousedown', press, { capture: true });
}
