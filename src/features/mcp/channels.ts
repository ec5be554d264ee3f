/** What the page may ask about MCP servers and their tools. */
import { request } from '../../bridge/channel.ts';
import type { McpConfig, ServerEntry, ToolCall, ToolList, ToolOutcome } from './records.ts';

export const mcpChannels = {
  /** Starts the servers that may start, and waits for them. */
  mcpList: request<void, ToolList>('ide:mcp-list'),
  /** The same as far as it is known: starts nothing. */
  mcpLook: request<void, ToolList>('ide:mcp-look'),
  /** What the person says to the questions with these ids, which they have been shown. */
  mcpDecide: request<{ ids: readonly string[]; isAllowed: boolean }>('ide:mcp-decide', 'as is'),
  mcpGetConfig: request<void, McpConfig>('ide:mcp-get-config'),
  mcpSaveConfig: request<{ servers: Readonly<Record<string, Partial<ServerEntry>>> }, McpConfig>(
    'ide:mcp-save-config',
    'or empty',
  ),
  mcpEnableDemo: request<void, ToolList & { demo_server: string }>('ide:mcp-enable-demo'),
  mcpCallTool: request<ToolCall, ToolOutcome>('ide:mcp-call-tool', 'or empty'),
};
