/** Puts the edit that the prompt asks for in plain words in the place of a model's edit that does not fit. */

import { resolveActionFilePath } from '../workspace/action-paths.ts';
import type { FileActionRecord } from './actions.ts';
import { newTextIfItFits } from './new-text.ts';

export interface OpenFiles {
  /** The open folder. */
  readonly workspace: string;
  /** The text of the file's open tab, saved or not; undefined when it has none. */
  readonly textOf: (absolutePath: string) => string | undefined;
}

/** The same list; edits of the fallback's file that fail on its open tab give way to the fallback. */
export function getRepairedFileMutationActions(
  actions: readonly FileActionRecord[],
  fallback: FileActionRecord | null,
  { workspace, textOf }: OpenFiles,
): FileActionRecord[] {
  const placeOf = (file = '') => resolveActionFilePath(file, workspace).replaceAll('\\', '/');
  const place = placeOf(fallback?.file);
  const text = place ? textOf(resolveActionFilePath(fallback!.file!, workspace)) : undefined;
  if (!fallback || text === undefined) return [...actions];
  const meta = { ...fallback.meta, inferred: true, reason: 'repaired_model_edit_error' };
  return actions.map((action) =>
    action.type === 'apply_edit' &&
    placeOf(action.file) === place &&
    newTextIfItFits(text, action) === undefined
      ? { ...fallback, meta }
      : action,
  );
}
