/** Starts the streams that answer a prompt: the agent's, and the plain generation without tools. */
import type { PushChannel } from '../../bridge/channel.ts';
import {
  type BackendRequestError,
  buildAiStreamErrorEvent,
  isTimeoutLikeError,
} from '../platform/failures.ts';
import { agentChannels } from './channels.ts';
import { type AgentRequest, FAST_MODEL, FAST_MODEL_NOTICE, type GenerateRequest } from './protocol.ts';

/** A stream's way to the page. Once it is cut, the page hears no more of it. */
export interface StreamLine {
  /** Tells the page something, with the number of the run that the line belongs to. */
  tell<P>(channel: PushChannel<P>, payload: P): void;
  /** Posts the body and tells the page every event of the answer as it came, and then "done". */
  relayStream(request: RelayRequest): void;
}

export interface RelayRequest {
  readonly url: string;
  readonly body: object;
  /** Where the events go. */
  readonly channel: PushChannel<unknown>;
  /** The answer may take as long to begin as an agent's does. */
  readonly agentStream?: boolean;
  onFailure(error: BackendRequestError): void;
}

export interface PromptServices {
  readonly endpoints: Readonly<Record<'chat' | 'generate' | 'agentStream' | 'generateStream', string>>;
  postJson(url: string, payload: object, signal?: AbortSignal): Promise<unknown>;
  /** Hears of each failure, which may be a time-out. */
  onFailure(error: Error, scope: string): void;
}

export const PROMPT_FAILED = 'Quorvia could not complete this request.';

/** What the platform gets of a request to the agent: the page's own notes stay here. */
export const agentBody = ({ message, context, history, agent }: AgentRequest) => ({
  message: message?.trim() ?? '',
  context: context ?? {},
  history: history ?? [],
  agent: agent || FAST_MODEL,
});

/** Only the slow models are worth a second try with the fast one. */
export const aiAgentEligibleForFlashTimeoutFallback = (model: string): boolean =>
  /pro/i.test(model) && !/flash/i.test(model);

/** `onBlocked` hears that no stream gets through from here, in place of the page. */
export function streamAgent(
  line: StreamLine,
  request: AgentRequest,
  services: PromptServices,
  onBlocked: () => void = () => {},
): void {
  const channel = agentChannels.onAiAgentStreamEvent;
  const body = agentBody(request);
  if (!body.message) return line.tell(channel, { type: 'error', message: 'Message is required.' });

  const attempt = (agent: string, mayRetry: boolean) =>
    line.relayStream({
      url: services.endpoints.agentStream,
      body: { ...body, agent },
      channel,
      agentStream: true,
      onFailure(error) {
        if (error.isBlocked) return onBlocked();
        services.onFailure(error, agentChannels.startAiAgentStream.name);
        if (!isTimeoutLikeError(error.message) || !mayRetry)
          return line.tell(channel, buildAiStreamErrorEvent(error, PROMPT_FAILED));
        const notice = { kind: 'latency_fallback', message: FAST_MODEL_NOTICE };
        line.tell(channel, { type: 'status', status: 'loading', ...notice });
        attempt(FAST_MODEL, false);
      },
    });
  attempt(body.agent, aiAgentEligibleForFlashTimeoutFallback(body.agent));
}

export function streamGeneration(line: StreamLine, request: GenerateRequest, services: PromptServices): void {
  const channel = agentChannels.onAiStreamEvent;
  const prompt = request.prompt?.trim();
  if (!prompt) return line.tell(channel, { type: 'error', message: 'Prompt is required.' });
  line.relayStream({
    url: services.endpoints.generateStream,
    body: { prompt, previous_code: request.previousCode ?? '', agent: request.agent || FAST_MODEL },
    channel,
    onFailure(error) {
      services.onFailure(error, agentChannels.startAiStream.name);
      line.tell(channel, buildAiStreamErrorEvent(error, PROMPT_FAILED));
    },
  });
}
