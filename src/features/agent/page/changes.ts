/**
 * Brings the file changes of a turn to the disk, or to the person's review, or notes why they were left alone.
 * Which of the three, `decideChanges` says alone: later ways to obtain changes hand them to `landActions`.
 */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import {
  type AiApplyResult,
  actionTarget,
  type FileActionRecord,
  normalizeActions,
  readActions,
} from '../../changes/actions.ts';
import {
  type Asked,
  beginMissing,
  type Decision,
  decideChanges,
  filesInReply,
  isBegun,
  isNewFile,
} from '../../changes/decide.ts';
import { formatAiApplyError } from '../../changes/new-text.ts';
import { applyActions } from '../../changes/page/apply.ts';
import { ensureWorkspaceForAiApply } from '../../changes/page/ensure-folder.ts';
import { inferSimpleReplaceEditFromPromptWithDisk } from '../../changes/page/infer.ts';
import { buildAiActionsPreview } from '../../changes/page/preview.ts';
import { lookAtProject } from '../../changes/page/project.ts';
import { NO_ACTIONS, reviewAndApply } from '../../changes/page/review.tsx';
import { getRepairedFileMutationActions } from '../../changes/repair.ts';
import { bubblesBefore, promptsIn } from '../../chat/page/chats.ts';
import type { Turn } from '../../chat/page/turn.ts';
import { model } from '../../composer/page/composer.ts';
import { targetOf } from '../../context/page/targets.ts';
import { documentAt } from '../../editor/page/documents.ts';
import { settings } from '../../preferences/page/settings.ts';
import { canApplyAiFileMutations } from '../../prompt/modes.ts';
import { showStatus } from '../../status/page/status.ts';
import { resolveActionFilePath } from '../../workspace/action-paths.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename } from '../../workspace/paths.ts';
import { offerAgentMode } from './local-answers.ts';
import { contextFor } from './request.ts';
import { Run } from './run.ts';

/** Takes what the agent has sent: as actions, else in the text of its reply, else the edit that the prompt spells out. */
export async function landChanges(run: Run, reply: string): Promise<void> {
  const open = run.openActions;
  const isSilent = !open.length && !run.actions.length && !run.changedPaths.length;
  const asked = await askedOf(run, open);
  const spelledOut = run.wish.isWork
    ? await inferSimpleReplaceEditFromPromptWithDisk(run.prompt, targetOf(run.prompt), run.selection)
    : null;
  const inText = isSilent ? filesInReply(reply, asked) : [];
  const instead = isSilent && spelledOut && !inText.length ? [spelledOut] : inText;
  const repaired = getRepairedFileMutationActions(open, spelledOut, {
    workspace: folder.peek(),
    textOf: (path) => documentAt(path)?.read(),
  });
  const actions = isSilent ? instead : repaired;
  await carryOut(run, [
    ...decideChanges(actions, asked),
    ...beginMissing([...actions, ...run.actions], asked),
  ]);
}

/** Takes changes that were obtained later: they pass the same decision. */
async function landActions(run: Run, actions: readonly FileActionRecord[]): Promise<void> {
  await carryOut(run, decideChanges(actions, await askedOf(run, actions)));
}

/** Keeps what a run had ready that ended before its last word. The person decides: nothing is written any more. */
export async function offerWhatIsLeft(run: Run): Promise<void> {
  if (!run.openActions.length) return;
  const decisions = decideChanges(run.openActions, await askedOf(run, run.openActions));
  if (run.folder !== folder.peek()) return;
  await carryOut(
    run,
    decisions.map((one) => (one.outcome === 'written' ? { ...one, outcome: 'offered' } : one)),
  );
}

async function askedOf(run: Run, actions: readonly FileActionRecord[]): Promise<Asked> {
  const { wish, gate } = run;
  const project = await lookAtProject(actions, wish.created);
  return { wish, gate, project, autoApply: settings.peek().aiAutoApplyActions, made: run.made };
}

