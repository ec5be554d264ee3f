/** The agent's side of the host: its streams, the tools that it pauses for, and single questions to a model. */
import type { SendChannel } from '../../../bridge/channel.ts';
import type { Bridge } from '../../../bridge/host/bridge.ts';
import type { Config } from '../../config/host/config.ts';
import type { PlatformClient } from '../../platform/host/client.ts';
import type { Reports } from '../../reports/host/reports.ts';
import { agentChannels } from '../channels.ts';
import { createLines, type LineKind } from './lines.ts';
import { streamAgent, streamGeneration } from './streams.ts';

export interface AgentServices {
  readonly bridge: Bridge;
  readonly config: Config;
  readonly platform: PlatformClient;
  readonly reports: Reports;
}

const STOPS: readonly [SendChannel<void>, LineKind][] = [
  [agentChannels.stopAiStream, 'generate'],
  [agentChannels.stopAiAgentStream, 'agent'],
];

export function registerAgent(services: AgentServices): void {
  const { bridge } = services;
  const { openLine, cutLine } = createLines(services);

  bridge.listen(agentChannels.startAiAgentStream, (request, window) =>
    streamAgent(openLine(window, 'agent', request), request, services),
  );
  bridge.listen(agentChannels.startAiStream, (request, window) =>
    streamGeneration(openLine(window, 'generate'), request, services),
  );
  for (const [channel, kind] of STOPS) bridge.listen(channel, (_, window) => cutLine(window, kind));
}
