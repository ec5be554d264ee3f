/** Puts the serial monitor into the bottom panel. Its code loads when the tab first shows. */
import { lazy } from '../../../ui/lazy.tsx';
import { addContextSource } from '../../context/page/sources.ts';
import { addCommands } from '../../workbench/page/commands.ts';
import { showPanel } from '../../workbench/page/panel.ts';
import { addPanelTab } from '../../workbench/page/places.ts';
import { serialContext } from './context.ts';

export function installSerial(): void {
  addPanelTab({
    id: 'iot',
    label: 'IoT Monitor',
    order: 50,
    view: lazy(async () => (await import('./monitor-panel.tsx')).MonitorPanel),
    actions: lazy(async () => (await import('./monitor-panel.tsx')).MonitorActions),
  });
  addContextSource('serial monitor', serialContext);
  addCommands({ id: 'open-iot-monitor', label: 'IoT Monitor', run: () => showPanel('iot') });
}
