/**
 * What becomes of the file changes that the agent proposes. Every way to the disk asks here.
 *
 *   refused   never happens, and the person is told why
 *   offered   waits for the person's review; with a doubt in its `meta` it is not ticked there
 *   written   happens by itself
 */
import { asName } from '../../text.ts';
import { hasUnseen } from '../../unseen.ts';
import { lineChanges } from '../editor/line-changes.ts';
import { canApplyAiFileMutations, type FileGate, getAiFileMutationBlockReason } from '../prompt/modes.ts';
import type { Part, Wish } from '../prompt/wish.ts';
import { isCode, NO_TEXT } from '../workspace/language.ts';
import { basename } from '../workspace/paths.ts';
import { type FileActionRecord, isAiFileMutationAction, isSameRenaming, writesWhole } from './actions.ts';
import { dangerOf } from './dangers.ts';
import { extractAiCreateFileActionsFromResponse } from './file-blocks.ts';
import { linesOf, newTextIfItFits } from './new-text.ts';
import { names, type Project, ruledOutBy, speaksOf } from './said.ts';

export interface Asked {
  readonly wish: Wish;
  readonly gate: FileGate;
  readonly project: Project;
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
}

interface Change {
  readonly action: FileActionRecord;
  /** Null for what lies outside. */
  readonly place: string | null;
  readonly isNew: boolean;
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
    return { action, place, isNew: place !== null && (made?.has(place) || isNewFile(action, project)) };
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
    const marked = isDoubt ? { ...action, meta: { ...action.meta, doubt: why } } : action;
    const isLeft = halvesOf(at).some((half) => isForPerson(changes[half]!.place!));
    if (isWritten && !why && !isLeft) return { action: marked, outcome: 'written', why };
    // Who reviews every change needs no reason for it.
    return { action: marked, outcome: 'offered', why: why || (autoApply ? doubt : '') };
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
  const { wish, project } = asked;
  const places = changes.flatMap(({ place }) => place ?? []);
  const ruledOut = ruledOutBy(wish, places, project);
  const isDoubt = !isNamedAlone(places, asked);
  const isAboutFiles = partsAboutFiles(asked).length > 0;
  const isSpokenOf = (place: string, isDeletion: boolean) =>
    wish.parts.some((part) => (isDeletion && !part.removes ? names : speaksOf)(part, place, project));

  const linesAfter = changes.map(({ action }) => wordsByLine(textAfter(action)));
  const allAfter = new Set(linesAfter.flat());

  return changes.map(({ action, place, isNew }, at) => {
    const refusal = whyRefused(action, place, asked);
    if (refusal || place === null) return { why: refusal, isRefusal: true };
    const ban = ruledOut.get(place);
    if (ban) return { why: ban, isDoubt: true };
    const { files, actor } = project.targetOf(place);
    if (actor) return { why: `${actor} acts on it by itself`, isDoubt };
    // Where there is none yet, nothing is lost, and programs fail without it.
    const isFirstEnv =
      isNew &&
      [place, ...files].every((path) => /(?:^|\/)\.env(?:\.local)?$/.test(path)) &&
      !project.exists(place.replace(/\.local$/, ''));
    const danger = isFirstEnv ? undefined : dangerOf([place, ...files], wish, action.type === 'delete_file');
    if (danger) return { why: danger.why, isDoubt: isDoubt && !danger.isWanted };
    if (LEAVES_OUT.test(place) && (isNew ? undoesOthers(place, action) : showsMore(action))) {
      return { why: 'would leave out fewer files than now', isDoubt };
    }
    const isNamed = !wish.isMixed && wish.parts.some((part) => names(part, place, project));
    const { from = '', to = '' } = action.meta?.renaming ?? {};
    // Its text would then go along with all prompts.
    if (isNew && from && !isCode(from) && isCode(to) && !isNamed)
      return { why: `${asName(basename(from))} would pass for code`, isDoubt: true };
    if (isNew && action.meta?.onlySaid && !isNamed) return { why: '', isForAll: true };
    const { twin } = action.meta ?? {};
    // A mere name may mean either.
    if (isNew && twin && !(isNamed && place.includes('/')))
      return { why: `there is ${twin} already`, isForAll: true };
    if (isNew) return undefined;
    const isEmptied = action.type === 'write_full_file' && !action.content?.trim();
    if (isEmptied) return { why: 'would be empty', isForAll: true };
    // What counts in lists of what is left out is judged above.
    if (action.meta?.isBlind && !LEAVES_OUT.test(place))
      return { why: 'would take away lines that the agent has not seen', isDoubt: true };
    if (losesMost(action, linesAfter[at]!, allAfter))
      return { why: LOSES_MOST, isDoubt: true, isForAll: true };
    if (endsInComment(action))
      return { why: 'a comment would take the place of several lines', isDoubt: true, isForAll: true };
    const isDeletion = action.type === 'delete_file' && !action.meta?.renaming;
    // "Make the list of members red" wants no "members.csv" gone.
    if (isSpokenOf(place, isDeletion)) return undefined;
    if (isDeletion) return { why: 'would be deleted', isForAll: true };
    return isAboutFiles ? { why: 'not named in your prompt', isForAll: true } : undefined;
  });
}

