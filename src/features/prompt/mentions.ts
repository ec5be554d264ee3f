/** What a prompt points at by name: the web, a file behind an "@", a tool of an MCP server. */

/** Words behind an "@" that ask for a kind of context; any other names a file or folder. */
const RESERVED_MENTIONS: readonly string[] = [
  'web',
  'codebase',
  'selection',
  'git',
  'docs',
  'problems',
  'folder',
  'symbol',
  'memories',
  'memory',
];

/** Whether the prompt asks for the web by "@web"; "mail@web" and "@website" do not. */
const promptHasWebMention = (prompt: string): boolean => /(?<![^\s([{'"])@web(?!\w)/i.test(prompt);

const MAY_BE_ON_THE_WEB =
  /\b(?:latest|newest|current)\b.{0,40}\b(?:version|released?|changelog)\b|\b(?:package|dependency|npm)\b.{0,40}\b(?:wrong|outdated|missing|conflicts?|err(?:or)?)\b/i;

/** Tells the platform that a search may help; whether there is one, the person says. */
export const promptWantsWebSearch = (prompt: string): boolean =>
  promptHasWebMention(prompt) || MAY_BE_ON_THE_WEB.test(prompt);

/** Whether the word behind an "@" asks for a kind of context instead of naming a file or folder. */
export function isReservedAtMentionToken(token: string): boolean {
  const word = token.trim().toLowerCase();
  return word.startsWith('symbol:') || RESERVED_MENTIONS.includes(word.replace(/(?<!\/)\/+$/, ''));
}

/** Whether some "@" of the prompt names a file or folder. */
export const promptHasFileAtMention = (prompt: string): boolean =>
  Array.from(prompt.matchAll(/@([\w./\\-]+)/g)).some(([, token]) => !isReservedAtMentionToken(token!));

/** Whether the prompt asks to call a tool of the demo server. Who only speaks of MCP asks the agent. */
export const asksForDemoTool = (prompt: string): boolean =>
  /\b(?:(?:call|use|run|invoke)\s+qav_demo_\w|call_mcp_tool\b)/i.test(prompt);
