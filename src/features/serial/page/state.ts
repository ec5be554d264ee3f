/** Whether a device is connected, and what the agent may have of it: small, for those who load no monitor. */
import { computed, signal } from '@preact/signals';
import { type HeldKeys, holdKeys } from '../../../ui/early-keys.ts';
import { storedSwitch } from '../../../ui/storage.ts';
import { bottomPanel, showPanel } from '../../workbench/page/panel.ts';

export const iotMonitorConnected = signal(false);
export const iotMonitorPortPath = signal('');
/** Empty without a connection. */
export const connectionState = computed(() =>
  iotMonitorConnected.value ? `iot ${iotMonitorPortPath.value || 'connected'}` : '',
);

/** "Share with AI" */
export const iotIncludeInAiContext = storedSwitch('kuv.ide.iotIncludeInAiContext', true);
/** "Auto-approve read-only" */
export const iotAutoApproveReadOnlySerial = storedSwitch('kuv.ide.iotAutoApproveReadOnlySerial', true);

/** For the field that sends: what was typed for it while it was not there yet. */
export const keysForDevice = signal<(() => HeldKeys) | undefined>(undefined);

/** Shows the monitor to somebody who asks for it: the command that follows would land in the text. */
export function openMonitor(): void {
  showPanel('iot');
  keysForDevice.value ??= holdKeys('Device');
}

/** Shows the monitor without a wish of the person's: not while they type into another tab of the panel. */
export function showMonitor(): void {
  const isBusy = document.activeElement?.closest('#terminalPanel [role="tabpanel"]');
  if (bottomPanel.peek() === '' || !isBusy) showPanel('iot');
}
