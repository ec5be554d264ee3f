/**
 * Makes the file actions of an agent's reply fit what its prompt asked for, before they are shown or applied.
 * The model's own work is kept wherever it is usable. What the workbench adds (a build plan, a question back,
 * small stubs for pages that were asked for) fills gaps only: never a file that exists or that the reply
 * touches itself.
 */

import {
  type ChatContext,
  isBuildContinuationPrompt,
  isChatOnlyPrompt,
  isEmbeddedOrIotProjectPrompt,
  isExplicitFileCreationPrompt,
  isVagueGreenfieldBuildPrompt,
  promptNeedsAgentBuildWebResearch,
  resolveBuildContextPrompt,
} from '../prompt/kinds.ts';
import { extractExplicitFilePathsFromText, isAgentLintFixPromptText } from '../prompt/named-files.ts';
import { basenameToken, normalizeActionFilePath } from '../prompt/paths.ts';
import { isShellObservationPromptText, type MutationScope, namedFilesToModify } from '../prompt/scope.ts';
import {
  type FileActionRecord,
  fileMutationActionsHaveUsableContent,
  firstNonEmpty,
  isAiFileMutationAction,
  normalizeActions,
} from './actions.ts';
import {
  filterActionsToMutationScope,
  filterProtectedEnvMutations,
  mutationActionPath,
} from './allowed-actions.ts';
import { buildAgentMatureBuildBootstrapActions } from './build-plan.ts';
import { newTextIfItFits } from './new-text.ts';
import { extractJsonPlanFromActions } from './reply-markup.ts';
import {
  actionsLookLikeGenericBoilerplateScaffold,
  buildMinimalStubCreateActions,
  buildVagueBuildClarificationChatAction,
  fileMutationsLookLikePlaceholderStubs,
  isKeepableExtraScaffoldFile,
  isWebFile,
  stripCannedStarterWebsiteActions,
  writesWholeFile,
} from './stubs.ts';

/** The agent turn that a reply ends. */
export interface FinishedTurn {
  prompt: string;
  /** What the user's own prompt lets the turn change. */
  scope: MutationScope;
  chat: ChatContext;
  /** As the backend reports it; "tool" when its own tool loop made the edits. */
  agentMode: string;
  /** Whether the composer is in Agent mode, where the model's output comes before all heuristics. */
  isAgentComposer: boolean;
  /** Whether the run is a follow-up that mends the diagnostics of the last edit. */
  isLintFix: boolean;
  /** Whether the workspace has a file at this relative path. */
  exists: (path: string) => boolean;
}

/** The actions of a finished run, completed where that is called for, and none outside the turn's scope. */
export function maybeHydrateAgentActions(
  actions: readonly FileActionRecord[],
  turn: FinishedTurn,
): FileActionRecord[] {
  const hydrated = isTrustedToolRun(actions, turn)
    ? actions
    : hydrateFileActionsFromPlanAndPrompt(actions, turn);
  return filterActionsByActiveMutationScope(stripCannedStarterWebsiteActions(hydrated), turn);
}

/** Edits that the backend's tool loop made are taken as they are. */
const isTrustedToolRun = (actions: readonly FileActionRecord[], { agentMode, prompt }: FinishedTurn) =>
  agentMode.trim().toLowerCase() === 'tool' &&
  !isVagueGreenfieldBuildPrompt(prompt) &&
  normalizeActions(actions).some((action) => isAiFileMutationAction(action) || action.type === 'show_diff');

/** The actions without those that the turn may not take: outside its scope, or on secrets unasked. */
export const filterActionsByActiveMutationScope = (
  actions: readonly FileActionRecord[],
  { scope, prompt }: Pick<FinishedTurn, 'scope' | 'prompt'>,
): FileActionRecord[] => filterProtectedEnvMutations(filterActionsToMutationScope(actions, scope), prompt);

export function hydrateFileActionsFromPlanAndPrompt(
  actions: readonly FileActionRecord[],
  turn: FinishedTurn,
): FileActionRecord[] {
  const { prompt } = turn;
  const incoming = normalizeActions(actions);
  // Neither command output nor diagnostics ever give rise to a file.
  if (isShellObservationPromptText(prompt)) {
    return withoutMutations(incoming).filter((action) => action.type !== 'show_diff');
  }
  if (isLintFixTurn(turn)) {
    return filterActionsByActiveMutationScope(incoming.filter(hasBody), turn);
  }

  const working = stripCannedStarterWebsiteActions(normalizeExistingFileMutationActions(incoming, prompt));
  if (isVagueGreenfieldBuildPrompt(prompt)) {
    const said = chatOf(working).filter((action) => firstNonEmpty(action, ['text', 'content']).trim());
    return said.length ? said : [buildVagueBuildClarificationChatAction()];
  }

  const planned = (extractJsonPlanFromActions(working)?.files_to_create ?? [])
    .map((path) => (typeof path === 'string' ? path.trim() : ''))
    .filter(Boolean);
  const named = [...extractExplicitFilePathsFromText(prompt), ...planned].map(normalizeActionFilePath);
  const requested = [...new Set(named)].filter(Boolean);
  return turn.isAgentComposer
    ? completeModelOutput(working, requested, turn)
    : synthesizeMissingOutput(working, requested, planned, turn);
}

