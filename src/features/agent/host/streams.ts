/** Starts the streams that answer a prompt: the agent's, and the plain generation without tools. */
import { buildAiStreamErrorEvent, isTimeoutLikeError } from '../../platform/failures.ts';
import { agentChannels } from '../channels.ts';
import { type AgentRequest, FAST_MODEL, FAST_MODEL_NOTICE, type GenerateRequest } from '../protocol.ts';
import type { Line } from './lines.ts';
import type { AgentServices } from './services.ts';

/**
 * Handed to `buildAiStreamErrorEvent` with the error by both streams below.
 */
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

/**
 * Reports time-outs and no other failure, and returns whether it was one, so that the caller can
 * choose between a second attempt and an error. `scope` is the name of the channel that started
 * the stream.
 */
export function reportTimeout({ reports }: AgentServices, error: Error, scope: string): boolean {
  const isTimeout = isTimeoutLikeError(error.message);
  if (isTimeout) reports.reportError(error, { scope: `ipc.${scope}`, kind: 'ai_timeout' });
  return isTimeout;
}

export function streamAgent(line: Line, request: AgentRequest, services: AgentServices): void {
  const channel = agentChannels.onAiAgentStreamEvent;
  const body = agentBody(request);
  // `agentBody` has trimmed the message, so blanks alone end here, before a request is made.
  if (!body.message) return line.tell(channel, { type: 'error', message: 'Message is required.' });

  // Both attempts send the same body except for the model, and relay to the same channel.
  const attempt = (agent: string, mayRetry: boolean) =>
    line.relayStream({
      url: services.config.endpoints.agentStream,
      body: { ...body, agent },
      channel,
      agentStream: true,
      onFailure(error) {
        const isTimeout = reportTimeout(services, error, agentChannels.startAiAgentStream.name);
        // Anything but a time-out, and a time-out of the second attempt, ends as an error on the
        // page. A first time-out that may be retried is told as a loading status instead.
        if (!isTimeout || !mayRetry) return line.tell(channel, buildAiStreamErrorEvent(error, PROMPT_FAILED));
        const notice = { kind: 'latency_fallback', message: FAST_MODEL_NOTICE };
        line.tell(channel, { type: 'status', status: 'loading', ...notice });
        // `false` keeps this to two attempts; with `true`, a fast model that also times out would
        // be started again and again.
        attempt(FAST_MODEL, false);
      },
    });
  // A model named `x-pro` may fall back, `x-pro-flash` may not, nor may the default if its name
  // lacks "pro".
  attempt(body.agent, aiAgentEligibleForFlashTimeoutFallback(body.agent));
}

/**
 * The prompt is trimmed and checked as above, but there is one attempt whatever the model.
 */
export function streamGeneration(line: Line, request: GenerateRequest, services: AgentServices): void {
  const channel = agentChannels.onAiStreamEvent;
  const prompt = request.prompt?.trim();
  if (!prompt) return line.tell(channel, { type: 'error', message: 'Prompt is required.' });
  line.relayStream({
    url: services.config.endpoints.generateStream,
    body: { prompt, previous_code: request.previousCode ?? '', agent: request.agent || FAST_MODEL },
    channel,
    onFailure(error) {
      // The returned answer is not used here: a time-out is reported and then told to the page
      // like other failures.
      reportTimeout(services, error, agentChannels.startAiStream.name);
      line.tell(channel, buildAiStreamErrorEvent(error, PROMPT_FAILED));
    },
  });
}
