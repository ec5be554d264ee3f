/**
 * A small MCP server to try tools with. It speaks JSON-RPC over standard input and output, one message a line,
 * and needs nothing but Node.js. It ends when its input does.
 */
import { createInterface } from 'node:readline';

const text = (description) => ({ type: 'string', description });
/**
 * `required` is left out where none is given.
 */
const schema = (properties, required) => ({ type: 'object', properties, ...(required && { required }) });

/**
 * `run` gets the arguments and returns the text of the answer. `tools/list` strips it and sends
 * the rest as it stands, so other fields added here reach the client.
 */
const tools = [
  {
    name: 'qav_demo_echo',
    description: 'Echo text back — use to verify MCP connectivity from QAV Agent.',
    inputSchema: schema({ text: text('Text to echo') }, ['text']),
    run: (args) => `QAV MCP echo: ${args.text ?? ''}`,
  },
  {
    name: 'qav_demo_time',
    description: 'Return the current local ISO timestamp from the MCP server process.',
    inputSchema: schema({}),
    run: () => `QAV MCP server time: ${new Date().toISOString()}`,
  },
  {
    name: 'qav_demo_workspace_hint',
    description: 'Return a short hint about the QAV MCP demo (no secrets).',
    inputSchema: schema({}),
    run: () =>
      'QAV demo MCP is connected. Ask Agent to call qav_demo_echo or qav_demo_time via call_mcp_tool.',
  },
];

const isObject = (value) => typeof value === 'object' && value !== null && !Array.isArray(value);

/**
 * An unknown tool is a result with `isError`, not a protocol error. Arguments that are no object
 * are replaced by an empty one, so `run` can read from them without a check.
 */
function callTool(params) {
  const name = String(params?.name ?? '').trim();
  const tool = tools.find((each) => each.name === name);
  const answer = tool
    ? tool.run(isObject(params.arguments) ? params.arguments : {})
    : `Unknown tool: ${name}`;
  return { content: [{ type: 'text', text: answer }], isError: !tool };
}

/**
 * Keyed by the method of the message; what a function returns becomes the `result`.
 */
const methods = {
  initialize: () => ({
    protocolVersion: '2024-11-05',
    capabilities: { tools: {} },
    serverInfo: { name: 'qav-demo-mcp', version: '1.0.0' },
  }),
  'tools/list': () => ({ tools: tools.map(({ run, ...tool }) => tool) }),
  'tools/call': callTool,
  ping: () => ({}),
};

function take(line) {
  let message;
  try {
    message = JSON.parse(line);
  } catch {
    // A line that can't be parsed has no id to answer to, so it is dropped and the server reads
    // on.
    return;
  }
  // What carries no id wants no answer.
  if (!isObject(message) || !message.method || message.id === undefined) return;
  const { id, method, params } = message;
  // `hasOwn` keeps inherited names such as `toString` from being called as methods.
  const answer = Object.hasOwn(methods, method)
    ? { result: methods[method](params) }
    : { error: { code: -32601, message: `Method not found: ${method}` } };
  // `JSON.stringify` escapes line breaks within texts, so the one at the end is the only one and
  // marks the end of the message. Anything else written to standard output would break the
  // protocol.
  process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, ...answer })}\n`);
}

createInterface({ input: process.stdin }).on('line', take);
