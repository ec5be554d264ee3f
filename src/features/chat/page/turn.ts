/**
 * One exchange with the agent, from the prompt to what became of its changes. The agent's run writes into this
 * record and into no other; what the chat shows of it is computed from it.
 */
import { batch, computed, effect, type ReadonlySignal, type Signal, signal } from '@preact/signals';
import type { ChangedFile, FileActionRecord } from '../../changes/actions.ts';
import type { VerificationEvidenceState } from '../evidence.ts';
import { collectLiveTalkLines } from '../progress.ts';
import { isNormalAssistantChatTurn, type ReplyFrame, shapeReply } from '../reply.ts';
import type { StatusLogEntry } from '../status-log.ts';
import { afterQuiet } from './after-quiet.ts';

export interface Turn extends Asked {
  /** The reply as the agent sent it, and what the page says until there is one. */
  readonly raw: Signal<string>;
  readonly announced: Signal<string>;
  /** What the agent and the page did for it, oldest first. */
  readonly log: Signal<readonly StatusLogEntry[]>;
  /** What its shell commands have proved. */
  readonly evidence: Signal<VerificationEvidenceState | null>;
  /** The file changes that the agent proposes. */
  readonly actions: Signal<readonly FileActionRecord[]>;
  /** What was written in its name, oldest first. */
  readonly batches: Signal<readonly WrittenBatch[]>;
  /** What waits for the person's review, or did. */
  readonly proposal: Signal<Proposal | null>;
  /** Buttons under the reply. */
  readonly offers: Signal<readonly Offer[]>;
  /** What the agent could do next, in a line; empty for nothing. */
  readonly next: Signal<string>;
  /** Why it ended without an answer; empty when it did not. */
  readonly failure: Signal<string>;
  /** The agent is at work on it. */
  readonly isLive: Signal<boolean>;

  /** The reply as it is shown, copied and kept; free of secrets. */
  readonly reply: ReadonlySignal<string>;
  /** What the agent did, a plain line each. */
  readonly lines: ReadonlySignal<readonly string[]>;
}

/** What is settled before the agent hears of the prompt. */
export type Asked = Omit<ReplyFrame, 'actions' | 'evidence'>;

/** Changes that were written together and can be taken back together. */
export interface WrittenBatch {
  readonly id: string;
  /** As they were written. */
  readonly actions: readonly FileActionRecord[];
  readonly files: readonly ChangedFile[];
  readonly isUndone: boolean;
}

export interface Proposal {
  readonly state: 'open' | 'applied' | 'dismissed';
  readonly files: readonly ChangedFile[];
  /** Lets the person choose what is written; ends when the review has ended. */
  readonly review: () => Promise<unknown>;
}

/** Something that the reply offers to do, as a button below it. */
export interface Offer {
  /** An offer takes the place of an earlier one with the same label. */
  readonly label: string;
  readonly hint?: string;
  readonly run: () => unknown;
}

export function startTurn(asked: Asked): Turn {
  const turn = {
    ...asked,
    ...emptyRecord(),
    isLive: signal(true),
  };
  const frame = computed(() => ({ ...asked, actions: turn.actions.value, evidence: turn.evidence.value }));
  const reply = computed(() => shapeReply(turn.raw.value || turn.announced.value, frame.value));
  const lines = computed(() =>
    isNormalAssistantChatTurn(asked)
      ? []
      : collectLiveTalkLines(turn.log.value, turn.evidence.value, turn.isLive.value, reply.value),
  );
  return { ...turn, reply, lines };
}

/** A turn that no run has made: an answer of the page's own, or one that was kept. */
export function toldTurn(reply: string, lines: readonly string[] = []): Turn {
  const asked = { prompt: '', hadImages: false, guidance: null };
  const record = { ...emptyRecord(), raw: signal(reply), isLive: signal(false) };
  return { ...asked, ...record, reply: record.raw, lines: signal(lines) };
}

const emptyRecord = () => ({
  raw: signal(''),
  announced: signal(''),
  log: signal<readonly StatusLogEntry[]>([]),
  evidence: signal<VerificationEvidenceState | null>(null),
  actions: signal<readonly FileActionRecord[]>([]),
  batches: signal<readonly WrittenBatch[]>([]),
  proposal: signal<Proposal | null>(null),
  offers: signal<readonly Offer[]>([]),
  next: signal(''),
  failure: signal(''),
});

/** Another attempt at the same prompt begins: only what was really done stays. */
export function startAgain(turn: Turn): void {
  batch(() => {
    turn.raw.value = turn.announced.value = turn.failure.value = '';
    turn.log.value = turn.log.peek().filter(({ kind, status }) => kind === 'edit' && status === 'success');
    turn.offers.value = [];
    turn.isLive.value = true;
  });
}

/** What was written for it and still stands, by absolute path. */
export const changedPathsOf = (turn: Turn): string[] => [
  ...new Set(
    turn.batches.peek().flatMap(({ files, isUndone }) => (isUndone ? [] : files.map(({ path }) => path))),
  ),
];

/** How long the view lets a turn be quiet before it draws what is new, in ms. */
const QUIET = 110;

/** Calls back when a turn reads otherwise: a moment later and once for a whole burst while the agent is at work. */
export function followTurn(turn: Turn, changed: () => void): () => void {
  const draw = afterQuiet(QUIET, changed);
  const stop = effect(() => {
    for (const part of [turn.raw, turn.announced, turn.log, turn.evidence, turn.actions]) part.value;
    if (turn.isLive.value) draw.soon();
    else draw.now();
  });
  return () => {
    stop();
    draw.cancel();
  };
}
