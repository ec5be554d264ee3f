/** Whether a device is connected, and what the agent may have of it: small, for those who load no monitor. */
import { computed, type Signal, signal } from '@preact/signals';
import { readText, writeText } from '../../../ui/storage.ts';
import { bottomPanel, showPanel } from '../../workbench/page/panel.ts';

export const iotMonitorConnected = signal(false);
export const iotMonitorPortPath = signal('');
/** Empty without a connection. */
export const connectionState = computed(() =>
  iotMonitorConnected.value ? `iot ${iotMonitorPortPath.value || 'connected'}` : '',
);

/** On until somebody turns it off. */
function storedSwitch(key: string): Signal<boolean> {
  const state = signal(readText(key) !== '0');
  state.subscribe((isOn) => {
    if (isOn !== (readText(key) !== '0')) writeText(key, isOn ? '1' : '0');
  });
  return state;
}

/** "Share with AI" */
export const iotIncludeInAiContext = storedSwitch('kuv.ide.iotIncludeInAiContext');
/** "Auto-approve read-only" */
export const iotAutoApproveReadOnlySerial = storedSwitch('kuv.ide.iotAutoApproveReadOnlySerial');

/** Shows the monitor without a wish of the person's: not while they type into another tab of the panel. */
export function showMonitor(): void {
  const isBusy = document.activeElement?.closest('#terminalPanel [role="tabpanel"]');
  if (bottomPanel.peek() === '' || !isBusy) showPanel('iot');
}
