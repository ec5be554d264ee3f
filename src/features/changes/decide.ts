/**
 * What becomes of the file changes that the agent proposes. Every way to the disk asks here.
 *
 *   refused   never happens, and the person is told why
 *   offered   waits for the person's review; with a doubt in its `meta` it is not ticked there
 *   written   happens by itself
 */
import { asName } from '../../text.ts';
import { hasUnseen } from '../../unseen.ts';
import { canApplyAiFileMutations, type FileGate, getAiFileMutationBlockReason } from '../prompt/modes.ts';
import { isCode } from '../workspace/language.ts';
import { basename } from '../workspace/paths.ts';
import {
  type FileActionMeta,
  type FileActionRecord,
  isAiFileMutationAction,
  isDeletion,
  isSameRenaming,
  writesWhole,
} from './actions.ts';
import { dangerOf } from './dangers.ts';
import { extractAiCreateFileActionsFromResponse } from './file-blocks.ts';
import { LEAVES_OUT, leavesOutLess, lossIn, type Texts } from './losses.ts';
import { linesOf, newTextIfItFits } from './new-text.ts';
import {
  isAboutFiles,
  isClearFor,
  isNamedAlone,
  mayRuleOut,
  names,
  type Project,
  ruledOutBy,
  type Said,
  speaksOf,
} from './said.ts';

export interface Asked extends Said {
  readonly gate: FileGate;
  /** Existing files may be changed without a review. */
  readonly autoApply: boolean;
  /** Places that the same run has made before: to the person they are as new as the rest. */
  readonly made?: ReadonlySet<string>;
  /** The turn is to run a check, and to change nothing. */
  readonly onlyChecks?: boolean;
  /** Whether only the person brings a change to this place, whatever the prompt allows. */
  readonly isForPerson?: (place: string) => boolean;
}

export interface Decision {
  readonly action: FileActionRecord;
  readonly outcome: 'written' | 'offered' | 'refused';
  /** What the person reads beside the file; empty when there is nothing to say. */
  readonly why: string;
  /** Only the person ticks it. */
  readonly isDoubt?: boolean | undefined;
}

interface Change extends Texts {
  readonly action: FileActionRecord;
  /** Null for what lies outside. */
  readonly place: string | null;
  readonly isNew: boolean;
}

function textsOf(action: FileActionRecord): Texts {
  const { base = '' } = action.meta ?? {};
  const after = action.type === 'delete_file' ? '' : (newTextIfItFits(base, action) ?? base);
  return { before: linesOf(base), after: linesOf(after) };
}

/** What speaks against writing a change by itself. */
interface Objection {
  readonly why: string;
  readonly isRefusal?: boolean;
  /** Only the person ticks it. */
  readonly isDoubt?: boolean;
  /** The other changes wait with it. */
  readonly isForAll?: boolean;
}

export function decideChanges(actions: readonly FileActionRecord[], asked: Asked): Decision[] {
  const { gate, project, autoApply, made, isForPerson = () => false } = asked;
  const changes = actions.filter(isAiFileMutationAction).map((action): Change => {
    const place = project.placeOf(action.path);
    const isNew = place !== null && (made?.has(place) || isNewFile(action, project));
    return { action, place, isNew, ...textsOf(action) };
  });
  /** What speaks against one half of a renaming does against both. */
  const halvesOf = (at: number) =>
    changes.flatMap(({ action }, other) =>
      other === at || isSameRenaming(action, changes[at]!.action) ? other : [],
    );
  const own = objectionsTo(changes, asked);
  const objections = changes.map((_, at) => {
    const all = halvesOf(at).map((half) => own[half]);
    return all.find((one) => one?.isRefusal) ?? all.find((one) => one?.isDoubt) ?? all.find(Boolean);
  });
  const replaced = changes.flatMap(({ place, isNew }, at) => (objections[at] || isNew ? [] : place!));
  const isStarted = changes.some(({ place, isNew }) => isNew && project.targetOf(place!).isTakenUp);
  const places = changes.flatMap(({ place }) => place ?? []);
  const doubt = doubtOfAll(places, replaced, asked);
  const isWritten =
    gate.mode === 'agent' &&
    !doubt &&
    !objections.some((one) => one?.isForAll) &&
    ((!replaced.length && !isStarted) || autoApply);

  return changes.map(({ action, place }, at) => {
    const { why = '', isRefusal, isDoubt } = objections[at] ?? {};
    if (isRefusal || place === null) return { action, outcome: 'refused', why };
    const isLeft = halvesOf(at).some((half) => isForPerson(changes[half]!.place!));
    if (isWritten && !why && !isLeft) return { action, outcome: 'written', why };
    // Who reviews every change needs no reason for it.
    return { action, outcome: 'offered', why: why || (autoApply ? doubt : ''), isDoubt };
  });
}

