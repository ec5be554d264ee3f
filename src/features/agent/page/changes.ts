/**
 * Brings the file changes of a turn to the disk: at once where that is allowed, else over the card that offers
 * them for review. Later ways to obtain changes that a reply lacks go between `proposedBy` and the end of
 * `landChanges`.
 */
import {
  type AiApplyResult,
  actionTarget,
  type ChangedFile,
  type FileActionRecord,
  type FileNote,
  isAiFileMutationAction,
  normalizeActions,
} from '../../changes/actions.ts';
import { shouldAutoApplyAgentMutations } from '../../changes/auto-apply.ts';
import { collectActionableAiActions } from '../../changes/collect.ts';
import { extractAiCreateFileActionsFromResponse } from '../../changes/file-blocks.ts';
import { filterActionsByActiveMutationScope } from '../../changes/hydrate.ts';
import { formatAiApplyError } from '../../changes/new-text.ts';
import { applyActions } from '../../changes/page/apply.ts';
import { ensureWorkspaceForAiApply } from '../../changes/page/ensure-folder.ts';
import {
  inferSimpleReplaceEditFromPrompt,
  inferSimpleReplaceEditFromPromptWithDisk,
} from '../../changes/page/infer.ts';
import { buildAiActionsPreview } from '../../changes/page/preview.ts';
import { reviewAndApply } from '../../changes/page/review.tsx';
import { readNow } from '../../changes/page/safe-change.ts';
import { whatExists } from '../../changes/page/what-exists.ts';
import { targetOf } from '../../context/page/targets.ts';
import { documentAt } from '../../editor/page/documents.ts';
import { settings } from '../../preferences/page/settings.ts';
import {
  isBuildContinuationPrompt,
  isChatOnlyPrompt,
  isVagueGreenfieldBuildPrompt,
} from '../../prompt/kinds.ts';
import {
  extractExplicitFilePathsFromText,
  extractOnlyMutationTargetPaths,
} from '../../prompt/named-files.ts';
import { isSensitiveEnvPath } from '../../prompt/paths.ts';
import { isShellObservationPromptText } from '../../prompt/scope.ts';
import { showStatus } from '../../status/page/status.ts';
import { resolveActionFilePath } from '../../workspace/action-paths.ts';
import { folder } from '../../workspace/page/folder.ts';
import { isSamePath } from '../../workspace/paths.ts';
import { type ChangeOutcome, NO_CHANGES } from '../final-reply.ts';
import { offerAgentMode } from './local-answers.ts';
import type { Run } from './run.ts';

/** Whether the turn may lead to changed files at all. */
const mayChangeFiles = ({ prompt, chat, isGuidance }: Run): boolean =>
  !isGuidance &&
  !isShellObservationPromptText(prompt) &&
  !isVagueGreenfieldBuildPrompt(prompt) &&
  (!isChatOnlyPrompt(prompt, chat) || isBuildContinuationPrompt(prompt, chat));

/** Says what came of the changes that the run proposes; `reply` may hold whole files of its own. */
export async function landChanges(run: Run, reply: string): Promise<ChangeOutcome> {
  const changed = () => ({ ...NO_CHANGES, changedPaths: run.changedPaths });
  const isAsked = mayChangeFiles(run);
  const { actions, mayWrite } = isAsked ? await proposedBy(run, reply) : NOTHING;
  const beyond = leftOut(run, isAsked);
  for (const { path, message } of beyond) run.note(`Left out ${path}: ${message}`, 'error', { kind: 'edit' });
  if (!actions.length) {
    if (beyond.length) return { ...changed(), problems: beyond };
    return { ...changed(), missing: await missingOnDisk(run) };
  }
  if (!mayWrite) {
    await offerReview(run, actions);
    return { ...changed(), isOffered: true };
  }
  const { failed, kept } = await writeChanges(run, actions);
  return { ...changed(), problems: [...failed, ...kept], missing: await missingOnDisk(run) };
}

/** Changes that the prompt keeps the agent from. */
function leftOut(run: Run, isAsked: boolean): FileNote[] {
  const isBeyond = (action: FileActionRecord) =>
    !isAsked || !filterActionsByActiveMutationScope([action], run).length;
  const paths = normalizeActions(run.actions)
    .filter(isAiFileMutationAction)
    .filter(isBeyond)
    .map(actionTarget);
  return [...new Set(paths)].map((path) => ({ path, message: whyLeftOut(path, isAsked) }));
}

function whyLeftOut(path: string, isAsked: boolean): string {
  if (!isAsked) return 'your prompt asks for no change of files.';
  return isSensitiveEnvPath(path)
    ? 'it may hold secrets, and your prompt does not ask to change it.'
    : 'your prompt limits the changes to other files.';
}

