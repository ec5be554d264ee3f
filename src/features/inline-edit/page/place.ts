/** Room between the lines of an editor for what is drawn over it: the text makes way, and the document knows nothing of it. */
import type { CodeEditor } from '../../editor-component/page/parts.ts';

/** Free above and below, in px. */
const GAP = 4;
/** From the element's edge to its text, in px: that lines up with the code. */
const INSET = 13;
const NEXT_LINE = 24;
/** Scrolls without a movement. */
export const AT_ONCE = 1;

/**
 * Keeps an element behind a line, 0 for before the first, while the editor shows its present file. Where that is scrolled
 * away the element stays at the edge. `line` is asked again and again, as lines move while one types; `onShown` hears
 * whenever the element comes or goes.
 */
export function standBehind(
  editor: CodeEditor,
  element: HTMLElement,
  { line, onShown }: { line: () => number; onShown: (isShown: boolean) => void },
): () => void {
  const model = editor.getModel();
  const room = { afterLineNumber: 0, heightInPx: 0, domNode: document.createElement('div') };
  let id: string | undefined;

  function put(): void {
    const isShown = editor.getModel() === model;
    if (element.hidden === isShown) {
      element.hidden = !isShown;
      onShown(isShown);
    }
    if (!isShown) return;
    // The editor may have been drawn anew, in another place.
    const around = editor.getContainerDomNode().parentElement!;
    if (element.parentElement !== around) around.append(element);
    const { contentLeft, height, verticalScrollbarWidth } = editor.getLayoutInfo();
    const top = topOfRoom() + GAP;
    element.style.left = `${contentLeft - INSET}px`;
    element.style.right = `${verticalScrollbarWidth + GAP}px`;
    element.style.top = `${Math.max(GAP, Math.min(top, height - element.offsetHeight - GAP))}px`;
  }

  const topOfRoom = () => {
    const end = line() ? editor.getBottomForLineNumber(line()) : editor.getTopForLineNumber(1, true);
    return end - editor.getScrollTop();
  };

  function makeRoom(): void {
    if (editor.getModel() === model) {
      editor.changeViewZones((zones) => {
        if (id) zones.removeZone(id);
        room.afterLineNumber = line();
        room.heightInPx = element.offsetHeight + 2 * GAP;
        id = zones.addZone(room);
      });
      keepInView();
    }
    put();
  }

  /** With a line behind it, where the line before it is in view. */
  function keepInView(): void {
    const { height } = editor.getLayoutInfo();
    const top = topOfRoom();
    const hidden = top + room.heightInPx + NEXT_LINE - height;
    if (top >= 0 && top <= height && hidden > 0) editor.setScrollTop(editor.getScrollTop() + hidden, AT_ONCE);
  }

  put();
  const size = new ResizeObserver(makeRoom);
  size.observe(element);
  const follows = [
    editor.onDidScrollChange(put),
    editor.onDidLayoutChange(put),
    editor.onDidChangeModelContent(put),
    editor.onDidChangeModel(() => {
      // It has gone with the file.
      id = undefined;
      makeRoom();
    }),
  ];
  return () => {
    size.disconnect();
    for (const follow of follows) follow.dispose();
    if (id && editor.getModel() === model) editor.changeViewZones((zones) => zones.removeZone(id!));
    element.remove();
  };
}
