/** What the virtual device has said, and what it means: nobody has to ask the agent for that. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { buildVirtualIotDeviceLocalAnalysis } from '../analysis.ts';
import { VIRTUAL_DEVICE } from '../channels.ts';
import { textLog } from './monitor.ts';

/** `quoted` is what somebody has of its log where nothing else is left of it. */
export async function analyzeVirtualDevice(quoted = ''): Promise<string> {
  // The monitor remembers more than the host, earlier connections too: what failed then says nothing of this one.
  const shown = textLog.blocks
    .peek()
    .map(({ text }) => text)
    .join('')
    .split(/(?=\[connected\] )/)
    .findLast((part) => part.startsWith(`[connected] ${VIRTUAL_DEVICE}`));
  if (shown) return buildVirtualIotDeviceLocalAnalysis(shown);
  const log = await desktopIDE.iotGetLogBuffer();
  return buildVirtualIotDeviceLocalAnalysis(log.ok && log.path === VIRTUAL_DEVICE ? log.text : quoted);
}