const LOSES_MOST = 'would lose most of its lines';
/** In a shorter file everybody sees what is missing. */
const MANY_LINES = 20;

/** Agents write "the rest stays as it is" where that rest would have to stand. What has gone to another file is still there. */
function losesMost(
  action: FileActionRecord,
  after: readonly string[],
  allAfter: ReadonlySet<string>,
): boolean {
  const before = action.type === 'delete_file' ? [] : wordsByLine(action.meta?.base);
  const isMost = (count: number) => count * 2 > before.length;
  if (before.length < MANY_LINES || isMost(after.length)) return false;
  return isMost(before.filter((line) => !allAfter.has(line)).length);
}

const SEVERAL_LINES = 3;
const COMMENT = /^\s*(?:\/[/*]|# |--|<!--|\{\/\*)/;

/** "The rest stays as it is": a comment stands before code, seldom at the end of what took the place of more. */
function endsInComment(action: FileActionRecord): boolean {
  const [before, after] = [action.meta?.base, action.type === 'delete_file' ? '' : textAfter(action)].map(
    linesOf,
  );
  return lineChanges(before!, after!).some(({ from, to, put }) => {
    const last = put.findLast((line) => line.trim());
    return !!last && COMMENT.test(last) && to - from >= put.length + SEVERAL_LINES;
  });
}

function textAfter(action: FileActionRecord): string {
  const { base = '' } = action.meta ?? {};
  return action.type === 'delete_file' ? '' : (newTextIfItFits(base, action) ?? base);
}

const wordsByLine = (text = ''): string[] => linesOf(text).flatMap((line) => line.trim() || []);

/** What these name does not go along with commits and prompts, or into images and packages. */
const LEAVES_OUT = /(?:^|\/)\.(?:git|docker|npm)ignore$/i;

/** One further down may make exceptions from those above it, and npm looks at git's no more once it has one of its own. */
const undoesOthers = (place: string, action: FileActionRecord): boolean =>
  /npmignore$/i.test(place) || (place.includes('/') && showsMore(action));

/** Whether a list of what is left out loses lines, or gets exceptions. */
function showsMore(action: FileActionRecord): boolean {
  const [before, after] = [patternsIn(action.meta?.base), patternsIn(textAfter(action))];
  const isException = (pattern: string) => pattern.startsWith('!');
  return (
    before.some((pattern) => !isException(pattern) && !after.includes(pattern)) ||
    after.some((pattern) => isException(pattern) && !before.includes(pattern))
  );
}

const patternsIn = (text = ''): string[] =>
  linesOf(text)
    .filter((line) => !/^\s*(?:#|$)/.test(line))
    .map((line) => line.trim().replace(/^\/|\/$/g, ''));

const isKnown =
  ({ project }: Asked) =>
  (file: string): boolean =>
    project.exists(file) || project.hasFile(file);

/** What the prompt says of files that are there, without what it rules out. Who names a picture wants it used. */
const partsAboutFiles = (asked: Asked): readonly Part[] =>
  asked.wish.parts.filter(
    ({ files, rulesOut }) => !rulesOut && files.some((file) => !NO_TEXT.test(file) && isKnown(asked)(file)),
  );

/** Whether the prompt holds the agent back from changing these places. */
export const mayRuleOut = (places: readonly string[], asked: Asked): boolean =>
  asked.wish.parts.some((part) => part.isBan && !isKept(part, places, asked));

/** "Don't touch cart.js" says all that it means, and no change does: it leaves no doubt. */
const isKept = (part: Part, places: readonly string[], asked: Asked): boolean =>
  part.rulesOut === 'this' &&
  part.files.length > 0 &&
  part.files.every(isKnown(asked)) &&
  part.words.size < 4 &&
  !places.some((place) => names(part, place, asked.project));

/**
 * Who speaks of one file here and of another there may rule out one of them in words that nobody foresaw: one part has to
 * speak of them all. What nobody speaks of comes with the work.
 */
function isClearFor(places: readonly string[], { wish: { parts }, project }: Asked): boolean {
  const speaks = (part: Part) => (place: string) => speaksOf(part, place, project);
  const spokenOf = places.filter((place) => parts.some((part) => speaks(part)(place)));
  return !spokenOf.length || parts.some((part) => spokenOf.every(speaks(part)));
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

/** Whether the prompt names the only file that changes, and no other: else it may only be what to read. */
function isNamedAlone(places: readonly string[], { wish, project }: Asked): boolean {
  const [named = '', ...others] = wish.parts.flatMap((part) => part.files);
  const touched = places.flatMap((place) => [place, ...project.targetOf(place).files]);
  const isAlone = !wish.isQuestion && !wish.isMixed && !others.length && new Set(places).size === 1;
  return isAlone && touched.every((file) => basename(named) === basename(file));
}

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
