/**
 * Knows what the person does in the editors. A file that they have not asked for comes to the front only where they have
 * done nothing since they asked for something: else it would take what they type next.
 */
import { isIn } from '../../workbench/page/focus.ts';
import {
  activeDocument,
  currentDocument,
  type OpenDocument,
  openBehind,
  paneOf,
  presentUnasked,
} from './documents.ts';
import { editors, initMonacoEditor } from './editors.ts';
import { onShown } from './events.ts';
import { showText } from './go-to.ts';

/** Asked later, it says whether the person has done nothing in the editors since. */
export type Free = () => boolean;

const AT_WORK = '.editor-bar, .panes, .picker-dialog';
let deeds = 0;

export function watchHands(): void {
  const hear = ({ target, defaultPrevented }: Event) => {
    // A chord that the workbench has taken asks for what follows. Who looks for a file goes there next.
    if (!defaultPrevented && target instanceof Element && target.closest(AT_WORK)) deeds++;
  };
  for (const event of ['keydown', 'pointerdown']) addEventListener(event, hear, { capture: true });
  onShown(() => deeds++);
}

/** The person asks for something at this moment. */
export function freeFromNow(): Free {
  const before = deeds;
  return () => deeds === before;
}

/** Whether one types in the editors, or goes back there from a dialog. */
export const isInEditors = (): boolean => isIn('.pane');

/** Whether one types into this document. */
export const isInHand = (one: OpenDocument): boolean => isInEditors() && currentDocument.peek() === one;

/** Opens a file by itself, as a tab behind the others where the person is at work. Undefined unless it shows. */
export async function showUnasked(path: string, isFree: Free): Promise<OpenDocument | undefined> {
  const opened = await openBehind(path);
  if (!opened || (activeDocument.peek() && !isFree())) return undefined;
  if (paneOf(opened) === 'secondary') return opened;
  const before = deeds;
  presentUnasked(opened);
  deeds = before;
  return opened;
}

/** Shows a line that the person has not asked for: cursor and keyboard stay where they are. False where they are at work. */
export async function showLine(path: string, line: number, isFree: Free): Promise<boolean> {
  const opened = await showUnasked(path, isFree);
  if (!opened) return false;
  const pane = paneOf(opened) ?? 'primary';
  if (pane === 'primary') showText();
  if (await initMonacoEditor()) editors.peek()?.[pane].revealLineInCenterIfOutsideViewport(line);
  return true;
}
