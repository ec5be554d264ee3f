/** Where somebody was in the texts before something led them elsewhere, as F12 does: Alt and the arrows lead back and on. */
import { documentViews, openOne } from '../../workbench/page/places.ts';
import { folder } from '../../workspace/page/folder.ts';
import { focusedPane, type OpenDocument, type Pane, shownIn } from './documents.ts';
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
  if (!document || document.isUntitled || !position) return undefined;
  return { document, lineNumber: position.lineNumber, column: position.column, pane, view };
}

const isSameLine = (a: Visit, b?: Visit) =>
  a.document.path === b?.document.path && a.lineNumber === b.lineNumber;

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
  while (place && now && isSameLine(place, now)) place = from.pop();
  if (place && now) to.push(now);
  return place;
}

/** "Go to Line" and the list of names in a file lead elsewhere by themselves: what the component calls a jump. */
whenEditorsExist(({ primary, secondary }) => {
  for (const editor of [primary, secondary])
    editor.onDidChangeCursorSelection(({ source, oldSelections }) => {
      const [left] = oldSelections ?? [];
      if (left && source === 'code.jump')
        leavePlace({ lineNumber: left.positionLineNumber, column: left.positionColumn });
    });
});
