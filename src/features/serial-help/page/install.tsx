/**
 * Puts the serial monitor into the bottom panel, with the agent's help beside it. The code of both loads when the tab
 * first shows.
 */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { lazy } from '../../../ui/lazy.tsx';
import { addContextSource } from '../../context/page/sources.ts';
import { serialContext } from '../../serial/page/context.ts';
import { connectionState, openMonitor } from '../../serial/page/state.ts';
import { addCommands } from '../../workbench/page/commands.ts';
import { addPanelTab } from '../../workbench/page/places.ts';

export function installSerialHelp(): void {
  addPanelTab({
    id: 'iot',
    label: 'IoT Monitor',
    order: 50,
    state: connectionState,
    onChoose: openMonitor,
    view: lazy(async () => (await import('../../serial/page/monitor-panel.tsx')).MonitorPanel),
    actions: lazy(async () => (await import('./actions.tsx')).SerialActions),
  });
  addContextSource('serial monitor', serialContext);
  addCommands({ id: 'open-iot-monitor', label: 'IoT Monitor', run: openMonitor });
  void resume();
}

async function resume(): Promise<void> {
  const line = await desktopIDE.iotResume();
  if (line.ok && line.connected) (await import('../../serial/page/monitor.ts')).showConnected(line);
}
