/** What the agent's side of the host works with. */
import type { Bridge, PageWindow } from '../../../bridge/host/bridge.ts';
import type { KeepNamed } from '../../changes/host/of-commands.ts';
import type { Config } from '../../config/host/config.ts';
import type { McpServers } from '../../mcp/host/servers.ts';
import type { PlatformClient } from '../../platform/host/client.ts';
import type { Serial } from '../../serial/host/connection.ts';
import type { Reports } from '../../telemetry/host/reports.ts';
import type { Telemetry } from '../../telemetry/host/telemetry.ts';
import type { TakeServer } from './command.ts';

export interface AgentServices {
  readonly bridge: Bridge;
  readonly config: Config;
  readonly platform: PlatformClient;
  readonly reports: Pick<Reports, 'reportError'>;
  readonly telemetry: Pick<Telemetry, 'track'>;
  readonly mcp: Pick<McpServers, 'callTool' | 'noteCommand'>;
  readonly serial: Serial;
  readonly servers: AgentServers;
  readonly keepNamed: KeepNamed;
}

/** Where its commands run, and the servers among them that run on beside it. */
export interface AgentServers {
  /** What the open project adds to the person's own: its Python. */
  environment(): Promise<Readonly<Record<string, string>>>;
  take(window: PageWindow, command: string, ...server: Parameters<TakeServer>): ReturnType<TakeServer>;
  /** Ends the one that this command has started: it takes its place. */
  end(command: string): Promise<void>;
}
