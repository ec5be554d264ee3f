/**
 * What the chat says when a turn ends. The agent's own words come first; where it has none, or where they claim
 * what did not happen, the reply tells what the run really did.
 */

import type { FileActionRecord, FileNote } from '../changes/actions.ts';
import { formatAppliedFilesSummary } from '../changes/mutation-talk.ts';
import { humanizeProtocolChatText, looksLikeProtocolDump } from '../changes/reply-markup.ts';
import { buildVagueBuildClarificationChatAction } from '../changes/stubs.ts';
import {
  buildFactualActionsFallback,
  buildNoFileAppliedHonestMessage,
  resolveSimpleChatResponseText,
  textClaimsFileWasCreated,
} from '../chat/reply-display.ts';
import type { StatusLogEntry } from '../chat/status-log.ts';
import { type ChatContext, isAgentTaskPrompt, isVagueGreenfieldBuildPrompt } from '../prompt/kinds.ts';
import { extractExplicitFilePathsFromText, extractOnlyMutationTargetPaths } from '../prompt/named-files.ts';
import { isShellTool } from '../prompt/status-row.ts';
import type { AgentFinalEvent } from './protocol.ts';

/**
 * What a turn's reply is expected to be: what a picture shows, small talk, an explanation or a command's outcome,
 * or word of changed files.
 */
export type ReplyKind = 'image' | 'chat' | 'words' | 'work';

export interface AnsweredPrompt {
  readonly prompt: string;
  readonly chat: ChatContext;
  readonly kind: ReplyKind;
  readonly isAskMode: boolean;
}

const REVIEW_BELOW = 'Review the proposed changes below, then click **Review & Apply** when ready.';

const IMAGE_PLACEHOLDER = /^(?:prepared proposed changes|i could not generate an image description)/i;
const NO_DESCRIPTION =
  'I could not extract a clear description from this run. Please try again — keep the image under 2 MB (PNG, JPEG, GIF, or WebP) and ask a direct question like “What UI elements are in this screenshot?”';

/** The agent's own words in its last event; empty when it has none. `shown` is the reply as far as it had come. */
export function baseReplyOf(event: AgentFinalEvent, shown: string, turn: AnsweredPrompt): string {
  const { prompt, kind, isAskMode } = turn;
  const said = chatTextOf(event.actions);
  const isPlaceholder = (text: string) => !text || IMAGE_PLACEHOLDER.test(text);

  let base =
    (kind === 'image' && said) || humanizeProtocolChatText(event.response_text) || said || shown.trim();
  if (kind === 'image' && isPlaceholder(base)) base = said || NO_DESCRIPTION;
  if (kind === 'chat' && isPlaceholder(base)) return resolveSimpleChatResponseText(prompt, said, base);
  if (base) return base;
  if (isAskMode) return "I can explain and suggest code in Ask mode, but I can't modify your files.";
  return isVagueGreenfieldBuildPrompt(prompt) ? (buildVagueBuildClarificationChatAction().text ?? '') : '';
}

function chatTextOf(actions: readonly FileActionRecord[]): string {
  const isWords = (text: string) => text && !text.startsWith('{');
  return actions
    .filter(({ type }) => type === 'chat')
    .map(({ text = '' }) => text.trim())
    .filter(isWords)
    .map((text) => humanizeProtocolChatText(text).trim())
    .filter(isWords)
    .join('\n\n');
}

