/** Puts the explorer into the sidebar. */
import { FilePlus2, Files, FolderPlus, RefreshCw, Search } from 'lucide-preact';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { IconButton } from '../../../ui/controls.tsx';
import { onceDrawn } from '../../../ui/drawn.ts';
import { showStatus } from '../../status/page/status.ts';
import { addCommands, findCommand, runCommand } from '../../workbench/page/commands.ts';
import { goThere } from '../../workbench/page/focus.ts';
import { showSection } from '../../workbench/page/layout.ts';
import { addSidebarSection } from '../../workbench/page/places.ts';
import { Explorer } from './explorer.tsx';
import { createEntryFlow, forgetCut } from './flows.tsx';
import { followFolder, refresh, rows } from './tree.ts';

export function installExplorer(): void {
  addSidebarSection({
    id: 'explorer',
    label: 'Explorer',
    order: 10,
    icon: Files,
    view: Explorer,
    actions: Actions,
  });
  addCommands({ id: 'focus-explorer', label: 'Focus Explorer', run: focusExplorer });
  // The effect inside runs at once, so a folder that is already open is listed here and a later
  // one resets the tree. Each call adds another effect and another `pagehide` listener, so this
  // belongs in an install step that runs once per page.
  followFolder();
  forgetCut();
  // Not every system and disk tells of changes.
  window.addEventListener('focus', () => desktopIDE.lookForChanges({}));
}

function focusExplorer(): void {
  goThere(() => {
    showSection('explorer');
    // Focus has to wait until the section is drawn: before that the list may not be in the
    // document, and `?.` would quietly do nothing. The id comes from the list itself, so both stay
    // in step.
    onceDrawn(() => document.getElementById(rows.id)?.focus());
  });
}

function Actions() {
  const create = (kind: 'file' | 'folder') => {
    showStatus(`New ${kind} action`);
    void createEntryFlow(kind);
  };
  // Whether the search button shows is decided while drawing: without a registered `focus-search`
  // command it is left out, rather than leading nowhere.
  return (
    <>
      <IconButton id="newFileBtn" icon={FilePlus2} label="New File" onClick={() => create('file')} />
      <IconButton id="newFolderBtn" icon={FolderPlus} label="New Folder" onClick={() => create('folder')} />
      {findCommand('focus-search') && (
        <IconButton
          id="toggleSearchBtn"
          icon={Search}
          label="Search"
          onClick={() => {
            showStatus('Search panel toggled');
            void runCommand('focus-search');
          }}
        />
      )}
      <IconButton icon={RefreshCw} label="Refresh" onClick={() => void refresh()} />
    </>
  );
}
