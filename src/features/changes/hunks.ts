/** Review of an edit hunk by hunk: the split, and what becomes of line numbers when hunks are left out. */
import { resolveActionFilePath } from '../workspace/action-paths.ts';
import type { FileActionEdit, FileActionRecord } from './actions.ts';
import { newTextIfItFits } from './new-text.ts';

/** One action an edit, for every `apply_edit` that carries several; all others stay as they are. */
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

/** Where an action changes a text: lines `first` to before `next` are its own, `grown` more than before. */
interface ChangedLines {
  first: number;
  next: number;
  grown: number;
}

/**
 * The chosen ones among the actions of one file, ready to be applied without the others. A range counts lines
 * in the text as all earlier actions would have left it, so it moves back by what those that are left out
 * would have added above it.
 */
export function chooseHunks(
  actions: readonly FileActionRecord[],
  isChosen: (action: FileActionRecord, index: number) => boolean,
  fileText: string,
): FileActionRecord[] {
  const leftOut: ChangedLines[] = [];
  let text = fileText; // with every action so far, chosen or not
  return actions.flatMap((action, index) => {
    const change = changedLines(text, action);
    text = textAfter(text, action);

    const chosen = isChosen(action, index);
    const moved = chosen ? [moveRanges(action, leftOut)] : [];
    for (const other of leftOut) {
      if (!change || change.first >= other.first) continue;
      other.first += change.grown;
      other.next += change.grown;
    }
    if (change && !chosen) leftOut.push(change);
    return moved;
  });
}

/**
 * The chosen ones among actions of any files, in their order. `texts` holds, by absolute path, what each file
 * holds before the first of them.
 */
export function chooseActions(
  actions: readonly FileActionRecord[],
  isChosen: (index: number) => boolean,
  workspace: string,
  texts: ReadonlyMap<string, string>,
): FileActionRecord[] {
  const files = new Map<string, number[]>();
  for (const [index, action] of actions.entries()) {
    const path = resolveActionFilePath(action.path, workspace);
    files.set(path, [...(files.get(path) ?? []), index]);
  }
  const chosen = new Map<number, FileActionRecord>();
  for (const [path, indices] of files) {
    const ofFile = indices.map((index) => actions[index]!);
    const moved = chooseHunks(ofFile, (_, place) => isChosen(indices[place]!), texts.get(path) ?? '');
    for (const [place, index] of indices.filter(isChosen).entries()) chosen.set(index, moved[place]!);
  }
  return actions.flatMap((_, index) => chosen.get(index) ?? []);
}

/** An action that does not fit will fail when it is applied, too. */
const textAfter = (text: string, action: FileActionRecord): string => newTextIfItFits(text, action) ?? text;

/** Null when the action changes nothing, or the whole file: then no line lies below it. */
function changedLines(text: string, action: FileActionRecord): ChangedLines | null {
  const probe = textAfter(text, withNewText(action, PROBE));
  const at = probe.indexOf(PROBE);
  if (at < 0) return null;
  const after = textAfter(text, action);
  const rest = probe.length - at - PROBE.length;
  const removed = text.slice(at, text.length - rest);
  const added = after.slice(at, after.length - rest);

  const first = countBreaks(text.slice(0, at)) + 1;
  const startsLine = at === 0 || text[at - 1] === '\n';
  const endsWithLine = [removed, added].every((part) => (part ? part.endsWith('\n') : startsLine));
  return {
    first,
    next: first + countBreaks(added) + (endsWithLine ? 0 : 1),
    grown: countBreaks(added) - countBreaks(removed),
  };
}

/** Stands in for the new text, to find the place where an action puts it. */
const PROBE = '\0';

const withNewText = (action: FileActionRecord, text: string): FileActionRecord =>
  action.edits ? { ...action, edits: action.edits.map((edit) => ({ ...edit, new_text: text })) } : action;

const countBreaks = (text: string): number => text.split('\n').length - 1;

function moveRanges(action: FileActionRecord, leftOut: readonly ChangedLines[]): FileActionRecord {
  // With the text that it was made from it finds its place by itself.
  if (!action.edits || leftOut.length === 0 || action.meta?.base !== undefined) return action;
  return { ...action, edits: action.edits.map((edit) => moveRange(edit, leftOut)) };
}

function moveRange(edit: FileActionEdit, leftOut: readonly ChangedLines[]): FileActionEdit {
  if (!edit.range) return edit;
  const { start_line, end_line } = edit.range;
  const above = leftOut.filter(({ next }) => next <= start_line);
  const shift = above.reduce((lines, { grown }) => lines + grown, 0);
  return { ...edit, range: { start_line: start_line - shift, end_line: end_line - shift } };
}
