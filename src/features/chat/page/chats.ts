/** The chats of the AI column: what each holds, and the one that is on show. */
import { batch, computed, type ReadonlySignal, type Signal, signal } from '@preact/signals';
import { type AttachedImage, aiAttachedImageDataUrl } from '../../composer/images.ts';
import { knowElsewhere, showDraft } from '../../composer/page/composer.ts';
import { type Images, showImages } from '../../composer/page/images.ts';
import { type Turn, type TurnPicture, toldTurn } from './turn.ts';

export interface Chat {
  /** Tells it from the others on this page. */
  readonly id: number;
  /** Given by the person, else in the words of its first prompt. */
  readonly title: ReadonlySignal<string>;
  /** The title that the person gave; empty for none. */
  readonly name: Signal<string>;
  /** Oldest first. */
  readonly bubbles: Signal<readonly Bubble[]>;
  /** The prompt that is being written. */
  readonly draft: Signal<string>;
  /** What is attached to it. */
  readonly images: Images;
}

export type Bubble = UserBubble | StepBubble | AgentBubble;

export interface UserBubble {
  readonly id: number;
  readonly kind: 'user';
  readonly text: string;
  readonly images: readonly TurnPicture[];
}

/** Why the agent goes on by itself, where else a prompt would stand. */
export interface StepBubble {
  readonly id: number;
  readonly kind: 'step';
  readonly text: string;
}

export interface AgentBubble {
  readonly id: number;
  readonly kind: 'agent';
  readonly turn: Turn;
}

let lastId = 0;
const nextId = (): number => ++lastId;

interface ChatStart {
  readonly name?: string;
  readonly draft?: string;
  /** Its title until its first prompt is there. */
  readonly title?: string;
}

export function newChat(
  bubbles: readonly Bubble[] = [],
  { name = '', draft = '', title: before = NEW_CHAT }: ChatStart = {},
): Chat {
  const all = signal(bubbles);
  const given = signal(name);
  const title = computed(() => {
    const first = all.value.find((bubble) => bubble.kind === 'user');
    return given.value || shortTitle(first?.text ?? '') || before;
  });
  return { id: nextId(), title, name: given, bubbles: all, draft: signal(draft), images: signal([]) };
}

const NEW_CHAT = 'New chat';
const LONGEST_TITLE = 28;

/** A prompt as the title of its chat: one line, cut. */
export function shortTitle(prompt: string): string {
  const line = prompt.trim().replace(/\s+/g, ' ');
  return line.length > LONGEST_TITLE ? `${line.slice(0, LONGEST_TITLE)}…` : line;
}

/** Whether new text keeps the end in view: as long as the person has not scrolled away from it. */
export const followsEnd = signal(true);
/** What somebody has looked up: its chat, once it shows, begins there and not with its end. */
export const lookedUp = signal<Bubble | undefined>(undefined);

/** The chat on show: another one in its place switches the column and the prompt box. A new one gets a tab. */
export const activeChat = signal(newChat());

/** Whoever begins a chat for each topic comes back to those of last week. */
const MOST_TABS = 30;
const tabs = signal<readonly Chat[]>([]);
/** All that have a tab, oldest first. */
export const chats: ReadonlySignal<readonly Chat[]> = tabs;

/** Of a chat that was kept not everything may be here yet. */
let isBlank = (_: Chat): boolean => false;
export const knowBlank = (ask: typeof isBlank): void => void (isBlank = ask);

activeChat.subscribe((chat) => {
  showDraft(chat.draft);
  showImages(chat.images);
  followsEnd.value = true;
  if (!tabs.peek().includes(chat)) showTabs([...tabs.peek(), chat], chat);
});

/**
 * Puts these chats in the place of all. Of too many the oldest go, blank ones before all others, but none that is on
 * show or at work. A blank one on show is not one too many: nobody loses a conversation by looking at an empty page.
 */
