/**
 * What the page may ask of the agent. Start and resume requests carry the number of their run; the host gives
 * it back as `run` in the note of every push that belongs to it. After a stop of that kind, or another start, it
 * pushes nothing more for the request, not even of a command that still runs for it.
 */
import { push, request, send } from '../../bridge/channel.ts';
import type { DoneByCommand } from '../changes/channels.ts';
import type { ShellOutcome } from '../chat/status-log.ts';
import type { ToolPicture } from '../mcp/records.ts';
import type {
  AgentRequest,
  ChatAnswer,
  GenerateRequest,
  McpResumeRequest,
  PromptRequest,
  SerialResumeRequest,
  ShellResumeRequest,
  WebResumeRequest,
} from './protocol.ts';

export const agentChannels = {
  aiPrompt: request<PromptRequest, { text: string }>('ide:ai-prompt', 'as is'),
  aiChat: request<AgentRequest, ChatAnswer>('ide:ai-chat', 'as is'),

  startAiAgentStream: send<AgentRequest>('ide:ai-agent-stream-start', 'as is'),
  stopAiAgentStream: send('ide:ai-agent-stream-stop'),
  startAiAgentResumeStream: send<WebResumeRequest>('ide:ai-agent-resume-start', 'as is'),
  stopAiAgentResumeStream: send('ide:ai-agent-resume-stop'),
  startAiAgentTerminalResumeStream: send<ShellResumeRequest>('ide:ai-agent-terminal-resume-start', 'as is'),
  stopAiAgentTerminalResumeStream: send('ide:ai-agent-terminal-resume-stop'),
  /** The command that the agent waits for runs on under "Output". */
  letAgentCommandRun: request<void, object>('ide:ai-agent-terminal-let-run'),
  startAiAgentMcpResumeStream: send<McpResumeRequest>('ide:ai-agent-mcp-resume-start', 'as is'),
  stopAiAgentMcpResumeStream: send('ide:ai-agent-mcp-resume-stop'),
  startAiAgentSerialResumeStream: send<SerialResumeRequest>('ide:ai-agent-serial-resume-start', 'as is'),
  stopAiAgentSerialResumeStream: send('ide:ai-agent-serial-resume-stop'),
  /** The platform's events as they came, and the host's own; `readAgentEvent` reads them. */
  onAiAgentStreamEvent: push<unknown>('ide:ai-agent-stream-event', 'as is'),

  /** The live output of an approved shell command, and how many files it has changed that Undo cannot bring back. */
  onAgentTerminalRunStart: push<{ command: string }>('terminal:agent-run-start', 'as is'),
  onAgentTerminalChunk: push<{ kind: 'stdout' | 'stderr'; chunk: string }>('terminal:agent-chunk', 'as is'),
  onAgentTerminalRunDone: push<ShellOutcome & DoneByCommand & { command: string }>(
    'terminal:agent-run-done',
    'as is',
  ),

  /**
   * What a command may show to others, beside code that the person does not keep from the agent (`ruledOut`), what it may read out of
   * that (`kept`), and the package that it would get from npm and start.
   */
  agentPublishes: request<
    { command: string; ruledOut: readonly string[] },
    { files: readonly string[]; kept: readonly string[]; fetched: string }
  >('ide:ai-agent-publishes', 'or empty'),

  /** What a tool has answered with beside its words. */
  onAgentPictures: push<{ readonly pictures: readonly ToolPicture[] }>('ide:ai-agent-pictures', 'as is'),

  startAiStream: send<GenerateRequest>('ide:ai-stream-start', 'as is'),
  stopAiStream: send('ide:ai-stream-stop'),
  onAiStreamEvent: push<unknown>('ide:ai-stream-event', 'as is'),
};
