/**
 * What becomes of the file changes that the agent proposes. Every way to the disk asks here.
 *
 *   refused   the mode changes no files, it is git's own data, or it lies outside the folder
 *   offered   all together where the prompt leaves a doubt or names other files; and by themselves, unticked, what it
 *             rules out, files of secrets, and what git runs on its own
 *   written   the rest; what changes existing files, only where the person wants no review of that
 */
import { canApplyAiFileMutations, type FileGate, getAiFileMutationBlockReason } from '../prompt/modes.ts';
import { type Part, plain, type Wish, wordsIn } from '../prompt/wish.ts';
import { isSecretFile } from '../secrets/files.ts';
import { basename } from '../workspace/paths.ts';
import { actionTarget, type FileActionRecord, isAiFileMutationAction, normalizeActions } from './actions.ts';
import type { ChangeTarget } from './channels.ts';
import { extractAiCreateFileActionsFromResponse } from './file-blocks.ts';
import { newTextIfItFits } from './new-text.ts';

/** What stands in the open folder. Places are paths as seen from there, with "/" between their parts. */
export interface Project {
  /** Null for what lies outside. */
  readonly placeOf: (path: string) => string | null;
  readonly exists: (place: string) => boolean;
  /** Whether a file of this name stands anywhere. */
  readonly hasFile: (name: string) => boolean;
  /** What a change of the place touches, with places as its files. */
  readonly targetOf: (place: string) => ChangeTarget;
}

export interface Asked {
  readonly wish: Wish;
  readonly gate: FileGate;
  readonly project: Project;
  /** Existing files may be changed without a review. */
  readonly autoApply: boolean;
  /** Places that the same run has made before: to the person they are as new as the rest. */
  readonly made?: ReadonlySet<string>;
}

export interface Decision {
  readonly action: FileActionRecord;
  readonly outcome: 'written' | 'offered' | 'refused';
  /** What the person reads beside the file; empty when there is nothing to say. */
  readonly why: string;
}

const NOT_NAMED = 'not named in your prompt';
const SECRET = 'it may hold secrets';
const HOOK = 'git runs it by itself';
const GITS = "it is git's own data";
const OUTSIDE = 'it lies outside the folder';
const NAMELESS = 'it names no file';
const EMPTIED = 'would be empty';

export function decideChanges(actions: readonly FileActionRecord[], asked: Asked): Decision[] {
  const { wish, gate, project, autoApply, made } = asked;
  const changes = withoutOvertaken(normalizeActions(actions).filter(isAiFileMutationAction)).map(
    (action) => ({ action, place: project.placeOf(actionTarget(action).trim()) }),
  );
  const places = changes.flatMap(({ place }) => place ?? []);
  const decisions = changes.map(({ action, place }): Decision => {
    const refused = (why: string): Decision => ({ action, outcome: 'refused', why });
    if (!canApplyAiFileMutations(gate)) return refused(getAiFileMutationBlockReason(gate));
    if (place === null) return refused(actionTarget(action).trim() ? OUTSIDE : NAMELESS);
    if (project.targetOf(place).isGits) return refused(GITS);
    const doubt = doubtOf(place, places, asked);
    if (doubt) {
      return { action: { ...action, meta: { ...action.meta, doubt } }, outcome: 'offered', why: doubt };
    }
    const isEmptied = action.type === 'write_full_file' && !action.content?.trim() && project.exists(place);
    return { action, outcome: 'written', why: isEmptied ? EMPTIED : whyToLook(place, asked) };
  });

  const isFree = ({ action, outcome, why }: Decision, at: number) =>
    outcome !== 'written' ||
    (!why && (autoApply || made?.has(changes[at]!.place!) || isNewFile(action, project)));
  const isWritten = gate.mode === 'agent' && !wish.isInDoubt && decisions.every(isFree);
  return decisions.map((decision) =>
    decision.outcome !== 'written' || isWritten ? decision : { ...decision, outcome: 'offered' },
  );
}

/** What is told of the changes that were refused, a line for each reason. */
export function refusalsIn(decisions: readonly Decision[]): string[] {
  const refused = decisions.filter(({ outcome }) => outcome === 'refused');
  return [...new Set(refused.map(({ why }) => why))].map((reason) => {
    const files = refused.flatMap(({ action, why }) =>
      why === reason ? basename(actionTarget(action)) || 'A change' : [],
    );
    return `${[...new Set(files)].join(', ')} left alone: ${reason}`;
  });
}

const writesWhole = ({ type }: FileActionRecord): boolean => /^(?:create_file|write_full_file)$/.test(type);

