/** What the agent is told of the serial device beside a prompt. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import type { ContextAddition, ContextQuestion } from '../../context/page/sources.ts';
import { looksLikeHardwareDebugPrompt } from '../../context/task-type.ts';
import { iotIncludeInAiContext, iotMonitorConnected } from './state.ts';

const LONGEST_TAIL = 24_000;

export async function serialContext({ prompt }: ContextQuestion): Promise<ContextAddition | undefined> {
  const isConnected = iotMonitorConnected.peek();
  if (!iotIncludeInAiContext.peek() || !(isConnected || looksLikeHardwareDebugPrompt(prompt))) return;
  const log = await desktopIDE.iotGetLogBuffer();
  if (!log.ok) return;
  const text = log.text.trim();
  if (!text && !isConnected) return;
  return {
    fields: {
      iot_serial_monitor: {
        connected: log.connected,
        port: log.path,
        baud_rate: log.baudRate,
        log_tail: text.slice(-LONGEST_TAIL),
        line_count: log.lineCount,
        updated_at: log.updatedAt,
      },
    },
  };
}
