/**
 * Writes the agent's file changes to disk, one batch after another, and takes them back. The host keeps what each
 * batch has replaced; an undo restores what is still as the batch left it, and takes the agent's lines out of the rest.
 */
import { effect, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { oneByOne } from '../../../in-turn.ts';
import { openNews } from '../../../news.ts';
import { counted, someOf } from '../../../text.ts';
import { confirm } from '../../dialogs/page/dialogs.tsx';
import { fileText } from '../../editor/file-text.ts';
import {
  activeDocument,
  documents,
  reloadOpenEditorsAfterAiDiskChange,
} from '../../editor/page/documents.ts';
import { whenEditorsExist } from '../../editor/page/editors.ts';
import { rewritten } from '../../editor/page/events.ts';
import { type Free, freeFromNow, isInEditors, showUnasked } from '../../editor/page/hands.ts';
import { showStatus } from '../../status/page/status.ts';
import { addCommands } from '../../workbench/page/commands.ts';
import { resolveActionFilePath } from '../../workspace/action-paths.ts';
import { folder } from '../../workspace/page/folder.ts';
import { keepAlike } from '../../workspace/page/kept-here.ts';
import { basename, isWithin, relativePath } from '../../workspace/paths.ts';
import {
  type AiApplyResult,
  type ChangedFile,
  EMPTY,
  type FileActionRecord,
  isAiFileMutationAction,
  isEmptyFile,
  isSameRenaming,
  type NotDone,
  waitsForText,
} from '../actions.ts';
import { alignedDiff, countChangedLines, firstChangedLine } from '../aligned-diff.ts';
import type { UndoableBatch, UndoResult } from '../channels.ts';
import { formatAiApplyError, mergedTextOf } from '../new-text.ts';
import {
  type Batch,
  type Content,
  changeFile,
  deleteEntry,
  type FileChange,
  saveUnsaved,
} from './safe-change.ts';

/** Batches and undos follow one another, so each finds the files as the one before left them. */
const inTurn = oneByOne();
/** Resolves once what is written or taken back now also stands in the editors. */
export const changesAreDone = (): Promise<void> => inTurn(() => {});

/** The batches of the open folder that can be taken back, the newest last. */
const undoable = signal<readonly UndoableBatch[]>([]);

/** Whether a batch can still be taken back: the host keeps what the newest ones have replaced. */
export const canUndo = (batch: string): boolean => undoable.value.some(({ id }) => id === batch);

async function lookForUndoable(): Promise<void> {
  const answer = await desktopIDE.getUndoableBatches();
  undoable.value = (answer.ok && folder.peek() && answer.batches) || [];
}

/** Follows the open folder, and what other windows apply and undo there. */
export function installUndo(): void {
  const look = () => void lookForUndoable().catch(() => {});
  effect(() => {
    folder.value;
    look();
  });
  desktopIDE.onFilesChanged(look);
  // What a command has changed in another window can be taken back a moment after its files have changed.
  desktopIDE.onChatTabsChanged(look);
  addCommands({ id: 'undo-ai-change', label: 'Undo last AI change', run: undoLastApply });
}

const READS_SO = 'it reads so already';

export const FOLDER_GONE = 'The folder of this change is no longer open.';

/**
 * What the person has seen to go, of deletions and of changes that take out what was written since: what stood there as they looked.
 */
export type Agreed = ReadonlyMap<FileActionRecord, string>;

export interface ApplyOptions {
  /** Whether the first changed file may come to the front. Default: unless the person works in the editors from now on. */
  readonly isFree?: Free;
  /** The folder that the changes are meant for: nothing is changed once another one is open. Default: the open one. */
  readonly folder?: string;
  readonly agreed?: Agreed;
  /** Id of the turn that they are for. It finds them again should a kill keep it from noting them. */
  readonly turn?: string | undefined;
}

/**
 * Applies a batch of actions in their order. What fails is left out and named in the result; when nothing
 * could be done, the first failure is thrown.
 */
export const applyActions = (
  actions: readonly FileActionRecord[],
  options: ApplyOptions = {},
): Promise<AiApplyResult> => {
  const isFree = options.isFree ?? freeFromNow();
  return inTurn(() => applyBatch(actions, { ...options, isFree }));
};

async function applyBatch(
  actions: readonly FileActionRecord[],
  { isFree, folder: root = folder.peek(), agreed, turn }: ApplyOptions & { readonly isFree: Free },
): Promise<AiApplyResult> {
  const batch: Batch = { id: '', turn };
  const changes: FileChange[] = [];
  const wereOpen = new Set(documents.peek().map(({ path }) => path));
  const notDone: NotDone[] = [];
  let stopped: Error | undefined;

  for (const { path, steps } of byFile(actions, root)) {
    const [first] = steps as [FileActionRecord];
    if (!path) {
      stopped = new Error(`Invalid AI file path for ${first.type} action`);
      break;
    }
    // What reads as the new file already stands there.
    const half = notDone.find(
      ({ how, action: other }) => how !== 'needless' && steps.some((action) => isSameRenaming(action, other)),
    );
    if (half) {
      notDone.push(...steps.map((action) => ({ ...half, action })));
      continue;
    }
    /** Those that come to nothing. */
    let left: readonly NotDone[] = [];
    const textAfter = (before: Content): string => {
      const after = textAfterAll(steps, before, agreed);
      left = after.left;
      if (after.text === undefined || left.length === steps.length) throw new Error(left[0]?.why);
      return after.text;
    };
    try {
      if (folder.peek() !== root) throw new Error(FOLDER_GONE);
      const { renaming } = first.meta ?? {};
      const like = renaming && resolveActionFilePath(renaming.from, root);
      const change = takesAway(first)
        ? await deleteEntry(path, textAfter, batch)
        : await changeFile(path, textAfter, batch, like);
      remember(changes, change);
      if (like) keepAlike(like, path);
    } catch (failure) {
      if (left.length < steps.length) left = steps.map((action) => unable(action, failure));
    }
    notDone.push(...left);
  }

  if (changes.length) {
    await finishBatch(changes, isFree, wereOpen);
  }
  if (stopped) throw stopped;
  const failed = notDone.find(({ how }) => how === 'failed');
  if (failed && !changes.length && !notDone.some(({ how }) => how === 'doubted')) throw new Error(failed.why);
  if (failed) showStatus(failed.why);
  return {
    batch: batch.id,
    applied: new Set(changes.map(({ path }) => path)).size,
    changedFiles: changes.map(toldOf),
    notDone,
  };
}

/** What a file holds once all steps are taken that can be; `left` are the others. */
function textAfterAll(
  steps: readonly FileActionRecord[],
  before: Content,
  agreed?: Agreed,
): { text: Content; left: NotDone[] } {
  let text = before;
  const left = steps.flatMap((action): NotDone | [] => {
    if (isEmptyFile(action) && text !== undefined)
      return { action, how: 'needless', why: `${action.path} exists already and stays as it is.` };
    try {
      const next = mergedTextOf(text, action);
      const seen = agreed?.get(action);
      if (next.doubt && seen === undefined) return { action, how: 'doubted', why: next.doubt };
      if (takesAway(action) && seen !== undefined && fileText(seen).text !== fileText(text ?? '').text)
        return { action, how: 'doubted', why: 'it has changed while you looked' };
      if (next.text === text && !takesAway(action)) return { action, how: 'needless', why: READS_SO };
      text = next.text;
      return [];
    } catch (failure) {
      return unable(action, failure);
    }
  });
  return { text, left };
}

const takesAway = ({ type }: FileActionRecord): boolean => type === 'delete_file';

const unable = (action: FileActionRecord, failure: unknown): NotDone => ({
  action,
  how: 'failed',
  why: formatAiApplyError(failure),
});

/**
 * The steps of each file together: a server that watches the folder meets none half changed. What is deleted goes last, when no
 * other file needs it any more. But where a file only gets another ending, as from "a.js" to "a.ts", that comes first: servers find
 * what an import of "./a" means when they read it, and would go on with the one that then goes.
 */
function byFile(actions: readonly FileActionRecord[], root: string) {
  const files: { path: string; steps: FileActionRecord[]; order: number }[] = [];
  for (const action of actions.filter(isAiFileMutationAction)) {
    const path = resolveActionFilePath(action.path, root);
    const last = files.findLast((file) => file.path === path);
    if (last && ![last.steps[0]!, action].some(takesAway)) last.steps.push(action);
    else files.push({ path, steps: [action], order: 2 });
  }
  const stemOf = (path: string) => path.replace(/(?<=[^\\/])\.\w+$/, '');
  for (const [at, file] of files.entries()) {
    const isGone = takesAway(file.steps[0]!);
    const isOther = ({ path, steps }: typeof file) =>
      path !== file.path && stemOf(path) === stemOf(file.path) && takesAway(steps[0]!) !== isGone;
    if (files.some(isOther)) file.order = isGone ? 1 : 0;
    else if (isGone && !files.slice(at + 1).some((later) => isWithin(file.path, later.path))) file.order = 3;
  }
  return files.sort((one, other) => one.order - other.order);
}

/** From which text to which, for as long as the page lives. */
const made = new WeakMap<ChangedFile, FileChange>();

function toldOf(change: FileChange): ChangedFile {
  const { path, before = '', after } = change;
  const lines = alignedDiff(before, after ?? '');
  const isBegun = change.before === undefined && after === '' && waitsForText(path);
  const note = after === undefined ? 'deleted' : isBegun && EMPTY;
  const line = firstChangedLine(lines);
  const file = { path, name: basename(path), ...countChangedLines(lines), line, ...(note && { note }) };
  made.set(file, change);
  return file;
}

export interface ChangesOfTurn {
  readonly id: string;
  /** In ms since the epoch. */
  readonly at: number;
  readonly files: readonly ChangedFile[];
}

/** What was written for a turn, also by a command or before the program was killed. */
export async function changesOfTurn(turn: string): Promise<ChangesOfTurn[]> {
  const answer = await desktopIDE.getBatchesOfTurn({ turn });
  if (!answer.ok || !answer.batches.length) return [];
  await lookForUndoable();
  return answer.batches.map(({ id, at, files }) => ({
    id,
    at,
    files: files.map(({ path, before, after }) => toldOf({ path, before, after })),
  }));
}

/** All changes of one file as one, as git shows them. Where somebody has written in between, their lines are added up. */
export function joined(changes: readonly ChangedFile[]): ChangedFile {
  const last = changes.at(-1)!;
  if (changes.length === 1) return last;
  const steps = changes.flatMap((change) => made.get(change) ?? []);
  const isWhole = steps.every(({ before }, at) => at === 0 || steps[at - 1]!.after === before);
  if (isWhole && steps.length === changes.length)
    return toldOf({ ...steps.at(-1)!, before: steps[0]!.before });
  const sum = (side: 'plus' | 'minus') => changes.reduce((lines, change) => lines + change[side], 0);
  return { ...last, plus: sum('plus'), minus: sum('minus') };
}

/** Several changes of one file become one, from the first text to the last. */
function remember(changes: FileChange[], change: FileChange): void {
  const at = changes.findIndex(({ path, after }) => path === change.path && after === change.before);
  const earlier = changes[at];
  if (earlier) changes[at] = { ...change, before: earlier.before };
  else changes.push(change);
}

async function finishBatch(
  changes: readonly FileChange[],
  isFree: Free,
  wereOpen: ReadonlySet<string>,
): Promise<void> {
  rewritten.tell();
  await lookForUndoable();
  // What was only moved nobody has asked to see.
  const isMoved = (text: Content) =>
    changes.some(({ path, before, after }) => after === undefined && before === text && !wereOpen.has(path));
  const first = changes.find(({ after }) => after !== undefined && !isMoved(after));
  if (!first) return;
  const isNew = first.before === undefined;
  // What one has in view is what the next key runs, searches or saves: a file that was there before takes nothing's place.
  const mayShow = () => isNew && isFree() && !isInEditors();
  // The files are written, whatever becomes of showing one.
  const shown = await showUnasked(first.path, mayShow).catch(() => undefined);
  if (!shown || isNew) return;
  const line = firstChangedLine(alignedDiff(first.before, first.after ?? ''));
  whenEditorsExist(({ primary }) => {
    if (activeDocument.peek() !== shown) return;
    // With the first document the editor has only now got its size.
    primary.layout();
    primary.revealLineInCenterIfOutsideViewport(line);
  });
}

const undone = openNews<[batch: string, result: UndoResult, only: string | undefined]>();
/** A batch was taken back, from wherever that was asked for. */
export const onUndone = undone.on;

/** Takes a batch back, or what it has done to one file, and says in the status line what was restored. */
export async function undoApply(batch: string | undefined, path?: string): Promise<UndoResult> {
  const result = await inTurn(() => undoBatch(batch, path));
  if (!result.loses || !(await mayLose(result.loses))) return result;
  return inTurn(() => undoBatch(batch, path, true));
}

const mayLose = (paths: readonly string[]): Promise<boolean> =>
  confirm({
    title: `Undo what changed in ${counted(paths.length, 'file')}?`,
    message: `Nothing could bring this back, as it is no text: ${someOf(paths.map(basename), 20)}.`,
    confirmLabel: 'Undo',
    danger: true,
  });

/** Takes back the newest batch that was not taken back already. */
export async function undoLastApply(): Promise<UndoResult> {
  await inTurn(lookForUndoable);
  return undoApply(undoable.peek().findLast(({ isUndone }) => !isUndone)?.id);
}

async function undoBatch(batch: string | undefined, only?: string, isSure = false): Promise<UndoResult> {
  if (!batch) {
    showStatus('Nothing to undo');
    return { restored: [], kept: [], refused: [] };
  }
  const ask = async () => {
    const unsaved = documents.peek().filter(({ isUntitled, isDirty }) => !isUntitled && isDirty);
    const paths = unsaved.map(({ path }) => path);
    const answer = await desktopIDE.undoBatch({ batch, unsaved: paths, isSure, ...(only && { path: only }) });
    await lookForUndoable();
    if (!answer.ok) throw new Error(answer.message);
    return answer;
  };
  const first = await ask();
  if (first.loses) return first;
  // What is typed there can be told from the agent's lines once it is saved.
  for (const path of first.kept) await saveUnsaved(path).catch(() => {});
  const { restored, kept, refused } = first.kept.length ? await ask() : first;
  const { undone: done = [] } = first;
  if (![...first.restored, ...restored, ...kept, ...refused].length) {
    showStatus('Nothing to undo: the files read as they did before', 8_000);
    return first;
  }
  const result = { restored: [...new Set([...first.restored, ...restored])], kept, refused, undone: done };
  rewritten.tell();
  await reloadOpenEditorsAfterAiDiskChange(result.restored);
  undone.tell(batch, result, only);
  showStatus(undoMessage(result), kept.length || refused.length ? 8_000 : undefined);
  return result;
}

function undoMessage({ restored, kept, refused }: UndoResult): string {
  // It may be one of last week's, in files that nobody has open.
  const names = someOf(restored.map(basename));
  const done = `Undid last AI apply (${counted(restored.length, 'file')})${names && `: ${names}`}`;
  const notes = [
    kept.length &&
      `changed since and kept: ${kept.map((path) => relativePath(folder.peek(), path)).join(', ')}`,
    refused.length &&
      `not restored: ${refused.map(({ path }) => basename(path)).join(', ')}. ${refused[0]!.message}`,
  ].filter(Boolean);
  if (!notes.length) return done;
  return restored.length ? `${done}; ${notes.join('; ')}` : `Undo: ${notes.join('; ')}`;
}
