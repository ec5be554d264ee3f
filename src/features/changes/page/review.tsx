/** Review & Apply: shows what the agent wants to change and writes what the user lets through. */
import { type ReadonlySignal, signal } from '@preact/signals';
import { counted } from '../../../text.ts';
import { freeFromNow } from '../../editor/page/hands.ts';
import { canApplyAiFileMutations, type FileGate, getAiFileMutationBlockReason } from '../../prompt/modes.ts';
import { showStatus } from '../../status/page/status.ts';
import { basename } from '../../workspace/paths.ts';
import { type AiApplyResult, type FileActionRecord, isDeletion } from '../actions.ts';
import { expandActionsToHunks } from '../hunks.ts';
import { formatAiApplyError } from '../new-text.ts';
import type { Agreed, ApplyOptions } from './apply.ts';
import { buildAiActionsPreview, type PreviewedChange } from './preview.ts';
import { type AiDiffDecision, askWhatToApply } from './review-dialog.tsx';

const inFlight = signal(false);

/** While it is true, a second review cannot start. */
export const aiReviewApplyInFlight: ReadonlySignal<boolean> = inFlight;

interface ChoiceOptions {
  /** The composer's mode and what else decides whether files may change now. */
  readonly gate: FileGate;
  /** Writes what was chosen. */
  readonly write: (actions: readonly FileActionRecord[], options: ApplyOptions) => Promise<Outcome>;
}

export interface ReviewOptions extends ChoiceOptions {
  /** The setting `aiAutoApplyInferredEdits`: edits that the workbench read from the prompt need no review. */
  readonly applyInferred: boolean;
}

/** What a person has chosen of the changes that they were shown, hunk by hunk. */
export interface Choice {
  readonly chosen: readonly FileActionRecord[];
  /** It can be looked at again. */
  readonly left: readonly FileActionRecord[];
  readonly agreed: Agreed;
}

/** What became of what was chosen. */
export type Outcome = Pick<AiApplyResult, 'applied' | 'notDone'>;

export type ReviewResult = Outcome & Choice;

export function choiceOf(shown: readonly PreviewedChange[], decision: AiDiffDecision): Choice {
  const those = (fits: (change: PreviewedChange) => boolean) =>
    shown.filter(fits).map(({ action }) => action);
  const isTaken = ({ actionIndex }: PreviewedChange) => decision === 'all' || decision.has(actionIndex);
  return {
    chosen: those(isTaken),
    left: those((change) => !isTaken(change)),
    agreed: new Map(
      shown
        .filter(({ action, isOfSince }) => isOfSince || isDeletion(action))
        .map(({ action, before }) => [action, before]),
    ),
  };
}

/** Asks what is to be written, and writes that. Says in the status line what came of it. Undefined when nothing was written. */
export const reviewAndApply = (
  actions: readonly FileActionRecord[],
  options: ReviewOptions,
): Promise<ReviewResult | undefined> => alone(options, () => review(actions, options));

/** The same for what was chosen already. */
export const applyChoice = (choice: Choice, options: ChoiceOptions): Promise<ReviewResult | undefined> =>
  alone(options, () => write(choice, options));

async function alone<T>({ gate }: ChoiceOptions, work: () => Promise<T>): Promise<T | undefined> {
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
    const result = await options.write(actions, {});
    if (result.applied)
      return { ...report(result, 'inferred edit'), chosen: actions, left: [], agreed: new Map() };
  }
  if (actions.some(isInferred)) {
    showStatus('Using inferred edit actions from your prompt. Review the diff and apply.');
  }

  const changes = await buildAiActionsPreview(expandActionsToHunks(actions));
  const decision = await askWhatToApply(changes);
  if (!decision) return void showStatus('Apply cancelled');
  return write(choiceOf(changes, decision), options);
}

async function write(choice: Choice, options: ChoiceOptions): Promise<ReviewResult | undefined> {
  const { chosen, agreed } = choice;
  if (!chosen.length) return void showStatus(NOTHING_CHOSEN, FAILURE_HOLD);
  return { ...choice, ...report(await options.write(chosen, { agreed, isFree: freeFromNow() })) };
}

const isInferred = ({ meta }: FileActionRecord): boolean => meta?.inferred === true && !meta.doubt;

function report(result: Outcome, what = 'file change'): Outcome {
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
