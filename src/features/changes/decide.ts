/**
 * What becomes of the file changes that the agent proposes. Every way to the disk asks here.
 *
 *   refused   the mode changes no files, it is git's own data, it lies outside the folder, or its new name hides something
 *   offered   all together where the prompt leaves a doubt or names other files; and by themselves, unticked, what it
 *             rules out, files of secrets, and what git runs on its own
 *   written   the rest; what changes existing files, only where the person wants no review of that
 */
import { asName } from '../../text.ts';
import { hasUnseen } from '../../unseen.ts';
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

const SECRET = 'it may hold secrets';

/** Neither git nor a search looks there, and any program of the project takes what it finds. */
const PACKAGES = /(?:^|\/)(?:node_modules|site-packages)\//iu;

/**
 * What the repository's server runs after a push, with all the secrets that it keeps for the project. On a Mac "ſ" is as good as
 * "s" in a name, hence the "u".
 */
const PIPELINE =
  /(?:^|\/)(?:\.(?:github|gitea|forgejo)\/workflows\/|\.(?:circleci|woodpecker|buildkite)\/|\.?(?:gitlab-ci|travis|drone|woodpecker|azure-pipelines|bitbucket-pipelines)\.ya?ml$|jenkinsfile$)/iu;

/** Hardly anybody who wants one names its file. */
const ABOUT_PIPELINES = /\b(?:ci|cd|pipelines?|workflows?|jenkins|deploy\w*|continuous)\b/i;

/** What goes along with all later prompts, as if the person had said it. */
const INSTRUCTIONS = /^(?:\.qav\/|agents\.md$|\.cursorrules$|\.cursor\/rules(?:\/|$))/iu;

const PUSHED = 'runs on the server after a push';
const REMEMBERED = 'goes along with your later prompts';
/** Why a change waits for a review also where a command runs first: that needs nothing of it. */
export const FOR_LATER: ReadonlySet<string> = new Set([PUSHED, REMEMBERED]);

export function decideChanges(actions: readonly FileActionRecord[], asked: Asked): Decision[] {
  const { wish, gate, project, autoApply, made } = asked;
  const changes = withoutOvertaken(normalizeActions(actions).filter(isAiFileMutationAction)).map(
    (action) => ({ action, place: project.placeOf(actionTarget(action).trim()) }),
  );
  const places = changes.flatMap(({ place }) => place ?? []);
  const ruledOut = ruledOutBy(wish, places, project);
  const isNew = (place: string) => made?.has(place) || !project.exists(place);
  const isKnown = (file: string) => project.exists(file) || project.hasFile(file);
  const about = wish.parts.filter(({ files, rulesOut }) => !rulesOut && files.some(isKnown));
  const whyToLook = (action: FileActionRecord, place: string) => {
    const isEmptied = action.type === 'write_full_file' && !action.content?.trim();
    if (isEmptied && project.exists(place)) return 'would be empty';
    const danger = dangerOf(place, project);
    if (danger) return danger;
    const files = [place, ...project.targetOf(place).files];
    const isSpokenOf = (file: string) => wish.parts.some((part) => speaksOf(part, file, project));
    const others = files.filter((file) => !isSpokenOf(file));
    const isAboutPipelines = wish.parts.some(({ text }) => ABOUT_PIPELINES.test(text));
    if (!isAboutPipelines && others.some((file) => PIPELINE.test(file))) return PUSHED;
    if (others.some((file) => INSTRUCTIONS.test(file))) return REMEMBERED;
    const isOther = about.length && !made?.has(place) && !isNewFile(action, project) && !isSpokenOf(place);
    return isOther ? 'not named in your prompt' : '';
  };

  const decisions = changes.map(({ action, place }): Decision => {
    const refused = (why: string): Decision => ({ action, outcome: 'refused', why });
    if (!canApplyAiFileMutations(gate)) return refused(getAiFileMutationBlockReason(gate));
    if (place === null)
      return refused(actionTarget(action).trim() ? 'it lies outside the folder' : 'it names no file');
    if (project.targetOf(place).isGits) return refused("it is git's own data");
    // It would be read as another one wherever it is named.
    if (hasUnseen(place) && !project.exists(place)) return refused('nobody can see all of its name');
    const doubt = ruledOut.get(place) || (isAskedFor(place, places, asked) ? '' : dangerOf(place, project));
    if (!doubt) return { action, outcome: 'written', why: whyToLook(action, place) };
    return { action: { ...action, meta: { ...action.meta, doubt } }, outcome: 'offered', why: doubt };
  });

  const left = changes.flatMap(({ place }, at) => (decisions[at]!.outcome === 'written' ? place! : []));
  // Who says more than one thing may rule out some of it in words that nobody foresaw.
  const hasRoomForBan = wish.parts.length > 1 && left.filter((place) => !isNew(place)).length > 1;
  const [parts, fits] = about.length ? [about, names] : [wish.parts, speaksOf];
  const isClear = !hasRoomForBan || parts.some((part) => left.every((place) => fits(part, place, project)));
  const isFree = gate.mode === 'agent' && !wish.isInDoubt && isClear && (autoApply || left.every(isNew));
  const isWritten = isFree && decisions.every(({ outcome, why }) => outcome !== 'written' || !why);
  return decisions.map((decision) =>
    decision.outcome !== 'written' || isWritten ? decision : { ...decision, outcome: 'offered' },
  );
}

