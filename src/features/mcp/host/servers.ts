/**
 * The MCP servers of the open folder. Each starts when it is first needed and the person has allowed it, and stays:
 * some take seconds to start, and some keep what they were told.
 */
import { type JsonObject, recordOf } from '../../../json.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import type {
  McpToolDescriptor,
  ServerEntry,
  ServerRow,
  ToolCall,
  ToolList,
  ToolOutcome,
  ToolPicture,
} from '../records.ts';
import { readMcpConfig } from './config.ts';
import { type Connection, openConnection } from './connection.ts';
import { type Consent, describeCommand, idOf, openConsent } from './consent.ts';

/**
 * Counted after all the blocks of an answer are joined, so many small blocks share this one limit.
 * An error message taken from the content is cut with it.
 */
const LONGEST_CONTENT = 100_000;

export type McpServers = ReturnType<typeof openServers>;

export function openServers(userData: UserData) {
  const consent = openConsent(userData);
  /** By folder, name and command: a changed command is another server. */
  const connections = new Map<string, { readonly folder: string; readonly connection: Connection }>();
  // Written as JSON so that the parts cannot run into each other: folder "a" with name "bc" and
  // folder "ab" with name "c" get different keys.
  const keyOf = (folder: string, name: string, server: ServerEntry) =>
    JSON.stringify([folder, name, idOf(server)]);

  // May hand back a connection that has failed, so whoever asks has to look at `failure` too.
  const connectionTo = (folder: string, name: string, server: ServerEntry) =>
    connections.get(keyOf(folder, name, server))?.connection;

  // Keeps a connection that works and puts a new one in the place of one that failed, so the next
  // list or call is also the next try. Nothing is awaited between the look and the `set`; two
  // calls at the same moment therefore share one process.
  function connect(folder: string, name: string, server: ServerEntry): Connection {
    const there = connectionTo(folder, name, server);
    const connection = there && !there.failure ? there : openConnection(server, folder);
    connections.set(keyOf(folder, name, server), { folder, connection });
    return connection;
  }

  /** A server that runs goes on as it was allowed. */
  function consentTo(folder: string, name: string, server: ServerEntry): Promise<Consent> {
    const there = connectionTo(folder, name, server);
    // A failed connection counts as not running: starting it again is a new start, for which the
    // consent is looked at without that allowance.
    return consent.look(folder, server, { isRunning: there !== undefined && !there.failure });
  }

  /** Ends those that the folder's file no longer names, or not like this. */
  function endOthers(folder: string, servers: Readonly<Record<string, ServerEntry>>): void {
    // Switching a server off in the file therefore ends its process at the next list, just as
    // removing it does.
    const wanted = Object.entries(servers).filter(([, { disabled }]) => !disabled);
    const keys = new Set(wanted.map(([name, server]) => keyOf(folder, name, server)));
    for (const [key, { folder: own, connection }] of connections) {
      // In the folder itself, what is still wanted stays, even if it failed, since `look` reports
      // that failure. Of other folders, what works is left alone and what failed is dropped.
      if (own === folder ? keys.has(key) : !connection.failure) continue;
      connection.close();
      connections.delete(key);
    }
  }

  /** Starts those that may start and asks them; `look` tells only what is known. */
  async function list(folder: string, how: 'start' | 'look'): Promise<ToolList> {
    const { servers, path, message } = readMcpConfig(folder);
    // Comes before any start, so the old process of a changed entry is told to close before the
    // new one opens. A mere `look` does this as well.
    endOthers(folder, servers);
    // Each reason for having no tools is thrown here and becomes the message of the server's row
    // below. The order matters: nothing past the consent checks is reached by a server that is
    // disabled, refused or still unanswered.
    const toolsOf = async (name: string, server: ServerEntry, { isAllowed, why }: Consent) => {
      if (server.disabled) throw new Error('Disabled');
      // `false` is a refusal; any other falsy value means that the question is still open, and
      // then `why` may tell the reason for asking.
      if (isAllowed === false) throw new Error(NOT_ALLOWED);
      if (!isAllowed) throw new Error(why || 'Not allowed yet');
      if (how === 'start') return connect(folder, name, server).listTools();
      const connection = connectionTo(folder, name, server);
      if (connection?.tools && !connection.failure) return connection.tools;
      throw new Error(connection ? (connection.failure ?? 'Starting…') : 'Not started yet');
    };
    // All are asked at once, so a slow server does not delay the start of the next, and the rows
    // keep the order of the file.
    const asked = Object.entries(servers).map(async ([name, server]) => {
      const found = await consentTo(folder, name, server);
      const { id, isAllowed, why } = found;
      const about = {
        name,
        disabled: server.disabled,
        command: describeCommand(server, folder),
        id,
        isAllowed,
        why,
      };
      const row = (ok: boolean, tool_count: number, message: string): ServerRow => ({
        ...about,
        ok,
        tool_count,
        message,
      });
      // A server that fails gives a row with its message and no tools, which leaves the rows of
      // the others as they are.
      return toolsOf(name, server, found).then(
        (tools) => ({
          row: row(true, tools.length, ''),
          tools: tools.map((tool) => ({ server: name, ...tool })),
        }),
        ({ message }: Error) => ({ row: row(false, 0, message), tools: [] }),
      );
    });
    const rows = await Promise.all(asked);
    return {
      tools: rows.flatMap(({ tools }): McpToolDescriptor[] => tools),
      servers: rows.map(({ row }) => row),
      path,
      message,
    };
  }

  async function call(
    folder: string,
    { server: name, tool, arguments: args }: ToolCall,
  ): Promise<ToolOutcome> {
    const { servers } = readMcpConfig(folder);
    // Without `hasOwn`, a name such as `toString` would find what every plain object inherits and
    // pass for a server.
    const server = Object.hasOwn(servers, name) ? servers[name] : undefined;
    if (!server) throw new Error(`Unknown MCP server: ${name}`);
    if (server.disabled) throw new Error(`MCP server disabled: ${name}`);
    // Looked at for each call, also while the server runs. A refusal and an open question both end
    // here with the same message.
    if (!(await consentTo(folder, name, server)).isAllowed) throw new Error(`${name}: ${NOT_ALLOWED}`);
    return readOutcome(name, tool, await connect(folder, name, server).callTool(tool, args));
  }

  return {
    list,
    /** Answers the questions with these ids, as far as they still stand: what has changed since is asked anew. */
    async decide(folder: string, ids: readonly string[], isAllowed: boolean): Promise<void> {
      for (const [name, server] of Object.entries(readMcpConfig(folder).servers)) {
        const asked = await consentTo(folder, name, server);
        if (ids.includes(asked.id)) consent.decide(folder, server, isAllowed, asked);
      }
    },
    /** Allows what the application itself would like to start. */
    allow: (folder: string, server: ServerEntry) => consent.decide(folder, server, true),
    /** For a command of the agent's, once it has ended; it began at `begunAt`, in ms. */
    noteCommand: async (folder: string, begunAt: number): Promise<void> =>
      consent.noteCommand(folder, Object.values(readMcpConfig(folder).servers), begunAt),
    /** Never fails: the result says what went wrong. */
    callTool: (folder: string, request: ToolCall): Promise<ToolOutcome> =>
      call(folder, request).catch(({ message }: Error) => ({
        ok: false,
        server: request.server,
        tool: request.tool,
        content: '',
        is_error: true,
        error: message,
        text: '',
        pictures: [],
      })),
    // Closes those of every folder; with the map empty, a later call opens new ones.
    end(): void {
      for (const { connection } of connections.values()) connection.close();
      connections.clear();
    },
  };
}

