/**
 * The tokens that stand in the prose of a reply, and the raw JSON that a model may send in its place: writing
 * the tokens, finding a plan, and getting back the words that the JSON carries.
 */

import { isJsonObject, type JsonObject, parseJson } from '../../json.ts';
import { type AgentJsonPlan, isAiFileMutationAction } from './actions.ts';

export type FileActionKind = 'CREATE' | 'MODIFY' | 'DELETE';

/**
 * A file that the reply changes: "[[FILE_ACTION: MODIFY | src/a.py | +3 -1]]". Captures the kind (in any letter
 * case), the path, and the lines added and removed. Global: use it with `matchAll` and `replace`.
 */
export const FILE_ACTION_RE =
  /\[\[FILE_ACTION:\s*(CREATE|MODIFY|DELETE)\s*\|\s*([^|\s](?:[^|]*[^|\s])?)\s*\|\s*\+(\d+)\s*-(\d+)\s*\]\]/gi;

/** What a quick look for a file action goes by. */
export const FILE_ACTION_MARKER = '[[FILE_ACTION:';

// ── Writing file actions ────────────────────────────────────────────────────────────────────────────────────

export function fileActionToken(kind: FileActionKind, path: string, added: number, removed: number): string {
  const count = (lines: number) => Math.max(0, lines || 0);
  return `${FILE_ACTION_MARKER} ${kind} | ${path.trim()} | +${count(added)} -${count(removed)}]]`;
}

/** One token for each file that the plan names; what becomes of it is not known yet. */
export function fileActionsFromPlan(plan: AgentJsonPlan | null): string[] {
  const tokens = (kind: FileActionKind, paths: unknown) =>
    (Array.isArray(paths) ? paths : [])
      .map((path) => String(path ?? '').trim())
      .filter(Boolean)
      .map((path) => fileActionToken(kind, path, 0, 0));
  return [...tokens('CREATE', plan?.files_to_create), ...tokens('MODIFY', plan?.files_to_modify)];
}

// ── Raw JSON in place of prose ──────────────────────────────────────────────────────────────────────────────

