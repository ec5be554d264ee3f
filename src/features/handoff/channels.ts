/** Prompts that the platform's prompt builder hands over with a link. */
import { push, request } from '../../bridge/channel.ts';

export interface CorvelBridgePayload {
  /** May be empty: the column then opens for a prompt that is pasted. */
  readonly prompt: string;
  readonly source: 'deeplink' | 'clipboard';
  /** When the link came, in milliseconds since the epoch; it tells one hand-off from the next. */
  readonly ts: number;
}

export const handoffChannels = {
  consumeCorvelBridge: request<void, { payload: CorvelBridgePayload | null }>('ide:consume-corvel-bridge'),
  onCorvelBridge: push<CorvelBridgePayload>('ide:corvel-bridge', 'or empty'),
};
