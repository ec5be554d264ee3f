/**
 * Which status lines may say that a file was changed, and how many files were. Under an active mutation scope
 * a claim about a file outside it, or about no file at all, is not passed on as a fact.
 */

import { normalizeActionFilePath } from '../prompt/paths.ts';
import type { MutationScope } from '../prompt/scope.ts';
import { lower, type StatusRow } from '../prompt/status-row.ts';
import { pathAllowedByMutationScope } from './allowed-actions.ts';

const MUTATION_TOOLS = [
  'create_file',
  'create_multiple',
  'write_full',
  'apply_edit',
  'propose_edit',
  'edit_file',
  'delete_file',
];

const MUTATION_VERB =
  '(?:creat(?:e|ing|ed)|updat(?:e|ing|ed)|writ(?:e|ing|ten)|edit(?:ing|ed)?|modif(?:y|ying|ied)|appl(?:y|ying|ied))\\b';

const OPENS_WITH_VERB = new RegExp(`^\\s*${MUTATION_VERB}`, 'i');
/** A run of path characters with an extension or a dot file in it, without a sentence's mark at its end. */
const PATH = '(?=[\\w./\\\\-]*\\.[a-z\\d.])([\\w./\\\\-]*\\w)';
const PATH_AFTER_VERB = new RegExp(`\\b${MUTATION_VERB}\\s+(?:file\\s+)?${PATH}`, 'i');
const ANY_PATH = new RegExp(`(?<![\\w./\\\\-])${PATH}`, 'i');

/** Whether a status line may become activity, given the tool, kind and file that it came with. */
export function shouldAllowFactualMutationActivity(
  message: string,
  scope: MutationScope,
  from: Pick<StatusRow, 'tool' | 'kind' | 'path' | 'file'> = {},
): boolean {
  if (!scope.active) return true;
  const tool = lower(from.tool);
  const claimsMutation =
    MUTATION_TOOLS.some((name) => tool.includes(name)) ||
    lower(from.kind) === 'edit' ||
    OPENS_WITH_VERB.test(message);
  if (!claimsMutation) return true;
  const path = from.path || from.file || pathFromMutationActivityMessage(message);
  return pathAllowedByMutationScope(path, scope.paths);
}

/** The file that a message names: in backticks, else after a mutation verb, else anywhere; else empty. */
export const pathFromMutationActivityMessage = (message: string): string =>
  normalizeActionFilePath(
    (/`([^`]+)`/.exec(message) ?? PATH_AFTER_VERB.exec(message) ?? ANY_PATH.exec(message))?.[1] ?? '',
  );

/** How many files changed: distinct paths, or the fallback where no paths are known. */
export function appliedCountFromChangedPaths(changedPaths: readonly string[], fallback = 0): number {
  const distinct = new Set(changedPaths.map(normalizeActionFilePath).filter(Boolean));
  return distinct.size || (Number.isFinite(fallback) ? Math.max(0, Math.trunc(fallback)) : 0);
}

/** Empty when nothing was applied. */
export function formatAppliedFilesSummary(changedPaths: readonly string[], fallback = 0): string {
  const count = appliedCountFromChangedPaths(changedPaths, fallback);
  return count ? `Applied ${count} file change${count === 1 ? '' : 's'} to workspace` : '';
}
