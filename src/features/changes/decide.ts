/**
 * What becomes of the file changes that the agent proposes. Every way to the disk asks here: the end of a turn,
 * the moment before a command runs, a later recovery.
 *
 *   refused   the person has ruled it out, it is git's own data, or it lies outside the folder
 *   offered   the prompt asks only for an answer or a command, or the turn reaches files that it does not name; and by
 *             themselves, files of secrets that the prompt does not name and what git runs on its own
 *   written   the rest; what changes existing files, only where the person wants no review of that
 */
import { canApplyAiFileMutations, type FileGate, getAiFileMutationBlockReason } from '../prompt/modes.ts';
import { asksToChange } from '../prompt/names-file.ts';
import { ALL, type Limit, type Wish } from '../prompt/wish.ts';
import { isSecretFile } from '../secrets/files.ts';
import { basename } from '../workspace/paths.ts';
import { actionTarget, type FileActionRecord, isAiFileMutationAction, normalizeActions } from './actions.ts';
import type { ChangeTarget } from './channels.ts';
import { extractAiCreateFileActionsFromResponse, isFileBlock } from './file-blocks.ts';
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
  /** The person's own. */
  readonly prompt: string;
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
const RULED_OUT = 'you asked for that';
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
  const isFree = (action: FileActionRecord, place: string) =>
    !isRuledOut({ action, place, places, project }, wish);
  const bare = changes.flatMap(({ action, place }) =>
    place && isBareName(place, asked) && isFree(action, place) ? place : [],
  );
  const files = [...filesOf(wish).filter((file) => isKnown(file, places, project)), ...bare];

  const decisions = changes.map(({ action, place }): Decision => {
    if (!canApplyAiFileMutations(gate))
      return { action, outcome: 'refused', why: getAiFileMutationBlockReason(gate) };
    if (place === null) {
      return { action, outcome: 'refused', why: actionTarget(action).trim() ? OUTSIDE : NAMELESS };
    }
    if (project.targetOf(place).isGits) return { action, outcome: 'refused', why: GITS };
    if (!isFree(action, place)) return { action, outcome: 'refused', why: RULED_OUT };
    const doubt = doubtOf(place, asked);
    if (doubt) {
      return { action: { ...action, meta: { ...action.meta, doubt } }, outcome: 'offered', why: doubt };
    }
    if (action.type === 'write_full_file' && !action.content?.trim() && project.exists(place)) {
      return { action, outcome: 'written', why: EMPTIED };
    }
    return { action, outcome: 'written', why: isNamed(place, files, wish, project) ? '' : NOT_NAMED };
  });

  const left = changes.filter((_, at) => decisions[at]!.outcome === 'written');
  // Who asks for a new file may not know of the one that stands there.
  const isForgotten = ({ action, place }: (typeof left)[number]) =>
    writesWhole(action) && wish.created.includes(place!) && project.exists(place!) && !made?.has(place!);
  const isLimited =
    wish.limits.some((limit) => limit.kind === 'only' && limit.files.length > 0) && !left.some(isForgotten);
  const isWritten =
    gate.mode === 'agent' &&
    wish.isWork &&
    !decisions.some(({ outcome, why }) => outcome === 'written' && why) &&
    !left.some(({ action, place }) => isFileBlock(action) && !wish.created.includes(place!)) &&
    (autoApply ||
      isLimited ||
      left.every(({ action, place }) => made?.has(place!) || isNewFile(action, project)));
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

// ── Which files the prompt means ────────────────────────────────────────────────────────────────────────────

/** With those of the prompts that it goes on with. */
const filesOf = (wish: Wish | null): string[] => (wish ? [...wish.files, ...filesOf(wish.before)] : []);
const wordsOf = (wish: Wish | null): string[] => (wish ? [...wish.words, ...wordsOf(wish.before)] : []);

const plain = (path: string) =>
  path
    .replaceAll('\\', '/')
    .replace(/^(?:\.?\/)+|\/+$/g, '')
    .toLowerCase();

/** Whether a path, as typed, means the place: itself, a folder above it, or its end where nothing else fits. */
function means(typed: string, place: string, { exists }: Project): boolean {
  const [wanted, at] = [plain(typed), plain(place)];
  if (typed === ALL || at === wanted || at.startsWith(`${wanted}/`)) return true;
  return `/${at}/`.includes(`/${wanted}/`) && !exists(typed);
}

/** Tells a file from other words with a period or a slash in them, "Node.js" for example. */
const isKnown = (typed: string, places: readonly string[], project: Project): boolean =>
  project.exists(typed) ||
  places.some((place) => means(typed, place, project)) ||
  (!typed.includes('/') && project.hasFile(typed));

/** "The typo in LICENSE": a file that stands there, and whose whole name is a word of the prompt. */
const isBareName = (place: string, { wish, project }: Asked): boolean =>
  /^[^./]+$/.test(place) && wish.words.has(place.toLowerCase()) && project.exists(place);

/** The words that a path is made of; the plural counts as the word itself. */
const partsOf = (path: string): string[] =>
  (path.replace(/(?<=[a-z\d])(?=[A-Z])/g, ' ').match(/[\p{L}\d]+/gu) ?? []).map(singular);