async function carryOut(run: Run, decisions: readonly Decision[]): Promise<void> {
  const those = (outcome: Decision['outcome']) =>
    decisions.filter((decision) => decision.outcome === outcome);
  const { notes } = run.turn;
  const refused = those('refused');
  for (const why of new Set(refused.map((decision) => decision.why))) {
    const files = refused.filter((decision) => decision.why === why).map(({ action }) => nameOf(action));
    notes.value = [...notes.peek(), `${[...new Set(files)].join(', ')} left alone: ${why}`];
  }
  const written = those('written').map(({ action }) => action);
  // What is only begun counts as no change, and so is a batch of its own.
  for (const batch of [written.filter((action) => !isBegun(action)), written.filter(isBegun)]) {
    if (!batch.length) continue;
    const { failed, kept } = await writeChanges(run, batch);
    const problems = [...failed, ...kept].map(
      ({ path, message }) => `${basename(path)} not changed: ${message.replace(/\.$/, '')}`,
    );
    notes.value = [...notes.peek(), ...problems];
  }
  if (those('offered').length) await offerReview(run, those('offered'));
}

const nameOf = (action: FileActionRecord): string => basename(actionTarget(action));

// ---- before a command

/**
 * What the agent has changed so far must be on disk before a command looks at it. Says why that cannot be, for agent
 * and person alike; empty when the command may run.
 */
export async function writeBeforeCommand(run: Run, pending: readonly FileActionRecord[]): Promise<string> {
  const asked = await askedOf(run, pending);
  const decisions = decideChanges(pending, asked);
  if (!decisions.length) return '';
  const refused = decisions.filter(({ outcome }) => outcome === 'refused');
  if (refused.length) {
    const files = [...new Set(refused.map(({ action }) => actionTarget(action)))];
    return `the prompt keeps ${files.join(', ')} from being changed before it.`;
  }
  if (!run.wish.isWork) return 'the prompt asks for no change of files, and those before it wait for review.';
  const left = decisions.map(({ action }) => action).filter((action) => !run.hasWritten(action));
  if (!left.length) return '';
  for (const action of left)
    if (isNewFile(action, asked.project)) run.made.add(asked.project.placeOf(actionTarget(action))!);
  const { applied, failed, message } = await writeChanges(run, left);
  const problem = failed[0]?.message || message;
  if (problem || !applied)
    return problem || 'Pending file edits could not be applied before the shell command.';
  run.note(`Applied ${applied} pending file change${applied === 1 ? '' : 's'} before shell`, 'success', {
    kind: 'edit',
  });
  return '';
}

// ---- on the way to the disk

/** Writes changes in the run's name and keeps account of them. What could not be written is in the result. */
async function writeChanges(run: Run, actions: readonly FileActionRecord[]): Promise<AiApplyResult> {
  const nothing = (message: string): AiApplyResult => ({
    ok: false,
    batch: '',
    applied: 0,
    changedPaths: [],
    changedFiles: [],
    failed: actions.map((action) => ({ path: actionTarget(action), message })),
    kept: [],
    message,
  });
  const obstacle = await whyNoFolder(run);
  if (obstacle) return nothing(obstacle);
  try {
    const result = await applyActions(actions, optionsOf(run));
    if (!result.ok) return nothing(result.message ?? '');
    const left = new Set([...result.failed, ...result.kept].map(({ path }) => path));
    const isDone = (action: FileActionRecord) => !left.has(actionTarget(action).trim());
    account(run, normalizeActions(actions).filter(isDone), result);
    if (result.applied)
      showStatus(`AI applied ${result.applied} file change${result.applied === 1 ? '' : 's'}`);
    return result;
  } catch (failure) {
    return nothing(formatAiApplyError(failure));
  }
}

const optionsOf = ({ gate, folder }: Run) => ({ gate, folder });

let picking = false;
/** A folder is being picked for changes that have none to go to: opening it ends no run. */
export const isPickingFolder = (): boolean => picking;

/**
 * Why there is no folder for the run's changes; empty when there is. A run belongs to its folder; one that began
 * without any takes the folder that is picked for its changes.
 */
async function whyNoFolder(run: Run): Promise<string> {
  if (run.folder) return run.folder === folder.peek() ? '' : 'The folder of this change is no longer open.';
  picking = true;
  const isPicked = await ensureWorkspaceForAiApply().finally(() => (picking = false));
  run.folder = folder.peek();
  return isPicked ? '' : 'Open a workspace folder to apply AI file changes.';
}

