/** Prompts that wait for the run before them; not kept when the page goes. */
import { type ReadonlySignal, signal } from '@preact/signals';
import { promptText } from '../../composer/page/composer.ts';
import { showStatus } from '../../status/page/status.ts';

export interface QueuedPrompt {
  readonly id: string;
  readonly text: string;
  /** When it was queued, in ms since the epoch. */
  readonly ts: number;
}

const waiting = signal<readonly QueuedPrompt[]>([]);
/** The first is the next to run. */
export const queuedPrompts: ReadonlySignal<readonly QueuedPrompt[]> = waiting;

let lastId = 0;

export function enqueueAiPrompt(prompt: string): void {
  const text = prompt.trim();
  if (!text) return;
  const ts = Date.now();
  waiting.value = [...waiting.peek(), { id: `qp-${ts}-${++lastId}`, text, ts }];
  const count = waiting.peek().length;
  showStatus(
    count === 1 ? 'Prompt queued. It will run after current response.' : `Prompt queued (${count} waiting).`,
  );
}

export function removeQueuedPrompt(id: string): void {
  waiting.value = waiting.peek().filter((prompt) => prompt.id !== id);
  showStatus('Removed queued prompt');
}

/** Puts waiting prompts back into the prompt box, before what is being written there; all without an id. */
export function takeBack(id?: string): void {
  const isMeant = (prompt: QueuedPrompt) => id === undefined || prompt.id === id;
  const taken = waiting.peek().filter(isMeant);
  if (!taken.length) return;
  waiting.value = waiting.peek().filter((prompt) => !isMeant(prompt));
  promptText.value = [...taken.map(({ text }) => text), promptText.peek()].filter(Boolean).join('\n\n');
}

export function clearQueue(): void {
  waiting.value = [];
  showStatus('Queued prompts cleared');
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
export function takeQueuedPrompt(): string | undefined {
  const [next, ...rest] = waiting.peek();
  if (!next) return undefined;
  waiting.value = rest;
  showStatus(rest.length ? `Running queued prompt (${rest.length} left)...` : 'Running queued prompt...');
  return next.text;
}
