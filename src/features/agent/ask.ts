/** Single questions to a model: one request, one answer, no stream and no tools. */
import type { Answer } from '../../bridge/channel.ts';
import { isJsonObject, type JsonObject, textOf, wordsOf } from '../../json.ts';
import { isTimeoutLikeError, packIdeAiFailureResponse, toAiFailure } from '../platform/failures.ts';
import { agentChannels } from './channels.ts';
import {
  type AgentRequest,
  type ChatAnswer,
  FAST_MODEL,
  FAST_MODEL_NOTICE,
  type PromptRequest,
} from './protocol.ts';
import {
  agentBody,
  aiAgentEligibleForFlashTimeoutFallback,
  PROMPT_FAILED,
  type PromptServices,
} from './streams.ts';

const CHAT_FAILED = 'Quorvia could not complete this chat request.';

/**
 * Anything but a JSON object becomes an empty one, so the readers below need no check of their
 * own. For `askPrompt` that ends in "AI returned no content"; `readChatReply` still answers `ok:
 * true`, with empty text.
 */
const readReply = (reply: unknown): JsonObject => (isJsonObject(reply) ? reply : {});

/** The first of the fields that says something, trimmed. */
const firstText = (reply: JsonObject, ...fields: string[]): string =>
  fields.map((field) => wordsOf(reply[field])).find(Boolean) ?? '';

// ---- a question with context and history

export async function askChat(
  request: AgentRequest,
  services: PromptServices,
  signal: AbortSignal,
): Promise<Answer<ChatAnswer>> {
  const { endpoints, postJson, onFailure } = services;
  const body = agentBody(request);
  if (!body.message) return { ok: false, message: 'Message is required' };
  const { name } = agentChannels.aiChat;
  // `agent` stands after the spread so that it replaces the one in `body`; the second attempt thus
  // sends the same question and differs only in its model.
  const ask = async (agent: string, notice: string | null) =>
    readChatReply(readReply(await postJson(endpoints.chat, { ...body, agent }, signal)), notice);
  const fail = (error: Error, scope: string) => {
    onFailure(error, scope);
    return toAiFailure(error, CHAT_FAILED);
  };
  // Only a thrown error gets here. A reply with `success: false` has already become a failure
  // answer in `readChatReply`, so it is neither retried nor passed to `onFailure`.
  return ask(body.agent, null).catch((error: Error) => {
    const mayRetry = isTimeoutLikeError(error.message) && aiAgentEligibleForFlashTimeoutFallback(body.agent);
    if (!mayRetry) return fail(error, name);
    // One more attempt, under the same abort signal. The first timeout goes unreported; if this
    // attempt fails too, its error is reported under its own scope, which tells the two cases
    // apart.
    return ask(FAST_MODEL, FAST_MODEL_NOTICE).catch((again: Error) => fail(again, `${name}.flash_retry`));
  });
}

function readChatReply(reply: JsonObject, notice: string | null): Answer<ChatAnswer> {
  if (reply.success === false) return packIdeAiFailureResponse(reply, CHAT_FAILED);
  const actions = Array.isArray(reply.actions) ? reply.actions : [];
  // Chat actions come before the reply's own fields: two that say "A" and "B" give "A", a blank
  // line, "B", and `reply.message` is read only if none says anything. `actions` itself is handed
  // on unfiltered.
  const said = actions
    .filter((action) => isJsonObject(action) && textOf(action.type).toLowerCase() === 'chat')
    .map((action) => firstText(action, 'message', 'content', 'text', 'body'))
    .filter(Boolean);
  return {
    ok: true,
    actions,
    text: said.join('\n\n') || firstText(reply, 'reply', 'message', 'text', 'code', 'code_block'),
    agent_mode: textOf(reply.agent_mode) || null,
    latency_notice: firstText(reply, 'latency_notice') || notice,
  };
}

// ---- a bare prompt

/** Where the reply stands, by what was asked for. */
const CODE = ['code', 'code_block', 'message'];
/**
 * Order decides, since `firstText` stops at the first field with words: a reply with both `code`
 * and `message` yields the message here, but the code under `CODE`.
 */
const MESSAGE = ['message', 'code', 'code_block'];

/** The modes under which a kind of prompt is also known; the first is the platform's name for it. */
const INLINE_EDIT = ['inline_edit', 'inline', 'snippet', 'selection_edit'];
const COMMIT_MESSAGE = ['commit_message', 'git_commit'];

/**
 * A flag or a known mode is enough, and both are sent on in one form: mode " Git_Commit " gives
 * `commit_message` with its flag. The commit test comes first, so it wins when both flags are set.
 */
export function readPromptKind({ mode: asked, inline_edit, commit_message }: PromptRequest) {
  const mode = asked?.trim().toLowerCase() ?? '';
  if (commit_message || COMMIT_MESSAGE.includes(mode)) {
    return { body: { mode: 'commit_message', commit_message: true }, fields: MESSAGE };
  }
  if (inline_edit || INLINE_EDIT.includes(mode)) {
    return { body: { mode: 'inline_edit', inline_edit: true }, fields: CODE };
  }
  // An unknown mode goes on trimmed and in lower case; a blank one is left out of the body.
  return { body: mode ? { mode } : {}, fields: CODE };
}

/**
 * Makes a single attempt, unlike `askChat`. A blank prompt is turned down before anything is sent,
 * and an empty reply counts as a failure.
 */
export async function askPrompt(
  request: PromptRequest,
  services: PromptServices,
  signal: AbortSignal,
): Promise<Answer<{ text: string }>> {
  const { endpoints, postJson, onFailure } = services;
  const prompt = request.prompt?.trim();
  if (!prompt) return { ok: false, message: 'Prompt is required' };
  const { body, fields } = readPromptKind(request);
  try {
    const reply = readReply(await postJson(endpoints.generate, { prompt, ...body }, signal));
    if (reply.success === false) return packIdeAiFailureResponse(reply, PROMPT_FAILED);
    const text = firstText(reply, ...fields);
    return text ? { ok: true, text, message: '' } : { ok: false, text, message: 'AI returned no content' };
  } catch (error) {
    onFailure(error as Error, agentChannels.aiPrompt.name);
    return toAiFailure(error, PROMPT_FAILED);
  }
}
