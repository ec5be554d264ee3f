/** Puts documents and editors into the workbench. */

import { effect } from '@preact/signals';
import { holdWindow } from '../../../shell/page/window.ts';
import { afterFirstPaint } from '../../../ui/first-paint.ts';
import { addWelcomeNote } from '../../workbench/page/places.ts';
import { installAutoSave } from './auto-save.ts';
import { installEditorCommands } from './commands.ts';
import { activeDocument, documents } from './documents.ts';
import { hasUnsavedUntitled, holdsUntitledText, installDrafts, mayClose, syncDrafts } from './drafts.ts';
import { initMonacoEditor } from './editors.ts';
import { installFollowDisk } from './follow-disk.ts';
import { installMarks } from './marks.ts';
import { installWordCompletion } from './word-completion.ts';

export function installEditor(): void {
  installAutoSave();
  installDrafts();
  installFollowDisk();
  installEditorCommands();
  installMarks();
  installWordCompletion();
  addWelcomeNote({ id: 'texts', label: 'Unsaved texts', order: 20, view: WaitingTexts });

  holdWindow({ isUnsaved: hasUnsavedUntitled, leave: mayClose });
  window.addEventListener('pagehide', () => void syncDrafts());

  // the component is large
  afterFirstPaint(initMonacoEditor);
  // one that failed to load is tried again with the next file
  effect(() => {
    if (activeDocument.value) void initMonacoEditor();
  });
}

/** Untitled texts outlive their folder and the last session. */
function WaitingTexts() {
  // The text itself is no signal, the number of its edits is: reading it keeps this line true.
  const count = documents.value.filter(
    (document) => document.edits.value >= 0 && holdsUntitledText(document),
  ).length;
  if (!count) return null;
  return (
    <p class="welcome-note">
      {count === 1 ? 'An unsaved text is' : `${count} unsaved texts are`} kept. Open a project to go on.
    </p>
  );
}