/** Agents may send one change in two forms: an edit says nothing more beside the whole text that has it. */
function withoutOvertaken(actions: readonly FileActionRecord[]): FileActionRecord[] {
  const texts = new Map<string, string>();
  return actions.filter((action, at) => {
    const path = actionTarget(action).trim();
    if (writesWhole(action)) texts.set(path, action.content ?? '');
    if (action.type !== 'apply_edit') return true;
    const written = texts.get(path);
    if (written === undefined) {
      return !actions.slice(at).some((later) => writesWhole(later) && actionTarget(later).trim() === path);
    }
    const edited = newTextIfItFits(written, action) ?? written;
    texts.set(path, edited);
    return edited !== written;
  });
}

/** Whether the action only writes where nothing stands. */
export function isNewFile(action: FileActionRecord, { placeOf, exists }: Project): boolean {
  const place = placeOf(actionTarget(action).trim());
  return writesWhole(action) && place !== null && !exists(place);
}

const plainPath = (path: string) =>
  path
    .replaceAll('\\', '/')
    .replace(/^(?:\.?\/)+|\/+$/g, '')
    .toLowerCase();

/** Whether a path, as typed, means the place: itself, a folder above it, or its end where nothing else fits. */
function means(typed: string, place: string, { exists }: Project): boolean {
  const [wanted, at] = [plainPath(typed), plainPath(place)];
  if (at === wanted || at.startsWith(`${wanted}/`)) return true;
  return `/${at}/`.includes(`/${wanted}/`) && !exists(typed);
}

const names = ({ files }: Part, place: string, project: Project): boolean =>
  files.some((file) => means(file, place, project));

/** By its path, or by a word of it: "the header" for "header.css". */
const speaksOf = (part: Part, place: string, project: Project): boolean =>
  names(part, place, project) ||
  wordsIn(plain(place.replace(/(?<=[a-z\d])(?=[A-Z])/g, ' '))).some((word) => part.words.has(word));

/** Why all changes of the turn are looked at, for this one; empty where nothing speaks for it. */
function whyToLook(place: string, { wish: { parts }, project }: Asked): string {
  if (isSecretFile(place)) return SECRET;
  const isKnown = (file: string) => project.exists(file) || project.hasFile(file);
  const isNamed = parts.some((part) => speaksOf(part, place, project));
  return isNamed || !parts.some(({ files, rulesOut }) => !rulesOut && files.some(isKnown)) ? '' : NOT_NAMED;
}

/** Why nobody may change it unseen; empty where nothing speaks against it. */
function doubtOf(place: string, places: readonly string[], { wish, project }: Asked): string {
  const { files, isHook } = project.targetOf(place);
  if (isHook) return HOOK;
  // Beside other files, one of secrets may only be named as what to read.
  const [named = '', ...others] = wish.parts.flatMap((part) => part.files);
  const isAskedFor = (file: string) => !others.length && basename(named) === basename(file);
  if ([place, ...files].some((file) => isSecretFile(file) && !isAskedFor(file))) return SECRET;
  const words = ruledOutBy(wish, place, places, project);
  return words && `you wrote “${words.replace(/(?<=^.{80}).+/s, '…')}”`;
}

/** The words that rule the place out; empty when none do. The newest prompt that names it decides. */
function ruledOutBy(wish: Wish, place: string, places: readonly string[], project: Project): string {
  const { parts, before } = wish;
  const speaks = (of: string) => parts.filter((part) => speaksOf(part, of, project));
  // What would rule out all that the turn changes speaks of what the program is to do: "users must not see the menu".
  const isAll = (part: Part) => places.every((other) => speaksOf(part, other, project));
  const ban = speaks(place).find(
    (part) => part.rulesOut === 'this' && (names(part, place, project) || !isAll(part)),
  );
  if (ban || parts.some((part) => names(part, place, project))) return ban?.text ?? '';
  const limit = parts.find(({ rulesOut }) => rulesOut === 'else');
  if (limit && !speaks(place).length && places.some((other) => speaks(other).length)) return limit.text;
  return before ? ruledOutBy(before, place, places, project) : '';
}

/** New files that stand in the text of a reply. What is there already is only being talked about. */
export const filesInReply = (reply: string, { wish, project }: Asked): FileActionRecord[] =>
  extractAiCreateFileActionsFromResponse(reply).filter(({ path = '' }) => {
    const place = project.placeOf(path);
    return !wish.isQuestion && place !== null && !project.exists(place) && !project.hasFile(path);
  });
