/**
 * The tokens that stand in the prose of a reply, and the raw JSON that a model may send in its place: writing
 * the tokens, finding a plan, and getting back the words that the JSON carries.
 */
import { type JsonObject, parseJson, parseObject } from '../../json.ts';
import { ACTION_TYPES, type AgentJsonPlan, isActionType } from './actions.ts';
import { fencedBlocks } from './fenced.ts';

export type FileActionKind = 'CREATE' | 'MODIFY' | 'DELETE';

/**
 * A file that the reply changes: "[[FILE_ACTION: MODIFY | src/a.py | +3 -1]]". Captures the kind (in any letter
 * case), the path, and the lines added and removed. Global: use it with `matchAll` and `replace`.
 */
export const FILE_ACTION_RE =
  /\[\[FILE_ACTION:\s*(CREATE|MODIFY|DELETE)\s*\|\s*([^|\s](?:[^|\n]*[^|\s])?)\s*\|\s*\+(\d+)\s*-(\d+)\s*\]\]/gi;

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

const OPENING_FENCE = /```(?:json)?\s*$/i;
const CLOSING_FENCE = /^\s*```/;

/** How deep JSON may stand in the text of other JSON. */
const MAX_NESTING = 4;

/** The words that a reply carries: all prose as it is, and of protocol only its chat texts, which may be none. */
export function humanizeProtocolChatText(text: string, nesting = 0): string {
  if (nesting > MAX_NESTING) return '';
  let shown = '';
  let done = 0;
  for (const { start, end, object } of protocolIn(text)) {
    const texts = object
      ? [object.response_text, ...chatTextsOf(actionsOf(object))]
      : textsInCutOff(text.slice(start));
    const words = texts.map((part) => humanizeProtocolChatText(String(part ?? ''), nesting + 1));
    const before = text.slice(done, start).replace(OPENING_FENCE, '');
    const said = words.filter(Boolean).join('\n\n');
    shown += said ? before + said : before.trimEnd();
    done = end + (CLOSING_FENCE.exec(text.slice(end))?.[0].length ?? 0);
  }
  return (shown + text.slice(done)).trim();
}

/** What a reply asks for in protocol that nobody has read on its way. */
export const actionsInReply = (text: string): unknown[] =>
  [...protocolIn(text)].flatMap(({ object }) => [
    ...actionsOf(object),
    ...chatTextsOf(actionsOf(object)).flatMap((part) => actionsInReply(String(part ?? ''))),
  ]);

interface Protocol {
  readonly start: number;
  readonly end: number;
  /** Null where it breaks off. */
  readonly object: JsonObject | null;
}

function* protocolIn(text: string): Generator<Protocol> {
  let end = 0;
  for (let at = text.indexOf('{'); at >= 0; at = text.indexOf('{', end)) {
    // A brace in prose may have no other.
    const begin = firstBalancedObject(text.slice(at)) === null ? text.slice(at).search(PROTOCOL) : 0;
    if (begin < 0) return;
    const start = at + begin;
    const json = firstBalancedObject(text.slice(start));
    const object = parseObject(json ?? '');
    end = json === null ? text.length : start + json.length;
    if (json === null || isProtocol(object)) yield { start, end, object };
  }
}

/** How protocol begins. Code that a reply shows may have "actions" too. */
const PROTOCOL = new RegExp(
  String.raw`\{\s*(?:"\w+"\s*:\s*"[^"]*"\s*,\s*)?"(?:actions"\s*:\s*\[|(?:files_to_create|files_to_modify|env_updates)"|type"\s*:\s*"(?:${ACTION_TYPES})")`,
);

/** Whether the reply ends in the middle of its protocol, or of some code. */
export function breaksOff(reply: string): boolean {
  if (fencedBlocks(reply).some(({ isOpen }) => isOpen)) return true;
  const start = reply.search(PROTOCOL);
  return start >= 0 && firstBalancedObject(reply.slice(start)) === null;
}

const isProtocol = (object: JsonObject | null): boolean => {
  const { actions, type } = object ?? {};
  const isWrapper =
    Array.isArray(actions) && (!actions.length || actions.some((one) => isActionType(one?.type)));
  return isPlan(object) || isWrapper || isActionType(type);
};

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

/** What JSON says that ends too early, the last text as far as it came. */
const textsInCutOff = (json: string): unknown[] =>
  [...json.matchAll(/"(?:response_)?text"\s*:\s*"([^"\\]*(?:\\[\s\S][^"\\]*)*)/g)].map(([, text]) =>
    parseJson(`"${text!.replace(/\\(?:u[\da-f]{0,3})?$/i, '')}"`),
  );

/** The plan that the text consists of, holds, or carries in one of its chat texts. */
export function extractJsonPlan(text: string): AgentJsonPlan | null {
  const object = parseObject(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1));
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

const isPlan = (object: JsonObject | null): object is AgentJsonPlan =>
  [object?.files_to_create, object?.files_to_modify, object?.env_updates].some(Array.isArray);

/** All that a wrapper holds; an action may also stand alone. */
const actionsOf = (object: JsonObject | null): unknown[] =>
  Array.isArray(object?.actions) ? object.actions : object ? [object] : [];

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
