/** What the page asks of its own window and of the system around it. */
import { push, request } from '../bridge/channel.ts';

export const shellChannels = {
  closeWindow: request('ide:close-window'),
  /** Ends the application, once every window agrees. */
  quit: request('ide:quit'),
  openDocs: request('ide:open-docs'),
  /** Tells about a frame of the page from then on; `view` is the frame's name. */
  watchWebView: request<{ readonly view: string }, { readonly watched: boolean }>(
    'ide:watch-web-view',
    'as is',
  ),
  /** False where the page has to load the address again itself. */
  reloadWebView: request<{ readonly view: string }, { readonly reloaded: boolean }>(
    'ide:reload-web-view',
    'as is',
  ),
  onWebView: push<WebViewEvent>('ide:web-view', 'as is'),
};

/** What happens in a frame that shows another page. `view` is its name. */
export type WebViewEvent = { readonly view: string } & (
  | { readonly kind: 'started' | 'stopped' }
  | { readonly kind: 'moved'; readonly address: string }
  | { readonly kind: 'titled'; readonly title: string }
  /**
   * `code` is the browser engines' own: -102 for a refused connection, -3 for a page that was left early, -20 for one
   * that may not show.
   */
  | { readonly kind: 'failed'; readonly code: number; readonly address: string }
);
