/** Another page in a frame of the workbench: where it is, what it is called, why it does not load. */
import { desktopIDE } from '../../bridge/page/bridge.ts';
import type { WebViewEvent } from '../channels.ts';

export interface WebView {
  /** An http or https address, or `about:blank`. */
  load(address: string): void;
  /** The page that is on show, wherever its links have led. */
  reload(): void;
  readonly address: string;
  close(): void;
}

let lastView = 0;

/**
 * Shows other pages in an `<iframe>` that stands in the document. In an ordinary browser `tell` hears only of
 * the beginning and the end of what `load` starts.
 */
export async function openWebView(
  frame: HTMLIFrameElement,
  tell: (event: WebViewEvent) => void,
): Promise<WebView> {
  const view = `web-view-${++lastView}`;
  frame.name = view;
  let address = 'about:blank';
  const hear = (event: WebViewEvent) => {
    if (event.view !== view) return;
    if (event.kind === 'moved') address = event.address;
    tell(event);
  };
  const stopListening = desktopIDE.onWebView(hear);
  const { watched } = await desktopIDE.watchWebView({ view });
  const onLoad = () => hear({ view, kind: 'stopped' });
  if (!watched) frame.addEventListener('load', onLoad);

  const load = (next: string) => {
    if (!watched) {
      hear({ view, kind: 'started' });
      hear({ view, kind: 'moved', address: next });
    }
    frame.src = next;
  };
  return {
    load,
    reload: () => load(address),
    get address() {
      return address;
    },
    close() {
      stopListening();
      frame.removeEventListener('load', onLoad);
    },
  };
}
