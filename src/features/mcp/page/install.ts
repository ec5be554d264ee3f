/** Gives the agent the tools of the folder's MCP servers, and the settings a panel about them. */
import { addContextSource } from '../../context/page/sources.ts';
import { addSettingsPane } from '../../workbench/page/places.ts';
import { McpPane } from './pane.tsx';
import { toolsFor } from './tools.ts';

export function installMcp(): void {
  addContextSource('tools', toolsFor, { keepsTime: true });
  addSettingsPane({ panel: 'mcp', id: 'mcp', label: 'MCP', order: 10, view: McpPane });
}
