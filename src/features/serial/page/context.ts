/** What the agent is told of the serial device: beside a prompt, and what that says while the agent is at work on it. */
import { effect } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { promptText, running } from '../../composer/page/composer.ts';
import { showInFront } from '../../context/page/asked.ts';
import type { ContextAddition, ContextQuestion } from '../../context/page/sources.ts';
import { noteKeptBack } from '../../context/redact.ts';
import { looksLikeHardwareDebugPrompt } from '../../context/task-type.ts';
import { scrubText } from '../../secrets/texts.ts';
import { bottomPanel } from '../../workbench/page/panel.ts';
import type { Asked } from '../../workspace/asked.ts';
import { folder } from '../../workspace/page/folder.ts';
import type { IotSerialMonitorContext } from '../channels.ts';
import { iotIncludeInAiContext, iotMonitorConnected } from './state.ts';

const LONGEST_TAIL = 24_000;

/** Where somebody has looked at a connected device last: other projects have nothing to do with it. */
const HOME = 'kuv_ide_iot_folder';
effect(() => {
  if (bottomPanel.value === 'iot' && iotMonitorConnected.value) sessionStorage.setItem(HOME, folder.value);
});

/** It may be a reader of customers' cards: what it says is in front where its monitor shows, or the prompt is about hardware. */
const SAID = 'what the serial device says';
showInFront(SAID, () => {
  const isMeant = bottomPanel.peek() === 'iot' || looksLikeHardwareDebugPrompt(promptText.peek());
  const isHere = sessionStorage.getItem(HOME) === folder.peek();
  return iotIncludeInAiContext.peek() && isMeant && isHere ? 'shared' : '';
});
export const isDeviceShared = ({ said }: Asked): boolean => !!said.get(SAID);

/** The port whose log the prompt that the agent works on has taken along. Of a device that is merely connected nothing leaves. */
let portAskedAbout: string | undefined;
effect(() => {
  if (!running.value) portAskedAbout = undefined;
});

export async function serialContext({
  run: { audit },
}: Pick<ContextQuestion, 'run'>): Promise<ContextAddition | undefined> {
  const isShared = isDeviceShared(audit);
  if (!isShared && iotMonitorConnected.peek()) noteKeptBack(audit, 'What the serial device says', 'unasked');
  const context = isShared ? await readSharedContext() : undefined;
  portAskedAbout = context?.port;
  return context && { fields: { iot_serial_monitor: context } };
}

/** Undefined when there is nothing to tell, or it is not shared any more. */
async function readSharedContext(): Promise<IotSerialMonitorContext | undefined> {
  if (!iotIncludeInAiContext.peek()) return;
  const log = await desktopIDE.iotGetLogBuffer();
  const text = log.ok ? log.text.trim() : '';
  if (!log.ok || !(text || iotMonitorConnected.peek())) return;
  return {
    connected: log.connected,
    port: log.path,
    baud_rate: log.baudRate,
    // A name that is cut off would tell nobody what stands behind it.
    log_tail: scrubText(text).slice(-LONGEST_TAIL),
    line_count: log.lineCount,
    updated_at: log.updatedAt,
  };
}

const QUIET_MS = 1_200;
let iotContextSyncTimer: ReturnType<typeof setTimeout> | undefined;
let iotContextSyncInFlight = false;

/** Once the device is quiet for a moment. */
export function scheduleIotContextSync(): void {
  clearTimeout(iotContextSyncTimer);
  iotContextSyncTimer = setTimeout(syncIotContextToServer, QUIET_MS);
}

async function syncIotContextToServer(): Promise<void> {
  if (iotContextSyncInFlight || !running.peek()) return;
  iotContextSyncInFlight = true;
  try {
    const context = await readSharedContext();
    // A failure is no news: the next prompt brings it along anyway.
    if (context && context.port === portAskedAbout) await desktopIDE.syncIotContext(context);
  } finally {
    iotContextSyncInFlight = false;
  }
}
