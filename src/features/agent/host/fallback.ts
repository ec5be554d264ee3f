/**
 * Answers a prompt in one piece where no stream gets through, behind a firewall for example: without tools, but the
 * page hears it as it hears any other end of a turn.
 */
import { type AskServices, askChat } from '../ask.ts';
import { agentChannels } from '../channels.ts';
import type { AgentRequest } from '../protocol.ts';
import { type StreamServices, streamAgent } from '../streams.ts';
import type { Line } from './lines.ts';

type Services = AskServices & StreamServices;

export const answerPrompt = (line: Line, request: AgentRequest, services: Services): void =>
  streamAgent(line, request, services, () => void answerAtOnce(line, request, services));

async function answerAtOnce(line: Line, request: AgentRequest, services: Services): Promise<void> {
  const tell = (event: object) => line.tell(agentChannels.onAiAgentStreamEvent, event);
  const message = 'This network lets no live answers through: the answer comes in one piece.';
  tell({ type: 'status', kind: 'narrate', message });
  const { ok, text, agent_mode, ...answer } = await askChat(request, services, line.cut);
  const final = { type: 'final', response_text: text, agent_mode: agent_mode || 'legacy', is_blocked: true };
  tell(ok ? { ...answer, ...final } : { ...answer, type: 'error' });
}
