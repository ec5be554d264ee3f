/** The agent's side of the host: its streams, the tools that it pauses for, and single questions to a model. */
import type { Bridge } from '../../../bridge/host/bridge.ts';
import type { Config } from '../../config/host/config.ts';
import type { PlatformClient } from '../../platform/host/client.ts';
import type { Reports } from '../../reports/host/reports.ts';
import { agentChannels } from '../channels.ts';
import { createLines } from './lines.ts';
import { resumeTool, shellCommand, webSearch } from './resume.ts';
import { streamAgent, streamGeneration } from './streams.ts';

export interface AgentServices {
  readonly bridge: Bridge;
  readonly config: Config;
  readonly platform: PlatformClient;
  readonly reports: Reports;
}

export function registerAgent(services: AgentServices): void {
  const { bridge, config } = services;
  const lines = createLines(services);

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
}
