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

export function holdFiles(pipe: Pipe, tellUnsaved: (frameId: string, name: string) => void) {
  let host = '';
  /** Only what is refused is told. */
  const letSave = (mayThey: boolean) =>
    pipe
      .send('Browser.setDownloadBehavior', {
        behavior: mayThey ? 'default' : 'deny',
        eventsEnabled: !mayThey,
      })
      .catch(() => {});
  pipe.on('Browser.downloadWillBegin', ({ frameId, suggestedFilename }) =>
    tellUnsaved(frameId, suggestedFilename),
  );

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
