/** Review & Apply: shows what the agent wants to change and writes what the user lets through. */
import { type ReadonlySignal, signal } from '@preact/signals';
import { counted } from '../../../text.ts';
import { freeFromNow } from '../../editor/page/hands.ts';
import { canApplyAiFileMutations, getAiFileMutationBlockReason } from '../../prompt/modes.ts';
import { showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename } from '../../workspace/paths.ts';
import type { AiApplyResult, FileActionRecord } from '../actions.ts';
import { chooseActions, expandActionsToHunks } from '../hunks.ts';
import { formatAiApplyError, TAKES_OUT } from '../new-text.ts';
import { type ApplyOptions, applyActions } from './apply.ts';
import { ensureWorkspaceForAiApply } from './ensure-folder.ts';
import { buildAiActionsPreview, type PreviewedChange } from './preview.ts';
import { type AiDiffDecision, askWhatToApply } from './review-dialog.tsx';

const inFlight = signal(false);

/** While it is true, a second review cannot start. */
export const aiReviewApplyInFlight: ReadonlySignal<boolean> = inFlight;

export interface ReviewOptions extends ApplyOptions {
  /** The setting `aiAutoApplyInferredEdits`: edits that the workbench read from the prompt need no review. */
  readonly applyInferred: boolean;
  /** What was chosen in a review of the caller's own; by default a dialog asks. Counts the actions hunk by hunk. */
  readonly decision?: AiDiffDecision;
  /** What the person has seen there. */
  readonly shown?: readonly PreviewedChange[];
  /** Runs before the first file changes. `left` are the actions of files of which nothing was taken. */
  readonly beforeWriting?: (
    chosen: readonly FileActionRecord[],
    left: readonly FileActionRecord[],
  ) => Promise<unknown>;
}

export interface ReviewResult extends AiApplyResult {
  /** Files of which the person took nothing; they can be looked at again. */
  readonly left?: ReadonlySet<string>;
}

/** Says in the status line what came of it. Undefined when nothing was written. */
export async function reviewAndApply(
  actions: readonly FileActionRecord[],
  options: ReviewOptions,
): Promise<ReviewResult | undefined> {
  if (inFlight.peek()) return void showStatus('Apply already in progress…');
  if (!canApplyAiFileMutations(options.gate))
    return void showStatus(getAiFileMutationBlockReason(options.gate));
  inFlight.value = true;
  try {
    return await review(actions, options);
  } catch (failure) {
    showStatus(formatAiApplyError(failure), FAILURE_HOLD);
    return undefined;
  } finally {
    inFlight.value = false;
  }
}

export const NO_ACTIONS = 'There are no changes to apply. Ask in Agent mode, and name the files.';

/** How long a failure stays in the status line, in ms. */
const FAILURE_HOLD = 8_000;

async function review(
  actions: readonly FileActionRecord[],
  options: ReviewOptions,
): Promise<ReviewResult | undefined> {
  if (!(await ensureWorkspaceForAiApply())) return undefined;
  if (!actions.length) return void showStatus(NO_ACTIONS, FAILURE_HOLD);
  if (options.applyInferred && actions.every(isInferred)) {
    const result = await applyActions(actions, options);
    if (result.applied) return report(result, 'inferred edit');
  }
  if (actions.some(isInferred)) {
    showStatus('Using inferred edit actions from your prompt. Review the diff and apply.');
  }

  const hunks = expandActionsToHunks(actions);
  const changes = await buildAiActionsPreview(hunks);
  const decision = options.decision ?? (await askWhatToApply(changes));
  if (!decision) return void showStatus('Apply cancelled');
  const agreed = new Set(
    (options.shown ?? changes).flatMap((one) => (one.doubt === TAKES_OUT ? hunks[one.actionIndex]! : [])),
  );
  const writing = { ...options, agreed, isFree: freeFromNow() };
  if (decision === 'all') {
    await options.beforeWriting?.(hunks, []);
    return report(await applyActions(hunks, writing));
  }
  if (!decision.size) {
    return void showStatus(
      'No AI actions selected — check at least one change, or use Apply for all',
      FAILURE_HOLD,
    );
  }
  const texts = new Map(changes.toReversed().map(({ filePath, before }) => [filePath, before]));
  const chosen = chooseActions(hunks, (index) => decision.has(index), folder.peek(), texts);
  const taken = new Set(changes.flatMap((one) => (decision.has(one.actionIndex) ? one.filePath : [])));
  const untouched = changes.filter(({ filePath }) => !taken.has(filePath));
  await options.beforeWriting?.(
    chosen,
    untouched.map(({ actionIndex }) => hunks[actionIndex]!),
  );
  const result = report(await applyActions(chosen, writing));
  return { ...result, left: new Set(untouched.map(({ filePath }) => filePath)) };
}

const isInferred = ({ meta }: FileActionRecord): boolean => meta?.inferred === true && !meta.doubt;

function report(result: AiApplyResult, what = 'file change'): AiApplyResult {
  const { applied, failed, doubted, kept } = result;
  const done = applied ? `Applied ${counted(applied, what)}` : 'No AI actions were applied';
  const left = doubted.map(({ path }) => ({ path, message: TAKES_OUT }));
  const problem = [...failed, ...left, ...kept][0];
  if (!problem) showStatus(done);
  else {
    const name = basename(problem.path);
    const named = problem.message.includes(name) ? problem.message : `${name}: ${problem.message}`;
    showStatus(`${done}. ${named}`, FAILURE_HOLD);
  }
  return result;
}
