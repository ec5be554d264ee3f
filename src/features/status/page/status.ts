/** The line at the foot of the window, and the developer log behind it. */
import { signal } from '@preact/signals';
import type { DevLogEntry } from '../../../bridge/channels.ts';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { sanitizeUserFacingMessage } from '../../messages/messages.ts';

export const statusText = signal('Ready');

/** Says something that the page composed itself, as it stands. */
export function showStatus(text: string): void {
  statusText.value = text;
}

/** Says why something failed, in words fit for the user; the text may come from anywhere. */
export function showFailure(error: unknown, fallback?: string): void {
  const text = error instanceof Error ? error.message : String(error ?? '');
  statusText.value = sanitizeUserFacingMessage(text, fallback ? { fallback } : {});
}

/** The log keeps only its newest lines. */
const LOG_LINES = 520;

export const devLog = signal<readonly Required<DevLogEntry>[]>([]);

/** Writes a line into the developer log; it may hold technical detail, never a secret. */
export function logDev(entry: DevLogEntry): void {
  const line = {
    ts: typeof entry.ts === 'number' ? entry.ts : Date.now(),
    category: entry.category?.trim() || 'log',
    channel: entry.channel ?? '',
    message: entry.message?.trim() || '(empty)',
  };
  devLog.value = [...devLog.peek(), line].slice(-LOG_LINES);
}

desktopIDE.onDevLogPush(logDev);
