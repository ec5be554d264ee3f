/**
 * The plan that waits for the person. It is a turn of its chat, whose card leads to the review, and it is kept with
 * the host until all of it stands on disk or the person lets it go.
 */
import { batch, computed, effect, type ReadonlySignal, signal, untracked } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import type { FileActionRecord } from '../../changes/actions.ts';
import { expandActionsToHunks } from '../../changes/hunks.ts';
import { buildAiActionsPreview, type PreviewedChange } from '../../changes/page/preview.ts';
import { applyChoice, choiceOf } from '../../changes/page/review.tsx';
import type { AiDiffDecision } from '../../changes/page/review-dialog.tsx';
import { readNow } from '../../changes/page/safe-change.ts';
import { activeChat, addTurn, chatOf } from '../../chat/page/chats.ts';
import { noteWritten, startTurn, type Turn } from '../../chat/page/turn.ts';
import { mode } from '../../composer/page/composer.ts';
import { scrubText } from '../../secrets/texts.ts';
import { showStatus } from '../../status/page/status.ts';
import { uncoverDocumentView } from '../../workbench/page/places.ts';
import { resolveActionFilePath } from '../../workspace/action-paths.ts';
import { beforeFolderChange, folder } from '../../workspace/page/folder.ts';
import { leftOf } from '../checkpoint.ts';
import { hashOf } from './hash.ts';

export interface Plan {
  /** What the person asked for. */
  readonly message: string;
  readonly summary: string;
  /** What is still to be written. */
  readonly actions: readonly FileActionRecord[];
  readonly turn: Turn;
}

const current = signal<Plan | null>(null);
export const openPlan: ReadonlySignal<Plan | null> = current;

const shown = signal(false);
/** Whether the review stands in the editors' place. */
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
  // Its card in the chat can dismiss it as well, and a later reply goes on with it in a review of its own.
  effect(() => {
    if (current.value && current.value.turn.proposal.value?.state !== 'open') untracked(discardPlan);
  });
}

/** Shows in a chat what is asked for. */
export const addPlanTurn = (message: string, chat = activeChat.peek()): Turn =>
  addTurn(message, startTurn({ prompt: message, mode: 'agent', mayChangeFiles: true }), { chat });

/** Shows what the platform says of its plan; in the chat on show where the other one was closed meanwhile. */
export function tellPlan(turn: Turn, summary: string, notes: readonly string[] = []): void {
  batch(() => {
    turn.raw.value = summary;
    turn.notes.value = notes;
    turn.isLive.value = false;
  });
  if (!chatOf(turn)) addTurn(turn.prompt, turn);
}

/** Gives the plan its card, and shows the review unless it is to wait for the person. */
export async function takePlan(plan: Plan, { isWaiting = false } = {}): Promise<void> {
  const files = await buildAiActionsPreview(expandActionsToHunks(plan.actions));
  batch(() => {
    plan.turn.proposal.value = {
      state: 'open',
      files: files.map(({ filePath: path, basename: name, plus, minus, problem: note }) => ({
        path,
        name,
        plus,
        minus,
        note,
      })),
      actions: plan.actions,
    };
    plan.turn.review.value = () => showReview(plan);
    current.value = plan;
    shown.value = !isWaiting;
  });
}

/** Also brings back a plan that was dismissed, or that another one has followed. */
async function showReview(plan: Plan): Promise<void> {
  uncoverDocumentView('composer-review');
  if (current.peek() === plan) return void (shown.value = true);
  await takePlan(plan);
  await keepPlan(plan);
}

/** What each hunk's file holds after it, as a checkpoint notes it. */
async function stepsOf(hunks: readonly FileActionRecord[]): Promise<(string | null)[]> {
  const changes = await buildAiActionsPreview(hunks);
  const steps = changes.map(({ actionIndex, problem, after }) => {
    if (problem) return null;
    return hunks[actionIndex]!.type === 'delete_file' ? '' : hashOf(after);
  });
  return Promise.all(steps);
}

export async function isOnDisk(actions: readonly FileActionRecord[]): Promise<boolean> {
  const hunks = expandActionsToHunks(actions);
  return (await notOnDisk(hunks, await stepsOf(hunks))).length === 0;
}

/** Notes with the host what is to be done, and what each file will hold when it is. */
export async function keepPlan(plan: Plan): Promise<readonly (string | null)[]> {
  const { message, summary, actions, turn } = plan;
  const steps = await stepsOf(expandActionsToHunks(actions));
  // Discarded meanwhile, or its folder was left.
  if (current.peek()?.turn !== turn) return steps;
  const checkpoint = {
    message,
    summaryJson: JSON.stringify({ summary: scrubText(summary) }),
    composerCacheId: sent?.id ?? null,
    ...(sent && { bundleHash: sent.hash }),
    actions,
    steps,
  };
  // A plan that cannot be kept can still be carried out.
  await desktopIDE.composerCheckpointSave(checkpoint).catch(() => {});
  return steps;
}

/** Which of the hunks the files on disk do not hold yet. */
export async function notOnDisk(
  hunks: readonly FileActionRecord[],
  steps: readonly (string | null)[],
): Promise<FileActionRecord[]> {
  const targets = [...new Set(hunks.map((hunk) => hunk.path))];
  const hashes = targets.map(async (target) => {
    const now = await readNow(resolveActionFilePath(target, folder.peek())).catch(() => undefined);
    return [target, now?.content === undefined ? now?.hash : await hashOf(now.content)] as const;
  });
  const now = new Map(await Promise.all(hashes));
  return leftOf(hunks, steps, (target) => now.get(target));
}

/** Writes what was chosen in the review. What was left out or could not be written stays in the plan. */
export async function applyPlan(decision: AiDiffDecision, shown: readonly PreviewedChange[]): Promise<void> {
  const plan = current.peek();
  if (!plan) return;
  const choice = choiceOf(shown, decision);
  const { chosen, left } = choice;
  const steps = await keepPlan({ ...plan, actions: [...chosen, ...left] });
  const result = await applyChoice(choice, { gate: { mode: mode.peek() }, turn: plan.turn.id });
  if (result) noteWritten(plan.turn, chosen, result);
  if (current.peek() !== plan) return;
  if (!result) return void (await keepPlan(plan));
  const failed = new Set(
    result.notDone.flatMap(({ how, action }) => (how === 'needless' ? [] : action.path)),
  );
  const waiting = await notOnDisk([...chosen, ...left], steps);
  const actions = waiting.filter((hunk) => left.includes(hunk) || failed.has(hunk.path));
  if (!actions.length) return finish(plan);
  // Left open it would offer, ticked and below the pointer, just what was left out.
  await takePlan({ ...plan, actions }, { isWaiting: true });
  await keepPlan({ ...plan, actions });
}

function finish({ turn: { proposal } }: Plan): void {
  batch(() => {
    current.value = null;
    proposal.value = { ...proposal.peek()!, state: 'applied' };
  });
  forgetPlan();
}

export const forgetPlan = (): void => void desktopIDE.composerCheckpointClear().catch(() => {});

export function dismiss({ proposal }: Turn): void {
  if (proposal.peek()) proposal.value = { ...proposal.peek()!, state: 'dismissed' };
}

/** It can be brought back from its card for as long as the chat is there. */
export function discardPlan(): void {
  const plan = current.peek();
  if (!plan) return;
  current.value = sent = null;
  dismiss(plan.turn);
  showStatus('Composer plan discarded');
  forgetPlan();
}
