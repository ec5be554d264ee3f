/**
 * A prompt that names a tool after "call", "use", "run" or "invoke" calls it by itself, if it holds what the tool needs. "Use
 * fetch instead of axios" is for the agent.
 */
import { isJsonObject, type JsonObject, parseJson } from '../../json.ts';
import type { McpToolDescriptor, ToolCall } from './records.ts';

const verbBefore = (name: string) => new RegExp(`\\b(?:call|use|run|invoke)\\s+["'\`]?${name}`, 'i');

/** Whether it could name a tool, as long as nobody knows which there are. */
export const mayNameTool = (prompt: string): boolean => verbBefore('\\w').test(prompt);

/** The call that the prompt asks for. Of names that begin alike the longest counts. */
export function matchExplicitMcpToolRequest(
  prompt: string,
  tools: readonly Omit<McpToolDescriptor, 'description'>[],
): ToolCall | undefined {
  const named = tools
    .filter(({ name }) => namesTool(prompt, name))
    .sort((a, b) => b.name.length - a.name.length)[0];
  if (!named) return undefined;
  const args = parseSimpleMcpArgumentsFromPrompt(prompt);
  const { required } = named.inputSchema;
  const isWhole = !Array.isArray(required) || required.every((name) => Object.hasOwn(args, String(name)));
  return isWhole ? { server: named.server, tool: named.name, arguments: args } : undefined;
}

/** "run test-server" names no tool called "test". */
export const namesTool = (prompt: string, name: string): boolean =>
  verbBefore(`${name.replace(/[^\w\s]/g, '\\$&')}(?!\\w|[-./]\\w)`).test(prompt);

const VALUE = `["']?([^"'\\n]+?)["']?(?:\\s*$|\\s+and\\b|\\s+,)`;
const WITH_TEXT = new RegExp(`\\bwith\\s+text\\s+${VALUE}`, 'i');
const TEXT_IS = new RegExp(`\\btext\\s*[:=]\\s*${VALUE}`, 'i');

/** A JSON object in the prompt, or what it gives as "text". */
function parseSimpleMcpArgumentsFromPrompt(prompt: string): JsonObject {
  const json = parseJson(prompt.slice(prompt.indexOf('{'), prompt.lastIndexOf('}') + 1));
  const given = prompt.includes('{') && isJsonObject(json) ? json : {};
  if (given.text) return given;
  const text = (WITH_TEXT.exec(prompt) ?? TEXT_IS.exec(prompt))?.[1]?.trim();
  return text ? { ...given, text } : given;
}
