/** Reads and changes `.qav/mcp.json`. People write it by hand: what is not understood in it stays as it is. */
import { join } from 'node:path';
import { type ParseError, parse, printParseErrorCode } from 'jsonc-parser';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { isJsonObject, type JsonObject, recordOf, wordsOf } from '../../../json.ts';
import { atomicWriteUtf8FileSync } from '../../userdata/host/atomic-write.ts';
import { requireWorkspacePath } from '../../workspace/host/guard.ts';
import { textAt } from '../../workspace/host/text.ts';
import type { McpConfig, ServerEntry } from '../records.ts';

const PATH = '.qav/mcp.json';

/** Refuses a file that cannot be read, with the place of the error. */
export function readMcpConfig(folder: string): McpConfig {
  const file = readFile(folder);
  const entries = Object.entries(recordOf(file?.mcpServers));
  const servers = entries.flatMap(([name, entry]) => {
    const server = isJsonObject(entry) ? readEntry(entry) : undefined;
    return server?.command && name.trim() ? [[name.trim(), server] as const] : [];
  });
  const remote = entries.filter(([, entry]) => isRemote(recordOf(entry))).map(([name]) => name);
  const none = file
    ? 'No MCP servers configured'
    : 'No .qav/mcp.json yet — add MCP servers in Settings → MCP.';
  const message = remote.length
    ? `Passed over, since only programs on this computer can be used: ${remote.join(', ')}`
    : none;
  return {
    servers: Object.fromEntries(servers),
    path: PATH,
    message: remote.length || !servers.length ? message : '',
  };
}

/** Puts these servers into the place of all. */
export const writeMcpConfig = (folder: string, servers: JsonObject): void =>
  changeServers(folder, (before) =>
    Object.fromEntries(
      Object.entries(servers).flatMap(([name, entry]) =>
        name.trim() && isJsonObject(entry) ? [[name.trim(), written(entry, before[name.trim()])]] : [],
      ),
    ),
  );

/** Adds a server, or puts it into the place of the one with its name. */
export const addServer = (folder: string, name: string, server: Partial<ServerEntry>): void =>
  changeServers(folder, (before) => ({ ...before, [name]: written(server, before[name]) }));

function changeServers(folder: string, change: (servers: JsonObject) => JsonObject): void {
  const file = readFile(folder) ?? {};
  const next = { ...file, mcpServers: change(recordOf(file.mcpServers)) };
  const path = requireWorkspacePath(join(folder, PATH), { byAgent: true });
  atomicWriteUtf8FileSync(path, `${JSON.stringify(next, null, 2)}\n`);
}

/** Undefined when there is none. */
function readFile(folder: string): JsonObject | undefined {
  let text: string | undefined;
  try {
    text = textAt(join(folder, PATH))?.replace(/^\uFEFF/, '');
  } catch {
    throw new Refusal(`${PATH} cannot be read.`, { path: PATH });
  }
  if (text === undefined) return undefined;
  const errors: ParseError[] = [];
  const file = parse(text, errors, { disallowComments: true });
  const [error] = errors;
  if (!error && isJsonObject(file)) return file;
  throw new Refusal(error ? describeError(text, error) : `Invalid ${PATH}`, { path: PATH });
}

function describeError(text: string, { error, offset }: ParseError): string {
  const before = text.slice(0, offset).split('\n');
  const what = printParseErrorCode(error)
    .replace(/\B[A-Z]/g, ' $&')
    .toLowerCase();
  return `Invalid ${PATH}, line ${before.length}, column ${before.at(-1)!.length + 1}: ${what}`;
}

function readEntry({ command, args, env, disabled, cwd }: JsonObject): ServerEntry {
  return {
    command: wordsOf(command),
    args: Array.isArray(args) ? args.map(String) : [],
    env: Object.fromEntries(Object.entries(recordOf(env)).map(([name, value]) => [name, String(value)])),
    disabled: Boolean(disabled),
    cwd: wordsOf(cwd),
  };
}

/** An entry as it is written, with what else stood in it. */
function written(entry: JsonObject, before: unknown): JsonObject {
  const { cwd, ...server } = readEntry(entry);
  const { cwd: _, ...rest } = recordOf(before);
  return { ...server, ...(cwd && { cwd }), ...rest, ...server };
}

/** It has an address in place of a command. */
const isRemote = ({ command, url }: JsonObject): boolean => !wordsOf(command) && wordsOf(url) !== '';
