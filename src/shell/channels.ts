/** What the page asks of its own window and of the system around it. */
import { push, request } from '../bridge/channel.ts';

export const shellChannels = {
  closeWindow: request('ide:close-window'),
  /** Ends the application, once every window agrees. */
  quit: request('ide:quit'),
  openDocs: request('ide:open-docs'),
  /**
   * Tells about a frame of the page from then on; `view` is the frame's name. The chords for which its pages have no use come
   * as messages with the `sign`.
   */
  watchWebView: request<{ readonly view: string; readonly sign: string }, { readonly watched: boolean }>(
    'ide:watch-web-view',
    'as is',
  ),
  /** Leads a watched frame elsewhere; whatever was on its way there comes no more. */
  loadWebView: request<{ readonly view: string; readonly address: string }>('ide:load-web-view', 'as is'),
  /**
   * False where the page has to load the address again itself. `unasked`, it stays as it is where it hears of changes by itself,
   * where somebody has written in it, and where it came with a form: that would be sent again.
   */
  reloadWebView: request<
    { readonly view: string; readonly unasked: boolean },
    { readonly reloaded: boolean }
  >('ide:reload-web-view', 'as is'),
  onWebView: push<WebViewEvent>('ide:web-view', 'as is'),
};

/** What happens in a frame that shows another page. `view` is its name. */
export type WebViewEvent = { readonly view: string } & (
  | { readonly kind: 'started' | 'stopped' }
  /** It was not loaded again, for what somebody has entered. */
  | { readonly kind: 'kept' }
  | { readonly kind: 'moved'; readonly address: string }
  | { readonly kind: 'titled'; readonly title: string }
  /** The page would have saved a file by itself. */
  | { readonly kind: 'unsaved'; readonly name: string }
  | { readonly kind: 'saved'; readonly path: string }
  /**
   * `code` is the browser engines' own: -102 for a refused connection, -3 for a page that was left early, -20 for one
   * that may not show, -338 for one that wants a password as only browsers ask for it.
   */
  | { readonly kind: 'failed'; readonly code: number; readonly address: string }
);
