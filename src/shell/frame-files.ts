/**
 * Files that a page in a frame saves. Before the person has pressed something in one of its site's pages it saves none: else it
 * would do so by itself.
 */
import type { Protocol } from 'devtools-protocol';
import type { Pipe } from './pipe.ts';

/** Ends once the person presses something in the page. */
const PRESS = `new Promise((end) => {
  for (const kind of ['pointerdown', 'keydown']) addEventListener(kind, (e) => e.isTrusted && end(true), true);
})`;

type FileEvent =
  { readonly kind: 'unsaved'; readonly name: string } | { readonly kind: 'saved'; readonly path: string };

export function holdFiles(pipe: Pipe, tell: (frameId: string, event: FileEvent) => void) {
  let host = '';
  let maySave = true;
  const letSave = (mayThey: boolean) => {
    maySave = mayThey;
    const behavior = mayThey ? 'default' : 'deny';
    return pipe.send('Browser.setDownloadBehavior', { behavior, eventsEnabled: true }).catch(() => {});
  };
  /** The frames whose files are on their way, by the engine's ids of these. */
  const coming = new Map<string, string>();
  pipe.on('Browser.downloadWillBegin', ({ frameId, guid, suggestedFilename }) => {
    if (maySave) coming.set(guid, frameId);
    else tell(frameId, { kind: 'unsaved', name: suggestedFilename });
  });
  pipe.on('Browser.downloadProgress', ({ guid, state, filePath }) => {
    const frameId = coming.get(guid);
    if (!frameId || state === 'inProgress') return;
    coming.delete(guid);
    if (filePath) tell(frameId, { kind: 'saved', path: filePath });
  });

  return {
    /** Before a frame gets what its server has answered. */
    async begin(answer: Protocol.Fetch.RequestPausedEvent): Promise<void> {
      const { hostname } = new URL(answer.request.url);
      if (hostname === host || !isPage(answer)) return;
      host = hostname;
      await letSave(false);
    },
    /** `evaluate` runs a script beside the page. */
    async hearPress(evaluate: (script: string) => Promise<unknown>): Promise<void> {
      if (await evaluate(PRESS)) await letSave(true);
    },
  };
}

/** What runs no scripts saves nothing. */
function isPage({ responseHeaders = [] }: Protocol.Fetch.RequestPausedEvent): boolean {
  const type = responseHeaders.find(({ name }) => /^content-type$/i.test(name))?.value ?? '';
  return /^(?:$|text\/(?:html|xml)|application\/(?:xhtml\+)?xml|image\/svg)/i.test(type);
}
