/**
 * What is shown of a reply: the model's own words or, where it sent none, plain facts about the files that
 * changed. Nothing here makes up what the agent did.
 */

import type { AgentJsonPlan, FileActionRecord } from '../changes/actions.ts';
import { mutationTarget } from '../changes/allowed-actions.ts';
import {
  extractJsonPlan,
  FILE_ACTION_MARKER,
  fileActionsFromMutationList,
  fileActionsFromPlan,
  humanizeProtocolChatText,
  looksLikeProtocolDump,
  migrateLegacyMarkup,
} from '../changes/reply-markup.ts';
import { isQuestionOnlyPrompt, isSimpleConversationalPrompt } from '../prompt/kinds.ts';
import {
  extractOnlyMutationTargetPaths,
  getExplicitMutationTargetsFromPrompt,
  promptExplicitlyMutatesEnv,
} from '../prompt/named-files.ts';
import { isSensitiveEnvPath } from '../prompt/paths.ts';
import { oneOf, phrase, withinSentence } from '../prompt/phrases.ts';

export interface ReplyToDisplay {
  promptText: string;
  /** The reply as the model sent it. */
  rawText: string;
  actions: readonly FileActionRecord[];
  hasAttachedImages: boolean;
}

/** The text that stands in the chat for a reply of the agent. */
export function buildReplyDisplay(reply: ReplyToDisplay): string {
  const { promptText, rawText, actions, hasAttachedImages } = reply;
  const text = migrateLegacyMarkup(humanizeProtocolChatText(rawText));
  const prose = text.startsWith('{') ? '' : text;
  if (text.includes(FILE_ACTION_MARKER) && !text.includes('[[step:')) return text;
  if (hasAttachedImages) return prose;

  const changes = fileActionsFromMutationList(actions);
  // A "yes" is small talk too, and files may have changed on it.
  if (!changes.length && isSimpleConversationalPrompt(promptText)) return pickGreetingReply(promptText, text);
  if (hasThought(text)) return text;

  const tokens = changes.length ? changes : fileActionsFromPlan(extractJsonPlan(text));
  const said = prose && !looksLikeProtocolDump(prose) ? prose : buildFactualActionsFallback(actions);
  const parts = tokens.length && !said.includes(FILE_ACTION_MARKER) ? [said, '', ...tokens] : [said];
  return joined(parts, '\n');
}

const joined = (parts: string[], separator: string): string =>
  parts
    .join(separator)
    .replace(/\n{3,}/g, '\n\n')
    .trim();

function hasThought(text: string): boolean {
  const lower = text.toLowerCase();
  const opened = lower.indexOf('<thought>');
  return opened >= 0 && lower.includes('</thought>', opened);
}

/** What is shown for a plan in place of its JSON; empty when it names no file. */
export function formatActionPayloadFromPlan(
  plan: AgentJsonPlan | null,
  actions: readonly FileActionRecord[],
): string {
  const tokens = fileActionsFromPlan(plan);
  if (!tokens.length) return '';
  const proposed =
    tokens.length === 1 ? '1 file change proposed.' : `${tokens.length} file changes proposed.`;
  return joined([buildFactualActionsFallback(actions) || proposed, ...tokens], '\n\n');
}

// ── Small talk ──────────────────────────────────────────────────────────────────────────────────────────────

const CANNED_INTRODUCTIONS = [
  "i'm qav agent",
  'i am qav agent',
  'tell me what you want to build, fix, or explore in this project',
];

/** Whether the model only introduced itself, as it does when it has nothing to say. */
export function isCannedQavAgentGreeting(text: string): boolean {
  const said = text.toLowerCase().replace(/\s+/g, ' ');
  return CANNED_INTRODUCTIONS.some((introduction) => said.includes(introduction));
}

const GREETINGS: readonly [prompt: RegExp, reply: string][] = [
  [phrase(oneOf('good morning, gm')), 'Good morning — what should we work on?'],
  [phrase(oneOf('good afternoon')), 'Good afternoon — what should we work on?'],
  [phrase(oneOf('good evening')), 'Good evening — what should we work on?'],
  [phrase(oneOf('thanks, thx, thank you')), 'Anytime — what next?'],
];

/** The model's answer to small talk, or one of ours when it is of no use; never empty. */
export function pickGreetingReply(prompt: string, modelText = ''): string {
  const text = modelText.trim();
  const isUsable =
    text &&
    !text.startsWith('{') &&
    !text.includes(FILE_ACTION_MARKER) &&
    !extractJsonPlan(text) &&
    !isCannedQavAgentGreeting(text);
  if (isUsable) return text;
  return GREETINGS.find(([greeting]) => greeting.test(prompt))?.[1] ?? 'Hey — what are we working on?';
}

