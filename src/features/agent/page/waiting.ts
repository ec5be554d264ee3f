/**
 * A change belongs to the reply that has proposed it, whatever becomes of it: it waits, is written and is taken back there. Whoever
 * goes on with "and only two in a row" means what waits already. So the agent is shown these files as it has left them, and the
 * review of a reply holds what waits before it, too.
 */
import type { FileActionRecord, NotDone } from '../../changes/actions.ts';
import { formatAiApplyError } from '../../changes/new-text.ts';
import { type ApplyOptions, applyActions } from '../../changes/page/apply.ts';
import { underNewName } from '../../changes/page/given.ts';
import { buildAiActionsPreview, type PreviewedChange } from '../../changes/page/preview.ts';
import type { Outcome } from '../../changes/page/review.tsx';
import { bubblesBefore, turnsIn } from '../../chat/page/chats.ts';
import { noteWritten, openIn, type Proposal, type Turn } from '../../chat/page/turn.ts';
import { resolveActionFilePath } from '../../workspace/action-paths.ts';
import { folder } from '../../workspace/page/folder.ts';
import { isWithin } from '../../workspace/paths.ts';

const turnsBefore = (turn: Turn): Turn[] => turnsIn(bubblesBefore(turn));

/** What a turn offers, each change with the name of its turn. */
export const changesIn = ({ id }: Turn, { actions }: Proposal): FileActionRecord[] =>
  actions.map(underNewName).map((action) => ({ ...action, meta: { ...action.meta, turn: id } }));

/**
 * What earlier replies of its chat would change and nobody has decided yet, the oldest first. What is in doubt waits for the person
 * alone.
 */
export const waitingBefore = (turn: Turn): FileActionRecord[] =>
  turnsBefore(turn).flatMap((earlier) => {
    const offer = openIn(earlier);
    return offer && isHere(offer) ? changesIn(earlier, offer).filter(({ meta }) => !meta?.doubt) : [];
  });

const isHere = ({ files }: Proposal): boolean => files.every(({ path }) => isWithin(folder.peek(), path));

/** Changes by the turn that they belong to: one of those before this one, else this one itself. */
export function byTurn(turn: Turn, all: readonly FileActionRecord[]): Map<Turn, FileActionRecord[]> {
  const groups = new Map<Turn, FileActionRecord[]>();
  for (const action of all) {
    const { turn: name } = action.meta ?? {};
    const owner = turnsBefore(turn).find(({ id }) => id !== undefined && id === name) ?? turn;
    groups.set(owner, [...(groups.get(owner) ?? []), action]);
  }
  return groups;
}

/** The files as what waits before a turn would leave them, by absolute path, and where those still lie that would only be `moved`. */
export async function textsBefore(turn: Turn) {
  const texts = new Map<string, string>();
  const moved = new Map<string, string>();
  const unfit = new Set<string>();
  for (const { action, filePath, after, problem, doubt } of await buildAiActionsPreview(
    waitingBefore(turn),
  )) {
    // What speaks against a change may be that it has lost half of the file.
    if (problem || doubt || action.type === 'delete_file') unfit.add(filePath);
    texts.set(filePath, after);
    const from = action.meta?.renaming && resolveActionFilePath(action.meta.renaming.from, folder.peek());
    if (from && from !== filePath) moved.set(filePath, moved.get(from) ?? from);
  }
  for (const path of unfit) texts.delete(path);
  return { texts, moved };
}

/** What a turn's own changes would do once all is written that waits before it. */
export async function previewOf(turn: Turn, own: readonly FileActionRecord[]): Promise<PreviewedChange[]> {
  const before = waitingBefore(turn);
  return (await buildAiActionsPreview([...before, ...own])).flatMap((change) => {
    const actionIndex = change.actionIndex - before.length;
    return actionIndex < 0 ? [] : { ...change, actionIndex };
  });
}

/** Whatever is noted beside it, a change is the same. */
export function holds(list: readonly FileActionRecord[], action: FileActionRecord): boolean {
  const textOf = ({ meta: _, ...rest }: FileActionRecord) => JSON.stringify(Object.entries(rest).sort());
  return list.some((other) => other.path === action.path && textOf(other) === textOf(action));
}

/** Writes changes, those of each reply in its own name, and keeps account of them there. */
export async function writeAll(
  turn: Turn,
  actions: readonly FileActionRecord[],
  options: ApplyOptions,
): Promise<Outcome> {
  let applied = 0;
  const notDone: NotDone[] = [];
  for (const [owner, own] of byTurn(turn, actions)) {
    try {
      const result = await applyActions(own, { ...options, turn: owner.id });
      noteWritten(owner, withoutThose(own, result.notDone), result);
      applied += result.applied;
      notDone.push(...result.notDone);
    } catch (failure) {
      const why = formatAiApplyError(failure);
      notDone.push(...own.map((action): NotDone => ({ action, how: 'failed', why })));
    }
  }
  return { applied, notDone };
}

export const withoutThose = (
  all: readonly FileActionRecord[],
  notDone: readonly NotDone[],
): FileActionRecord[] => all.filter((action) => !notDone.some((other) => other.action === action));
