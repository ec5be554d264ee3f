/** Answers what the page asks of its window, the clipboard and the system's browser. */
import { bridgeChannels, devLogEntry } from '../bridge/channels.ts';
import { type Bridge, Refusal } from '../bridge/host/bridge.ts';
import { shellChannels } from './channels.ts';
import type { Shell } from './shell.ts';

interface ShellHost {
  readonly bridge: Bridge;
  readonly shell: Shell;
  /** Address of the documentation. */
  readonly docs: string;
  /** Whether a frame of the workbench may show an address. */
  readonly mayShow: (address: string) => boolean;
}

export function registerShell({ bridge, shell, docs, mayShow }: ShellHost): void {
  const { handle, listen, push } = bridge;

  // What the bridge's own end in the page notes down reaches that page's developer log this way.
  listen(devLogEntry, (entry, window) => {
    push(window, bridgeChannels.onDevLogPush, typeof entry === 'object' && entry ? entry : {});
  });

  handle(bridgeChannels.clipboardReadText, async () => {
    const text = await shell.clipboard.readText().catch(refuse('Clipboard read failed', { text: '' }));
    return { text };
  });
  handle(bridgeChannels.clipboardWriteText, async (payload) => {
    const text = typeof payload === 'string' ? payload : String(payload?.text ?? '');
    await shell.clipboard.writeText(text).catch(refuse('Clipboard write failed'));
    return {};
  });

  handle(
    shellChannels.closeWindow,
    (_, window) => {
      // The answer goes first: a closed window takes none.
      setImmediate(() => void shell.closeWindow(window).catch(() => {}));
      return {};
    },
    'Could not close window.',
  );
  handle(shellChannels.quit, () => {
    void shell.quit();
    return {};
  });

  handle(shellChannels.watchWebView, async ({ view, sign }, window) => ({
    watched: await shell.watchWebView(window, view, {
      tell: (event) => push(window, shellChannels.onWebView, event),
      mayShow,
      sign,
    }),
  }));
  handle(shellChannels.loadWebView, async ({ view, address }, window) => {
    await shell.loadWebView(window, view, address);
    return {};
  });
  handle(shellChannels.reloadWebView, async ({ view, unasked }, window) => ({
    reloaded: await shell.reloadWebView(window, view, unasked),
  }));

  handle(shellChannels.openDocs, async () => {
    if (!URL.canParse(docs)) throw new Refusal('Invalid documentation URL.');
    if (!/^https?:$/.test(new URL(docs).protocol)) {
      throw new Refusal('Documentation URL must use http:// or https:// (set KUV_IDE_DOCS_URL in ide.env).');
    }
    await shell.openPath(docs).catch(refuse('Invalid documentation URL.'));
    return {};
  });
}

/** A failure of the system's own: its words are for the user as they stand. */
const refuse =
  (fallback: string, fields?: object) =>
  (error: unknown): never => {
    throw new Refusal((error instanceof Error && error.message) || fallback, fields);
  };
