/**
 * The lines between a window and the platform: what is posted for it, and which events reach its page.
 *
 * A window has one line of each kind. A new one cuts the line that was there, and so does a stop. A command behind a
 * cut line ends; a tool that cannot be ended goes on. What came of either is posted, but the page hears no more of it.
 * The lines of a page that has gone come to their end by themselves.
 */
import type { Bridge, PageWindow } from '../../../bridge/host/bridge.ts';
import type { BackendRequestError } from '../../platform/failures.ts';
import type { PlatformClient } from '../../platform/host/client.ts';
import type { EventStream } from '../../platform/host/stream.ts';
import type { OfRun } from '../protocol.ts';
import type { StreamLine } from '../streams.ts';

type LineKind = 'generate' | 'agent' | 'permission' | 'terminal' | 'mcp' | 'serial';

export interface Line extends StreamLine {
  readonly window: PageWindow;
  /** Aborted when the line is cut. */
  readonly cut: AbortSignal;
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
      const line = new AbortController();
      const cut = line.signal;
      let stream: EventStream | undefined;
      cutsOf(window).get(kind)?.();
      cutsOf(window).set(kind, () => {
        line.abort();
        stream?.destroy();
      });

      const tell: Line['tell'] = (channel, payload) => {
        if (!cut.aborted) bridge.push(window, channel, payload, run === undefined ? undefined : { run });
      };
      return {
        window,
        cut,
        tell,
        relayStream({ url, body, channel, agentStream, onFailure }) {
          const listener = {
            // Behind a cut line the platform has heard what it had to; it need not go on.
            onEvent: (event: unknown) => (cut.aborted ? stream?.destroy() : tell(channel, event)),
            onDone: () => tell(channel, { type: 'done' }),
            onFailure: (error: BackendRequestError) => cut.aborted || onFailure(error),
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
