/**
 * Answers a prompt in one piece where no stream gets through, behind a firewall for example: without tools, but the
 * page hears it as it hears any other end of a turn.
 */
import { onWorkspaceChange } from '../../workspace/host/active.ts';
import { askChat } from '../ask.ts';
import { agentChannels } from '../channels.ts';
import type { AgentRequest } from '../protocol.ts';
import { type PromptServices, streamAgent } from '../streams.ts';
import type { Line } from './lines.ts';

const BLOCKED = 'This network lets no live answers through: the answer comes in one piece.';
const STILL_BLOCKED = 'This network still lets no live answers through: the answer comes in one piece.';

/** So long, in ms, no other stream is tried: people change networks. */
const BLOCK_LASTS = 600_000;

export function answerPrompts(services: PromptServices): (line: Line, request: AgentRequest) => void {
  let blockedUntil = 0;
  onWorkspaceChange(() => void (blockedUntil = 0));

  return (line, request) => {
    /** Where nothing else gets through either, as before somebody signs in to a Wi-Fi, that says nothing of streams. */
    const answer = async (why: string) => {
      if (!(await answerAtOnce(line, request, services, why))) blockedUntil = 0;
    };
    if (Date.now() < blockedUntil) return void answer(STILL_BLOCKED);
    streamAgent(line, request, services, () => {
      blockedUntil = Date.now() + BLOCK_LASTS;
      void answer(BLOCKED);
    });
  };
}

/** False when no answer came. */
async function answerAtOnce(
  line: Line,
  request: AgentRequest,
  services: PromptServices,
  why: string,
): Promise<boolean> {
  const tell = (event: object) => line.tell(agentChannels.onAiAgentStreamEvent, event);
  tell({ type: 'status', kind: 'narrate', message: why });
  const { ok, text, agent_mode, ...answer } = await askChat(request, services, line.cut);
  const final = { type: 'final', response_text: text, agent_mode: agent_mode || 'legacy', is_blocked: true };
  if (ok) tell({ ...answer, ...final });
  else tell({ ...answer, type: 'error' });
  return ok;
}
