/** Puts the explorer into the sidebar. */
import { effect } from '@preact/signals';
import { FilePlus2, Files, FolderPlus, RefreshCw, Search } from 'lucide-preact';
import { IconButton } from '../../../ui/controls.tsx';
import { onSavedAs } from '../../editor/page/documents.ts';
import { showStatus } from '../../status/page/status.ts';
import { addCommands, findCommand, runCommand } from '../../workbench/page/commands.ts';
import { showSection, sidebarSection } from '../../workbench/page/layout.ts';
import { addSidebarSection } from '../../workbench/page/places.ts';
import { goThereOrBack } from '../../workbench/page/there-and-back.ts';
import { followFolder, refreshTree } from '../../workspace/page/tree.ts';
import { Explorer } from './explorer.tsx';
import { createEntryFlow } from './flows.tsx';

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
  followFolder();
  // What changed on disk meanwhile shows when the explorer does, and when the person comes back to the window.
  effect(() => {
    if (sidebarSection.value === 'explorer') void refreshTree();
  });
  onSavedAs(() => void refreshTree());
  window.addEventListener('focus', () => void refreshTree({ isRoutine: true }));
}

function focusExplorer(): void {
  goThereOrBack('#fileTree', () => {
    showSection('explorer');
    requestAnimationFrame(() => document.getElementById('fileTree')?.focus());
  });
}

function Actions() {
  const create = (kind: 'file' | 'folder') => {
    showStatus(`New ${kind} action`);
    void createEntryFlow(kind);
  };
  return (
    <>
      <IconButton icon={FilePlus2} label="New File" onClick={() => create('file')} />
      <IconButton icon={FolderPlus} label="New Folder" onClick={() => create('folder')} />
      {findCommand('focus-search') && (
        <IconButton icon={Search} label="Search" onClick={() => runCommand('focus-search')} />
      )}
      <IconButton icon={RefreshCw} label="Refresh" size={15} onClick={() => void refreshTree()} />
    </>
  );
}
