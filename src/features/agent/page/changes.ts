/**
 * Brings the file changes of a turn to the disk, or to the person's review, or notes why they were left alone.
 * Which of the three, `decideChanges` says alone.
 */
import { asName } from '../../../text.ts';
import {
  type ChangedFile,
  type FileActionRecord,
  isDeletion,
  type NotDone,
  writesWhole,
} from '../../changes/actions.ts';
import {
  type Asked,
  type Decision,
  decideChanges,
  isNewFile,
  noted,
  refusalsIn,
} from '../../changes/decide.ts';
import { type ApplyOptions, FOLDER_GONE } from '../../changes/page/apply.ts';
import { ensureWorkspaceForAiApply } from '../../changes/page/ensure-folder.ts';
import { fullPathOf } from '../../changes/page/given.ts';
import { changesNothing } from '../../changes/page/preview.ts';
import { lookAtProject } from '../../changes/page/project.ts';
import {
  applyChoice,
  type Choice,
  NO_ACTIONS,
  type Outcome,
  type ReviewResult,
  reviewAndApply,
} from '../../changes/page/review.tsx';
import { bubblesBefore, promptsIn } from '../../chat/page/chats.ts';
import { addNotes, type Note, openIn, type Proposal, putProposal, type Turn } from '../../chat/page/turn.ts';
import { settings } from '../../preferences/page/settings.ts';
import { canApplyAiFileMutations } from '../../prompt/modes.ts';
import { showFailure, showStatus } from '../../status/page/status.ts';
import { resolveActionFilePath } from '../../workspace/action-paths.ts';
import { folder } from '../../workspace/page/folder.ts';
import { relativePath } from '../../workspace/paths.ts';
import { askForActions } from './ask-again.ts';
import { noteFaultsBefore } from './faults.ts';
import { offerAgentMode } from './local-answers.ts';
import { beginErrand, Run } from './run.ts';
import { byTurn, changesIn, holds, previewOf, waitingBefore, withoutThose, writeAll } from './waiting.ts';

/** Takes what was found for the turn. */
export const landChanges = async (run: Run, actions: readonly FileActionRecord[]): Promise<void> =>
  carryOut(run, actions, await askedOf(run, actions));

/** Keeps what a run had ready that ended before its last word. The person decides: nothing is written any more. */
export async function offerWhatIsLeft(run: Run): Promise<void> {
  if (run.openChanges.length) await offerChanges(run, run.openChanges);
}

/** Nothing of them is written before the person has looked at it. */
export async function offerChanges(run: Run, actions: readonly FileActionRecord[]): Promise<void> {
  const asked = { ...(await askedOf(run, actions)), onlyChecks: false, isForPerson: () => true };
  if (run.folder === folder.peek()) await carryOut(run, actions, asked);
}

export async function askedOf(run: Run, actions: readonly FileActionRecord[]): Promise<Asked> {
  const { wish, made, declined } = run.errand;
  const project = await lookAtProject(actions);
  return {
    wish,
    gate: run.gate,
    project,
    autoApply: settings.peek().aiAutoApplyActions,
    made,
    onlyChecks: run.followUp === 'check',
    isForPerson(place) {
      // What it has made, and is gone again, somebody has deleted.
      const isDeclined = declined.has(place) || (made.has(place) && !project.exists(place));
      // What waits for the person goes on waiting, whoever goes on from it.
      const isWaiting = waitingBefore(run.turn).some(({ path }) => project.placeOf(path) === place);
      // Nobody knows yet what stands in the folder that the changes will go to.
      return isDeclined || isWaiting || !run.folder;
    },
  };
}

async function carryOut(run: Run, all: readonly FileActionRecord[], asked: Asked): Promise<void> {
  const own = await withRepeated(run.turn, await withoutTakenBack(run.turn, all, asked), asked);
  const decisions = decideChanges(own, asked);
  const those = (outcome: Decision['outcome']) =>
    decisions.filter((decision) => decision.outcome === outcome);
  addNotes(run.turn, ...refusalsIn(decisions));
  const written = those('written').map(({ action }) => action);
  const offered = those('offered').map(noted);
  if (written.length) {
    const result = await writeChanges(run, written, asked);
    noteProblems(run.turn, result.notDone);
    const open = run.folder === folder.peek() ? await stillOpenIn(run.turn, result.notDone) : [];
    offered.push(...open.map(noted));
  }
  if (offered.length) await offerReview(run.turn, offered);
}

