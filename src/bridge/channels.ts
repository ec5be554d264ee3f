/** Channels that belong to the bridge itself and to the window it stands in. */
import { push, request, send } from './channel.ts';

/** One line of the developer log. */
export interface DevLogEntry {
  /** Milliseconds since the epoch. */
  readonly ts?: number;
  /** A short snake_case word that names the source. */
  readonly category?: string;
  readonly channel?: string;
  readonly message?: string;
}

export const bridgeChannels = {
  onDevLogPush: push<DevLogEntry>('ide:dev-log-push', 'or empty'),
  clipboardReadText: request<void, { text: string }>('ide:clipboard-read-text'),
  clipboardWriteText: request<{ text: string } | string>('ide:clipboard-write-text', 'or empty'),
};

/** The bridge's own line to the developer log: no method of the page's uses it. */
export const devLogEntry = send<DevLogEntry>('ide:dev-log-entry', 'as is');
