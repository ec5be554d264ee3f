/** Which changes may be written without asking the user first. */
import { actionTarget, type FileActionRecord, isAiFileMutationAction, normalizeActions } from './actions.ts';

/** Whether the actions change files, and all of them only write where nothing stands. */
export function writesOnlyNewFiles(
  actions: readonly FileActionRecord[],
  exists: (path: string) => boolean,
): boolean {
  const changes = normalizeActions(actions).filter(isAiFileMutationAction);
  return (
    changes.length > 0 &&
    changes.every(
      (action) =>
        (action.type === 'create_file' || action.type === 'write_full_file') && !exists(actionTarget(action)),
    )
  );
}