/**
 * Its changes without those of files that only wait, and that it takes back: these do not come. Nor goes a file that was to, and
 * that it changes instead.
 */
async function withoutTakenBack(
  turn: Turn,
  own: readonly FileActionRecord[],
  { project }: Asked,
): Promise<FileActionRecord[]> {
  const { placeOf, exists } = project;
  const isOver = (earlier: FileActionRecord, later: FileActionRecord) =>
    placeOf(earlier.path) === placeOf(later.path) &&
    (later.type === 'delete_file' ? !exists(later.path) : isDeletion(earlier));
  const over = waitingBefore(turn).filter((action) => own.some((later) => isOver(action, later)));
  await replace(turn, over);
  return own.filter((later) => later.type !== 'delete_file' || !over.some((action) => isOver(action, later)));
}

/**
 * Its changes with those that wait and that it only repeats, as after "ok, then write it": this prompt says what becomes of them.
 */
async function withRepeated(
  turn: Turn,
  own: readonly FileActionRecord[],
  { project: { placeOf } }: Asked,
): Promise<readonly FileActionRecord[]> {
  const waiting = waitingBefore(turn);
  if (!waiting.length) return own;
  const isAt = (one: FileActionRecord, other: FileActionRecord) => placeOf(one.path) === placeOf(other.path);
  // An edit that only adds something would fit once more.
  const repeats = (await previewOf(turn, own)).filter(
    (change) =>
      holds(waiting, change.action) ||
      (changesNothing(change) && waiting.some((action) => isAt(action, change.action))),
  );
  // A part of what waits for a file brings no more of it along than it says.
  const again = waiting.filter((action) =>
    repeats.some(
      (repeat) =>
        holds([action], repeat.action) || (writesWhole(repeat.action) && isAt(action, repeat.action)),
    ),
  );
  await replace(turn, again);
  return [
    ...again.map(({ meta, ...action }) => ({ ...action, meta: { ...meta, turn: undefined } })),
    ...own.filter((_, at) => !repeats.some(({ actionIndex }) => actionIndex === at)),
  ];
}

/** What the person can still have written: once there is room on the disk again, for example. */
async function stillOpenIn(turn: Turn, notDone: readonly NotDone[]): Promise<NotDone[]> {
  const open = notDone.filter(({ how }) => how !== 'needless');
  const actions = open.map(({ action }) => action);
  const changes = open.length ? await previewOf(turn, actions) : [];
  return changes.flatMap(({ actionIndex, problem }) => (problem ? [] : open[actionIndex]!));
}

const noteProblems = (turn: Turn, notDone: readonly NotDone[]): void =>
  addNotes(
    turn,
    ...notDone.flatMap(({ action, how, why }) => (how === 'doubted' ? [] : leftOut(action.path, why))),
  );

function leftOut(target: string, problem: string): Note {
  const path = resolveActionFilePath(target, folder.peek());
  const name = path ? relativePath(folder.peek(), path) : target;
  return { path, name: asName(name), why: reasonIn(problem), at: Date.now() };
}

/** What follows the first sentence is advice for the agent. */
const reasonIn = (problem: string): string => problem.replace(/\.(?:\s.*)?$/s, '');

// ---- on the way to the disk

