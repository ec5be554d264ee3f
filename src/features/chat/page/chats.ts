/** The chats of the AI column: what each holds, and the one that is on show. */
import { computed, type ReadonlySignal, type Signal, signal } from '@preact/signals';
import { type AttachedImage, aiAttachedImageDataUrl } from '../../composer/images.ts';
import { showDraft } from '../../composer/page/composer.ts';
import { type Turn, toldTurn } from './turn.ts';

export interface Chat {
  /** What it is about, in the words of its first prompt. */
  readonly title: ReadonlySignal<string>;
  /** Oldest first. */
  readonly bubbles: Signal<readonly Bubble[]>;
  /** The prompt that is being written. */
  readonly draft: Signal<string>;
}

export type Bubble = UserBubble | NoticeBubble | AgentBubble;

export interface UserBubble {
  readonly id: number;
  readonly kind: 'user';
  readonly text: string;
  readonly images: readonly BubbleImage[];
}

export interface BubbleImage {
  /** A data URL. */
  readonly address: string;
  /** Empty when it has none. */
  readonly name: string;
}

export interface NoticeBubble {
  readonly id: number;
  readonly kind: 'notice';
  readonly text: string;
}

export interface AgentBubble {
  readonly id: number;
  readonly kind: 'agent';
  readonly turn: Turn;
}

export function newChat(bubbles: readonly Bubble[] = []): Chat {
  const all = signal(bubbles);
  const title = computed(() => {
    const first = all.value.find((bubble) => bubble.kind === 'user');
    return first?.text.replace(/\s+/g, ' ') || 'New chat';
  });
  return { title, bubbles: all, draft: signal('') };
}

/** The chat on show: another one in its place switches the column and the prompt box. */
export const activeChat = signal(newChat());
activeChat.subscribe(({ draft }) => showDraft(draft));

/** The turn that its newest reply belongs to. */
export const latestTurn = computed(
  () => activeChat.value.bubbles.value.findLast((bubble) => bubble.kind === 'agent')?.turn,
);

/** Whether new text keeps the end in view: as long as the person has not scrolled away from it. */
export const followsEnd = signal(true);

// ---- adding to a chat

let lastId = 0;
const nextId = (): number => ++lastId;

export const agentBubble = (turn: Turn): AgentBubble => ({ id: nextId(), kind: 'agent', turn });
export const noticeBubble = (text: string): NoticeBubble => ({ id: nextId(), kind: 'notice', text });
export const userBubble = (text: string, images: readonly BubbleImage[] = []): UserBubble => ({
  id: nextId(),
  kind: 'user',
  text,
  images,
});

export interface SentImage extends Partial<AttachedImage> {
  readonly dataUrl?: string;
}

const IMAGE_URL = /^data:image\/[a-z\d.+-]+;base64,[a-z\d+/]{32}/i;

/** None for an image whose data cannot be shown. */
export function shownImage({
  dataUrl,
  mime_type = '',
  data_base64 = '',
  name = '',
}: SentImage): BubbleImage[] {
  const address = (dataUrl || aiAttachedImageDataUrl({ mime_type, data_base64 })).replace(/\s+/g, '');
  return IMAGE_URL.test(address) ? [{ address, name }] : [];
}

/** Shows a prompt and what answers it: the turn of a run, or text that the page says itself. */
export function addTurn(
  prompt: string,
  answer: Turn | string,
  { images = [], chat = activeChat.peek() }: { images?: readonly SentImage[]; chat?: Chat } = {},
): Turn {
  const turn = typeof answer === 'string' ? toldTurn(answer) : answer;
  add(chat, userBubble(prompt.trim(), images.flatMap(shownImage)), agentBubble(turn));
  return turn;
}

/** Shows why a prompt was not taken. */
export const addNotice = (prompt: string, text: string): void =>
  add(activeChat.peek(), userBubble(prompt.trim()), noticeBubble(text));

function add(chat: Chat, ...more: readonly Bubble[]): void {
  const isEmpty = (bubble: Bubble) => bubble.kind === 'user' && !bubble.text && !bubble.images.length;
  chat.bubbles.value = [...chat.bubbles.peek(), ...more.filter((bubble) => !isEmpty(bubble))];
  if (chat === activeChat.peek()) followsEnd.value = true;
}
