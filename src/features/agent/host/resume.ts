/**
 * Lets a paused agent go on. The page has sent what the person decided; the host does the tool's work, posts what
 * came of it, and relays the stream in which the agent continues.
 */
import type { SendChannel } from '../../../bridge/channel.ts';
import { type Bridge, type PageWindow, Refusal } from '../../../bridge/host/bridge.ts';
import { recordOf } from '../../../json.ts';
import { kindOfCommand } from '../../chat/facts.ts';
import type { Endpoints } from '../../config/host/config.ts';
import { sanitizeContext } from '../../context/redact.ts';
import { OWN_MODULES } from '../../git/host/looking.ts';
import { withoutUnmeant } from '../../git/host/new-files.ts';
import { keepingOwn } from '../../git/host/submodules.ts';
import type { McpServers } from '../../mcp/host/servers.ts';
import { buildAiStreamErrorEvent } from '../../platform/failures.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { agentChannels } from '../channels.ts';
import { validateAgentTerminalCommand } from '../command-rules.ts';
import {
  type McpResult,
  type McpResumeRequest,
  notRun,
  type OfRun,
  type ShellResult,
  type ShellResumeRequest,
  type WebResumeRequest,
} from '../protocol.ts';
import { stakesOf } from './at-stake.ts';
import { runCommand } from './command.ts';
import type { Line, Lines } from './lines.ts';
import { lacksPackages } from './packages.ts';
import type { AgentServices } from './services.ts';
import { stayingHere } from './staying.ts';

export interface Tool<R extends OfRun> {
  /** As the platform calls it: the pause is named in `terminal_id`, and goes on at `terminalResume`. */
  readonly name: 'permission' | 'terminal' | 'mcp' | 'serial';
  readonly start: SendChannel<R>;
  readonly stop: SendChannel<void>;
  readonly idBegins: string;
  /** What the page reads when the agent's answer fails without a word. */
  readonly failure: string;
  /** Does the work and gives what is posted beside the id, where its secrets are then taken out. A `Refusal` is told to the page; nothing is posted. */
  answer(request: R, line: Line): object | Promise<object>;
}

const events = agentChannels.onAiAgentStreamEvent;

/** Takes the page's answers to the pauses for a tool. */
export function resumeTool<R extends OfRun>(
  tool: Tool<R>,
  { bridge, endpoints, lines }: { bridge: Bridge; endpoints: Endpoints; lines: Lines },
): void {
  const field = `${tool.name}_id`;
  async function resume(request: R, line: Line): Promise<void> {
    const id = String(recordOf(request)[field] ?? '').trim();
    const fail = (error: Error) => line.tell(events, buildAiStreamErrorEvent(error, tool.failure));
    if (id === '' || !id.startsWith(tool.idBegins)) return fail(new Error(`${field} is required.`));
    try {
      const body = { [field]: id, ...sanitizeContext(await tool.answer(request, line)) };
      const url = endpoints[`${tool.name}Resume`];
      line.relayStream({ url, body, channel: events, onFailure: fail });
    } catch (error) {
      fail(error as Error);
    }
  }
  bridge.listen(tool.start, (request, window) => {
    void resume(request, lines.openLine(window, tool.name, request));
  });
  bridge.listen(tool.stop, (_, window) => lines.cutLine(window, tool.name));
}

export const webSearch: Tool<WebResumeRequest> = {
  name: 'permission',
  start: agentChannels.startAiAgentResumeStream,
  stop: agentChannels.stopAiAgentResumeStream,
  idBegins: '',
  failure: 'The agent did not go on. Try again.',
  answer: ({ approved }) => ({ approved: Boolean(approved) }),
};

type ShellServices = Pick<AgentServices, 'mcp' | 'servers' | 'keepNamed'>;

export const shellCommand = (services: ShellServices): Tool<ShellResumeRequest> => ({
  name: 'terminal',
  start: agentChannels.startAiAgentTerminalResumeStream,
  stop: agentChannels.stopAiAgentTerminalResumeStream,
  idBegins: 'term_',
  failure: 'The agent did not go on after the command. Try again.',
  answer: async (request, line) => ({ result: await answerShell(request, line, services) }),
});

export const mcpTool = (mcp: Pick<McpServers, 'callTool'>): Tool<McpResumeRequest> => ({
  name: 'mcp',
  start: agentChannels.startAiAgentMcpResumeStream,
  stop: agentChannels.stopAiAgentMcpResumeStream,
  idBegins: 'mcp_',
  failure: 'The agent did not go on after the tool. Try again.',
  answer: async (request, line) => ({ result: await answerMcp(request, line, mcp) }),
});

/** In characters: the agent gets it whole. */
const LONGEST_REASON = 200;

async function answerMcp(
  request: McpResumeRequest,
  line: Line,
  mcp: Pick<McpServers, 'callTool'>,
): Promise<McpResult> {
  const [server, tool] = [request.server, request.tool].map((name) => name?.trim() ?? '') as [string, string];
  const notCalled = (error: string): McpResult => ({ ok: false, server, tool, content: '', error });
  if (request.user_denied) return { ...notCalled('User declined the MCP tool call.'), user_denied: true };
  if (!server || !tool) return notCalled('MCP server and tool are required.');
  const folder = activeWorkspace();
  if (!folder) return notCalled('No workspace folder is open in the IDE.');
  const call = { server, tool, arguments: recordOf(request.arguments) };
  const { pictures, text: _, ...result } = await mcp.callTool(folder, call);
  if (line.cut.aborted) return notCalled('The user stopped the MCP tool.');
  if (!result.ok) {
    line.tell(events, {
      type: 'status',
      status: 'error',
      kind: 'tool',
      tool: 'call_mcp_tool',
      message: `MCP ${server}/${tool} failed: ${result.error.slice(0, LONGEST_REASON)}`,
    });
  }
  if (pictures.length) line.tell(agentChannels.onAgentPictures, { pictures });
  return result;
}

