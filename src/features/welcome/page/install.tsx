/** What menus and keys can do with the open folder. */
import { desktopIDE, hasDesktop } from '../../../bridge/page/bridge.ts';
import { goingOn } from '../../../shell/page/window.ts';
import { report, showStatus } from '../../status/page/status.ts';
import { addCommands, addLiveRows, runCommand } from '../../workbench/page/commands.ts';
import { adoptFolder, folder, hasFolder } from '../../workspace/page/folder.ts';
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

/**
 * Puts up the commands and the listener for given paths first and turns to the folder last. In a
 * browser tab it ends early with a fixed folder, as there are no recent ones to list and none to
 * take up.
 */
export async function installWelcome(): Promise<void> {
  addCommands(
    { id: 'open-workspace', label: 'Open Folder...', needsDesktop: true, run: openProject },
    {
      id: 'open-workspace-from-file',
      label: 'Open Workspace from File...',
      needsDesktop: true,
      run: openFolderOfFile,
    },
    { id: 'open-recent-first', label: 'Open Recent', needsDesktop: true, run: openNewest },
    // One folder is open at a time: the new one takes the place of the old.
    {
      id: 'save-workspace-as',
      label: 'Save Workspace As...',
      needsDesktop: true,
      enabled: hasFolder,
      run: saveAs,
    },
    {
      id: 'duplicate-workspace',
      label: 'Duplicate Workspace',
      needsDesktop: true,
      enabled: hasFolder,
      run: duplicate,
    },
    {
      id: 'copy-workspace-path',
      label: 'Copy Workspace Path',
      needsDesktop: true,
      enabled: hasFolder,
      run: copyPath,
    },
    {
      id: 'close-folder',
      label: 'Close Folder',
      needsDesktop: true,
      enabled: hasFolder,
      run: () => closeFolder(goingOn(true)),
    },
    { id: 'new-window', label: 'New Window', run: () => openWindow(desktopIDE.newWindow) },
    {
      id: 'new-empty-window',
      label: 'New Empty Window',
      needsDesktop: true,
      run: () => openWindow(desktopIDE.newEmptyWindow),
    },
  );
  // A folder is opened like a recent one; a file goes to the 'open-file' command with its path as
  // the argument.
  desktopIDE.onPathGiven(({ path, isFolder }) =>
    isFolder ? openRecent(path) : runCommand('open-file', path),
  );
  // What belongs to a folder, like the chats, goes by this name there.
  if (!hasDesktop) return adoptFolder('/Browser');
  addLiveRows('open-recent-first', {
    loading: 'Loading recent workspaces...',
    empty: 'No recent workspaces',
    // A list already loaded is used as it is, even an empty one; only a missing one is fetched.
    load: async () =>
      (recentFolders.peek() ?? (await loadRecentWorkspaces())).map((path) => ({
        label: basename(path),
        detail: path,
        run: () => openRecent(path),
      })),
  });
  // Comes last, so that the commands and live rows are in place while the folder is being taken
  // up.
  await takeUpFolder();
}

/**
 * Run with a path, the command opens that one; run without, it loads the list and takes the first.
 * An empty list leaves `newest` undefined and ends in the status message.
 */
async function openNewest(path: unknown): Promise<void> {
  const [newest] = typeof path === 'string' ? [path] : await loadRecentWorkspaces();
  if (newest) await openRecent(newest);
  else showStatus('No recent workspaces');
}

/** Who only wanted a copy put by would go on writing into it. */
const COPIED = {
  done: 'You work in the copy now — "Open Recent" in the menu "File" leads back',
  failed: 'Could not copy the workspace',
};

/**
 * The order matters. The old folder is noted first, because after the copy the window works in the
 * new one. Unsaved texts are synced next, and if that throws, no copy is asked for. Only a copy
 * that succeeded gets what is kept here for the old folder, under its own path.
 */
async function workInCopy(copy: typeof desktopIDE.duplicateWorkspace): Promise<void> {
  const from = folder.peek();
  await (await import('../../editor/page/drafts.ts')).syncDrafts();
  const answer = await copy();
  if (answer.ok) (await import('../../workspace/page/kept-here.ts')).keepAlike(from, answer.folderPath);
  report(answer, COPIED);
}

const saveAs = (): Promise<void> => workInCopy(desktopIDE.saveWorkspaceAs);

async function duplicate(): Promise<void> {
  // Shown before the work starts, since copying a large folder can take a while; the report at the
  // end has the last word.
  showStatus('Copying the workspace...');
  await workInCopy(desktopIDE.duplicateWorkspace);
}

/**
 * The command is enabled only with a folder open, so there is a path to copy.
 */
async function copyPath(): Promise<void> {
  report(await desktopIDE.clipboardWriteText({ text: folder.peek() }), {
    done: 'Copied the workspace path',
    failed: 'Could not copy the workspace path',
  });
}

/**
 * Takes the opener as an argument, so both window commands share it. Only a failure is given
 * words, as a new window speaks for itself.
 */
async function openWindow(open: typeof desktopIDE.newWindow): Promise<void> {
  report(await open(), { failed: 'Could not open new window' });
}
