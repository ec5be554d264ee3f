/** What the page asks of its own window and of the system around it. */
import { request } from '../bridge/channel.ts';

export const shellChannels = {
  closeWindow: request('ide:close-window'),
  /** Ends the application, once every window agrees. */
  quit: request('ide:quit'),
  openDocs: request('ide:open-docs'),
};