const PLACEHOLDER =
  /^(?:\{|prepared proposed changes|applying the proposed files|review the proposed changes below|applying your file changes|i looked through the project context but have no file changes|i explored the workspace but did not get file edits)/i;

/** Whether a reply says more than that there will be one. */
export const isMeaningfulAssistantResponse = (reply: string): boolean => {
  const text = reply.trim();
  return text.length >= 2 && !PLACEHOLDER.test(text) && !looksLikeProtocolDump(text);
};

/** What to show while the changes are on their way to the disk: no claim before they are there. */
export function interimReply(base: string, { prompt, chat, kind }: AnsweredPrompt): string {
  if (kind !== 'work' || !isAgentTaskPrompt(prompt, chat)) return base;
  if (!base) return 'Applying your file changes…';
  if (!textClaimsFileWasCreated(base)) return base;
  const paths = extractOnlyMutationTargetPaths(prompt) ?? extractExplicitFilePathsFromText(prompt);
  return `Applying changes to **${paths.slice(0, 2).join(', ') || 'your workspace'}**…`;
}

/** What became of the changes of a turn. */
export interface ChangeOutcome {
  /** Absolute paths of all that the run changed. */
  readonly changedPaths: readonly string[];
  /** Changes wait for the person's review. */
  readonly isOffered: boolean;
  /** Changes that could not be made, and why. */
  readonly problems: readonly FileNote[];
  /** Files that the prompt named as the turn's result and that are not there. */
  readonly missing: readonly string[];
}

export const NO_CHANGES: ChangeOutcome = { changedPaths: [], isOffered: false, problems: [], missing: [] };

export interface FinishedWork extends AnsweredPrompt {
  readonly actions: readonly FileActionRecord[];
  readonly log: readonly StatusLogEntry[];
}

/** The last word of a turn; never empty. */
export function finalReplyOf(base: string, outcome: ChangeOutcome, turn: FinishedWork): string {
  const { changedPaths, isOffered, problems, missing } = outcome;
  if (turn.kind !== 'work') return base || evidenceOf(turn.log) || NO_REPLY;
  if (problems.length || (missing.length && changedPaths.length)) return factsOf(outcome);
  if (changedPaths.length) {
    if (isMeaningfulAssistantResponse(base)) return base;
    return buildFactualActionsFallback(turn.actions) || `${formatAppliedFilesSummary(changedPaths)}.`;
  }
  const claimsFiles = textClaimsFileWasCreated(base);
  if (isOffered) {
    return !claimsFiles && isMeaningfulAssistantResponse(base) ? `${base}\n\n${REVIEW_BELOW}` : REVIEW_BELOW;
  }
  if (claimsFiles || missing.length) return buildNoFileAppliedHonestMessage(turn.prompt);
  if (isMeaningfulAssistantResponse(base)) return base;
  return (
    evidenceOf(turn.log) ||
    (isAgentTaskPrompt(turn.prompt, turn.chat) && buildNoFileAppliedHonestMessage(turn.prompt)) ||
    base ||
    NO_REPLY
  );
}

/** In place of words that were written before anything went wrong. */
function factsOf({ changedPaths, problems, missing }: ChangeOutcome): string {
  const reasons = [...new Set(problems.map(({ message }) => message))];
  const among = (reason: string) => problems.filter(({ message }) => message === reason);
  return [
    `${formatAppliedFilesSummary(changedPaths) || 'No file changes were applied to your workspace'}.`,
    ...reasons.map((reason) =>
      [named(among(reason).map(({ path }) => path)), reason].filter(Boolean).join(': '),
    ),
    ...missing.map((path) => `\`${path}\` is not there.`),
  ].join('\n\n');
}

const MOST_NAMED = 5;

function named(paths: readonly string[]): string {
  const known = [...new Set(paths.filter(Boolean))];
  const names = known.slice(0, MOST_NAMED).map((path) => `\`${path}\``);
  const more = known.length - names.length;
  return names.join(', ') + (more > 0 ? ` and ${more} more` : '');
}

export const NO_REPLY = 'No response text was returned. Please try again.';

/** What a run without edits has looked at; empty when it did something else, or nothing. */
function evidenceOf(log: readonly StatusLogEntry[]): string {
  const count = (kind: string) => log.filter((row) => row.status === 'success' && row.kind === kind).length;
  const reads = count('read');
  const searches = count('grep');
  if (count('edit') || log.some(isShellTool) || !(reads || searches)) return '';
  const parts = [
    reads && `read ${reads} file${reads === 1 ? '' : 's'}`,
    searches && `${searches} search${searches === 1 ? '' : 'es'}`,
  ];
  return `This run ${parts.filter(Boolean).join(', ')}; no file edits were returned.`;
}
