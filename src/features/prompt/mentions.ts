/** What a prompt points at by name: the web, a file behind an "@", a tool of an MCP server. */

import { UNPARTED } from '../../text.ts';

/** What ends the word behind an "@", unless a path that is known goes on with it. */
const ENDS_WORD = `[\\s)\\]}'"\`]|(?<=\\w)[${UNPARTED}]`;
const ODD = new RegExp(ENDS_WORD, 'u');
export const isOddPath = (path: string): boolean => ODD.test(path);

/** An "@" stands behind a blank or a bracket, or in a sentence that has no blanks. */
const MENTION = new RegExp(`(?<![^\\s([{'"${UNPARTED}])@((?:(?!${ENDS_WORD}).)*)`, 'gu');

/**
 * The words behind each "@", with the place of the "@". Of an address like "ann@example.org" it is none. `oddPaths` are the
 * known ones in question, the longest first.
 */
export const mentionsIn = (
  prompt: string,
  oddPaths: readonly string[] = [],
): { readonly start: number; readonly token: string }[] =>
  Array.from(prompt.matchAll(MENTION), ({ index, 1: word = '' }) => ({
    start: index,
    token: oddPaths.find((path) => prompt.startsWith(path, index + 1)) ?? word,
  })).filter(({ token }) => token);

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

/** Whether the prompt asks for the web by "@web", also before a comma; "@website" does not. */
const promptHasWebMention = (prompt: string): boolean =>
  mentionsIn(prompt).some(({ token }) => /^web(?!\w)/i.test(token));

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

/** The files and folders that are mentioned, without what may stand right behind one: a comma, or a line's number. */
export const pathsMentionedIn = (prompt: string): string[] =>
  mentionsIn(prompt)
    .flatMap(({ token }) => /^[\w./\\-]+/.exec(token) ?? [])
    .filter((path) => !isReservedAtMentionToken(path));

/** Whether the prompt asks to call a tool of the demo server. Who only speaks of MCP asks the agent. */
export const asksForDemoTool = (prompt: string): boolean =>
  /\b(?:(?:call|use|run|invoke)\s+qav_demo_\w|call_mcp_tool\b)/i.test(prompt);
