/**
 * The chat's transcript: a list of bubbles that the view follows. The agent's turn drives it: `startReply` when
 * a prompt leaves, `showReply` as often as text arrives, `statusLog` for what the agent does meanwhile,
 * `addNotice` when it fails. What changes often is painted a moment later, and once for a whole burst.
 */
import { batch, computed, effect, type ReadonlySignal, type Signal, signal } from '@preact/signals';
import { type AttachedImage, aiAttachedImageDataUrl } from '../../composer/images.ts';
import { promptText, running } from '../../composer/page/composer.ts';
import { showStatus } from '../../status/page/status.ts';
import { collectLiveTalkLines } from '../progress.ts';
import { isNormalAssistantChatTurn, NO_TURN, shapeReply, type Turn } from '../reply.ts';
import type { StatusLogEntry } from '../status-log.ts';
import { afterQuiet } from './after-quiet.ts';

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
  /** The reply in its own markup, as it is shown and copied. */
  readonly reply: Signal<string>;
  /** What the agent did for it, a plain line each. */
  readonly lines: Signal<readonly string[]>;
  /** Buttons under the reply. */
  readonly offers: Signal<readonly Offer[]>;
  /** Lets the person review the changes of its turn; set by whoever has some to review. */
  review: () => unknown;
}

export type Bubble = UserBubble | NoticeBubble | AgentBubble;

/** Something that the reply offers to do, as a button below it. */
export interface Offer {
  /** An offer takes the place of an earlier one with the same label. */
  readonly label: string;
  readonly hint?: string;
  readonly run: () => unknown;
}

const bubbles = signal<readonly Bubble[]>([]);
const current = signal<AgentBubble | null>(null);
/** The bubble of the run that the status log tells of; stays so when a notice has followed it. */
let ofRun: AgentBubble | null = null;

/** Oldest first. */
export const transcript: ReadonlySignal<readonly Bubble[]> = bubbles;
/** The bubble that the next text goes into. */
export const currentReply: ReadonlySignal<AgentBubble | null> = current;

/** The prompt that replies are shaped for, and what its run has done. Kept up to date by the agent's turn. */
export const turn = signal<Turn>(NO_TURN);

/** What the agent does in the current run, oldest first; emptied when the next one starts. */
export const statusLog = signal<readonly StatusLogEntry[]>([]);

/** Whether new text keeps the end in view: as long as the person has not scrolled away from it. */
export const followsEnd = signal(true);

const said = signal({ raw: '', turn: NO_TURN });
/** The reply of the current turn: shaped, and free of secrets. */
export const latestReply = computed(() => shapeReply(said.value.raw, said.value.turn));

let lastId = 0;
export const nextBubbleId = (): number => ++lastId;

// ---- adding bubbles

export interface SentImage extends Partial<AttachedImage> {
  readonly dataUrl?: string;
}

interface LocalTurn {
  /** What stands in the composer when not given; empty when only the answer is to be added. */
  readonly userText?: string;
  readonly images?: readonly SentImage[];
  readonly replyText?: string;
  /** Takes the place of all that was said before. */
  readonly replace?: boolean;
}

/** Adds a prompt and a reply that no run has made. Nothing to show leaves the transcript as it is. */
export function addTurn({ userText, images = [], replyText = '', replace = false }: LocalTurn): void {
  const prompt = userBubble(userText, images);
  const reply = replyText.trim() ? [agentBubble(replyText)] : [];
  if (!prompt.length && !reply.length) return;
  paintNow();
  add([...prompt, ...reply], replace);
}

/** Tells of a failure. The next reply gets a bubble of its own below. */
export function addNotice(
  text: string,
  { userText, images = [], replace = false }: Omit<LocalTurn, 'replyText'> = {},
): void {
  if (!text.trim()) return;
  paintNow();
  add([...userBubble(userText, images), { id: nextBubbleId(), kind: 'notice', text: text.trim() }], replace);
  current.value = null;
}

/** Shows a transcript that was kept; its last reply is the current one. */
export function showTranscript(kept: readonly Bubble[]): void {
  paintNow();
  bubbles.value = kept;
  current.value = kept.findLast((bubble) => bubble.kind === 'agent') ?? null;
  ofRun = current.peek();
  followsEnd.value = true;
}

function add(more: readonly Bubble[], replace: boolean): void {
  if (replace) current.value = ofRun = null;
  bubbles.value = replace ? more : [...bubbles.peek(), ...more];
  current.value = more.findLast((bubble) => bubble.kind === 'agent') ?? current.peek();
  followsEnd.value = true;
}

function userBubble(text: string | undefined, images: readonly SentImage[]): UserBubble[] {
  const shown = images.flatMap(shownImage);
  const prompt = (text ?? promptText.peek()).trim();
  return prompt || shown.length ? [{ id: nextBubbleId(), kind: 'user', text: prompt, images: shown }] : [];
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

export const agentBubble = (reply = '', lines: readonly string[] = []): AgentBubble => ({
  id: nextBubbleId(),
  kind: 'agent',
  reply: signal(reply),
  lines: signal(lines),
  offers: signal([]),
  review: () =>
    showStatus('No structured code actions found. Ask in Agent mode or include target files.', 8_000),
});

// ---- the reply of a run

/** Opens the bubbles of a run: the prompt, and a reply that is still empty. */
export function startReply(
  next: Turn,
  { text = next.prompt, images = [] }: { text?: string; images?: readonly SentImage[] } = {},
): AgentBubble {
  return startOver(next, () => {
    add([...userBubble(text, images), agentBubble()], false);
    return current.peek()!;
  });
}

/** Goes on with the last reply for another attempt at its prompt, in a new bubble when a notice has followed it. */
export const continueReply = (next: Turn): AgentBubble => startOver(next, ensureReply);

function startOver(next: Turn, place: () => AgentBubble): AgentBubble {
  paintNow();
  return batch(() => {
    turn.value = next;
    said.value = { raw: '', turn: next };
    statusLog.value = [];
    ofRun = place();
    return ofRun;
  });
}

/** Shows a reply as far as it has come. An empty one never takes away what stands there. */
export function showReply(raw: string): void {
  said.value = { raw, turn: turn.peek() };
  if (running.peek()) paintReply.soon();
  else paintReply.now();
}

/** The bubble that takes the reply, added when there is none. */
export function ensureReply(): AgentBubble {
  const there = current.peek();
  if (there) return there;
  const bubble = agentBubble();
  bubbles.value = [...bubbles.peek(), bubble];
  current.value = bubble;
  return bubble;
}

const paintReply = afterQuiet(110, () => {
  const text = latestReply.peek();
  if (text.trim()) ensureReply().reply.value = text;
});

// ---- what the agent does meanwhile

const painted = signal<readonly StatusLogEntry[]>([]);
/** The status log as the view shows it: a moment behind while much happens. */
export const shownLog: ReadonlySignal<readonly StatusLogEntry[]> = painted;

const paintLog = afterQuiet(180, () => {
  const log = statusLog.peek();
  painted.value = log;
  if (!log.length || isNormalAssistantChatTurn(turn.peek())) return;
  ofRun ??= ensureReply();
  ofRun.lines.value = collectLiveTalkLines(log, turn.peek().evidence, running.peek(), latestReply.peek());
});

function paintNow(): void {
  paintReply.flush();
  paintLog.flush();
}

effect(() => {
  statusLog.value;
  turn.value;
  if (running.value) return paintLog.soon();
  paintReply.flush();
  paintLog.now();
});
