/** What the page asks before it shows a file to the agent. */
import { request } from '../../bridge/channel.ts';
import type { KeptBack } from './redact.ts';

export const contextChannels = {
  /**
   * The beginning of a file whose text may leave the machine; without `most` it is only asked whether it may. `isNote`: that is no code,
   * and goes only where somebody shows or names it. `place`: where a link leads to. `keptBack`, on a refusal: why not.
   */
  readForAgent: request<
    { path: string; most?: number },
    { content: string; isNote: boolean; place: string; keptBack?: KeptBack }
  >('ide:read-for-agent', 'as is'),
};