interface Proposal {
  /** Ready to be applied; without those that the run has made already. */
  readonly actions: readonly FileActionRecord[];
  /** They are written without asking. */
  readonly mayWrite: boolean;
}

const NOTHING: Proposal = { actions: [], mayWrite: false };

async function proposedBy(run: Run, reply: string): Promise<Proposal> {
  const { prompt, chat, gate } = run;
  const named = extractExplicitFilePathsFromText(prompt);
  const blocks = extractAiCreateFileActionsFromResponse(reply);
  const exists = await whatExists([...run.actions, ...blocks], [...named, ...MADE_UP_FILES]);
  const target = targetOf(prompt);
  const inferred = inferSimpleReplaceEditFromPrompt(prompt, target);
  const collected = collectActionableAiActions(
    { actions: run.actions, text: reply, inferred },
    {
      prompt,
      scope: run.scope,
      chat,
      agentMode: run.agentMode,
      isAgentComposer: gate.mode === 'agent',
      isLintFix: false,
      exists,
    },
    gate,
    { workspace: folder.peek(), textOf: (path) => documentAt(path)?.read() },
  );
  const found = collected.length ? collected : await askedInPlainWords(run, target);
  const actions = normalizeActions(found).filter((action) => !run.hasWritten(action));
  const autoApply = settings.peek().aiAutoApplyActions;
  return {
    actions,
    mayWrite: shouldAutoApplyAgentMutations({ gate, prompt, chat, actions, exists, autoApply }),
  };
}

/** The edit that the prompt itself spells out, for a reply without any; its file need not be open. */
async function askedInPlainWords(run: Run, target: string): Promise<FileActionRecord[]> {
  if (!run.canChangeFiles) return [];
  const edit = await inferSimpleReplaceEditFromPromptWithDisk(run.prompt, target);
  return filterActionsByActiveMutationScope(edit ? [edit] : [], run);
}

/** Files that the guards may add to a turn, unless they exist. */
const MADE_UP_FILES = ['docs/QAV-PLAN.md', 'README.md'];

/** Writes changes in the run's name and keeps account of them. What could not be written is in the result. */
export async function writeChanges(run: Run, actions: readonly FileActionRecord[]): Promise<AiApplyResult> {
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

const optionsOf = ({ gate, prompt, scope, folder }: Run) => ({ gate, prompt, scope, folder });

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
  if (!applied) return;
  const { batches, evidence } = run.turn;
  batches.value = [...batches.peek(), { id, actions, files, isUndone: false }];
  evidence.value = run.evidence.setContext({ changedPaths: run.changedPaths });
}

/** The turn's own card, from which the changes can be reviewed for as long as it stands there. */
async function offerReview(run: Run, actions: readonly FileActionRecord[]): Promise<void> {
  const { proposal } = run.turn;
  const review = async (): Promise<void> => {
    if (!run.canChangeFiles) offerAgentMode(run.turn, run.prompt);
    const obstacle = run.canChangeFiles && (await whyNoFolder(run));
    if (obstacle) return showStatus(obstacle);
    const applyInferred = settings.peek().aiAutoApplyInferredEdits;
    const result = await reviewAndApply(actions, { ...optionsOf(run), applyInferred });
    if (!result?.applied) return;
    account(run, actions, result);
    proposal.value = { ...proposal.peek()!, state: 'applied' };
  };
  const files = await linesChangedBy(actions);
  proposal.value = { state: 'open', files, review };
}

async function linesChangedBy(actions: readonly FileActionRecord[]): Promise<ChangedFile[]> {
  const sections = await buildAiActionsPreview(actions).catch(() => []);
  return sections.map(({ filePath: path, basename: name, plus, minus }) => ({ path, name, plus, minus }));
}

/** A shorter file was hardly what the prompt asked for, unless the run itself wrote it so. */
const SHORTEST_FILE = 10;

/** Of the files that the prompt names as all that is to be written, those that are not there. */
async function missingOnDisk(run: Run): Promise<string[]> {
  const paths = extractOnlyMutationTargetPaths(run.prompt) ?? [];
  if (!paths.length || !run.folder || run.folder !== folder.peek()) return [];
  const found = await Promise.all(
    paths.map(async (path) => {
      const file = await readNow(resolveActionFilePath(path, run.folder)).catch(() => undefined);
      // What the run has changed is as it should be, also when it was to be deleted.
      const isOwn = file && run.changedPaths.some((changed) => isSamePath(changed, file.path));
      return isOwn || (file?.content ?? '').trim().length >= SHORTEST_FILE;
    }),
  );
  return paths.filter((_, at) => !found[at]);
}
