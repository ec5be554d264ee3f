/**
 * The lines between a window and the platform: what is posted for it, and which events reach its page.
 *
 * A window has one line of each kind. A new one cuts the line that was there, and so does a stop. What is still
 * under way behind a cut line, a command for example, goes on and is posted, but the page hears no more of it.
 * The lines of a page that has gone come to their end by themselves.
 */
import type { PushChannel } from '../../../bridge/channel.ts';
import type { Bridge, PageWindow } from '../../../bridge/host/bridge.ts';
import type { BackendRequestError } from '../../platform/failures.ts';
import type { PlatformClient } from '../../platform/host/client.ts';
import type { EventStream } from '../../platform/host/stream.ts';
import type { OfRun } from '../protocol.ts';

export type LineKind = 'generate' | 'agent' | 'web' | 'shell' | 'mcp' | 'serial';

export interface Line {
  readonly window: PageWindow;
  /** Tells the page something, with the number of the run that the line belongs to. */
  tell<P>(channel: PushChannel<P>, payload: P): void;
  /** Posts the body and tells the page every event of the answer as it came, and then "done". */
  relayStream(request: RelayRequest): void;
}

interface RelayRequest {
  readonly url: string;
  readonly body: object;
  /** Where the events go. */
  readonly channel: PushChannel<unknown>;
  /** The answer may take as long to begin as an agent's does. */
  readonly agentStream?: boolean;
  onFailure(error: BackendRequestError): void;
}

export type Lines = ReturnType<typeof createLines>;

export function createLines({ bridge, platform }: { bridge: Bridge; platform: PlatformClient }) {
  /** By window, then by kind: what cuts the line. */
  const cuts = new WeakMap<PageWindow, Map<LineKind, () => void>>();

  function cutsOf(window: PageWindow): Map<LineKind, () => void> {
    const lines = cuts.get(window) ?? new Map<LineKind, () => void>();
    cuts.set(window, lines);
    return lines;
  }

  return {
    openLine(window: PageWindow, kind: LineKind, { run }: OfRun = {}): Line {
      let isCut = false;
      let stream: EventStream | undefined;
      cutsOf(window).get(kind)?.();
      cutsOf(window).set(kind, () => {
        isCut = true;
        stream?.destroy();
      });

      const tell: Line['tell'] = (channel, payload) => {
        if (!isCut) bridge.push(window, channel, payload, run === undefined ? undefined : { run });
      };
      return {
        window,
        tell,
        relayStream({ url, body, channel, agentStream, onFailure }) {
          const listener = {
            // Behind a cut line the platform has heard what it had to; it need not go on.
            onEvent: (event: unknown) => (isCut ? stream?.destroy() : tell(channel, event)),
            onDone: () => tell(channel, { type: 'done' }),
            onFailure: (error: BackendRequestError) => isCut || onFailure(error),
          };
          try {
            stream = platform.openEventStream(url, body, listener, { agentStream });
          } catch (error) {
            listener.onFailure(error as BackendRequestError);
          }
        },
      };
    },

    /** Ends the window's line of this kind, if there is one. */
    cutLine: (window: PageWindow, kind: LineKind): void => cutsOf(window).get(kind)?.(),
  };
}