/** Why nothing is written before the person has looked at it; empty where the prompt is clear. */
function doubtOfAll(places: readonly string[], replaced: readonly string[], asked: Asked): string {
  const { isQuestion } = asked.wish;
  if (isQuestion || mayRuleOut(places, asked))
    return isQuestion ? 'your prompt may ask for no change of files' : 'your prompt may rule it out';
  return isClearFor(replaced, asked) ? '' : 'your prompt may not mean all of these files';
}

function objectionsTo(changes: readonly Change[], asked: Asked): (Objection | undefined)[] {
  const places = changes.flatMap(({ place }) => place ?? []);
  const ruledOut = ruledOutBy(asked.wish, places, asked.project);
  const isDoubt = !isNamedAlone(places, asked);
  const put = new Set(changes.flatMap(({ after }) => after.map((line) => line.trim())));
  const renamings = [
    ...changes.flatMap(({ action }) => action.meta?.renaming ?? []),
    // A command may have done it.
    ...asked.wish.parts.flatMap(({ removes, files: [from, to] }) =>
      removes && from && to ? { from, to } : [],
    ),
  ];
  return changes.map((change) => {
    const { action, place, isNew } = change;
    const refusal = whyRefused(action, place, asked);
    if (refusal || place === null) return { why: refusal, isRefusal: true };
    const ban = ruledOut.get(place);
    if (ban) return { why: ban, isDoubt: true };
    const effect = effectOf(change, place, asked);
    if (effect) return { why: effect.why, isDoubt: isDoubt && !effect.isWanted };
    if (isNew) return objectionToNew(action, place, asked);
    if (renamings.some((renaming) => follows(change, renaming))) return undefined;
    return objectionToOld(change, place, put, asked);
  });
}

/** Whether a change only has a file found under its new name: without it the renaming would break the program. */
function follows({ before, after }: Texts, { from, to }: NonNullable<FileActionMeta['renaming']>): boolean {
  const lack = (lines: readonly string[], others: readonly string[]) =>
    lines.filter((line) => !others.includes(line));
  const namesFile = (path: string) => (line: string) => line.includes(basename(path).replace(/\.\w+$/, ''));
  const [gone, put] = [lack(before, after), lack(after, before)];
  return (
    gone.length > 0 && gone.length === put.length && gone.every(namesFile(from)) && put.every(namesFile(to))
  );
}

/** What the file would do beside standing there. */
function effectOf(
  change: Change,
  place: string,
  { wish, project }: Asked,
): { readonly why: string; readonly isWanted?: boolean } | undefined {
  const { files, actor } = project.targetOf(place);
  if (actor) return { why: `${actor} acts on it by itself` };
  const paths = [place, ...files];
  // Where there is none yet, nothing is lost, and programs fail without it.
  const isFirstEnv =
    change.isNew &&
    paths.every((path) => /(?:^|\/)\.env(?:\.local)?$/.test(path)) &&
    !project.exists(place.replace(/\.local$/, ''));
  const danger = isFirstEnv ? undefined : dangerOf(paths, wish, change.action.type === 'delete_file');
  return (
    danger ?? (leavesOutLess(place, change) ? { why: 'would leave out fewer files than now' } : undefined)
  );
}

