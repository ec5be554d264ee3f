/** Room above a line of an editor for what is drawn over it: the text makes way, and the document knows nothing of it. */
import type { CodeEditor } from '../../editor/page/editors.ts';

/** Free above and below, in px. */
const GAP = 4;
/** From the element's edge to its text, in px: that lines up with the code. */
const INSET = 13;
/** Scrolls without a movement. */
const AT_ONCE = 1;

/**
 * Keeps an element above the line while the editor shows its present file. Where the line is scrolled away the element
 * stays at the edge. `line` is asked again and again, as lines move while one types.
 */
export function standAbove(editor: CodeEditor, element: HTMLElement, line: () => number): () => void {
  const model = editor.getModel();
  const room = { afterLineNumber: 0, heightInPx: 0, domNode: document.createElement('div') };
  let id: string | undefined;

  function put(): void {
    const isShown = editor.getModel() === model;
    element.hidden = !isShown;
    if (!isShown) return;
    // The editor may have been drawn anew, in another place.
    const around = editor.getContainerDomNode().parentElement!;
    if (element.parentElement !== around) around.append(element);
    const { contentLeft, height, verticalScrollbarWidth } = editor.getLayoutInfo();
    const top = topOfLine() - element.offsetHeight - GAP;
    element.style.left = `${contentLeft - INSET}px`;
    element.style.right = `${verticalScrollbarWidth + GAP}px`;
    element.style.top = `${Math.max(GAP, Math.min(top, height - element.offsetHeight - GAP))}px`;
  }

  const topOfLine = () => editor.getTopForLineNumber(line()) - editor.getScrollTop();

  function makeRoom(): void {
    if (editor.getModel() === model) {
      const top = topOfLine();
      const isInView = top >= 0 && top < editor.getLayoutInfo().height;
      editor.changeViewZones((zones) => {
        if (id) zones.removeZone(id);
        room.afterLineNumber = line() - 1;
        room.heightInPx = element.offsetHeight + 2 * GAP;
        id = zones.addZone(room);
      });
      if (isInView) editor.revealLine(line(), AT_ONCE);
    }
    put();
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
