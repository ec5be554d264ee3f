/** Tells which targets of proposed changes are there already, as the host sees the disk. */

import { resolveActionFilePath } from '../../workspace/action-paths.ts';
import { folder } from '../../workspace/page/folder.ts';
import { actionTarget, type FileActionRecord, normalizeActions } from '../actions.ts';
import { readNow } from './safe-change.ts';

/** Asks once for all targets; the answer then says of each path, as an action writes it, whether it exists. */
export async function whatExists(
  actions: readonly FileActionRecord[],
  morePaths: readonly string[] = [],
): Promise<(path: string) => boolean> {
  const absolute = (path: string) => resolveActionFilePath(path, folder.peek());
  const paths = new Set([...normalizeActions(actions).map(actionTarget), ...morePaths].map(absolute));
  const missing = new Set<string>();
  await Promise.all(
    [...paths].filter(Boolean).map(async (path) => {
      // What cannot be read is there all the same.
      const isMissing = await readNow(path).then(
        ({ content }) => content === undefined,
        () => false,
      );
      if (isMissing) missing.add(path);
    }),
  );
  return (path) => !missing.has(absolute(path));
}
