/** The ways to a text: to a file that somebody has picked, to a line of it, and back to where they type. */
import type * as Monaco from 'monaco-editor/editor.js';
import { oneByOne } from '../../../in-turn.ts';
import { patternFor } from '../../../text.ts';
import { onceDrawn } from '../../../ui/drawn.ts';
import { wordIsWhole } from '../../../ui/early-keys.ts';
import {
  type HeldForText,
  holdKeysForText,
  play,
  typeInto,
} from '../../editor-component/page/early-moves.ts';
import { searchOf } from '../../editor-component/page/parts.ts';
import { documentViews, openOne } from '../../workbench/page/places.ts';
import {
  documentAt,
  focusedPane,
  isSplit,
  latestTurn,
  type OpenDocument,
  openFileByPath,
  openTabInPane,
  type Pane,
  paneOf,
  shownIn,
} from './documents.ts';
import { containers, editors, editorsExist, initMonacoEditor, whenEditorsExist } from './editors.ts';
import { documentOf } from './models.ts';
import { leavePlace, returnFrom } from './visits.ts';

/**
 * Shows a file that the user has picked where they work, and takes the keyboard there unless told otherwise. One that is
 * only just made has its path later, or an empty one when there is nothing to show.
 */
export async function openPicked(
  picked: string | Promise<string>,
  { andFocus = true } = {},
): Promise<boolean> {
  const pane = focusedPane();
  leavePlace();
  const open = async () => {
    const path = await picked;
    return path ? openFileByPath(path, pane) : undefined;
  };
  return andFocus ? openToType(pane, open) : openToLook(pane, open);
}

/** Takes the keyboard to a file. What is typed before it is there goes into it, not into the one that still shows. */
export async function openToType(
  pane: Pane,
  open: () => Promise<OpenDocument | undefined>,
): Promise<boolean> {
  const release = holdKeysForText();
  const mayBeCovered = !document.querySelector(':modal');
  let held: HeldForText | undefined;
  const opened = await open()
    .then(readyForKeys)
    .finally(async () => {
      // Who has opened a dialog meanwhile comes back to the file, not to where they were before.
      if (mayBeCovered) await uncovered();
      await wordIsWhole();
      held = release();
    });
  if (!opened || !held) return false;
  // Its half may have closed meanwhile.
  await inTurn(() => typeHeld(opened, isSplit.peek() ? pane : 'primary', held!));
  return true;
}

async function uncovered(): Promise<void> {
  for (let dialog = topDialog(); dialog; dialog = topDialog()) {
    await new Promise((resolve) => dialog!.addEventListener('close', resolve, { once: true }));
  }
}
const topDialog = () => [...document.querySelectorAll(':modal')].at(-1);

/** Before the component knows the language of a file, Enter does not indent there, and "{" brings no "}". */
async function readyForKeys(document: OpenDocument | undefined): Promise<OpenDocument | undefined> {
  if (document && !viewInPlace()) {
    void initMonacoEditor();
    await (await editorsExist).monaco.editor.colorize('', document.language, {});
  }
  return document;
}

/** Leaves the keyboard, unless the person presses into the editor before the file is there: they mean to type into it. */
async function openToLook(pane: Pane, open: () => Promise<OpenDocument | undefined>): Promise<boolean> {
  const other = containers[pane === 'primary' ? 'secondary' : 'primary'];
  const opening = open();
  let typing: Promise<unknown> | undefined;
  const press = (event: MouseEvent) => {
    const target = event.target as Element;
    // Where no file is open yet, commands stand in its place.
    if (!target.closest('.panes, .empty-state') || target.closest('button') || other.contains(target)) return;
    event.preventDefault();
    event.stopPropagation();
    typing ??= openToType(pane, () => opening).catch(() => {});
  };
  addEventListener('mousedown', press, { capture: true });
  const document = await opening.finally(() => removeEventListener('mousedown', press, { capture: true }));
  await typing;
  return document !== undefined;
}

/** Each looks at what is in front. */
const inTurn = oneByOne();

/** What was typed for a file goes into it, also where another one has come to the front since. */
async function typeHeld(document: OpenDocument, pane: Pane, held: HeldForText): Promise<void> {
  if (held.isInUse) focusEditor(pane);
  if (!held.text) return;
  const both = await editorsExist;
  const isTextShown = pane === 'secondary' || !viewInPlace();
  if (!isTextShown) return held.isInUse ? play(held) : undefined;
  const front = shownIn[pane].peek();
  openTabInPane(document, pane, latestTurn[pane]);
  await typeInto(both[pane], held);
  if (front && front !== document) openTabInPane(front, pane, latestTurn[pane]);
}

/** What stands in the primary editor's place. */
export const viewInPlace = () => openOne(documentViews.peek());

/** Makes room for the text where something else stands in the primary editor's place. */
export const showText = (): void => viewInPlace()?.showText();

