/**
 * A connection to one MCP server: JSON-RPC over its standard input and output, a message a line. The server runs
 * until the folder is left or the connection is closed. What it says may come in pieces, late, or between lines
 * of a log.
 */
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { openCalls } from '../../../calls.ts';
import { isJsonObject, type JsonObject, parseJson, recordOf, textOf, wordsOf } from '../../../json.ts';
import { startProgram } from '../../processes/host/program.ts';
import type { McpToolDescriptor, ServerEntry } from '../records.ts';

const PROTOCOL_VERSION = '2024-11-05';
const CLIENT = { name: 'qav-ide', version: '1.0.0' };
const PATIENCE_MS = 45_000;
const PATIENCE_WITH_TOOL_MS = 90_000;
const LONGEST_DESCRIPTION = 2_000;
/** Characters without a line break that still may become a message. */
const LONGEST_LINE = 64 * 1024 * 1024;

type Tool = Omit<McpToolDescriptor, 'server'>;

export type Connection = ReturnType<typeof openConnection>;

export function openConnection({ command, args, env, cwd }: ServerEntry, workspace: string) {
  const folder = resolve(workspace, cwd);
  const calls = openCalls();
  let rest = '';
  /** Why nothing more can be asked. */
  let end: Error | undefined;

  const program = startProgram([command, ...args], {
    folder,
    env,
    owner: 'folder',
    onOutput: (text, stream) => stream === 'stdout' && take(text),
  });
  void program.ended.then(({ failure }) =>
    close(failure ? startFailure(failure, command, folder) : 'MCP server exited'),
  );

  function close(why: string): void {
    end ??= new Error(why);
    calls.failAll(end);
    program.end();
  }

  function take(text: string): void {
    const lines = text.split('\n');
    lines[0] = rest + lines[0];
    rest = lines.pop()!;
    for (const line of lines) answer(parseJson(line));
    if (rest.length > LONGEST_LINE) close('The MCP server wrote more than can be read.');
  }

  function answer(message: unknown): void {
    if (!isJsonObject(message) || message.id == null) return;
    // Servers number requests of their own, from 1 like ours.
    if ('method' in message) return reply(message);
    const id = Number(message.id);
    const { error, result } = message;
    if (error == null) calls.answer(id, recordOf(result));
    else calls.fail(id, new Error(textOf(recordOf(error).message) || JSON.stringify(error)));
  }

  /** A server may ask whether anybody is there; nothing else is offered to it. */
  function reply({ id, method }: JsonObject): void {
    const error = { code: -32601, message: `Method not found: ${textOf(method)}` };
    write(method === 'ping' ? { id, result: {} } : { id, error });
  }

  const write = (message: object) => program.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);

  async function request(method: string, params: object, patience = PATIENCE_MS): Promise<JsonObject> {
    if (end) throw end;
    let timer: NodeJS.Timeout | undefined;
    const answer = calls.ask<JsonObject>((id) => {
      timer = setTimeout(() => calls.fail(id, new Error(`MCP timeout: ${method}`)), patience);
      write({ id, method, params });
    });
    return answer.finally(() => clearTimeout(timer));
  }

  /** A server that is silent at such a question is given up, unless a tool keeps it busy; it can start anew. */
  const ask = (method: string, params: object) =>
    request(method, params).catch((error: Error) => {
      if (calls.isIdle() && error.message.startsWith('MCP timeout')) close(error.message);
      throw error;
    });

  const ready = ask('initialize', {
    protocolVersion: PROTOCOL_VERSION,
    capabilities: {},
    clientInfo: CLIENT,
  }).then(() => write({ method: 'notifications/initialized', params: {} }));
  ready.catch((error: Error) => close(error.message));

  let known: readonly Tool[] | undefined;
  return {
    /** Why it is over; undefined while it is open. */
    get failure() {
      return end?.message;
    },
    /** The tools that it has listed last. */
    get tools() {
      return known;
    },
    async listTools(): Promise<readonly Tool[]> {
      await ready;
      const { tools } = await ask('tools/list', {});
      known = Array.isArray(tools) ? tools.map(recordOf).flatMap(readTool) : [];
      return known;
    },
    async callTool(name: string, args: JsonObject): Promise<JsonObject> {
      await ready;
      return request('tools/call', { name, arguments: args }, PATIENCE_WITH_TOOL_MS);
    },
    close: () => close('MCP session closed'),
  };
}

function readTool({ name, description, inputSchema }: JsonObject): Tool[] {
  const tool = {
    name: wordsOf(name),
    description: textOf(description).slice(0, LONGEST_DESCRIPTION),
    inputSchema: isJsonObject(inputSchema) ? inputSchema : { type: 'object', properties: {} },
  };
  return tool.name ? [tool] : [];
}

function startFailure({ code, message }: NodeJS.ErrnoException, command: string, folder: string): string {
  if (!existsSync(folder)) return `The folder ${folder} does not exist`;
  return code === 'ENOENT' ? `${command} was not found` : message || 'MCP process error';
}
