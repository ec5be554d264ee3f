/** Review of an edit hunk by hunk. */
import type { FileActionRecord } from './actions.ts';
import { isMadeFrom, newTextIfItFits } from './new-text.ts';

/**
 * One action an edit, for every `apply_edit` that carries several; all others stay as they are. Each has the text that it was made
 * from, as those before it leave that: so it finds its place without them, too.
 */
export function expandActionsToHunks(actions: readonly FileActionRecord[]): FileActionRecord[] {
  return actions.flatMap((action) => {
    const { edits = [] } = action;
    if (edits.length < 2) return action;
    const { base } = action.meta ?? {};
    const after = (count: number) =>
      base === undefined ? base : newTextIfItFits(base, { ...action, edits: edits.slice(0, count) });
    return edits.map((edit, index) => {
      const left = after(index);
      const from = left !== undefined && isMadeFrom(base!, left, edit) ? base : left;
      const meta = { ...action.meta, base: from, hunk_index: index + 1, hunk_total: edits.length };
      return { ...action, edits: [edit], meta };
    });
  });
}