/** Writes changes in the run's name and keeps account of them. What could not be written is in the result. */
export async function writeChanges(
  run: Run,
  actions: readonly FileActionRecord[],
  { project }: Asked,
): Promise<Outcome> {
  // To the person, files that the agent has just made stay as new as they were, whatever it does to them next.
  for (const action of actions) {
    if (!isNewFile(action, project) || action.meta?.renaming) continue;
    run.errand.made.add(project.placeOf(action.path)!);
    run.errand.asked.shown.add(fullPathOf(action));
  }
  const nothing = (why: string): Outcome => ({
    applied: 0,
    notDone: actions.map((action) => ({ action, how: 'failed', why })),
  });
  if (!run.folder || run.folder !== folder.peek()) return nothing(FOLDER_GONE);
  if (run.mode === 'agent') await noteFaultsBefore(run.errand, actions.map(fullPathOf));
  const result = await writeAll(run.turn, actions, { folder: run.folder, isFree: run.errand.isFree });
  const done = withoutThose(actions, result.notDone);
  await takeOut(run.turn, done);
  run.given.follow(done);
  return result;
}

let picking = false;
/** A folder is being picked for changes that have none to go to: opening it ends no run. */
export const isPickingFolder = (): boolean => picking;

/**
 * Why there is no folder for the run's changes; empty when there is. A run belongs to its folder; one that began
 * without any takes the folder that is picked to review its changes.
 */
async function whyNoFolder(run: Run): Promise<string> {
  if (run.folder) return run.folder === folder.peek() ? '' : FOLDER_GONE;
  picking = true;
  const isPicked = await ensureWorkspaceForAiApply().finally(() => (picking = false));
  run.folder = folder.peek();
  return isPicked ? '' : 'Open a workspace folder to apply AI file changes.';
}

// ---- on the way to the review

/**
 * The turn's own card, from which the changes can be reviewed for as long as it stands there. It takes the place of `old`, also where
 * none of them can be made.
 */
async function offerReview(
  turn: Turn,
  actions: readonly FileActionRecord[],
  state: Proposal['state'] = 'open',
  old = openIn(turn),
): Promise<void> {
  const all = await filesOf(turn, actions);
  const isPossible = all.some(({ isNeedless, problem }) => !isNeedless && !problem);
  const left = all.flatMap(({ path, name, isNeedless, problem }) => {
    if (isNeedless) return `${asName(name)} reads so already`;
    return problem && !isPossible ? leftOut(path, problem) : [];
  });
  addNotes(turn, ...left);
  if (!actions.length || (all.length && !isPossible)) return putProposal(turn, undefined, old);
  putProposal(turn, { state, files: proposedIn(all), actions }, old);
}

export const proposedIn = (all: Awaited<ReturnType<typeof filesOf>>): ChangedFile[] =>
  all.flatMap(({ isNeedless, problem, ...file }) => (isNeedless ? [] : file));

/** Lets the person choose what is written, of changes that the reply only talks of as well. */
export async function reviewChanges(run: Run, offer = run.turn.proposals.peek()[0]): Promise<void> {
  if (offer) await reviewOffer(run, offer);
  else await reviewWhatWasSaid(run);
}

async function reviewOffer(run: Run, offer: Proposal): Promise<void> {
  if (!run.canChangeFiles) offerAgentMode(run.turn, run.prompt);
  const obstacle = run.canChangeFiles && (await whyNoFolder(run));
  if (obstacle) return showStatus(obstacle);
  const { turn } = run;
  const applyInferred = settings.peek().aiAutoApplyInferredEdits;
  // What the person has decided on before they look at by itself.
  const shown = [...(offer.state === 'open' ? waitingBefore(turn) : []), ...changesIn(turn, offer)];
  await settle(turn, offer, await reviewAndApply(shown, { ...writingFor(run), applyInferred }));
}

const writingFor = ({ gate, folder, turn }: Run) => ({
  gate,
  write: (actions: readonly FileActionRecord[], options: ApplyOptions) =>
    writeAll(turn, actions, { ...options, folder }),
});

/** Takes what the person has chosen elsewhere of what a turn offers. */
export async function takeChoice(run: Run, offer: Proposal, choice: Choice): Promise<void> {
  await settle(run.turn, offer, await applyChoice(choice, writingFor(run)));
}

