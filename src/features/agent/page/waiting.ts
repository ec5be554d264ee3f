/**
 * What earlier replies of a chat would change, and nobody has decided yet: whoever goes on with "and only two in a row" means that.
 * So the agent is shown these files as it has left them, and one review holds the earlier changes and the new ones.
 */
import { type FileActionRecord, isSameRenaming } from '../../changes/actions.ts';
import { fullPathOf, underNewName } from '../../changes/page/given.ts';
import { buildAiActionsPreview } from '../../changes/page/preview.ts';
import { bubblesBefore, chatOf, turnsIn } from '../../chat/page/chats.ts';
import { addNotes, type Proposal, type Turn } from '../../chat/page/turn.ts';
import { resolveActionFilePath } from '../../workspace/action-paths.ts';
import { folder } from '../../workspace/page/folder.ts';
import { isWithin } from '../../workspace/paths.ts';

export interface Waiting {
  readonly actions: readonly FileActionRecord[];
  /** What its files would hold, by absolute path. */
  readonly texts: ReadonlyMap<string, string>;
  /** Where those still lie that would only be moved. */
  readonly moved: ReadonlyMap<string, string>;
}

export async function waitingBefore(turn: Turn): Promise<Waiting> {
  const actions = openBefore(turn);
  const texts = new Map<string, string>();
  const moved = new Map<string, string>();
  const unfit = new Set<string>();
  for (const { action, filePath, after, problem, doubt } of await buildAiActionsPreview(actions)) {
    // What speaks against a change may be that it has lost half of the file.
    if (problem || doubt || action.type === 'delete_file') unfit.add(filePath);
    texts.set(filePath, after);
    const from = action.meta?.renaming && resolveActionFilePath(action.meta.renaming.from, folder.peek());
    if (from && from !== filePath) moved.set(filePath, moved.get(from) ?? from);
  }
  for (const path of unfit) texts.delete(path);
  return onlySent({ actions, texts, moved }, texts);
}

/** What waits beside a turn's own changes: part of these may not work without it. */
export function waitingBeside(turn: Turn, own: readonly FileActionRecord[]): FileActionRecord[] {
  const paths = new Set(own.map(fullPathOf));
  return openBefore(turn).filter((action) => !paths.has(fullPathOf(action)));
}

/** Deletions that wait, of files that the turn changes instead. */
export function deletionsDropped(turn: Turn, own: readonly FileActionRecord[]): FileActionRecord[] {
  const isDeletion = ({ type, meta }: FileActionRecord) => type === 'delete_file' && !meta?.renaming;
  const paths = new Set(own.filter((action) => !isDeletion(action)).map(fullPathOf));
  return openBefore(turn).filter((action) => isDeletion(action) && paths.has(fullPathOf(action)));
}

const openBefore = (turn: Turn): FileActionRecord[] =>
  turnsBefore(turn).flatMap(({ proposal }) => {
    const offer = proposal.peek();
    if (!offer || !isWaiting(offer)) return [];
    return offer.actions
      .filter(({ meta }) => !offer.isRegenerated || meta?.isEarlier)
      .map(underNewName)
      .map((action) => ({ ...action, meta: { ...action.meta, isEarlier: true } }));
  });

/** Without those of files that the agent does not see. */
export const onlySent = ({ actions, texts, moved }: Waiting, sent: ReadonlyMap<string, string>): Waiting => ({
  actions: actions.filter((action) => sent.has(fullPathOf(action))),
  texts: new Map([...texts].filter(([path]) => sent.has(path))),
  moved,
});

const isWaiting = ({ state, isLeft, files }: Proposal): boolean =>
  state === 'open' && !isLeft && files.every(({ path }) => isWithin(folder.peek(), path));

const turnsBefore = (turn: Turn): Turn[] => turnsIn(bubblesBefore(turn));

/** Those that the turn's own changes go on from, and that the person has not decided meanwhile. */
export function waitingFor(turn: Turn, { actions: all }: Waiting, own: readonly FileActionRecord[]) {
  const open = turnsBefore(turn).flatMap(({ proposal }) => openIn(proposal.peek()));
  const actions = all.filter((action) => holds(open, action));
  const paths = new Set(own.map(fullPathOf));
  const touched = actions.filter((action) => paths.has(fullPathOf(action)));
  return actions.filter((action) => touched.some((one) => one === action || isSameRenaming(one, action)));
}

const openIn = (offer: Proposal | null) => (offer?.state === 'open' ? offer.actions : []);

/** What waits with one turn, or was decided there, waits with no other. */
export function leaveNoOther(turn: Turn, taken: readonly FileActionRecord[]): void {
  for (const other of turnsIn(chatOf(turn)?.bubbles.peek() ?? [])) {
    const offer = other.proposal.peek();
    if (other === turn || offer?.state !== 'open') continue;
    const actions = offer.actions.filter((action) => !holds(taken, action));
    if (actions.length === offer.actions.length) continue;
    const paths = new Set(actions.map(fullPathOf));
    const files = offer.files.filter(({ path }) => paths.has(path));
    other.proposal.value = actions.length ? { ...offer, actions, files } : null;
    if (!actions.length) addNotes(other, 'taken up by another reply');
  }
}

/** Whatever is noted beside it, a change is the same. */
export function holds(list: readonly FileActionRecord[], action: FileActionRecord): boolean {
  const textOf = ({ meta: _, ...rest }: FileActionRecord) => JSON.stringify(Object.entries(rest).sort());
  return list.some((other) => textOf(other) === textOf(action));
}
