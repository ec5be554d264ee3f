/** Review of an edit hunk by hunk. */
import type { FileActionRecord } from './actions.ts';
import { newTextIfItFits } from './new-text.ts';

/**
 * One action an edit, for every `apply_edit` that carries several; all others stay as they are. Each has the text that it was made
 * from, as those before it leave that: so it finds its place without them, too.
 */
export function expandActionsToHunks(actions: readonly FileActionRecord[]): FileActionRecord[] {
  return actions.flatMap((action) => {
    const { edits = [] } = action;
    if (edits.length < 2) return action;
    let base = action.meta?.base;
    return edits.map((edit, index) => {
      const meta = { ...action.meta, base, hunk_index: index + 1, hunk_total: edits.length };
      const hunk = { ...action, edits: [edit], meta };
      if (base !== undefined) base = newTextIfItFits(base, hunk);
      return hunk;
    });
  });
}
