/** Prompts that wait for the run before them. When the page goes they are kept with what was being written. */
import { type ReadonlySignal, signal } from '@preact/signals';
import { activeChat, type Chat, chatOf, removeTurn } from '../../chat/page/chats.ts';
import type { AttachedImage } from '../../composer/images.ts';
import { mode, rememberGone } from '../../composer/page/composer.ts';
import { inFront } from '../../context/page/asked.ts';
import { type Free, freeFromNow } from '../../editor/page/hands.ts';
import type { ComposerMode } from '../../prompt/modes.ts';
import type { Subject } from '../../prompt/subject.ts';
import { showStatus } from '../../status/page/status.ts';
import type { InView } from '../../workspace/asked.ts';
import type { Run } from './run.ts';

/** How things stood as a prompt was written. */
export interface AsWritten {
  /** Where it was written. */
  readonly chat: Chat;
  /** What a button asks about; it may bring a mode of its own. */
  readonly subject: Subject | undefined;
  /** What a click has added to it as they ask again: "Read @members.csv", or nothing. */
  readonly more?: string | undefined;
  /** Those that were attached to it. */
  readonly images: readonly AttachedImage[];
  /** Chosen by then: the next one may have another. */
  readonly mode: ComposerMode;
  /** The person has left the editors alone since. */
  readonly isFree: Free;
  /** What they had in front of them. */
  readonly inView: InView;
}

interface QueuedPrompt extends AsWritten {
  readonly id: string;
  readonly text: string;
  /** When it was queued, in ms since the epoch. */
  readonly ts: number;
}

const waiting = signal<readonly QueuedPrompt[]>([]);
/** The first is the next to run. */
export const queuedPrompts: ReadonlySignal<readonly QueuedPrompt[]> = waiting;

let lastId = 0;

export function enqueueAiPrompt(
  written: string,
  { images = [], subject, more }: Partial<Pick<QueuedPrompt, 'images' | 'subject' | 'more'>> = {},
): void {
  const text = written.trim();
  if (!text) return;
  const ts = Date.now();
  const id = `qp-${ts}-${++lastId}`;
  const where = { chat: activeChat.peek(), mode: mode.peek(), isFree: freeFromNow(), inView: inFront() };
  waiting.value = [...waiting.peek(), { id, text, images, subject, more, ts, ...where }];
  const count = waiting.peek().length;
  showStatus(
    count === 1 ? 'Prompt queued. It will run after current response.' : `Prompt queued (${count} waiting).`,
  );
}

export function removeQueuedPrompt(id: string): void {
  throwAway((prompt) => prompt.id === id);
  showStatus('Removed queued prompt');
}

/** Puts waiting prompts back where they were written, before what is being written there; all without an id. Nobody has written a button's. */
export function takeBack(id?: string): void {
  const isMeant = (prompt: QueuedPrompt) => id === undefined || prompt.id === id;
  const taken = waiting.peek().filter(isMeant);
  if (!taken.length) return;
  waiting.value = waiting.peek().filter((prompt) => !isMeant(prompt));
  for (const { text, images, subject, chat } of taken.toReversed())
    if (!subject) giveBack(chat, text, images);
  if (id) activeChat.value = taken[0]!.chat;
}

function giveBack(chat: Chat, text: string, images: readonly AttachedImage[]): void {
  chat.draft.value = [text, chat.draft.peek()].filter(Boolean).join('\n\n');
  chat.images.value = [...images, ...chat.images.peek()];
}

/** One that was stopped before anything has left: else it would go along with the next prompt, as said before. */
export function takeBackUnsent({ turn, prompt, images, subject }: Run): void {
  const chat = chatOf(turn);
  removeTurn(turn);
  if (chat && !subject) giveBack(chat, prompt, images);
}

/** What was written in a chat and not sent yet. */
export function unsentIn(chat: Chat): string {
  const texts = waiting.value.flatMap((prompt) =>
    prompt.chat === chat && !prompt.subject ? prompt.text : [],
  );
  return [...texts, chat.draft.value].filter(Boolean).join('\n\n');
}

export function clearQueue(): void {
  throwAway(() => true);
  showStatus('Queued prompts cleared');
}

function throwAway(isMeant: (prompt: QueuedPrompt) => boolean): void {
  const texts = waiting.peek().flatMap((prompt) => (isMeant(prompt) && !prompt.subject ? prompt.text : []));
  if (texts.length) rememberGone(texts.join('\n\n'));
  waiting.value = waiting.peek().filter((prompt) => !isMeant(prompt));
}

/** Puts a prompt at another place, counted in the list without it. False when nothing moves. */
export function moveAiPromptQueueItem(from: number, to: number): boolean {
  const list = [...waiting.peek()];
  if (from === to || !list[from] || !list[to]) return false;
  list.splice(to, 0, ...list.splice(from, 1));
  waiting.value = list;
  showStatus('Queue order updated');
  return true;
}

/** The next prompt, off the list. */
export function takeQueuedPrompt(): QueuedPrompt | undefined {
  const [next, ...rest] = waiting.peek();
  if (!next) return undefined;
  waiting.value = rest;
  showStatus(rest.length ? `Running queued prompt (${rest.length} left)...` : 'Running queued prompt...');
  return next;
}
