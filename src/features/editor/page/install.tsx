/** Puts documents and editors into the workbench. */
import { effect } from '@preact/signals';
import { hasDesktop, hostIsSilent } from '../../../bridge/page/bridge.ts';
import { holdWindow, nameWindow } from '../../../shell/page/window.ts';
import { afterFirstPaint } from '../../../ui/first-paint.ts';
import { addEditorAction, addStatusItem } from '../../workbench/page/places.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename } from '../../workspace/paths.ts';
import { installAutoSave } from './auto-save.ts';
import { installEditorCommands } from './commands.ts';
import { activeDocument, currentDocument } from './documents.ts';
import {
  draftsProblem,
  hasUnsavedUntitled,
  installDrafts,
  keepTypedIn,
  mayClose,
  sendDrafts,
} from './drafts.ts';
import { initMonacoEditor, keepPlaces } from './editors.ts';
import { onEdited } from './events.ts';
import { installFollowDisk } from './follow-disk.ts';
import { watchHands } from './hands.ts';
import { installImports } from './imports.ts';
import { installMarks } from './marks.ts';
import { SplitButton } from './panes.tsx';
import { installTextsPage } from './texts-page.tsx';

/**
 * The longest that an edit waits until the text and the places are kept.
 */
const WHILE_TYPING_MS = 3_000;

export function installEditor(): void {
  installAutoSave();
  installDrafts();
  installFollowDisk();
  installEditorCommands();
  watchHands();
  installMarks();
  // Listens for changed files at once, but the rest waits for the editors. Folders that change
  // before then are remembered.
  installImports();
  installTextsPage();
  addEditorAction({ id: 'split', label: 'Split editor', order: 2, view: SplitButton });
  addStatusItem({ id: 'drafts', label: 'Unsaved text', order: 10, side: 'left', view: NotKept });

  // On the website page storage keeps untitled texts as well.
  const isUnsaved = () => (hasDesktop ? hasUnsavedUntitled() : draftsProblem.peek() !== '');
  // Handed over as a function, so the answer is that of the moment when it is asked, not of the
  // start.
  holdWindow({ isUnsaved, leave: mayClose });
  const keepWhereOneIs = () => {
    keepTypedIn();
    keepPlaces();
  };
  // The places are kept without waiting for the drafts to be sent: after this event the page may
  // not run again.
  window.addEventListener('pagehide', () => {
    void sendDrafts();
    keepWhereOneIs();
  });
  // A battery that runs empty tells no page.
  let isDue = false;
  // The first edit starts the wait and later ones do not prolong it, so typing without a pause is
  // kept, too. Edits at 0, 1 and 2.9 seconds are kept together at 3; one at 3.1 is kept at 6.1.
  onEdited(() => {
    if (isDue) return;
    isDue = true;
    setTimeout(() => {
      // Cleared before the keeping: if that throws, the next edit still starts a new wait.
      isDue = false;
      keepWhereOneIs();
    }, WHILE_TYPING_MS);
  });

  // Follows both signals. Without a document the name is empty.
  effect(() => nameWindow(currentDocument.value?.name ?? '', basename(folder.value)));
  // the component is large
  afterFirstPaint(initMonacoEditor);
  // one that failed to load is tried again with the next file
  effect(() => {
    if (activeDocument.value) void initMonacoEditor();
  });
}

/** Stays until what is typed is kept again. */
function NotKept() {
  // A problem with the drafts goes first, since this message promises that the text is kept.
  if (hostIsSilent.value && !draftsProblem.value) {
    return <span role="status">The disk does not answer. What you type is kept in this window.</span>;
  }
  // An empty string means that there is no problem.
  if (!draftsProblem.value) return null;
  return (
    <span
      class="not-kept cut"
      role="alert"
      data-tip="What you type is only in this window. Save it elsewhere, or mend this."
    >
      Unsaved text is not kept: {draftsProblem.value}
    </span>
  );
}