const NOT_ALLOWED = 'Not allowed to start. “Refresh tools” in Settings → MCP asks again.';

function readOutcome(server: string, tool: string, result: JsonObject): ToolOutcome {
  const blocks = Array.isArray(result.content) ? result.content.map(recordOf) : [];
  const textOf = (some: readonly JsonObject[]) =>
    some
      .map((block) => (block.type === 'text' ? String(block.text ?? '') : JSON.stringify(block)))
      .filter((text) => text && text !== '{}')
      .join('\n')
      .slice(0, LONGEST_CONTENT);
  // A picture goes out twice: here as data to show, and as JSON within `content`. `text` below
  // leaves it out.
  const pictures = blocks.flatMap(pictureIn);
  const content = textOf(blocks);
  const is_error = Boolean(result.isError);
  // `content` falls back to the whole result and `text` does not: from `{"content":[],"n":7}` come
  // that very JSON as `content` and an empty `text`.
  return {
    ok: !is_error,
    server,
    tool,
    content: content || JSON.stringify(result).slice(0, LONGEST_CONTENT),
    is_error,
    error: is_error ? content || 'MCP tool returned an error' : '',
    pictures,
    text: textOf(blocks.filter((block) => !pictureIn(block).length)),
  };
}

/**
 * None or one, as a list, so that `flatMap` can gather the pictures and the length can tell
 * whether a block is one.
 */
const pictureIn = ({ type, data, mimeType }: JsonObject): ToolPicture[] =>
  type === 'image' && typeof data === 'string' && typeof mimeType === 'string'
    ? [{ mime_type: mimeType, data_base64: data }]
    : [];