function objectionToNew(
  { meta = {} }: FileActionRecord,
  place: string,
  { wish, project }: Asked,
): Objection | undefined {
  const isNamed = !wish.isMixed && wish.parts.some((part) => names(part, place, project));
  const { from = '', to = '' } = meta.renaming ?? {};
  // Its text would then go along with all prompts.
  if (from && !isCode(from) && isCode(to) && !isNamed)
    return { why: `${asName(basename(from))} would pass for code`, isDoubt: true };
  if (meta.onlySaid && !isNamed) return { why: '', isForAll: true };
  // A mere name may mean either.
  const isClear = isNamed && place.includes('/');
  return meta.twin && !isClear ? { why: `there is ${meta.twin} already`, isForAll: true } : undefined;
}

/** `put`: the lines that all changes would leave. */
function objectionToOld(
  change: Change,
  place: string,
  put: ReadonlySet<string>,
  asked: Asked,
): Objection | undefined {
  const { action } = change;
  const isEmptied = action.type === 'write_full_file' && !action.content?.trim();
  if (isEmptied) return { why: 'would be empty', isForAll: true };
  // What counts in lists of what is left out is judged by their patterns.
  if (action.meta?.isBlind && !LEAVES_OUT.test(place))
    return { why: 'would take away lines that the agent has not seen', isDoubt: true };
  const loss = action.type === 'delete_file' ? '' : lossIn(change, put);
  if (loss) return { why: loss, isDoubt: true, isForAll: true };
  // "Make the list of members red" wants no "members.csv" gone.
  const isSpokenOf = asked.wish.parts.some((part) =>
    (isDeletion(action) && !part.removes ? names : speaksOf)(part, place, asked.project),
  );
  if (isSpokenOf) return undefined;
  if (isDeletion(action)) return { why: 'would be deleted', isForAll: true };
  return isAboutFiles(asked) ? { why: 'not named in your prompt', isForAll: true } : undefined;
}

const OUTSIDE = 'it lies outside the folder';

/** Empty where the person may have the change. */
function whyRefused(
  action: FileActionRecord,
  place: string | null,
  { gate, project, onlyChecks }: Asked,
): string {
  if (onlyChecks) return 'this turn only checks';
  if (!canApplyAiFileMutations(gate)) return getAiFileMutationBlockReason(gate);
  if (place === null) return action.path ? OUTSIDE : 'it names no file';
  const { files, owner } = project.targetOf(place);
  if (owner) return `it is ${owner}'s own data`;
  // A link may lead there. To delete it leaves that alone, but a renaming would bring its text here.
  const isReached = action.type !== 'delete_file' || action.meta?.renaming;
  if (isReached && files.some((file) => project.placeOf(file) === null)) return OUTSIDE;
  // It would be read as another one wherever it is named.
  return hasUnseen(place) && !project.exists(place) ? 'nobody can see all of its name' : '';
}

/** A change that waits for the person, with what they read beside it. */
export const noted = ({ action, why, isDoubt }: Omit<Decision, 'outcome'>): FileActionRecord => ({
  ...action,
  meta: { ...action.meta, note: why, ...(isDoubt && { doubt: why }) },
});

/** What is told of the changes that were refused, a line for each reason. */
export function refusalsIn(decisions: readonly Decision[]): string[] {
  const refused = decisions.filter(({ outcome }) => outcome === 'refused');
  return [...new Set(refused.map(({ why }) => why))].map((reason) => {
    const files = refused.flatMap(({ action, why }) =>
      why === reason ? asName(basename(action.path)) || 'A change' : [],
    );
    return `${[...new Set(files)].join(', ')} left alone: ${reason}`;
  });
}

/** Whether the action only writes where nothing stands. */
export function isNewFile(action: FileActionRecord, { placeOf, exists }: Project): boolean {
  const place = placeOf(action.path);
  return writesWhole(action) && place !== null && !exists(place);
}

/** New files that stand in the text of a reply. What is there already, or only asked about, is being talked about. */
export const filesInReply = (reply: string, { wish, project }: Asked): FileActionRecord[] =>
  extractAiCreateFileActionsFromResponse(reply).filter(({ path = '' }) => {
    const place = project.placeOf(path);
    if (place === null || project.exists(place) || project.hasFile(path)) return false;
    return !wish.isQuestion;
  });

/** A change that the agent has not proposed by itself: its words may only tell what a page or a README says. */
export const onlySaid = (action: FileActionRecord): FileActionRecord => ({
  ...action,
  meta: { ...action.meta, onlySaid: true },
});
