/** The agent's files need a folder to go to. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { showStatus } from '../../status/page/status.ts';
import { adoptFolder, folder } from '../../workspace/page/folder.ts';

/** True when a folder is open, or the user has just picked one. None is ever opened unasked. */
export async function ensureWorkspaceForAiApply(): Promise<boolean> {
  if (folder.peek()) return true;
  const picked = await desktopIDE.pickWorkspace();
  if (!picked.ok || !picked.folderPath) {
    showStatus((!picked.ok && picked.message) || 'Open a folder first');
    return false;
  }
  await adoptFolder(picked.folderPath);
  return true;
}