/** For each window, how to let the command run on that its agent waits for. */
const leaving = new WeakMap<PageWindow, () => void>();

export function letCommandRun(window: PageWindow): object {
  leaving.get(window)?.();
  return {};
}

/**
 * Python's own modules, which need none of the folder's and would start what lies there under such a name. Where pip installs
 * a package, that one's own program may want those beside it.
 */
const PYTHONS_OWN = new RegExp(
  String.raw`\s-m\s+(?:${[
    'ast|base64|calendar|compileall|dis|ensurepip|filecmp|gzip|http.server|json.tool|mimetypes|platform',
    'py_compile|site|sqlite3|sysconfig|tabnanny|tarfile|tokenize|uuid|venv|zipfile',
  ].join('|')}|pip(?!\s+(?:install|wheel|download)))\b`,
);

async function answerShell(
  request: ShellResumeRequest,
  line: Line,
  { mcp, servers, keepNamed }: ShellServices,
): Promise<ShellResult> {
  const command = request.command?.trim() ?? '';
  if (request.user_denied) {
    return { ...notRun('User declined to run the shell command in the workspace.'), user_denied: true };
  }
  if (request.skip_shell && request.result) return answerFlushFailure(command, request.result, line);
  if (!command) throw new Refusal('command is required.');
  const folder = activeWorkspace();
  if (!folder) return notRun('No workspace folder is open in the IDE.');
  const refusal = validateAgentTerminalCommand(command);
  if (refusal) return notRun(refusal);

  line.tell(agentChannels.onAgentTerminalRunStart, { command });
  await servers.end(command);
  const begunAt = Date.now();
  const isLacking = lacksPackages(folder);
  const env = {
    ...(await servers.environment()),
    QAV_AGENT: '1',
    KUV_AGENT: '1',
    // There is no terminal for one.
    GIT_EDITOR: ':',
    ...(isLacking && { npm_config_yes: 'false' }),
    ...(PYTHONS_OWN.test(command) && OWN_MODULES),
  };
  const run = () =>
    runCommand(stayingHere(keepingOwn(command)), {
      folder,
      env,
      stopped: line.cut,
      onOutput: (kind, chunk) => line.tell(agentChannels.onAgentTerminalChunk, { kind, chunk }),
      isTest: kindOfCommand(command) === 'test',
      takeServer: (...server) => servers.take(line.window, command, ...server),
      onBegun: (leave) => leaving.set(line.window, leave),
    });
  const [{ result, ...done }, unmeant] = await withoutUnmeant(command, () =>
    keepNamed(stakesOf(command), request.turn, run),
  );
  leaving.delete(line.window);
  // A file that cannot be read names no server either.
  await mcp.noteCommand(folder, begunAt).catch(() => {});
  const { ok, exit_code } = result;
  const runsOn = ok && exit_code === null;
  line.tell(agentChannels.onAgentTerminalRunDone, { command, ok, exit_code, ...done });
  const preview = result.stdout.trim().slice(0, 1_200);
  line.tell(events, {
    type: 'status',
    status: ok ? 'success' : 'error',
    kind: 'shell',
    phase: ok ? 'finished' : 'failed',
    tool: 'run_terminal_command',
    command,
    exit_code,
    stdout: preview,
    output: preview,
    message: runsOn
      ? `${command.slice(0, 120)} runs on`
      : `Ran ${command.slice(0, 120)} — exit ${exit_code ?? '?'}`,
  });
  const notStaged = unmeant.length
    ? `Not staged, as they may hold secrets or can be made again: ${unmeant.join(', ')}`
    : '';
  if (notStaged) {
    line.tell(events, { type: 'status', status: 'done', kind: 'tool', phase: 'stopped', message: notStaged });
  }
  const { left_out } = request;
  const notes = [
    notStaged && `(${notStaged})\n`,
    left_out && `(Not on disk yet: ${left_out})\n`,
    runsOn && RUNS_ON,
    isLacking && !ok && '(Not all packages that package.json names are installed.)\n',
  ].filter(Boolean);
  return { ...result, stderr: notes.join('') + result.stderr };
}

const RUNS_ON = '(It has not ended: it runs on until the person stops it.)\n';

/** The command was approved, but not run: what the agent had changed before could not be written. */
function answerFlushFailure(
  command: string,
  failure: NonNullable<ShellResumeRequest['result']>,
  line: Line,
): ShellResult {
  const { flush_reason, ...result } = failure;
  const error = failure.error || 'Pending file edits could not be applied before the shell command.';
  line.tell(events, {
    type: 'status',
    status: 'error',
    kind: 'note',
    phase: 'failed',
    tool: 'run_terminal_command',
    command,
    exit_code: null,
    flush_failed: true,
    executed: false,
    ok: false,
    detail: flush_reason || 'flush_failed',
    message: error,
  });
  return { ...result, error };
}
