/** Finds the file changes of the latest reply that are to be applied, reviewed or counted. */

import { canApplyAiFileMutations, type FileGate } from '../prompt/modes.ts';
import { getExplicitMutationTargetsFromPrompt } from '../prompt/named-files.ts';
import { isShellObservationPromptText } from '../prompt/scope.ts';
import { type FileActionRecord, isAiFileMutationAction, normalizeActions } from './actions.ts';
import { REPLY_FILE_BLOCK } from './auto-apply.ts';
import { extractAiCreateFileActionsFromResponse } from './file-blocks.ts';
import {
  type FinishedTurn,
  filterActionsByActiveMutationScope,
  maybeHydrateAgentActions,
  mergeMissingCreateFilesFromPrompt,
  normalizeExistingFileMutationActions,
} from './hydrate.ts';
import { getRepairedFileMutationActions, type OpenFiles } from './repair.ts';
import { stripCannedStarterWebsiteActions, writesWholeFile } from './stubs.ts';

export interface LatestReply {
  readonly actions: readonly FileActionRecord[];
  /** As the model wrote it: text in which secrets are masked must not reach a file. */
  readonly text: string;
  /** The edit that the prompt itself asks for in plain words, over an open file. */
  readonly inferred: FileActionRecord | null;
}

export function collectActionableAiActions(
  { actions, text, inferred }: LatestReply,
  turn: FinishedTurn,
  gate: FileGate,
  openFiles: OpenFiles,
): FileActionRecord[] {
  const { prompt } = turn;
  if (!canApplyAiFileMutations(gate) || isShellObservationPromptText(prompt)) return [];

  const hydrated = maybeHydrateAgentActions(normalizeActions(actions), turn).filter(isAiFileMutationAction);
  const usable = normalizeExistingFileMutationActions(hydrated, prompt).filter(
    (action) => !writesWholeFile(action) || action.content?.trim(),
  );
  const found = usable.length ? usable : normalizeExistingFileMutationActions(fileBlocksOf(text), prompt);
  const repaired = found.length
    ? getRepairedFileMutationActions(found, inferred, openFiles)
    : [inferred].filter((action) => action !== null);

  const targets = getExplicitMutationTargetsFromPrompt(prompt);
  const complete = targets.length ? mergeMissingCreateFilesFromPrompt(repaired, targets, turn) : repaired;
  return filterActionsByActiveMutationScope(
    stripCannedStarterWebsiteActions(normalizeExistingFileMutationActions(complete, prompt)),
    turn,
  );
}

const fileBlocksOf = (text: string): FileActionRecord[] =>
  extractAiCreateFileActionsFromResponse(text).map((block) => ({
    ...block,
    meta: { source: REPLY_FILE_BLOCK },
  }));
