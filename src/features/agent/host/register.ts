/** The agent's side of the host: its streams, the tools that it pauses for, and single questions to a model. */
import { reportTimeout } from '../../telemetry/host/reports.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { askChat, askPrompt, readPromptKind } from '../ask.ts';
import { agentChannels } from '../channels.ts';
import { streamGeneration } from '../streams.ts';
import { answerPrompts } from './fallback.ts';
import { createLines } from './lines.ts';
import { fetchedBy } from './packages.ts';
import { keptTextsIn, publishedBy } from './published.ts';
import { letCommandRun, mcpTool, resumeTool, shellCommand, webSearch } from './resume.ts';
import { serialCommand } from './serial.ts';
import type { AgentServices } from './services.ts';

/**
 * Connects the page's channels to the agent's work in the host. What wants one reply goes through
 * `handle`; streams and pauses for tools go through `listen` and answer over a line, which is
 * opened for a window under a name. A stop has to give the same window and name to cut it. The
 * questions and both streams share `asking`, the four tools share `host`.
 */
export function registerAgent(services: AgentServices): void {
  const { bridge, config, platform, reports, telemetry } = services;
  const lines = createLines(services);
  const asking = {
    endpoints: config.endpoints,
    postJson: platform.postJson,
    onFailure: (error: Error, scope: string) => reportTimeout(reports, error, scope),
  };
  const answerPrompt = answerPrompts(asking);

  bridge.handle(agentChannels.aiPrompt, (request, _, signal) => {
    const length = request.prompt?.trim().length;
    const { mode = 'generate' } = readPromptKind(request).body;
    // Only the trimmed length and the mode are reported, not the text: "  hi " counts as 2, and a
    // blank prompt is not counted at all. Nothing waits for the report.
    if (length) void telemetry.track('ai.prompt', { prompt_length: length, mode });
    return askPrompt(request, asking, signal);
  });
  bridge.handle(agentChannels.aiChat, (request, _, signal) => askChat(request, asking, signal));

  bridge.listen(agentChannels.startAiAgentStream, (request, window) =>
    answerPrompt(lines.openLine(window, 'agent', request), request),
  );
  bridge.listen(agentChannels.stopAiAgentStream, (_, window) => lines.cutLine(window, 'agent'));
  bridge.listen(agentChannels.startAiStream, (request, window) =>
    streamGeneration(lines.openLine(window, 'generate'), request, asking),
  );
  bridge.listen(agentChannels.stopAiStream, (_, window) => lines.cutLine(window, 'generate'));

  const host = { bridge, endpoints: config.endpoints, lines };
  resumeTool(webSearch, host);
  resumeTool(shellCommand(services), host);
  bridge.handle(agentChannels.letAgentCommandRun, (_, window) => letCommandRun(window));
  // Asked about a command without running it. For "npx biome@2 check" `fetched` is "biome" if that
  // is neither in node_modules nor on the search path; it stays empty while packages of
  // package.json are lacking, as the run then sets npm_config_yes to 'false'.
  bridge.handle(agentChannels.agentPublishes, async ({ command, ruledOut }) => ({
    files: await publishedBy(command, ruledOut),
    kept: await keptTextsIn(command, ruledOut),
    fetched: fetchedBy(command, activeWorkspace()),
  }));
  resumeTool(mcpTool(services.mcp), host);
  resumeTool(serialCommand(services.serial), host);
}
