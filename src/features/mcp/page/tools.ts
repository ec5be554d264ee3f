/** The tools of the folder's MCP servers as a request names them, so that the agent can ask for one. */
import { Plug } from 'lucide-preact';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { askPerson } from '../../chat/page/question.tsx';
import type { ContextAddition, ContextQuestion } from '../../context/page/sources.ts';
import { asksForDemoTool } from '../../prompt/mentions.ts';
import { folder } from '../../workspace/page/folder.ts';
import { readForFolder, writeForFolder } from '../../workspace/page/storage.ts';
import { matchExplicitMcpToolRequest, mayNameTool, namesTool } from '../explicit-call.ts';
import type { ServerRow } from '../records.ts';

/** A runner like `npx` takes the folder's own package of a name, or its settings, before any other. */
export const WHAT_STARTS =
  'This folder would like to start these programs, which give the agent tools. They may run code of the folder, whatever they are called: start them only if you trust who made it.';

const MOST_TOOLS = 60;
/** So long every prompt waits, in ms. */
const PATIENCE_MS = 3_000;

export async function toolsFor({ order, run }: ContextQuestion): Promise<ContextAddition | undefined> {
  const { signal, note } = run;
  const known = await desktopIDE.mcpLook();
  if (!known.ok) {
    note(known.message);
    return undefined;
  }
  if (!known.servers.length) return undefined;
  const isAllowed = await mayStart(known.servers, (commands) =>
    askPerson({
      title: 'Start MCP servers',
      icon: Plug,
      lead: WHAT_STARTS,
      subject: commands,
      detail:
        'OK starts them here from now on. Cancel goes on without them; “Refresh tools” in Settings → MCP asks again.',
      signal,
    }).then((answer) => (signal.aborted ? undefined : answer)),
  );
  if (!isAllowed) return undefined;

  const list = await whatIsReady(order, note);
  if (!list.ok) return undefined;
  const tools = list.tools.slice(0, MOST_TOOLS).map(({ server, name, description }) => ({
    server: server.slice(0, 120),
    name: name.slice(0, 200),
    description,
  }));
  note(tools.length ? `MCP ready: ${tools.length} tool(s)` : 'No MCP tools are ready — see Settings → MCP');
  return tools.length ? { fields: { mcp_tools: tools } } : undefined;
}

/** A server that is slow or silent holds up no prompt but those that may call a tool of its own. */
async function whatIsReady(order: string, note: (message: string) => void): ReturnType<typeof listTools> {
  const all = listTools();
  const first = await Promise.race([all, soon()]);
  if (first) return first;
  const ready = await desktopIDE.mcpLook();
  if (matchExplicitMcpToolRequest(order, ready.tools ?? []) || !mayCallTool(order)) return ready;
  note('Waiting for MCP servers…');
  return all;
}

const soon = () => new Promise<undefined>((resolve) => setTimeout(resolve, PATIENCE_MS));

/**
 * Asks once for the commands that nobody has decided on, and keeps the answer; undefined stands for none. True when
 * some server may start.
 */
export async function mayStart(
  servers: readonly ServerRow[],
  ask: (commands: string) => Promise<boolean | undefined>,
  { again = false } = {},
): Promise<boolean> {
  const enabled = servers.filter(({ disabled }) => !disabled);
  const open = enabled.filter(({ isAllowed }) => isAllowed === undefined || (again && !isAllowed));
  const answer =
    open.length > 0 &&
    (await ask(open.map(({ command, why }) => (why ? `${command}\n${why}` : command)).join('\n\n')));
  if (open.length && answer !== undefined) {
    await desktopIDE.mcpDecide({ ids: open.map(({ id }) => id), isAllowed: answer });
  }
  return answer || enabled.some(({ isAllowed }) => isAllowed);
}

const KNOWN = 'kuv_ide_mcp_tools_';

/** Starts the servers that may start. Their tools' names are kept for the time until they have answered again. */
export async function listTools(): ReturnType<typeof desktopIDE.mcpList> {
  const path = folder.peek();
  const list = await desktopIDE.mcpList();
  const names = list.tools?.map(({ name }) => name) ?? [];
  if (names.length) writeForFolder(KNOWN, names, path);
  return list;
}

function mayCallTool(prompt: string): boolean {
  const names = readForFolder(KNOWN);
  const isNamed = Array.isArray(names) ? names.some((name) => namesTool(prompt, name)) : mayNameTool(prompt);
  return isNamed || asksForDemoTool(prompt);
}
