/**
 * What page, host and platform tell each other in the course of an agent turn.
 *
 * The page starts a turn with an `AgentRequest` and hears `AgentStreamEvent`s. When the agent asks for a tool,
 * the stream pauses and ends; the page asks the person and sends a resume request, the host does the tool's
 * work, and the agent's stream goes on. What goes to or comes from the platform is in snake_case.
 */
import { isJsonObject, type JsonObject, textOf, wordsOf } from '../../json.ts';
import { type FileActionRecord, readActions } from '../changes/actions.ts';
import type { StatusRow } from '../prompt/status-row.ts';

/**
 * A number of the page's for what one of its runs has asked; the host gives it back beside every push that
 * answers it, and posts it nowhere.
 */
export interface OfRun {
  readonly run?: number;
}

export interface ChatHistoryTurn {
  readonly role: 'user' | 'model';
  readonly text: string;
}

export interface AgentRequest extends OfRun {
  readonly message: string;
  /** What the agent is shown of the workspace. */
  readonly context: object;
  /** Oldest first. */
  readonly history: readonly ChatHistoryTurn[];
  /** A model's id, or "auto". */
  readonly agent: string;
}

/** The model that answers when a request names none, and when a slower one took too long. */
export const FAST_MODEL = 'gemini3_flash';
export const FAST_MODEL_NOTICE = 'Optimizing response speed…';

export interface ChatAnswer {
  readonly actions: readonly FileActionRecord[];
  readonly text: string;
  readonly agent_mode: string | null;
  readonly latency_notice: string | null;
}

/** A single question to a model, without a turn around it. */
export interface PromptRequest {
  readonly prompt: string;
  readonly mode?: string;
  /** Asks for a replacement of the selected code. */
  readonly inline_edit?: boolean;
  /** Asks for the subject of a commit. */
  readonly commit_message?: boolean;
}

/** One step of the agent's work. Texts that it does not tell are missing. */
export interface AgentStatusEvent
  extends Readonly<Omit<StatusRow, 'status' | 'exitCode' | 'isTold' | 'user_denied'>> {
  readonly type: 'status';
  /** The others than "loading" close an earlier loading row of the same step. */
  readonly status: 'loading' | 'success' | 'error' | 'done';
  readonly output?: string;
  /** Null when none is told. */
  readonly exitCode: number | null;
  /** The agent lacked the content of the file at `path`. */
  readonly needsContext: boolean;
}

const readFinal = (event: JsonObject) => ({
  type: 'final' as const,
  actions: readActions(event.actions),
  response_text: wordsOf(event.response_text),
  /** "tool" when the agent's tools produced the turn. */
  agent_mode: wordsOf(event.agent_mode),
  latency_notice: wordsOf(event.latency_notice),
  /** No stream gets through, so that the answer came without tools. */
  is_blocked: event.is_blocked === true,
});
export type AgentFinalEvent = Readonly<ReturnType<typeof readFinal>>;
export const NO_LAST_WORD: AgentFinalEvent = readFinal({});

const readError = (event: JsonObject) => ({
  type: 'error' as const,
  message: wordsOf(event.message) || wordsOf(event.error),
  /** The network is away, which is not the same as a slow answer. */
  transient_network: event.transient_network === true,
  /** For the developer log alone. */
  dev_detail: wordsOf(event.dev_detail),
  status: Number(event.status) || 0,
  requires_login: event.requires_login === true,
});
export type AgentErrorEvent = Readonly<ReturnType<typeof readError>>;

/**
 * The tools for which a run pauses, by their name in events: `terminal_request`, `awaiting_terminal`. The ids of all but `permission`
 * begin with the name of their kind.
 */
const PAUSES = {
  terminal: (event: JsonObject) => ({
    tool: 'shell' as const,
    id: wordsOf(event.terminal_id),
    command: wordsOf(event.command),
    /** Changes that the agent made earlier in the run and that are not on disk yet. */
    pendingActions: readActions(event.pending_actions),
  }),
  serial: (event: JsonObject) => ({
    tool: 'serial' as const,
    id: wordsOf(event.serial_id),
    data: wordsOf(event.data),
    lineEnding: wordsOf(event.line_ending) || 'lf',
    waitMs: Number(event.wait_ms) || 1000,
  }),
  mcp: (event: JsonObject) => ({
    tool: 'mcp' as const,
    id: wordsOf(event.mcp_id),
    server: wordsOf(event.server),
    name: wordsOf(event.tool),
    arguments: isJsonObject(event.arguments) ? event.arguments : {},
  }),
  permission: (event: JsonObject) => ({
    tool: 'web' as const,
    id: wordsOf(event.permission_id),
    query: wordsOf(event.query),
  }),
};
const isPauseName = (name: string): name is keyof typeof PAUSES => Object.hasOwn(PAUSES, name);
export type AgentPause = Readonly<ReturnType<(typeof PAUSES)[keyof typeof PAUSES]>>;
export type AgentTool = AgentPause['tool'];