/** What is told of the changes that were refused, a line for each reason. */
export function refusalsIn(decisions: readonly Decision[]): string[] {
  const refused = decisions.filter(({ outcome }) => outcome === 'refused');
  return [...new Set(refused.map(({ why }) => why))].map((reason) => {
    const files = refused.flatMap(({ action, why }) =>
      why === reason ? asName(basename(actionTarget(action))) || 'A change' : [],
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

/** What people call a file: "the header" is "header.css", "OrderService" and "the orders" are "OrderService.java". */
const wordsFor = (place: string): string[] =>
  wordsIn(
    plain(`${place} ${place.replace(/(?<=[a-z\d])(?=[A-Z])/g, ' ')}`.replace(/\bindex\.\w+$/, 'homepage')),
  );

const speaksOf = (part: Part, place: string, project: Project): boolean =>
  names(part, place, project) || wordsFor(place).some((word) => part.words.has(word));

/** Why nobody may change it unseen; empty where nothing speaks against it. A link may lead to a file of another name. */
function dangerOf(place: string, { targetOf }: Project): string {
  const { files, actor } = targetOf(place);
  if (actor) return `${actor} acts on it by itself`;
  const all = [place, ...files];
  if (all.some(isSecretFile)) return SECRET;
  return all.some((file) => PACKAGES.test(file)) ? 'it would pass for an installed package' : '';
}

/** Whether the prompt names this very file. Where others are named or change too, it may only be what to read. */
function isAskedFor(place: string, places: readonly string[], { wish, project }: Asked): boolean {
  const [named = '', ...others] = wish.parts.flatMap((part) => part.files);
  const isAlone = !wish.isQuestion && !others.length && places.every((other) => other === place);
  return (
    isAlone && [place, ...project.targetOf(place).files].every((file) => basename(named) === basename(file))
  );
}

/** The words that rule places out. The newest prompt that names one decides on it. */
function ruledOutBy(wish: Wish, places: readonly string[], project: Project): Map<string, string> {
  const { parts, before } = wish;
  const those = (fits: typeof names) =>
    new Map(places.map((place) => [place, parts.filter((part) => fits(part, place, project))]));
  const [named, spoken] = [those(names), those(speaksOf)];
  // A lone "users must not see the menu" tells what the program is to do.
  const common = wordsFor(places[0] ?? '').filter((word) =>
    places.every((place) => wordsFor(place).includes(word)),
  );
  const isLone = parts.every(({ rulesOut }) => rulesOut);
  const isAboutProgram = ({ words }: Part) => isLone && common.some((word) => words.has(word));
  const limits = parts.filter(({ rulesOut }) => rulesOut === 'else');
  const isNamed = limits.some((part) => places.some((place) => named.get(place)!.includes(part)));
  const allowed = places.filter((place) =>
    spoken.get(place)!.some((part) => !isNamed || limits.includes(part)),
  );

  const found = before ? ruledOutBy(before, places, project) : new Map<string, string>();
  for (const place of places) {
    const bans = spoken.get(place)!.filter((part) => !part.files.length && !isAboutProgram(part));
    const ban = [...named.get(place)!, ...bans].find(({ rulesOut }) => rulesOut === 'this');
    const limit = allowed.length && !allowed.includes(place) ? limits[0] : undefined;
    if (ban || limit) found.set(place, `you wrote “${(ban ?? limit)!.text.replace(/(?<=^.{80}).+/s, '…')}”`);
    else if (named.get(place)!.length) found.delete(place);
  }
  return found;
}

/** New files that stand in the text of a reply. What is there already is only being talked about. */
export const filesInReply = (reply: string, { wish, project }: Asked): FileActionRecord[] =>
  extractAiCreateFileActionsFromResponse(reply).filter(({ path = '' }) => {
    const place = project.placeOf(path);
    return !wish.isQuestion && place !== null && !project.exists(place) && !project.hasFile(path);
  });
