/** The agent's last words. */
import { type FileActionRecord, isAiFileMutationAction, readActions } from '../changes/actions.ts';
import { onlySaid } from '../changes/decide.ts';
import { actionsInReply, humanizeProtocolChatText } from '../changes/reply-markup.ts';
import { filesNamedIn } from '../prompt/wish.ts';
import type { AgentFinalEvent } from './protocol.ts';

/** What the page says where the agent has said nothing at all. */
export const NO_WORDS = 'The agent sent no words.';

/** All that its last event says, else what it had said before; empty when it has no words. */
export function wordsOf({ response_text, actions }: AgentFinalEvent, before: string): string {
  const [reply = '', aside = ''] = [response_text, chatTextOf(actions)].map((text) =>
    humanizeProtocolChatText(text).trim(),
  );
  if (aside && !reply.includes(aside)) return aside.includes(reply) ? aside : `${reply}\n\n${aside}`;
  // A plan in place of words is shown as what it is.
  return reply || before.trim() || response_text.trim();
}

/** The changes that an answer brings, else those that stand in its words as they would travel. */
export function changesOf({
  response_text,
  actions,
}: Pick<AgentFinalEvent, 'response_text' | 'actions'>): FileActionRecord[] {
  const sent = actions.filter(isAiFileMutationAction);
  if (sent.length) return sent;
  const said = [response_text, chatTextOf(actions)].map((text) =>
    readActions(actionsInReply(text)).filter(isAiFileMutationAction),
  );
  return (said.find((found) => found.length) ?? []).map(onlySaid);
}

const chatTextOf = (actions: readonly FileActionRecord[]): string =>
  actions.flatMap(({ type, text = '' }) => (type === 'chat' && text.trim() ? text.trim() : [])).join('\n\n');

/** Whether it shows code or names a file: then it may speak of changes that have not come. */
export const showsWork = (reply: string): boolean => reply.includes('```') || filesNamedIn(reply).length > 0;
