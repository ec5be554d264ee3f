/**
 * The plan that waits for the person. It is what a turn of its chat proposes, and is reviewed and written like all that one does;
 * besides, its review stands in the editors' place at first, and the host keeps it until nothing of it waits any more.
 */
import { computed, effect, type ReadonlySignal, signal, untracked } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { offerChanges, reviewChanges, runOf, takeChoice } from '../../agent/page/changes.ts';
import type { Run } from '../../agent/page/run.ts';
import type { FileActionRecord } from '../../changes/actions.ts';
import type { PreviewedChange } from '../../changes/page/preview.ts';
import { choiceOf } from '../../changes/page/review.tsx';
import type { AiDiffDecision } from '../../changes/page/review-dialog.tsx';
import { activeChat, addTurn, chatOf } from '../../chat/page/chats.ts';
import { dismiss, openIn, type Proposal, startTurn, type Turn } from '../../chat/page/turn.ts';
import { scrubText } from '../../secrets/texts.ts';
import { showStatus } from '../../status/page/status.ts';
import { beforeFolderChange } from '../../workspace/page/folder.ts';

const current = signal<Turn | null>(null);
/** Its turn. */
export const openPlan: ReadonlySignal<Turn | null> = current;

const shown = signal(false);
/** Whether the review stands in the editors' place. What is left out there waits on the card alone. */
export const isReviewShown = computed(() => shown.value && current.value !== null);
export const hideReview = (): void => void (shown.value = false);

/** A bundle of the folder's files that the platform has already. */
export interface SentBundle {
  readonly id: string;
  readonly hash: string;
}

let sent: SentBundle | null = null;
export const sentBundle = (): SentBundle | null => sent;
export const rememberBundle = (bundle: SentBundle | null): void => void (sent = bundle);

export function followPlan(): void {
  beforeFolderChange(() => {
    current.value = sent = null;
    hideReview();
  });
  effect(() => {
    const plan = current.value;
    if (!plan) return;
    const offer = openIn(plan);
    if (offer) {
      isKept = untracked(() => keepPlan(plan, offer));
    } else {
      current.value = null;
      forgetPlan();
    }
  });
}

/** Resolves once the host has the plan as it is now. */
let isKept = Promise.resolve();

/** Shows in a chat what is asked for. */
export const addPlanTurn = (message: string, chat = activeChat.peek()): Turn =>
  addTurn(message, startTurn({ prompt: message, mode: 'agent', mayChangeFiles: true }), { chat });

/** Shows what the platform says of its plan; in the chat on show where the other one was closed meanwhile. */
export function tellPlan(turn: Turn, summary: string): void {
  turn.raw.value = summary;
  turn.isLive.value = false;
  if (!chatOf(turn)) addTurn(turn.prompt, turn);
}

/** Gives the plan its card, and shows the review unless it is to wait for the person. False where nothing can be done of it. */
export async function takePlan(
  run: Run,
  actions: readonly FileActionRecord[],
  { isWaiting = false } = {},
): Promise<boolean> {
  const { turn } = run;
  await offerChanges(run, actions);
  if (!openIn(turn)) return false;
  turn.review.value = (proposal) => reviewChanges(run, proposal);
  current.value = turn;
  shown.value = !isWaiting;
  await isKept;
  return true;
}

/** Notes with the host what is to be done. */
async function keepPlan(turn: Turn, { actions }: Proposal): Promise<void> {
  const checkpoint = {
    message: turn.prompt,
    summaryJson: JSON.stringify({ summary: scrubText(turn.raw.peek()) }),
    composerCacheId: sent?.id ?? null,
    ...(sent && { bundleHash: sent.hash }),
    actions,
  };
  // A plan that cannot be kept can still be carried out.
  await desktopIDE.composerCheckpointSave(checkpoint).catch(() => {});
}

/** Writes what was chosen in the review. */
export async function applyPlan(
  decision: AiDiffDecision,
  changes: readonly PreviewedChange[],
): Promise<void> {
  const plan = current.peek();
  const offer = plan && openIn(plan);
  if (offer) await takeChoice(runOf(plan), offer, choiceOf(changes, decision));
}

export const forgetPlan = (): void => void desktopIDE.composerCheckpointClear().catch(() => {});

/** It can be looked at again from its card for as long as the chat is there. */
export function discardPlan(): void {
  sent = null;
  if (current.peek()) dismiss(current.peek()!);
  showStatus('Composer plan discarded');
}
