/** Where somebody was in the texts before something led them elsewhere, as F12 does: Alt and the arrows lead back and on. */

import { searchOf } from '../../editor-component/page/parts.ts';
import { documentViews, openOne } from '../../workbench/page/places.ts';
import { folder } from '../../workspace/page/folder.ts';
import { documentAt, focusedPane, type OpenDocument, type Pane, shownIn } from './documents.ts';
import { editors, whenEditorsExist } from './editors.ts';

interface Place {
  readonly lineNumber: number;
  readonly column: number;
}

interface Visit extends Place {
  /** Its path may be another one by then. */
  readonly document: OpenDocument;
  readonly pane: Pane;
  /** What stood in the text's place, as a preview does. */
  readonly view: string | undefined;
}

/** The latest last. */
const before: Visit[] = [];
/** Those that one has come back from. */
const after: Visit[] = [];
folder.subscribe(() => {
  before.length = 0;
  after.length = 0;
});

function here(pane: Pane, before?: Place): Visit | undefined {
  const document = shownIn[pane].peek();
  const view = pane === 'primary' ? openOne(documentViews.peek())?.id : undefined;
  // Who only reads has no editor yet.
  const position = before ?? editors.peek()?.[pane].getPosition() ?? (view && { lineNumber: 1, column: 1 });
  if (!document || !position) return undefined;
  return { document, lineNumber: position.lineNumber, column: position.column, pane, view };
}

const isSameLine = (a: Visit, b?: Visit) =>
  a.document.path === b?.document.path && a.lineNumber === b.lineNumber;
/** A text that was never saved is nowhere once it has closed. */
const isGone = ({ document: { isUntitled, path } }: Visit) => isUntitled && !documentAt(path);

export function leavePlace(place?: Place): void {
  const left = here(focusedPane(), place);
  after.length = 0;
  if (!left) return;
  if (isSameLine(left, before.at(-1))) before.pop();
  before.push(left);
}

/** The place to go to; undefined where there is none. */
export function returnFrom(isOn: boolean): Visit | undefined {
  const [from, to] = isOn ? [after, before] : [before, after];
  const now = here(focusedPane());
  let place = from.pop();
  while (place && (isGone(place) || isSameLine(place, now))) place = from.pop();
  if (place && now) to.push(now);
  return place;
}

/** In lines. From further away one does not find the place again by oneself. */
const FAR = 10;

/**
 * Within a text what the component calls a jump leads elsewhere, as "Go to Line" does, and so does a search, a key or a click that
 * leads far. Where one only comes through, from hit to hit or page to page, one was not.
 */
whenEditorsExist(({ primary, secondary }) => {
  for (const editor of [primary, secondary]) {
    const search = searchOf(editor).getState();
    let way: { readonly from: Place; readonly to: number } | undefined;
    editor.onDidChangeCursorSelection(({ source, selection, oldSelections, ...text }) => {
      const [old] = oldSelections ?? [];
      if (!old) return;
      const left = { lineNumber: old.positionLineNumber, column: old.positionColumn };
      const to = selection.positionLineNumber;
      const isFarFrom = ({ lineNumber }: Place) => Math.abs(to - lineNumber) > FAR;
      const isOnWay =
        search.currentMatch?.equalsRange(selection) ||
        (/^(?:keyboard|mouse)$/.test(source) &&
          isFarFrom(left) &&
          text.modelVersionId === text.oldModelVersionId);
      const isJump = source === 'code.jump';
      const from = !isJump && way?.to === left.lineNumber ? way.from : left;
      if (isJump || (isOnWay && isFarFrom(from))) leavePlace(from);
      way = isOnWay ? { from, to } : undefined;
    });
  }
});