/** The text for a turn that only chats: from the reply, else from the chat actions it came with. */
export function resolveSimpleChatResponseText(
  prompt: string,
  actionsText: string,
  replyText: string,
): string {
  const isAnswer = (text: string) =>
    text && !/^(?:\{|prepared proposed changes)/i.test(text) && !isCannedQavAgentGreeting(text);
  const answer = [replyText.trim(), actionsText.trim()].find(isAnswer);
  if (answer) return answer;
  return isQuestionOnlyPrompt(prompt)
    ? 'I could not answer from the current project rules. Try asking again.'
    : pickGreetingReply(prompt);
}

// ── Facts ───────────────────────────────────────────────────────────────────────────────────────────────────

const DEEDS = ['Created', 'Updated', 'Deleted'] as const;

/** What the actions do to files, in a sentence for each kind of deed; empty when they do nothing. */
export const buildFactualActionsFallback = (actions: readonly FileActionRecord[]): string =>
  DEEDS.flatMap((deed) => {
    const paths = distinct(actions.filter((action) => deedOf(action) === deed).map(mutationTarget));
    if (!paths.length) return [];
    return `${deed} ${paths.length > 1 ? `${paths.length} files: ` : ''}${firstOf(paths, 5)}.`;
  }).join(' ');

function deedOf(action: FileActionRecord): (typeof DEEDS)[number] | null {
  const { type, meta } = action;
  const existed = [action.file_existed, action.fileExisted, meta?.file_existed, meta?.fileExisted];
  switch (type) {
    case 'create_file':
    case 'write_full_file':
      return existed.includes(true) ? 'Updated' : 'Created';
    case 'apply_edit':
      return 'Updated';
    case 'delete_file':
      return 'Deleted';
    default:
      return null;
  }
}

/** The paths without empty ones and without those that differ from an earlier one by letter case only. */
function distinct(paths: string[]): string[] {
  const seen = new Set(['']);
  return paths.filter((path) => !seen.has(path.toLowerCase()) && seen.add(path.toLowerCase()));
}

const firstOf = (paths: string[], most: number): string =>
  paths.slice(0, most).join(', ') + (paths.length > most ? '…' : '');

/** The notice that the prompt asked for changes and none was made. */
export function buildNoFileAppliedHonestMessage(prompt = ''): string {
  const only = extractOnlyMutationTargetPaths(prompt);
  if (promptExplicitlyMutatesEnv(prompt) || (only?.length === 1 && isSensitiveEnvPath(only[0]!))) {
    return 'The .env change did not apply (apply_edit could not match the line, or the value is protected). Edit `.env` manually: set `FLASK_SECRET_KEY=` to any random string, then press **Ctrl+S** to save.';
  }
  const paths = getExplicitMutationTargetsFromPrompt(prompt);
  const hint = paths.length ? ` (${firstOf(paths, 3)})` : '';
  return `No file changes were applied to your workspace${hint}. The model returned text only — retry with a single-file prompt, or use **Review & Apply** if a diff appears below.`;
}

const QUOTE = '["\'`]?';
const FILE_CLAIMS = [
  // "created `app.py`." at the end of a line, "created app.py with …"
  phrase('\\bcreated\\s+', QUOTE, '[\\w./-]+(?![\\w./-])', QUOTE, '(?:\\s+with\\b|[.!? \\t]*(?:[\\r\\n]|$))'),
  phrase('\\bwritten\\s+', QUOTE, '[\\w./-]+\\.[a-z\\d]{1,8}\\b'),
  phrase('\\bcreated\\b', withinSentence(240), '\\.\\w{1,8}\\b'),
  phrase(
    '\\bcreated\\b',
    withinSentence(240),
    '(?<![\\w./-])[\\w./-]+\\.(?:py|js|ts|md|txt|json|sql|html|css)\\b',
  ),
  phrase('\\bcreating\\b', withinSentence(160), '\\.\\w{1,8}\\b'),
  phrase('\\bupdated\\b', withinSentence(96), '\\.(?:env|sql|py|js|html|css|md|txt|json)\\b'),
  phrase('\\bupdated\\b', withinSentence(64), '\\b[a-z]\\w{2}'),
  phrase('\\bapplied\\s+\\d+\\s+file\\s+change'),
  phrase(oneOf('from the generated code')),
];

/** Whether the text says that a file was created, written, updated or applied. */
export const textClaimsFileWasCreated = (text: string): boolean =>
  FILE_CLAIMS.some((claim) => claim.test(text));
