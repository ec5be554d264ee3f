/** Who marks a line often begins a hair before its first letter: on the strip beside the text, where nothing would begin. */
import type * as Monaco from 'monaco-editor/editor.js';

export function markFromEdge(
  { editor: { MouseTargetType } }: typeof Monaco,
  editor: Monaco.editor.IStandaloneCodeEditor,
): void {
  const pane = editor.getContainerDomNode();
  const press = (event: MouseEvent) => {
    const { clientX, clientY, target, button, buttons, detail, shiftKey } = event;
    const place = editor.getTargetAtClientPoint(clientX, clientY);
    const isOnStrip = place?.type === MouseTargetType.GUTTER_LINE_DECORATIONS;
    if (button !== 0 || !isOnStrip || (target as Element).matches('[class*="-folding-"]')) return;
    event.preventDefault();
    event.stopPropagation();
    const left = pane.getBoundingClientRect().left + editor.getLayoutInfo().contentLeft + 1;
    const pressed = { buttons, detail, shiftKey, clientX: left, clientY, bubbles: true, cancelable: true };
    pane.querySelector('.view-lines')!.dispatchEvent(new MouseEvent('mousedown', pressed));
  };
  pane.addEventListener('mousedown', press, { capture: true });
}
