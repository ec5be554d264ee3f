/** What menus and keys can do with the open folder. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { report, showStatus } from '../../status/page/status.ts';
import { addCommands, addLiveRows } from '../../workbench/page/commands.ts';
import { folder } from '../../workspace/page/folder.ts';
import {
  closeFolder,
  loadRecentWorkspaces,
  openFolderOfFile,
  openProject,
  openRecent,
  recentFolders,
  takeUpFolder,
} from '../../workspace/page/opening.ts';
import { basename } from '../../workspace/paths.ts';

export async function installWorkspace(): Promise<void> {
  const hasFolder = () => folder.value !== '';
  addCommands(
    { id: 'open-workspace', label: 'Open Folder...', run: openProject },
    { id: 'open-workspace-from-file', label: 'Open Workspace from File...', run: openFolderOfFile },
    { id: 'open-recent-first', label: 'Open Recent', run: openNewest },
    // One folder is open at a time: the new one takes the place of the old.
    { id: 'add-folder', label: 'Add Folder to Workspace...', run: openProject },
    { id: 'save-workspace-as', label: 'Save Workspace As...', enabled: hasFolder, run: saveAs },
    { id: 'duplicate-workspace', label: 'Duplicate Workspace', enabled: hasFolder, run: duplicate },
    { id: 'copy-workspace-path', label: 'Copy Workspace Path', enabled: hasFolder, run: copyPath },
    { id: 'close-folder', label: 'Close Folder', enabled: hasFolder, run: closeFolder },
    { id: 'new-window', label: 'New Window', run: () => openWindow(desktopIDE.newWindow) },
    { id: 'new-empty-window', label: 'New Empty Window', run: () => openWindow(desktopIDE.newEmptyWindow) },
  );
  addLiveRows('open-recent-first', {
    loading: 'Loading recent workspaces...',
    empty: 'No recent workspaces',
    load: async () =>
      (recentFolders.peek() ?? (await loadRecentWorkspaces())).map((path) => ({
        label: basename(path),
        detail: path,
        run: () => openRecent(path),
      })),
  });
  await takeUpFolder();
}

async function openNewest(): Promise<void> {
  const [newest] = await loadRecentWorkspaces();
  if (newest) await openRecent(newest);
  else showStatus('No recent workspaces');
}

async function saveAs(): Promise<void> {
  report(await desktopIDE.saveWorkspaceAs(), {
    done: 'Opened the copy',
    failed: 'Could not copy the workspace',
  });
}

async function duplicate(): Promise<void> {
  showStatus('Copying the workspace...');
  report(await desktopIDE.duplicateWorkspace(), {
    done: 'Opened the copy',
    failed: 'Could not copy the workspace',
  });
}

async function copyPath(): Promise<void> {
  report(await desktopIDE.clipboardWriteText({ text: folder.peek() }), {
    done: 'Copied the workspace path',
    failed: 'Could not copy the workspace path',
  });
}

async function openWindow(open: typeof desktopIDE.newWindow): Promise<void> {
  report(await open(), { failed: 'Could not open new window' });
}