export type AgentStreamEvent =
  | AgentStatusEvent
  | AgentFinalEvent
  | AgentErrorEvent
  /** A stream ended; while a pause is pending the run goes on. */
  | { readonly type: 'done' }
  /** What the agent asks for; the run pauses only with `awaiting`, which may also come alone and then tells nothing but the id. */
  | { readonly type: 'request' | 'awaiting'; readonly pause: AgentPause };

/** Reads an event as the platform or the host sent it; null for what this version does not know. */
export function readAgentEvent(event: unknown): AgentStreamEvent | null {
  if (!isJsonObject(event)) return null;
  const type = textOf(event.type);
  const [, awaited, requested = ''] = /^(?:awaiting_(\w+)|(\w+)_request)$/.exec(type) ?? [];
  const tool = awaited ?? requested;
  if (isPauseName(tool)) return { type: awaited ? 'awaiting' : 'request', pause: PAUSES[tool](event) };
  if (type === 'status') return readStatus(event);
  if (type === 'final') return readFinal(event);
  if (type === 'error') return readError(event);
  return type === 'done' ? { type } : null;
}

/** The texts of a step, each with the fields that may tell it, the first leading. */
const STATUS_TEXTS: Readonly<Record<string, readonly string[]>> = {
  kind: ['kind'],
  tool: ['tool'],
  phase: ['phase'],
  message: ['message'],
  path: ['path', 'file'],
  command: ['command'],
  query: ['query'],
  detail: ['detail', 'command', 'query'],
  output: ['output', 'stdout'],
};

/** A field of another type than it should have counts as missing. */
function readStatus(event: JsonObject): AgentStatusEvent {
  const status = wordsOf(event.status).toLowerCase();
  const texts = Object.entries(STATUS_TEXTS).flatMap(([name, fields]) => {
    const text = fields.map((field) => wordsOf(event[field])).find(Boolean);
    return text ? [[name, text]] : [];
  });
  const code = wordsOf(event.exit_code);
  return {
    type: 'status',
    status: status === 'success' || status === 'error' || status === 'done' ? status : 'loading',
    ...Object.fromEntries(texts),
    exitCode: code && Number.isFinite(Number(code)) ? Number(code) : null,
    ...([event.file_existed, event.fileExisted, event.existing].includes(true) && { fileExisted: true }),
    needsContext: event.needs_context === true,
  };
}

/** The answer to a pause for a shell command. */
export interface ShellResumeRequest extends OfRun {
  /** Begins with "term_". */
  readonly terminal_id: string;
  /** As the agent asked for it. */
  readonly command: string;
  /** The person declined, or the command is one that never runs. */
  readonly user_denied: boolean;
  /** Changes that belong on disk first could not be written; `result` says so to the agent. */
  readonly skip_shell?: boolean;
  readonly result?: FlushFailure;
  /** Changes of the agent's that the command runs without, in words for the agent. */
  readonly left_out?: string;
  /** Id of the turn that it is for. */
  readonly turn?: string | undefined;
}

export interface FlushFailure extends ShellResult {
  /** Told in the status row alone, not to the platform. */
  readonly flush_reason: string;
}

export interface WebResumeRequest extends OfRun {
  readonly permission_id: string;
  readonly approved: boolean;
}

export interface McpResumeRequest extends OfRun {
  /** Begins with "mcp_". */
  readonly mcp_id: string;
  readonly server: string;
  readonly tool: string;
  readonly arguments: object;
  readonly user_denied: boolean;
}

export interface SerialResumeRequest extends OfRun {
  /** Begins with "serial_". */
  readonly serial_id: string;
  readonly data: string;
  readonly line_ending: string;
  readonly wait_ms: number;
  /** The device that was connected when it was allowed. */
  readonly port: string;
  readonly user_denied: boolean;
  /** The payload is one that is never sent; `error` says why. */
  readonly blocked?: boolean;
  readonly error?: string;
}

/** What became of a shell command, as the agent is told. */
export interface ShellResult {
  readonly ok: boolean;
  readonly user_denied?: boolean;
  /** -1 when the process ended without one; null when nothing ran, and, with `ok`, while it runs on. */
  readonly exit_code: number | null;
  readonly stdout: string;
  readonly stderr: string;
  /** Empty after a run. */
  readonly error: string;
  readonly flush_failed?: boolean;
}

export const notRun = (error: string): ShellResult => ({
  ok: false,
  exit_code: null,
  stdout: '',
  stderr: '',
  error,
});

export interface SerialResult {
  readonly ok: boolean;
  readonly user_denied?: boolean;
  readonly data_sent: string;
  /** What the device sent while the host waited. */
  readonly response_tail: string;
  readonly port: string;
  readonly baud_rate: number;
  readonly wait_ms: number;
  readonly error?: string;
}

export interface McpResult {
  readonly ok: boolean;
  readonly user_denied?: boolean;
  readonly server: string;
  readonly tool: string;
  readonly content: string;
  readonly is_error?: boolean;
  readonly error: string;
}

/** A plain generation without tools. */
export interface GenerateRequest {
  readonly prompt: string;
  readonly previousCode?: string;
  readonly agent?: string;
}