const singular = (word: string) => word.toLowerCase().replace(/(?<=..)s$/, '');

/** Whether the prompt names the file: by its path, or by all the words of its name ("the price tests"). */
function isNamed(place: string, files: readonly string[], wish: Wish, project: Project): boolean {
  if (!files.length || files.some((file) => means(file, place, project))) return true;
  const name = plain(place).replace(/^.*\//, '');
  if (files.some((file) => plain(file).endsWith(name))) return false;
  const words = new Set(wordsOf(wish).map(singular));
  const parts = partsOf(place.replace(/^.*\//, '').replace(/(?<=.)\.\w+$/, ''));
  return parts.every((part) => part.length > 2 && words.has(part));
}

// ── What it rules out ───────────────────────────────────────────────────────────────────────────────────────

interface Change {
  readonly action: FileActionRecord;
  readonly place: string;
  /** All places that the turn would change. */
  readonly places: readonly string[];
  readonly project: Project;
}

/** What an earlier prompt has ruled out stays so, unless a later one names the file. */
function isRuledOut(change: Change, wish: Wish): boolean {
  if (wish.limits.some((limit) => rulesOut(limit, change, wish))) return true;
  const isNamedNow = wish.files.some((file) => means(file, change.place, change.project));
  return !isNamedNow && !!wish.before && isRuledOut(change, wish.before);
}

function rulesOut({ kind, files, kindOfFile, deed }: Limit, change: Change, wish: Wish): boolean {
  const { action, place, places, project } = change;
  const isMeant = (file: string) => means(file, place, project);
  const isOfKind = (at: string) => kindOfFile.every((word) => partsOf(at).includes(singular(word)));
  if (kind === 'only') {
    if (kindOfFile.length) return places.some(isOfKind) && !isOfKind(place);
    const allowed = files.length ? files : wish.files.filter((file) => isKnown(file, places, project));
    return allowed.length > 0 && !allowed.some(isMeant);
  }
  const isThere = project.exists(place);
  const isDone = { any: true, create: !isThere, change: isThere, delete: action.type === 'delete_file' }[
    deed
  ];
  return isDone && (files.some(isMeant) || (kindOfFile.length > 0 && isOfKind(place)));
}

// ── What nobody may change unseen ───────────────────────────────────────────────────────────────────────────

/** Empty when there is none. */
function doubtOf(place: string, { prompt, project }: Asked): string {
  const { files, isHook } = project.targetOf(place);
  if (isHook) return HOOK;
  const isNamedIn = (file: string) => asksToChange(prompt, (typed) => isVery(typed, file, project));
  return [place, ...files].every((file) => !isSecretFile(file) || isNamedIn(file)) ? '' : SECRET;
}

/** Whether a path, as typed, is that very file: no folder above it stands for it. */
const isVery = (typed: string, place: string, project: Project): boolean =>
  `/${plain(place)}`.endsWith(`/${plain(typed)}`) && means(typed, place, project);

// ── What the agent did not send ─────────────────────────────────────────────────────────────────────────────

/** New files that stand in the text of a reply. What is there already is only being talked about. */
export const filesInReply = (reply: string, { wish, project }: Asked): FileActionRecord[] =>
  extractAiCreateFileActionsFromResponse(reply).filter(({ path = '' }) => {
    const place = project.placeOf(path);
    return wish.isWork && place !== null && !project.exists(place) && !project.hasFile(path);
  });

/** Whether the action makes a file and leaves it empty. That never replaces what is there. */
export const isEmptyFile = ({ type, content = '' }: FileActionRecord): boolean =>
  type === 'create_file' && !content.trim();

const MEANT_EMPTY = /(?:^|[\\/])(?:__init__\.pyi?|py\.typed|\.(?:git)?keep|\.nojekyll)$/;

/** Whether the file still waits for its text. Making it so never counts as a change. */
export const isBegun = (action: FileActionRecord): boolean =>
  isEmptyFile(action) && !MEANT_EMPTY.test(actionTarget(action).trim());

/** Whether one of the changes writes the file that a path, as typed, means. */
export const isAmong = (path: string, changes: readonly FileActionRecord[], project: Project): boolean =>
  changes.some((change) => means(path, project.placeOf(actionTarget(change)) ?? '', project));

/** Files that may well be empty at first, where an empty JSON or Go file, for example, is a fault. */
const MAY_BEGIN_EMPTY = /\.(?:html?|css|[mc]?js|[jt]sx?|py|md|txt|sh)$/i;

/** An empty file for each that the prompt asks to create and that is nowhere in sight. */
export function beginMissing(sent: readonly FileActionRecord[], { wish, gate, project }: Asked): Decision[] {
  if (!canApplyAiFileMutations(gate) || !wish.isWork) return [];
  return wish.created
    .filter((path) => MAY_BEGIN_EMPTY.test(path) && !project.exists(path) && !isAmong(path, sent, project))
    .map((path) => ({
      action: { type: 'create_file', path, content: '', meta: { inferred: true } },
      outcome: gate.mode === 'debug' || project.hasFile(path) ? 'offered' : 'written',
      why: '',
    }));
}