const OPENING_FENCE = /^```(?:json)?\s*/i;
const FENCED_BLOCK = /```(?:json)?([\s\S]*?)```/gi;

/** Whether the text shows the JSON of a reply, perhaps cut off, where prose should stand. */
export function looksLikeProtocolDump(text: string): boolean {
  if (!text.includes('{') || !PROTOCOL_KEYS.some((keys) => keys.every((key) => key.test(text)))) return false;
  const object = parseObject(firstBalancedObject(text) ?? '');
  return !object || isPlan(object) || isActionWrapper(object);
}

const PROTOCOL_KEYS = [
  [/"actions"\s*:\s*\[/],
  [/"files_to_create"\s*:/, /"files_to_modify"\s*:/],
  [/"type"\s*:\s*"chat"/, /"actions"\s*:/],
];

/** Tells our own JSON from code that the reply shows and that happens to have "actions" too. */
const isActionWrapper = ({ actions }: JsonObject): boolean =>
  Array.isArray(actions) && (!actions.length || actions.some((action) => isActionType(action?.type)));

const isActionType = (type: unknown): boolean =>
  typeof type === 'string' && (type === 'chat' || type === 'show_diff' || isAiFileMutationAction({ type }));

const PLAN_KEY = /"(?:files_to_create|files_to_modify|env_updates)"\s*:/;

/** Whether a text that stands by itself, or in a fence, is protocol JSON: a dump, or a plan with one list alone. */
const isProtocol = (text: string): boolean => {
  if (looksLikeProtocolDump(text)) return true;
  if (!PLAN_KEY.test(text)) return false;
  const json = withoutFence(text.trim());
  return json.startsWith('{') && isPlan(parseObject(firstBalancedObject(json) ?? ''));
};

/** How deep JSON may stand in the text of other JSON. */
const MAX_NESTING = 4;

/** The words that a reply carries: prose as it is, and of JSON only its chat texts, which may be none. */
export function humanizeProtocolChatText(text: string, nesting = 0): string {
  if (nesting > MAX_NESTING) return '';
  const inner = (part: unknown) => humanizeProtocolChatText(String(part ?? ''), nesting + 1);

  const trimmed = text.trim();
  const isFenced = trimmed.startsWith('```') && isProtocol(trimmed);
  const shown = isFenced
    ? withoutFence(trimmed)
    : trimmed
        .replace(FENCED_BLOCK, (block, content) => (isProtocol(content) ? inner(content) : block))
        .trim();

  const isDump = looksLikeProtocolDump(shown);
  if (!isDump && !shown.startsWith('{')) return shown;

  const json = firstBalancedObject(shown);
  const object = parseObject(json ?? shown);
  if (isDump && Array.isArray(object?.actions)) {
    const texts = chatTextsOf(object.actions).map(inner).filter(Boolean);
    if (texts.length) return texts.join('\n\n');
  }
  if (json && isPlan(object)) {
    const after = shown.slice(shown.indexOf(json) + json.length);
    return inner(isFenced ? after.replace(/^\s*```/, '') : after);
  }
  if (!isDump) return shown;
  return object ? '' : inner(firstChatTextIn(shown));
}

function withoutFence(text: string): string {
  const opened = text.replace(OPENING_FENCE, '');
  return (opened.endsWith('```') ? opened.slice(0, -3) : opened).trim();
}

/** The text from the first "{" to the "}" that closes it; null when none does. */
function firstBalancedObject(text: string): string | null {
  const start = text.indexOf('{');
  if (start < 0) return null;
  let depth = 0;
  let inString = false;
  for (let at = start; at < text.length; at++) {
    const char = text[at];
    if (inString) {
      if (char === '\\') at++;
      else if (char === '"') inString = false;
    } else if (char === '"') inString = true;
    else if (char === '{') depth++;
    else if (char === '}' && --depth === 0) return text.slice(start, at + 1);
  }
  return null;
}

/** The first chat text of JSON that cannot be parsed as a whole. */
function firstChatTextIn(brokenJson: string): string {
  const found = /"type"\s*:\s*"chat"\s*,\s*"text"\s*:\s*("[^"\\]*(?:\\[\s\S][^"\\]*)*")/.exec(brokenJson);
  const text = found && parseJson(found[1]!);
  return typeof text === 'string' ? text : '';
}

/** The plan that the text consists of, holds, or carries in one of its chat texts. */
export function extractJsonPlan(text: string): AgentJsonPlan | null {
  const trimmed = text.trim();
  const content = /^```[\s\S]*```$/.test(trimmed) ? withoutFence(trimmed) : trimmed;
  const object = parseObject(content.slice(content.indexOf('{'), content.lastIndexOf('}') + 1));
  return isPlan(object) ? object : extractJsonPlanFromActions(object?.actions);
}

/** The first plan that a chat text among the actions holds. */
function extractJsonPlanFromActions(actions: unknown): AgentJsonPlan | null {
  for (const text of chatTextsOf(actions)) {
    const plan = extractJsonPlan(String(text ?? ''));
    if (plan) return plan;
  }
  return null;
}

function parseObject(text: string): JsonObject | null {
  const value = parseJson(text);
  return isJsonObject(value) ? value : null;
}

const isPlan = (object: JsonObject | null): object is AgentJsonPlan =>
  [object?.files_to_create, object?.files_to_modify, object?.env_updates].some(Array.isArray);

const chatTextsOf = (actions: unknown): unknown[] =>
  (Array.isArray(actions) ? actions : []).filter((action) => action?.type === 'chat').map(({ text }) => text);

// ── Tokens that are no longer written ───────────────────────────────────────────────────────────────────────

const GROUP = /\[\[group:([^|[\]]+)\|([\s\S]*?)\]\]/g;
const STEP = /\[\[step:\d+\|([^|]+)\|([\s\S]*?)\]\]/g;

/** The text with groups of files as file actions, and steps as their bare text. */
export function migrateLegacyMarkup(text: string): string {
  const withoutGroups = replaceTokens(text, GROUP, (label, entries) => {
    const kind = /create/i.test(label) ? 'CREATE' : 'MODIFY';
    const paths = entries.split('||').filter((entry) => entry.trim());
    return paths.map((path) => fileActionToken(kind, path, 0, 0)).join('\n');
  });
  // Twice, because a step may stand in another.
  const withoutSteps = (part: string) => replaceTokens(part, STEP, (_title, body) => body.trim());
  return withoutSteps(withoutSteps(withoutGroups)).trim();
}

/** Looks for tokens up to the last "]]" only: beyond it, each would be searched for its end in vain. */
function replaceTokens(text: string, token: RegExp, write: (head: string, body: string) => string): string {
  const end = text.lastIndexOf(']]') + 2;
  return text.slice(0, end).replace(token, (_, head, body) => write(head, body)) + text.slice(end);
}
