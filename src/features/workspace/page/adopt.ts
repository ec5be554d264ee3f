/** A single file from elsewhere brings its folder with it. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { report } from '../../status/page/status.ts';
import { dirname } from '../paths.ts';
import { adoptFolder } from './folder.ts';

/** Makes the folder that holds a file the open one; false where the person stays in the one that is open. */
export async function adoptFolderOf(filePath: string): Promise<boolean> {
  const folderPath = dirname(filePath);
  const answer = await desktopIDE.setWorkspace({ folderPath });
  if (!report(answer, { failed: 'Unable to open its folder' })) return false;
  await adoptFolder(answer.folderPath || folderPath);
  return true;
}