/**
 * Gives the keyboard to the editor, also to one that shows only now or has yet to load, or to what stands in its place.
 */
export function focusEditor(pane = focusedPane()): void {
  if (!editors.peek() && !viewInPlace()) return void openToType(pane, async () => shownIn[pane].peek());
  const focus = () => {
    const view = pane === 'primary' && viewInPlace();
    if (view) document.querySelector<HTMLElement>('.document-view')?.focus();
    else editors.peek()?.[pane].focus();
  };
  focus();
  // With the first document the panes show only once the page is drawn anew, and that is next.
  onceDrawn(focus);
}

/**
 * Opens a file and shows a line of it in the middle of the editor, with the cursor there; 1-based. In a split that is the half
 * that shows the file already, else the one in which one works. It takes the keyboard there unless told otherwise. Where `text`
 * still stands there, it is marked, for the next key to replace. `lineText`: what the line held when it was found.
 */
export const revealLine = (
  path: string,
  line: number,
  column = 1,
  { andFocus = true, text = '', lineText = '', pane = paneOf(documentAt(path)) ?? focusedPane() } = {},
): Promise<boolean> => {
  leavePlace();
  return revealPlace(
    path,
    { lineNumber: line, column, text, lineText },
    andFocus ? openToType : openToLook,
    pane,
  );
};

/** Shows an open file that somebody has picked. */
export function showTab(document: OpenDocument, pane: Pane): void {
  leavePlace();
  openTabInPane(document, pane);
  focusEditor(pane);
}

/** Leads back to where one was, or on again. */
export async function goThroughPlaces(isOn: boolean): Promise<void> {
  const place = returnFrom(isOn);
  if (!place) return;
  const pane = isSplit.peek() ? place.pane : 'primary';
  await openToType(pane, async () => {
    const document = await openFileByPath(place.document.path, pane);
    // Who has read there reads on.
    const isRead = place.view !== undefined && viewInPlace()?.id === place.view;
    if (document && document === shownIn[pane].peek() && !isRead) await showPlace(place, pane);
    return document;
  });
}

const revealPlace = (
  path: string,
  place: TextPlace | undefined,
  open: typeof openToLook,
  pane: Pane,
): Promise<boolean> =>
  open(pane, async () => {
    const document = await openFileByPath(path, pane);
    if (document && document === shownIn[pane].peek()) await showPlace(place, pane);
    return document;
  });

type TextPosition = Monaco.IPosition & { readonly text?: string; readonly lineText?: string };
type TextPlace = Monaco.IRange | TextPosition;

/** In the file on show. */
async function showPlace(place: TextPlace | undefined, pane: Pane): Promise<void> {
  if (pane === 'primary') showText();
  if (!place || !(await initMonacoEditor())) return;
  const editor = editors.peek()![pane];
  const range = 'lineNumber' in place ? rangeOf(place, editor.getModel()!) : place;
  editor.setSelection(range);
  if ('text' in place && place.text) {
    // F3 leads on to the next: without words of its own the search takes what is selected.
    const search = searchOf(editor).getState();
    search.change({ searchString: search.isRevealed ? place.text : '' }, false);
  }
  // With the first document the editor has only now got its size.
  editor.layout();
  // Where one was there last, in a wider pane perhaps, would leave the lines without their beginnings.
  editor.setScrollLeft(0);
  if ('lineNumber' in place) editor.revealRangeInCenter(range);
  else editor.revealRangeInCenterIfOutsideViewport(range);
}

function rangeOf(
  { lineNumber, column, text = '', lineText = '' }: TextPosition,
  model: Monaco.editor.ITextModel,
): Monaco.IRange {
  const line = lineNear(model, lineNumber, lineText);
  const found = patternFor(text).exec(model.getLineContent(line).slice(column - 1));
  const length = found?.index === 0 ? found[0].length : 0;
  return { startLineNumber: line, startColumn: column, endLineNumber: line, endColumn: column + length };
}

/** Others may have come or gone above a line since it was found. */
function lineNear(model: Monaco.editor.ITextModel, line: number, text: string): number {
  const count = model.getLineCount();
  for (let away = 0; away < count; away++)
    for (const at of [line + away, line - away])
      if (at > 0 && at <= count && model.getLineContent(at).includes(text)) return at;
  return Math.min(line, count);
}

/** What the component finds in another file. */
whenEditorsExist(({ monaco }) =>
  monaco.editor.registerEditorOpener({
    openCodeEditor(editor, resource, place) {
      leavePlace();
      const model = monaco.editor.getModel(resource);
      // There the component goes by itself.
      if (model && model === editor.getModel()) return false;
      const path = model ? documentOf(model)?.path : resource.scheme === 'file' && resource.fsPath;
      const pane = editor === editors.peek()?.secondary ? 'secondary' : 'primary';
      return path ? revealPlace(path, place, openToType, pane) : false;
    },
  }),
);
