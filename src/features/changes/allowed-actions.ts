/** Holds file actions to what their prompt allows: the files that it names, and no secrets unasked. */
import { promptExplicitlyMutatesEnv } from '../prompt/named-files.ts';
import { fileNameOf, isSensitiveEnvPath, normalizeActionFilePath } from '../prompt/paths.ts';
import type { MutationScope } from '../prompt/scope.ts';
import type { FileActionRecord, NewFileRow } from './actions.ts';

const FILE_MUTATIONS: ReadonlySet<string> = new Set([
  'create_file',
  'write_full_file',
  'apply_edit',
  'propose_edit',
  'edit_file',
  'delete_file',
  'create_multiple_files',
]);

/** Types whose target is `file`; a `path` beside it has no effect when they are applied. */
const EDITS: ReadonlySet<string> = new Set(['apply_edit', 'propose_edit', 'edit_file']);

const typeOf = (action: FileActionRecord): string => action.type.trim().toLowerCase();

/** Whether an action of this type changes files, in whatever form it still is. */
export const isFileMutationActionType = (type: string): boolean =>
  FILE_MUTATIONS.has(type.trim().toLowerCase());

/** The file that the action would change, as written; empty when it names none. */
export function mutationTarget(action: FileActionRecord): string {
  const { path, file } = action;
  return ((EDITS.has(typeOf(action)) ? file || path : path || file) ?? '').trim();
}

/** The normalised path of the file that the action would change; empty when it names none. */
export const mutationActionPath = (action: FileActionRecord): string =>
  normalizeActionFilePath(mutationTarget(action));

/** The actions without those that would change an environment file unasked. */
export function filterProtectedEnvMutations(
  actions: readonly FileActionRecord[],
  prompt: string,
): FileActionRecord[] {
  const isUnasked = (action: FileActionRecord) =>
    isFileMutationActionType(action.type) && isSensitiveEnvPath(mutationActionPath(action));
  return promptExplicitlyMutatesEnv(prompt) ? [...actions] : actions.filter((action) => !isUnasked(action));
}

/** Whether the path is one of the scope's, written longer or shorter, or has the file name of one. */
export function pathAllowedByMutationScope(path: string, scopePaths: readonly string[]): boolean {
  const wanted = normalizeActionFilePath(path);
  if (!wanted) return false;
  const name = fileNameOf(wanted).toLowerCase();
  return scopePaths.map(normalizeActionFilePath).some((allowed) => {
    if (!allowed) return false;
    if (wanted === allowed || wanted.endsWith(`/${allowed}`) || allowed.endsWith(`/${wanted}`)) return true;
    return fileNameOf(allowed).toLowerCase() === name;
  });
}

/** The actions that the scope allows; those that change no file always pass. */
export function filterActionsToMutationScope(
  actions: readonly FileActionRecord[],
  scope: MutationScope | null,
): FileActionRecord[] {
  if (!scope?.active) return [...actions];
  const isAllowed = (path: string) => pathAllowedByMutationScope(path, scope.paths);
  return actions.flatMap((action) => {
    if (!isFileMutationActionType(action.type)) return action;
    if (action.type.trim().toLowerCase() === 'create_multiple_files')
      return allowedFilesOf(action, isAllowed);
    return isAllowed(mutationActionPath(action)) ? action : [];
  });
}

/** An action for several new files as it is when all are allowed, else one action for each that is. */
function allowedFilesOf(action: FileActionRecord, isAllowed: (path: string) => boolean): FileActionRecord[] {
  const pathOf = (row: NewFileRow) => normalizeActionFilePath(row.path || row.file || '');
  const rows = action.files ?? [];
  const allowed = rows.filter((row) => isAllowed(pathOf(row)));
  if (allowed.length && allowed.length === rows.length) return [action];
  return allowed.map((row) => ({
    type: 'create_file',
    path: pathOf(row),
    content: row.content ?? '',
    meta: { ...action.meta, ...row.meta, scoped_from_multiple: true },
  }));
}