export function showTabs(all: readonly Chat[], shown = activeChat.peek()): void {
  const [blank, begun] = [all.filter(isBlank), all.filter((chat) => !isBlank(chat))];
  const most = blank.includes(shown) ? MOST_TABS + 1 : MOST_TABS;
  const spare = new Set([...blank, ...begun].slice(0, Math.max(0, all.length - most)));
  batch(() => {
    tabs.value = all.filter((chat) => !spare.has(chat) || chat === shown || isAtWork(chat));
    activeChat.value = shown;
  });
}

const turnOf = ({ bubbles }: Chat): Turn | undefined =>
  bubbles.value.findLast((bubble) => bubble.kind === 'agent')?.turn;

/** The agent works on its newest prompt. */
export const isAtWork = (chat: Chat): boolean => turnOf(chat)?.isLive.value ?? false;

/** The turn that the newest reply on show belongs to. */
export const latestTurn = computed(() => turnOf(activeChat.value));

/** The chat in which the agent works out of sight. */
export const chatElsewhere = computed(() =>
  latestTurn.value?.isLive.value ? undefined : tabs.value.find(isAtWork),
);
knowElsewhere(() => chatElsewhere.peek() !== undefined);

const isReplyOf = (turn: Turn) => (bubble: Bubble) => bubble.kind === 'agent' && bubble.turn === turn;

/** Undefined once it was closed. */
export const chatOf = (turn: Turn): Chat | undefined =>
  tabs.peek().find(({ bubbles }) => bubbles.peek().some(isReplyOf(turn)));

/** What stands before a turn in its chat. */
export function bubblesBefore(turn: Turn): readonly Bubble[] {
  const all = tabs.peek().map(({ bubbles }) => bubbles.peek());
  return all.flatMap((bubbles) => bubbles.slice(0, Math.max(0, bubbles.findIndex(isReplyOf(turn)))));
}

/** The prompts among bubbles, the newest first. */
export const promptsIn = (bubbles: readonly Bubble[]): string[] =>
  bubbles.flatMap((bubble) => (bubble.kind === 'user' ? bubble.text : [])).toReversed();

/** The exchanges with the agent among them, the oldest first. */
export const turnsIn = (bubbles: readonly Bubble[]): Turn[] =>
  bubbles.flatMap((bubble) => (bubble.kind === 'agent' ? bubble.turn : []));

// ---- adding to a chat

export const agentBubble = (turn: Turn): AgentBubble => ({ id: nextId(), kind: 'agent', turn });
export const stepBubble = (text: string): StepBubble => ({ id: nextId(), kind: 'step', text });
export const userBubble = (text: string, images: readonly TurnPicture[] = []): UserBubble => ({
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
}: SentImage): TurnPicture[] {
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

/** Takes a prompt that is sent anew out of its chat, with its answer. */
export function removeTurn(turn: Turn): void {
  const bubbles = chatOf(turn)?.bubbles;
  if (bubbles) bubbles.value = bubbles.peek().toSpliced(bubbles.peek().findIndex(isReplyOf(turn)) - 1, 2);
}

/** Shows a turn that nobody has asked for, and why there is one. */
export const addFollowUp = (chat: Chat, why: string, turn: Turn): void =>
  add(chat, stepBubble(why), agentBubble(turn));

/** A prompt and its answer, as far as there are any, from when no more was kept of them: not what was done. */
export function exchange(prompt: string, answer: string): Bubble[] {
  const turn = toldTurn(answer, { prompt, mayChangeFiles: false, isHearsay: true });
  return [
    ...(prompt.trim() ? [userBubble(prompt.trim())] : []),
    ...(answer.trim() ? [agentBubble(turn)] : []),
  ];
}

function add(chat: Chat, ...more: readonly Bubble[]): void {
  const isEmpty = (bubble: Bubble) => bubble.kind === 'user' && !bubble.text && !bubble.images.length;
  chat.bubbles.value = [...chat.bubbles.peek(), ...more.filter((bubble) => !isEmpty(bubble))];
  showTabs(tabs.peek());
  if (chat === activeChat.peek()) followsEnd.value = true;
}