/** After a review each reply goes on offering what was left of its changes. */
async function settle(turn: Turn, offer: Proposal, result: ReviewResult | undefined): Promise<void> {
  if (!result?.applied) return;
  for (const [owner] of byTurn(turn, [...result.chosen, ...result.left])) {
    const isOwn = (action: FileActionRecord) => byTurn(turn, [action]).has(owner);
    const notDone = result.notDone.filter(({ action }) => isOwn(action));
    noteProblems(owner, notDone);
    const unable = (await stillOpenIn(owner, notDone)).map(({ action }) => action);
    const itsOffer = owner === turn ? offer : openIn(owner)!;
    // What is in doubt was in no review but its own.
    const unseen = changesIn(owner, itsOffer).filter(({ meta }) => owner !== turn && meta?.doubt);
    await offerReview(owner, [...unseen, ...result.left.filter(isOwn), ...unable], 'left', itsOffer);
  }
}

/** What was written before a command, or is replaced, earlier replies offer no more. */
async function takeOut(turn: Turn, taken: readonly FileActionRecord[]): Promise<void> {
  for (const [owner, its] of byTurn(turn, taken)) {
    const offer = openIn(owner);
    if (owner === turn || !offer) continue;
    const rest = changesIn(owner, offer).filter((action) => !holds(its, action));
    await offerReview(owner, rest, 'open', offer);
  }
}

async function replace(turn: Turn, waiting: readonly FileActionRecord[]): Promise<void> {
  await takeOut(turn, waiting);
  for (const [other] of byTurn(turn, waiting)) addNotes(other, 'replaced by a later reply');
}

/** For a turn that comes back with its chat: what its own prompt allows still decides. */
export function runOf(turn: Turn): Run {
  const { prompt, mode = 'agent', mayChangeFiles, subject } = turn;
  const isReadOnly = !mayChangeFiles && canApplyAiFileMutations({ mode });
  const errand = beginErrand(prompt, promptsIn(bubblesBefore(turn)), { subject });
  return new Run({ prompt, mode, isReadOnly, subject, errand }, turn);
}

/** An edit that the agent did not send itself. */
const FROM_PROMPT = 'read from your prompt';

export async function filesOf(turn: Turn, actions: readonly FileActionRecord[]) {
  const changes = await previewOf(turn, actions).catch(() => []);
  return changes.map((change) => {
    const { action, filePath: path, basename: name, plus, minus, problem } = change;
    const { note, inferred } = action.meta ?? {};
    const isDeleted = action.type === 'delete_file';
    // Without a folder nobody knows yet which files are there.
    const obstacle = folder.peek() && reasonIn(problem);
    return {
      isNeedless: changesNothing(change),
      problem: obstacle,
      path,
      name,
      plus,
      minus,
      note: obstacle || note || (inferred ? FROM_PROMPT : isDeleted ? 'would be deleted' : ''),
    };
  });
}

const STOP_ASKING = 'Stop asking';

/** Asks the platform for the changes that a reply only talks of, and opens their review. False when none came. */
async function reviewWhatWasSaid(run: Run): Promise<boolean> {
  const { batches, offers } = run.turn;
  const before = offers.peek();
  if (before.some(({ label }) => label === STOP_ASKING)) return false;
  const asking = new AbortController();
  const { signal } = asking;
  offers.value = [{ label: STOP_ASKING, isAside: true, run: () => asking.abort() }];
  showStatus('Asking the agent for these changes…');
  const actions = await askForActions(run, { signal })
    .catch((failure) => {
      if (!signal.aborted) throw failure;
    })
    .finally(() => (offers.value = before));
  if (!actions?.length) {
    if (actions) showStatus(NO_ACTIONS, 8_000);
    else showStatus('The agent is no longer asked for these changes');
    return false;
  }
  await offerChanges(run, actions);
  const offer = openIn(run.turn);
  if (offer) await reviewOffer(run, offer);
  else if (!batches.peek().length) showStatus(NO_ACTIONS, 8_000);
  return offer !== undefined;
}

/** The reply may be all that was wanted, or only talk of changes: the person knows. */
export function offerToAsk(run: Run): void {
  const { offers } = run.turn;
  const offer = {
    label: 'Ask for the changes',
    isAside: true,
    async run() {
      if (await reviewWhatWasSaid(run).catch(showFailure))
        offers.value = offers.peek().filter((other) => other !== offer);
    },
  };
  offers.value = [...offers.peek(), offer];
}
