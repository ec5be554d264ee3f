/** Before a program starts: asks about what the folder would start along with it. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { askToStart } from '../../dialogs/page/ask-to-start.ts';
import { basename } from '../../workspace/paths.ts';
import type { RunTarget } from '../channels.ts';

export const NOT_STARTED = 'Not started';

export async function mayStartAlong({ runtime, targetPath }: RunTarget): Promise<boolean> {
  const { files = [] } = await desktopIDE.runFindAlong({ runtime, targetPath });
  return !files.length || letStartAlong(targetPath, files);
}

export async function letStartAlong(targetPath: string, files: readonly string[]): Promise<boolean> {
  const about = `This folder has something of its own start along with ${basename(targetPath)}, though that file does not say so:`;
  const isAllowed = await askToStart(about, files);
  if (isAllowed) await desktopIDE.runAllowAlong({ targetPath, files });
  return isAllowed;
}
