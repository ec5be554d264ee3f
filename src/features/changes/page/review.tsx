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
import { formatAiApplyError, isOfSince } from '../new-text.ts';
import { type ApplyOptions, applyActions } from './apply.ts';
import { fullPathOf } from './given.ts';
import { buildAiActionsPreview, type PreviewedChange } from './preview.ts';
import { type AiDiffDecision, askWhatToApply } from './review-dialog.tsx';

const inFlight = signal(false);

/** While it is true, a second review cannot start. */
export const aiReviewApplyInFlight: ReadonlySignal<boolean> = inFlight;

export interface ReviewOptions extends ApplyOptions {
  /** The setting `aiAutoApplyInferredEdits`: edits that the workbench read from the prompt need no review. */
  readonly applyInferred: boolean;
  /** Where the actions are made anew for each review: what they were made from. */
  readonly offer?: object;
}

export interface ReviewResult extends AiApplyResult {
  /** Files of which the person took nothing; they can be looked at again. */
  readonly left?: ReadonlySet<string>;
}

/** What a person has chosen of the changes that they were shown, hunk by hunk. */
export interface Choice {
  readonly chosen: readonly FileActionRecord[];
  /** Those of files of which nothing was taken. */
  readonly left: readonly FileActionRecord[];
  /** Files of which only some were taken, by absolute path. */
  readonly partly: ReadonlySet<string>;
  /** Of these they have seen that they take out what was written since. */
  readonly agreed: ReadonlySet<FileActionRecord>;
}

export function choiceOf(
  hunks: readonly FileActionRecord[],
  shown: readonly PreviewedChange[],
  decision: AiDiffDecision,
): Choice {
  const those = (fits: (change: PreviewedChange) => boolean) =>
    shown.filter(fits).map(({ actionIndex }) => hunks[actionIndex]!);
  const agreed = new Set(those(({ doubt }) => isOfSince(doubt)));
  if (decision === 'all') return { chosen: hunks, left: [], partly: new Set(), agreed };
  const texts = new Map(shown.toReversed().map(({ filePath, before }) => [filePath, before]));
  const filesWith = (isTaken: boolean) =>
    new Set(shown.flatMap((one) => (decision.has(one.actionIndex) === isTaken ? one.filePath : [])));
  const taken = filesWith(true);
  return {
    chosen: chooseActions(hunks, (index) => decision.has(index), folder.peek(), texts),
    left: those(({ filePath }) => !taken.has(filePath)),
    partly: new Set([...filesWith(false)].filter((path) => taken.has(path))),
    agreed,
  };
}

/** Asks what is to be written, and writes that. Says in the status line what came of it. Undefined when nothing was written. */
export const reviewAndApply = (
  actions: readonly FileActionRecord[],
  options: ReviewOptions,
): Promise<ReviewResult | undefined> => alone(options, () => review(actions, options));

/** The same for what was chosen already. */
export const applyChoice = (choice: Choice, options: ApplyOptions): Promise<AiApplyResult | undefined> =>
  alone(options, () => write(choice, options));

async function alone<T>({ gate }: ApplyOptions, work: () => Promise<T>): Promise<T | undefined> {
  if (inFlight.peek()) return void showStatus('Apply already in progress…');
  if (!canApplyAiFileMutations(gate)) return void showStatus(getAiFileMutationBlockReason(gate));
  inFlight.value = true;
  try {
    return await work();
  } catch (failure) {
    showStatus(formatAiApplyError(failure), FAILURE_HOLD);
    return undefined;
  } finally {
    inFlight.value = false;
  }
}

export const NO_ACTIONS = 'There is nothing to apply: the agent has given no changes of files.';
const NOTHING_CHOSEN = 'No AI actions selected — check at least one change, or use Apply for all';

/** How long a failure stays in the status line, in ms. */
const FAILURE_HOLD = 8_000;

async function review(
  actions: readonly FileActionRecord[],
  options: ReviewOptions,
): Promise<ReviewResult | undefined> {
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
  const decision = await askWhatToApply(changes, options.offer ?? actions);
  if (!decision) return void showStatus('Apply cancelled');
  const choice = choiceOf(hunks, changes, decision);
  const result = await write(choice, options);
  const left = choice.left.map(fullPathOf);
  return result && { ...result, left: new Set(left) };
}

async function write(
  { chosen, agreed, partly }: Choice,
  options: ApplyOptions,
): Promise<AiApplyResult | undefined> {
  if (!chosen.length) return void showStatus(NOTHING_CHOSEN, FAILURE_HOLD);
  const result = await applyActions(chosen, { ...options, agreed, isFree: freeFromNow() });
  return report({ ...result, partly });
}

const isInferred = ({ meta }: FileActionRecord): boolean => meta?.inferred === true && !meta.doubt;

function report(result: AiApplyResult, what = 'file change'): AiApplyResult {
  const { applied, notDone } = result;
  const done = applied ? `Applied ${counted(applied, what)}` : 'No AI actions were applied';
  const problem = notDone.find(({ how }) => how !== 'needless') ?? notDone[0];
  if (!problem) showStatus(done);
  else {
    const name = basename(problem.action.path);
    const named = problem.why.includes(name) ? problem.why : `${name}: ${problem.why}`;
    showStatus(`${done}. ${named}`, FAILURE_HOLD);
  }
  return result;
}
