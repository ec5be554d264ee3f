/** Before a program starts: asks about what the folder would start along with it. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { askToStart } from '../../dialogs/page/ask-to-start.ts';
import { report } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename } from '../../workspace/paths.ts';
import type { RunTarget } from '../channels.ts';

export const NOT_STARTED = 'Not started';

export async function mayStartAlong({ runtime, targetPath }: RunTarget, about?: string): Promise<boolean> {
  const found = await desktopIDE.runFindAlong({ runtime, targetPath });
  // Where nobody can tell, nothing starts.
  if (!found.ok) return report(found, { failed: NOT_STARTED });
  return !found.files.length || letStartAlong(targetPath, found.files, about);
}

/** Whatever starts programs by their names: shells do as soon as they open, with their prompts. */
export const mayShellStart = (): Promise<boolean> =>
  mayStartAlong(
    { runtime: 'shell', targetPath: folder.peek() },
    'Here programs of this folder would run in the place of yours, as these files say:',
  );

export async function letStartAlong(
  targetPath: string,
  files: readonly string[],
  about = `This folder has something of its own start along with ${basename(targetPath)}, though that file does not say so:`,
): Promise<boolean> {
  const isAllowed = await askToStart(about, files);
  if (isAllowed) await desktopIDE.runAllowAlong({ targetPath, files });
  return isAllowed;
}
