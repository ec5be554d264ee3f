/** Decides whether the agent's changes are written at once or shown to the user first. */

import { type ChatContext, isExplicitFileCreationPrompt } from '../prompt/kinds.ts';
import { canApplyAiFileMutations, type FileGate } from '../prompt/modes.ts';
import {
  extractExplicitFilePathsFromText,
  extractOnlyMutationTargetPaths,
  isPlausibleExplicitFilePath,
} from '../prompt/named-files.ts';
import { actionTarget, type FileActionRecord, isAiFileMutationAction, normalizeActions } from './actions.ts';

export interface ProposedTurn {
  readonly gate: FileGate;
  /** The user's own words. */
  readonly prompt: string;
  readonly chat?: ChatContext;
  readonly actions: readonly FileActionRecord[];
  /** Whether something stands at a path, as an action writes it. */
  readonly exists: (path: string) => boolean;
  /** The setting `aiAutoApplyActions`. */
  readonly autoApply: boolean;
}

export function shouldAutoApplyAgentMutations(turn: ProposedTurn): boolean {
  const { gate, prompt, chat, actions, exists, autoApply } = turn;
  if (!canApplyAiFileMutations(gate) || gate.mode !== 'agent') return false;
  if (actions.some((action) => isDoubtfulFileBlock(action, exists))) return false;
  if (shouldForceAutoApplyForPrompt(prompt, chat)) return true;
  const hasBody = normalizeActions(actions).some(({ content = '' }) => content.trim().length > SHORT);
  return (hasBody && writesOnlyNewFiles(actions, exists)) || autoApply;
}

/** New files that hold no more than this are not worth writing unasked. */
const SHORT = 20;

/** Whether the prompt names the only files to change, or the one file to create. */
export const shouldForceAutoApplyForPrompt = (prompt: string, chat?: ChatContext): boolean =>
  extractOnlyMutationTargetPaths(prompt) !== null ||
  (isExplicitFileCreationPrompt(prompt, chat) && extractExplicitFilePathsFromText(prompt).length === 1);

/** Whether the actions change files, and each of them only writes where nothing stands. */
export function writesOnlyNewFiles(
  actions: readonly FileActionRecord[],
  exists: (path: string) => boolean,
): boolean {
  const changes = normalizeActions(actions).filter(isAiFileMutationAction);
  const isNew = (action: FileActionRecord) =>
    (action.type === 'create_file' || action.type === 'write_full_file') &&
    !exists(actionTarget(action)) &&
    !isDoubtfulFileBlock(action, exists);
  return changes.length > 0 && changes.every(isNew);
}

/** Marks files that were found in the text of a reply, in `meta.source`. */
export const REPLY_FILE_BLOCK = 'reply_file_block';

/** A heading over a code block may name no file at all, or explain one that is there. */
function isDoubtfulFileBlock(action: FileActionRecord, exists: (path: string) => boolean): boolean {
  if (action.meta?.source !== REPLY_FILE_BLOCK) return false;
  const path = actionTarget(action).trim();
  return exists(path) || /\s/.test(path) || !isPlausibleExplicitFilePath(path);
}
