/** What the page asks before it shows a file to the agent. */
import { request } from '../../bridge/channel.ts';
import type { KeptBack } from './redact.ts';

export const contextChannels = {
  /**
   * The beginning of a file whose text is to leave the machine; without `most` it is only asked whether it may. `isUnasked`: nobody
   * shows or names it. `keptBack`, on a refusal: why not.
   */
  readForAgent: request<
    { path: string; most?: number; isUnasked?: boolean },
    { content: string; keptBack?: KeptBack }
  >('ide:read-for-agent', 'as is'),
};
