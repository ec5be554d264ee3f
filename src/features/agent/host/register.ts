/** The agent's side of the host: its streams, the tools that it pauses for, and single questions to a model. */
import { agentChannels } from '../channels.ts';
import { askChat, askPrompt } from './ask.ts';
import { createLines } from './lines.ts';
import { mcpTool, resumeTool, shellCommand, webSearch } from './resume.ts';
import { serialCommand } from './serial.ts';
import type { AgentServices } from './services.ts';
import { streamAgent, streamGeneration } from './streams.ts';

export function registerAgent(services: AgentServices): void {
  const { bridge, config } = services;
  const lines = createLines(services);

  bridge.handle(agentChannels.aiPrompt, (request, _, signal) => askPrompt(request, services, signal));
  bridge.handle(agentChannels.aiChat, (request) => askChat(request, services));

  bridge.listen(agentChannels.startAiAgentStream, (request, window) =>
    streamAgent(lines.openLine(window, 'agent', request), request, services),
  );
  bridge.listen(agentChannels.stopAiAgentStream, (_, window) => lines.cutLine(window, 'agent'));
  bridge.listen(agentChannels.startAiStream, (request, window) =>
    streamGeneration(lines.openLine(window, 'generate'), request, services),
  );
  bridge.listen(agentChannels.stopAiStream, (_, window) => lines.cutLine(window, 'generate'));

  const host = { bridge, endpoints: config.endpoints, lines };
  resumeTool(webSearch, host);
  resumeTool(shellCommand, host);
  resumeTool(mcpTool(services.mcp), host);
  resumeTool(serialCommand(services.serial), host);
}
