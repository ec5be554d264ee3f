/**
 * From what the model sent to what the chat shows: the words that fit the kind of turn, no claim that the run
 * has not earned, no secret. Files are read out of the reply as it came, never out of this text.
 */
import type { FileActionRecord } from '../changes/actions.ts';
import {
  extractJsonPlan,
  FILE_ACTION_MARKER,
  fileActionsFromPlan,
  humanizeProtocolChatText,
  looksLikeProtocolDump,
  migrateLegacyMarkup,
} from '../changes/reply-markup.ts';
import { isImageAnalysisPrompt } from '../context/task-type.ts';
import {
  type ChatContext,
  isBuildContinuationPrompt,
  isChatOnlyPrompt,
  isSimpleConversationalPrompt,
} from '../prompt/kinds.ts';
import { gateVerificationSuccessClaims } from './claims.ts';
import type { VerificationEvidenceState } from './evidence.ts';
import { buildReplyDisplay, formatActionPayloadFromPlan, pickGreetingReply } from './reply-display.ts';

/** What a reply is measured by: the prompt that it answers, and what the run has done so far. */
export interface ReplyFrame {
  readonly prompt: string;
  readonly hadImages: boolean;
  /** The file changes that the reply proposes. */
  readonly actions: readonly FileActionRecord[];
  readonly evidence: VerificationEvidenceState | null;
  /** What was said before. */
  readonly chat?: ChatContext;
  /** What to say in place of a plan, in a turn that only gives guidance; null in any other. */
  readonly guidance: string | null;
  /** Takes out of the reply what has no place in this turn. */
  readonly tidy?: (reply: string) => string;
}

/** The reply as it is shown, copied and saved with the chat. */
export function shapeReply(raw: string, turn: ReplyFrame): string {
  const fitting = applyConversationalPersona(formatActionPayloadSummary(raw, turn), turn);
  const tidied = turn.tidy ? turn.tidy(fitting) : fitting;
  return maskSecrets(gateVerificationSuccessClaims(tidied, turn.evidence).text);
}

// ---- kinds of turn

/** A turn that only talks. Any other is work, and shows what the agent did. */
export function isNormalAssistantChatTurn({
  prompt,
  hadImages,
  chat,
}: Pick<ReplyFrame, 'prompt' | 'hadImages' | 'chat'>): boolean {
  if (!prompt.trim() || isBuildContinuationPrompt(prompt, chat)) return false;
  return isImageAnalysisPrompt(prompt, hadImages) || isChatOnlyPrompt(prompt, chat);
}

// ---- the steps

/** The words in a reply that may be protocol JSON, a plan or old markup. */
export function formatActionPayloadSummary(raw: string, turn: ReplyFrame): string {
  const { prompt, hadImages, actions, chat, guidance } = turn;
  const text = raw.trim();
  const said = humanizeProtocolChatText(text);
  if (!said) return '';
  const plan = extractJsonPlan(text);

  if (guidance !== null && !hadImages && !said.includes(FILE_ACTION_MARKER) && !said.includes('[[group:')) {
    return plan ? guidance : said;
  }
  if (plan) {
    if (isChatOnlyPrompt(prompt, chat)) {
      return isSimpleConversationalPrompt(prompt, chat) ? pickGreetingReply(prompt, said) : said;
    }
    if (!said.startsWith('{') && said.length >= 8 && !looksLikeProtocolDump(said)) {
      return said.includes(FILE_ACTION_MARKER) ? said : [said, ...fileActionsFromPlan(plan)].join('\n\n');
    }
    const display = formatActionPayloadFromPlan(plan, actions);
    if (display) return display;
  }
  return said.includes('[[group:') || said.includes('[[step:') ? migrateLegacyMarkup(said) : said;
}

const IMAGE_OPENER = /(?<=^|\n[^\S\n]*\n)Looking at your attached image[.…]{1,3}[^\S\n]*/gi;

/** The text in the form that fits the turn: small talk stays small, work names the files it changes. */
export function applyConversationalPersona(text: string, turn: ReplyFrame): string {
  const { prompt, hadImages, actions, chat } = turn;
  const said = text.replace(IMAGE_OPENER, '');
  if (!said.trim()) return '';
  if (isImageAnalysisPrompt(prompt, hadImages)) return said.startsWith('{') ? '' : said;
  if (isChatOnlyPrompt(prompt, chat)) {
    if (isSimpleConversationalPrompt(prompt, chat)) return pickGreetingReply(prompt, said);
    return said.startsWith('{') ? said : said.trim();
  }
  return buildReplyDisplay({
    promptText: prompt,
    rawText: formatActionPayloadSummary(said, turn),
    actions: actions.filter(({ type }) => WRITES.includes(type)),
    hasAttachedImages: hadImages,
  });
}

const WRITES = ['create_file', 'apply_edit', 'write_full_file', 'delete_file'];

/** Begins every access key of the platform. */
const PLATFORM_KEY = 'KUV_KEY_';

const KEYS: readonly RegExp[] = [
  new RegExp(`\\b(${PLATFORM_KEY}[\\w-]{4})[\\w-]{4,}\\b`, 'g'),
  /\b(sk-[A-Za-z0-9]{6})[A-Za-z0-9]{10,}\b/g,
  /\b(AIza[\w-]{6})[\w-]{12,}\b/g,
];

/** The closing quote may still be on its way. */
const ASSIGNED_SECRET =
  /\b((?:api[_-]?key|access[_-]?token|secret|password)\s*[:=]\s*)(["'`]?)[^\s"'`]{6,}\2?/gi;

export function maskSecrets(text: string): string {
  const masked = KEYS.reduce((part, key) => part.replace(key, '$1********'), text);
  return masked.replace(ASSIGNED_SECRET, '$1[MASKED]');
}