function completeModelOutput(
  working: FileActionRecord[],
  requested: readonly string[],
  turn: FinishedTurn,
): FileActionRecord[] {
  const { prompt, chat, exists } = turn;
  const withStubs = (actions: FileActionRecord[]) =>
    requested.length >= 2 ? mergeMissingCreateFilesFromPrompt(actions, requested, turn) : actions;

  if (fileMutationActionsHaveUsableContent(working)) {
    const isBoilerplate =
      promptNeedsAgentBuildWebResearch(prompt) && actionsLookLikeGenericBoilerplateScaffold(working);
    return isBoilerplate
      ? [...chatOf(working), ...buildAgentMatureBuildBootstrapActions(prompt, exists)]
      : withStubs(working);
  }
  if (isChatOnlyPrompt(prompt, chat)) return withoutMutations(working);
  if (promptNeedsAgentBuildWebResearch(prompt) || isBuildContinuationPrompt(prompt, chat)) {
    const plan = buildAgentMatureBuildBootstrapActions(resolveBuildContextPrompt(prompt, chat), exists);
    if (plan.length) return [...chatOf(working), ...plan];
  }
  return withStubs(working.filter(hasBody));
}

function synthesizeMissingOutput(
  working: FileActionRecord[],
  requested: readonly string[],
  planned: readonly string[],
  turn: FinishedTurn,
): FileActionRecord[] {
  const { prompt, chat, exists } = turn;
  const asksForFiles = isExplicitFileCreationPrompt(prompt, chat);
  if (fileMutationActionsHaveUsableContent(working)) {
    const isPlaceholderOnly =
      asksForFiles && !isEmbeddedOrIotProjectPrompt(prompt) && fileMutationsLookLikePlaceholderStubs(working);
    if (!isPlaceholderOnly) {
      return requested.length >= 2 ? mergeMissingCreateFilesFromPrompt(working, requested, turn) : working;
    }
  } else {
    if (isChatOnlyPrompt(prompt, chat)) return withoutMutations(working);
    if (!asksForFiles) return working.filter(hasBody);
  }

  const realWork = working.filter(
    (action) =>
      isAiFileMutationAction(action) && (!writesWholeFile(action) || isKeepableExtraScaffoldFile(action)),
  );
  const missing = untouchedBy(realWork, requested.length >= 2 ? requested : planned);
  const stubs = buildMinimalStubCreateActions(missing, prompt, exists);
  if (!stubs.length) return working;
  const stubNames = new Set(stubs.map((stub) => basenameToken(stub.path!)));
  const extras = realWork.filter(
    (action) => !writesWholeFile(action) || !stubNames.has(basenameToken(mutationActionPath(action))),
  );
  return [...chatOf(working), ...stubs, ...extras];
}

/**
 * Turns the creation of a file that the prompt asks to change into a full rewrite. Of the edits of a file that
 * the list also writes whole, only those stay that come later and fit what was written: no other could be
 * applied, and none may stand in the way of the rest.
 */
export function normalizeExistingFileMutationActions(
  actions: readonly FileActionRecord[],
  prompt: string,
): FileActionRecord[] {
  const created = actions.filter((action) => action.type === 'create_file').map(mutationActionPath);
  const toModify = new Set(namedFilesToModify(prompt, created));
  const turned = actions.map((action): FileActionRecord => {
    const path = mutationActionPath(action);
    if (action.type !== 'create_file' || !toModify.has(path)) return action;
    const meta = { ...action.meta, coerced_from_create: true, file_existed: true };
    return { ...action, type: 'write_full_file', path, meta };
  });
  const rewritten = new Set(turned.filter(rewrites).map(mutationActionPath));
  const texts = new Map<string, string>();
  return turned.filter((action) => {
    const path = mutationActionPath(action);
    if (rewrites(action)) texts.set(path, action.content!);
    if (action.type !== 'apply_edit' || !rewritten.has(path)) return true;
    const written = texts.get(path);
    const edited = written === undefined ? undefined : newTextIfItFits(written, action);
    if (edited !== undefined) texts.set(path, edited);
    return edited !== undefined && edited !== written;
  });
}

const rewrites = ({ type, content }: FileActionRecord) => type === 'write_full_file' && !!content?.trim();

/** Adds stubs for the requested web files that neither exist nor occur in the list. */
export function mergeMissingCreateFilesFromPrompt(
  actions: readonly FileActionRecord[],
  requested: readonly string[],
  turn: Pick<FinishedTurn, 'prompt' | 'isLintFix' | 'exists'>,
): FileActionRecord[] {
  if (isLintFixTurn(turn)) return [...actions];
  const mutations = actions.filter(isAiFileMutationAction);
  const candidates = untouchedBy(mutations, requested.map(normalizeActionFilePath)).filter(
    (path) => isWebFile(path) && !turn.exists(path),
  );
  const toModify = new Set(namedFilesToModify(turn.prompt, candidates));
  const missing = candidates.filter((path) => !toModify.has(path));
  const stubs = buildMinimalStubCreateActions(missing, turn.prompt, turn.exists);
  return stubs.length ? [...chatOf(actions), ...mutations, ...stubs] : [...actions];
}

function untouchedBy(mutations: readonly FileActionRecord[], paths: readonly string[]): string[] {
  const touched = new Set(mutations.map(mutationActionPath));
  return paths.filter((path) => !touched.has(normalizeActionFilePath(path)));
}

const isLintFixTurn = ({ isLintFix, prompt }: Pick<FinishedTurn, 'isLintFix' | 'prompt'>) =>
  isLintFix || isAgentLintFixPromptText(prompt);

const chatOf = (actions: readonly FileActionRecord[]) => actions.filter((action) => action.type === 'chat');

const withoutMutations = (actions: readonly FileActionRecord[]) =>
  actions.filter((action) => !isAiFileMutationAction(action));

/** False only for a whole file without text, which would empty what is there. */
const hasBody = (action: FileActionRecord) => !writesWholeFile(action) || !!action.content?.trim();
