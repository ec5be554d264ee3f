/** What host and page tell each other about MCP: the configured servers, their tools and what those answer. */
import type { JsonObject } from '../../json.ts';

/** A server as `.qav/mcp.json` describes it. */
export interface ServerEntry {
  readonly command: string;
  readonly args: readonly string[];
  /** Beyond the person's own environment. */
  readonly env: Readonly<Record<string, string>>;
  readonly disabled: boolean;
  /** Relative to the open folder, which it is when this is empty. */
  readonly cwd: string;
}

export interface McpConfig {
  readonly servers: Readonly<Record<string, ServerEntry>>;
  /** Relative to the open folder. */
  readonly path: string;
  /** Why there are none, or fewer than the file names. */
  readonly message: string;
}

export interface McpToolDescriptor {
  readonly server: string;
  readonly name: string;
  readonly description: string;
  readonly inputSchema: JsonObject;
}

export interface ServerRow {
  readonly name: string;
  /** Its tools are known. */
  readonly ok: boolean;
  readonly disabled: boolean;
  readonly tool_count: number;
  /** Why they are not. */
  readonly message: string;
  /** What would start, in full. */
  readonly command: string;
  /** Names the question when the person decides on it. */
  readonly id: string;
  /** Why it is asked again, as a sentence; empty the first time. */
  readonly why: string;
  /** Absent until the person has said whether it may start. */
  readonly isAllowed?: boolean | undefined;
}

export interface ToolList {
  /** In the order of the file, those of each server in its own. */
  readonly tools: readonly McpToolDescriptor[];
  readonly servers: readonly ServerRow[];
  readonly path: string;
  readonly message: string;
}

export interface ToolCall {
  readonly server: string;
  readonly tool: string;
  readonly arguments: JsonObject;
}

/** What came of a call, as the agent is told. */
export interface ToolResult {
  readonly ok: boolean;
  readonly server: string;
  readonly tool: string;
  readonly content: string;
  readonly is_error: boolean;
  /** Empty when there is none. */
  readonly error: string;
}

export interface ToolPicture {
  readonly mime_type: string;
  readonly data_base64: string;
}

/** What came of a call, as a person sees it. */
export interface ToolOutcome extends ToolResult {
  readonly pictures: readonly ToolPicture[];
  /** The content without them. */
  readonly text: string;
}
