/** The agent's streams between the platform and this page. Nothing of a stream that was stopped is heard any more. */
import type { PushChannel, PushNote } from '../../../bridge/channel.ts';
import { agentChannels } from '../../agent/channels.ts';
import type { OfRun } from '../../agent/protocol.ts';
import { PROMPT_FAILED, type StreamLine } from '../../agent/streams.ts';
import { buildAiStreamErrorEvent } from '../../platform/failures.ts';
import { joinUrl, postJson, readStream } from './platform.ts';

export type Tell = <P>(channel: PushChannel<P>, payload: P, note?: PushNote) => void;

export const services = {
  endpoints: {
    chat: joinUrl('sorvik/ai-chat'),
    generate: joinUrl('sorvik/generate'),
    agentStream: joinUrl('sorvik/ai-chat-stream'),
    generateStream: joinUrl('sorvik/generate-stream'),
  },
  postJson,
  onFailure() {},
};

type Kind = 'agent' | 'generate' | 'web' | 'shell' | 'mcp' | 'serial';

export function createLines(tellPage: Tell) {
  const lines = new Map<Kind, AbortController>();

  /** Ends the line of this kind, if there is one. */
  const cut = (kind: Kind): void => lines.get(kind)?.abort();

  function openLine(kind: Kind, { run }: OfRun = {}): StreamLine {
    cut(kind);
    const { signal } = lines.set(kind, new AbortController()).get(kind)!;
    const tell: StreamLine['tell'] = (channel, payload) => {
      if (!signal.aborted) tellPage(channel, payload, run === undefined ? undefined : { run });
    };
    return {
      tell,
      relayStream: ({ channel, onFailure, ...request }) =>
        void readStream(request, signal, {
          onEvent: (event) => tell(channel, event),
          onDone: () => tell(channel, { type: 'done' }),
          onFailure,
        }),
    };
  }

  return {
    openLine,
    cut,
    /** Lets an agent go on that waits for a tool. */
    resume(kind: Kind, path: string, body: object, run: number | undefined): void {
      const channel = agentChannels.onAiAgentStreamEvent;
      const line = openLine(kind, { run });
      const onFailure = (error: Error) => line.tell(channel, buildAiStreamErrorEvent(error, PROMPT_FAILED));
      line.relayStream({ url: joinUrl(path), body, channel, onFailure });
    },
  };
}
