/** Puts the serial monitor into the bottom panel. Its code loads when the tab first shows. */
import { lazy } from '../../../ui/lazy.tsx';
import { addCommands } from '../../workbench/page/commands.ts';
import { showPanel } from '../../workbench/page/panel.ts';
import { addPanelTab } from '../../workbench/page/places.ts';

export function installSerial(): void {
  addPanelTab({
    id: 'iot',
    label: 'IoT Monitor',
    order: 50,
    view: lazy(async () => (await import('./monitor-panel.tsx')).MonitorPanel),
    actions: lazy(async () => (await import('./monitor-panel.tsx')).MonitorActions),
  });
  addCommands({ id: 'open-iot-monitor', label: 'IoT Monitor', run: () => showPanel('iot') });
}
