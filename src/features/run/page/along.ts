/** Before a program or a shell starts: asks about what the folder would start along with it. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { mayStart } from '../../consent/page/ask.tsx';
import type { RunTarget } from '../channels.ts';

export const NOT_STARTED = 'Not started';

export const mayStartAlong = ({ runtime, targetPath }: RunTarget): Promise<boolean> =>
  mayStart(() => desktopIDE.runMayStart({ runtime, targetPath }));

/** Whatever starts programs by their names: shells do as soon as they open, with their prompts. */
export const mayShellStart = (command = ''): Promise<boolean> =>
  mayStart(() => desktopIDE.shellMayStart({ command }));
