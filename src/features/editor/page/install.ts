/** Puts documents and editors into the workbench. */

import { effect } from '@preact/signals';
import { holdWindow } from '../../../shell/page/window.ts';
import { afterFirstPaint } from '../../../ui/first-paint.ts';
import { editorArea } from '../../layout/page/places.ts';
import { installAutoSave } from './auto-save.ts';
import { installEditorCommands } from './commands.ts';
import { activeDocument } from './documents.ts';
import { hasUnsavedUntitled, installDrafts, mayClose, syncDrafts } from './drafts.ts';
import { initMonacoEditor } from './editors.ts';
import { installFollowDisk } from './follow-disk.ts';
import { installMarks } from './marks.ts';
import { Panes } from './panes.tsx';
import { installWordCompletion } from './word-completion.ts';

/**
 * Loads no editor itself: what is installed first only registers, and the marks, for one, wait
 * until the editors exist. So this can run before the first paint.
 */
export function installEditor(): void {
  installAutoSave();
  installDrafts();
  installFollowDisk();
  installEditorCommands();
  installMarks();
  installWordCompletion();
  editorArea.value = Panes;

  holdWindow({ isUnsaved: hasUnsavedUntitled, leave: mayClose });
  // Nothing can wait for the promise here, as the page goes on closing.
  window.addEventListener('pagehide', () => void syncDrafts());

  // the component is large
  afterFirstPaint(initMonacoEditor);
  // one that failed to load is tried again with the next file
  effect(() => {
    // Reading the signal makes the effect run at each change of the active document. While none is
    // open, this effect asks for nothing.
    if (activeDocument.value) void initMonacoEditor();
  });
}