function account(run: Run, actions: readonly FileActionRecord[], result: AiApplyResult): void {
  const { batch: id, applied, changedFiles: files } = result;
  const { batches } = run.turn;
  if (!applied) return;
  const batch = { id, actions, files, isBegun: actions.every(isBegun), at: Date.now(), isUndone: false };
  batches.value = [...batches.peek(), batch];
}

// ---- on the way to the review

/** The turn's own card, from which the changes can be reviewed for as long as it stands there. */
async function offerReview(run: Run, decisions: readonly Decision[]): Promise<void> {
  const all = await filesOf(decisions);
  const files = all.flatMap(({ changesNothing, ...file }) => (changesNothing ? [] : file));
  const { notes } = run.turn;
  const same = new Set(all.flatMap(({ name, changesNothing }) => (changesNothing ? name : [])));
  notes.value = [...notes.peek(), ...[...same].map((name) => `${name} reads so already`)];
  if (all.length && !files.length) return;
  const actions = decisions.map(({ action }) => action);
  run.turn.proposal.value = { state: 'open', files, actions, review: () => reviewOffer(run, actions) };
}

async function reviewOffer(run: Run, actions: readonly FileActionRecord[]): Promise<void> {
  const { proposal } = run.turn;
  if (!run.canChangeFiles) offerAgentMode(run.turn, run.prompt);
  const obstacle = run.canChangeFiles && (await whyNoFolder(run));
  if (obstacle) return showStatus(obstacle);
  const applyInferred = settings.peek().aiAutoApplyInferredEdits;
  const result = await reviewAndApply(actions, { ...optionsOf(run), applyInferred });
  if (!result?.applied) return;
  account(run, actions, result);
  const { files, ...offer } = proposal.peek()!;
  const left = actions.filter((action) =>
    result.left?.has(resolveActionFilePath(actionTarget(action), folder.peek())),
  );
  proposal.value = left.length
    ? {
        state: 'open',
        files: files.filter(({ path }) => result.left?.has(path)),
        actions: left,
        review: () => reviewOffer(run, left),
      }
    : { ...offer, files, state: 'applied' };
}

/** A turn that comes back with its chat can be reviewed as before: what its own prompt allows still decides. */
export function reviveTurn(turn: Turn): void {
  const { prompt, mode = 'agent', mayChangeFiles } = turn;
  const isReadOnly = !mayChangeFiles && canApplyAiFileMutations({ mode });
  let made: Run | undefined;
  const run = () => {
    const earlier = promptsIn(bubblesBefore(turn));
    made ??= new Run({ prompt, mode, images: [], isReadOnly, earlier }, turn);
    return made;
  };
  turn.findChanges.value = () => reviewWhatWasSaid(run());
  const offer = turn.proposal.peek();
  if (offer) turn.proposal.value = { ...offer, review: () => reviewOffer(run(), offer.actions) };
}

/** An edit that the agent did not send itself. */
const FROM_PROMPT = 'read from your prompt';

async function filesOf(decisions: readonly Decision[]) {
  const changes = await buildAiActionsPreview(decisions.map(({ action }) => action)).catch(() => []);
  return changes.map(({ actionIndex, filePath: path, basename: name, plus, minus, before, problem }) => ({
    changesNothing: !problem && before !== '' && plus + minus === 0,
    path,
    name,
    plus,
    minus,
    note: decisions[actionIndex]!.why || (decisions[actionIndex]!.action.meta?.inferred ? FROM_PROMPT : ''),
  }));
}

const ACTIONS_ONLY =
  'Return structured file actions only. Do not answer with plain chat text. Use create_file, apply_edit (exact snippet/range), or write_full_file (≤500 lines) for concrete code changes.';

/** Asks the backend for the changes that a reply only talks of, and opens their review. */
export async function reviewWhatWasSaid(run: Run): Promise<void> {
  showStatus('Asking the agent for these changes…');
  const context = { ...(await contextFor(run)), composer_mode: 'agent' };
  const message = `${run.prompt}\n\n${ACTIONS_ONLY}`;
  const answer = await desktopIDE.aiChat({ message, context, history: [], agent: model.peek() });
  if (answer.ok) await landActions(run, readActions(answer.actions));
  const { proposal, batches } = run.turn;
  if (proposal.peek()?.state === 'open') await proposal.peek()!.review();
  else if (!batches.peek().length) showStatus(NO_ACTIONS, 8_000);
}
