/** The agent's last words, and what stands in their place when it has none. */

import type { FileActionRecord } from '../changes/actions.ts';
import { humanizeProtocolChatText } from '../changes/reply-markup.ts';
import type { AgentFinalEvent } from './protocol.ts';

/** Texts that only announce a reply. */
const PLACEHOLDER = /^(?:\{|prepared proposed changes|i could not generate an image description)/i;

/** The agent's own words in its last event, else what it had said before; empty when it has none. */
export function wordsOf(event: AgentFinalEvent, before: string): string {
  const said = [event.response_text, chatTextOf(event.actions)].map((text) =>
    humanizeProtocolChatText(text).trim(),
  );
  // A plan in place of words is shown as what it is.
  return (
    said.find((text) => text && !PLACEHOLDER.test(text)) ?? (before.trim() || event.response_text.trim())
  );
}

const chatTextOf = (actions: readonly FileActionRecord[]): string =>
  actions.flatMap(({ type, text = '' }) => (type === 'chat' && text.trim() ? text.trim() : [])).join('\n\n');

const NO_REPLY = 'No response text was returned. Please try again.';
const NO_DESCRIPTION =
  'I could not extract a clear description from this run. Please try again — keep the image under 2 MB (PNG, JPEG, GIF, or WebP) and ask a direct question like “What UI elements are in this screenshot?”';

export interface Outcome {
  /** Names of files. */
  readonly changed: readonly string[];
  readonly proposed: readonly string[];
  /** Made, but still empty. */
  readonly begun: readonly string[];
  /** The model had words, but none that are true. The files that the prompt asks for, if it names any. */
  readonly wanted: readonly string[] | null;
  /** It came with changes. Where none was written or is offered, the facts below the reply say why. */
  readonly hadChanges: boolean;
  readonly hadImages: boolean;
  readonly isAskMode: boolean;
}

/** What a turn says that has no words, or none that hold: plain facts, or that there is nothing. */
export function insteadOfWords(outcome: Outcome): string {
  const { changed, proposed, begun, wanted, hadChanges, hadImages, isAskMode } = outcome;
  if (changed.length) return `Changed ${changed.join(', ')}.`;
  if (proposed.length) return `Proposed changes to ${proposed.join(', ')}.`;
  if (begun.length) return `I began ${begun.join(', ')}, empty: the model sent no text for it.`;
  if (hadChanges && !isAskMode) return 'No file was changed.';
  if (wanted && !isAskMode) {
    const files = wanted.length ? ` (${wanted.slice(0, 3).join(', ')}${wanted.length > 3 ? '…' : ''})` : '';
    return `No file changes were applied to your workspace${files}. The model returned text only — retry with a single-file prompt, or use **Review & Apply** if a diff appears below.`;
  }
  if (isAskMode) return "I can explain and suggest code in Ask mode, but I can't modify your files.";
  return hadImages ? NO_DESCRIPTION : NO_REPLY;
}
