/**
 * Writes the agent's file changes to disk, one batch after another, and takes them back. Every batch leaves
 * one undo entry with what its files held before; an undo restores only what is still as the batch left it.
 */

import { computed, type ReadonlySignal, signal } from '@preact/signals';
import { onMoved, openFileByPath } from '../../editor/page/documents.ts';
import { canApplyAiFileMutations, type FileGate, getAiFileMutationBlockReason } from '../../prompt/modes.ts';
import { promptExplicitlyMutatesEnv } from '../../prompt/named-files.ts';
import { isSensitiveEnvPath } from '../../prompt/paths.ts';
import type { MutationScope } from '../../prompt/scope.ts';
import { showStatus } from '../../status/page/status.ts';
import { resolveActionFilePath } from '../../workspace/action-paths.ts';
import { folder } from '../../workspace/page/folder.ts';
import { refreshTree } from '../../workspace/page/tree.ts';
import { basename, isSamePath, movedPath } from '../../workspace/paths.ts';
import {
  type AiApplyResult,
  actionTarget,
  type FileActionRecord,
  type FileNote,
  normalizeActions,
} from '../actions.ts';
import { alignedDiff, countChangedLines } from '../aligned-diff.ts';
import { filterActionsToMutationScope, mutationActionPath } from '../allowed-actions.ts';
import { appliedCountFromChangedPaths } from '../mutation-talk.ts';
import { changedTextOf, formatAiApplyError } from '../new-text.ts';
import { isMadeUpFile, stripCannedStarterWebsiteActions } from '../stubs.ts';
import {
  type Content,
  changeFile,
  changeIfSaved,
  type FileChange,
  type FileNow,
  NotText,
  readNow,
  removeEmptyFolders,
} from './safe-change.ts';

let last: Promise<unknown> = Promise.resolve();

/** Batches and undos follow one another, so each finds the files as the one before left them. */
function inTurn<T>(run: () => Promise<T>): Promise<T> {
  const turn = last.then(run);
  last = turn.catch(() => {});
  return turn;
}

/** What one file held before a batch, and what the batch left there. */
export interface AiFileBackup {
  readonly filePath: string;
  readonly existed: boolean;
  /** Empty when there was no file. */
  readonly originalContent: string;
  /** Undefined when the batch deleted the file. */
  readonly left: Content;
  /** The topmost folder that was made for the file, empty when there was none to make. */
  readonly newFolder: string;
}

interface AiUndoEntry {
  readonly id: number;
  /** When the batch ended, in ms since the epoch. */
  readonly timestamp: number;
  /** In the order of the changes. */
  readonly backups: readonly AiFileBackup[];
}

const MOST_UNDO_ENTRIES = 8;

/** Newest last. It belongs to the page, so it outlives a change of folder. */
const aiActionUndoStack = signal<readonly AiUndoEntry[]>([]);

/** What the user renames stays undoable under its new name. */
onMoved(({ from, to }) =>
  inTurn(async () => {
    const follow = (backup: AiFileBackup): AiFileBackup => {
      // Where the batch deleted a file, it was another one that the user renamed.
      const isOther = backup.left === undefined && isSamePath(backup.filePath, from);
      if (isOther) return backup;
      const [filePath, newFolder] = [backup.filePath, backup.newFolder].map((path) =>
        movedPath(path, from, to),
      );
      return { ...backup, filePath: filePath!, newFolder: newFolder! };
    };
    aiActionUndoStack.value = aiActionUndoStack
      .peek()
      .map((entry) => ({ ...entry, backups: entry.backups.map(follow) }));
  }),
);

/** Whether there is a batch to take back. */
export const canUndo: ReadonlySignal<boolean> = computed(() => aiActionUndoStack.value.length > 0);

export interface ApplyOptions {
  /** The composer's mode and what else decides whether files may change now. */
  readonly gate: FileGate;
  /** The user's own prompt of the turn: environment files change only when it asks for that. */
  readonly prompt: string;
  /** What the turn may change; null sets no limit. */
  readonly scope: MutationScope | null;
  /** Whether to show the first changed file in the editor afterwards. Default true. */
  readonly show?: boolean;
  /** The folder that the changes are meant for: nothing is changed once another one is open. Default: the open one. */
  readonly folder?: string;
}

/**
 * Applies a batch of actions in their order. What fails is left out and named in the result; when nothing
 * could be done, the first failure is thrown.
 */
export const applyActions = (
  actions: readonly FileActionRecord[],
  options: ApplyOptions,
): Promise<AiApplyResult> => inTurn(() => applyBatch(actions, options));

async function applyBatch(
  actions: readonly FileActionRecord[],
  { gate, prompt, scope, show = true, folder: root = folder.peek() }: ApplyOptions,
): Promise<AiApplyResult> {
  const nothing = { batch: 0, applied: 0, changedPaths: [], changedFiles: [], failed: [], kept: [] };
  if (!canApplyAiFileMutations(gate)) {
    return { ok: false, ...nothing, blocked: true, message: getAiFileMutationBlockReason(gate) };
  }
  const normalized = normalizeActions(actions);
  const batch = gate.guidedDemo
    ? normalized
    : filterActionsToMutationScope(stripCannedStarterWebsiteActions(normalized), scope);
  const mayChangeEnv = promptExplicitlyMutatesEnv(prompt);

  const backups: AiFileBackup[] = [];
  const changedPaths = new Set<string>();
  const failures: unknown[] = [];
  const failed: FileNote[] = [];
  const kept: FileNote[] = [];
  let stopped: Error | undefined;

  for (const action of batch) {
    if (!APPLIED.has(action.type)) continue;
    const target = actionTarget(action).trim();
    const path = resolveActionFilePath(target, root);
    if (!path) {
      stopped = new Error(`Invalid AI file path for ${action.type} action`);
      break;
    }
    if (isSensitiveEnvPath(mutationActionPath(action)) && !mayChangeEnv) {
      const message = `Skipped protected file ${target} — open and edit secrets manually if needed.`;
      kept.push({ path: target, message });
      continue;
    }
    try {
      if (folder.peek() !== root) throw new Error('The folder of this change is no longer open.');
      if (isMadeUpFile(action) && (await readNow(path)).content !== undefined) {
        kept.push({ path: target, message: `${target} exists already and stays as it is.` });
        continue;
      }
      const change = await changeFile(path, (now) => contentAfter(action, path, now), {
        skipRagIndex: gate.guidedDemo === true,
      });
      remember(backups, change);
      changedPaths.add(change.path);
    } catch (failure) {
      const reason = failure instanceof NotText && action.type === 'delete_file' ? notDeleted(path) : failure;
      failures.push(reason);
      failed.push({ path: target, message: formatAiApplyError(reason) });
    }
  }

  const id = await finishBatch(backups, show);
  if (stopped) throw stopped;
  if (failures.length && !changedPaths.size) throw failures[0];
  if (failed[0]) showStatus(failed[0].message);
  return {
    ok: true,
    batch: id,
    applied: appliedCountFromChangedPaths([...changedPaths]),
    changedPaths: [...changedPaths],
    changedFiles: backups.map(({ filePath, originalContent, left = '' }) => ({
      path: filePath,
      name: basename(filePath),
      ...countChangedLines(alignedDiff(originalContent, left)),
    })),
    failed,
    kept,
  };
}

/** Actions of other types change no file. */
const APPLIED: ReadonlySet<string> = new Set(['create_file', 'write_full_file', 'apply_edit', 'delete_file']);

function contentAfter(action: FileActionRecord, asked: string, { path, content, message }: FileNow): Content {
  if (action.type === 'delete_file') {
    if (content === undefined) throw new Error(message);
    if (!isSamePath(path, asked)) throw new Error(`"${basename(asked)}" is a link. Delete it by hand.`);
    return undefined;
  }
  if (action.type === 'apply_edit' && content === undefined) throw new Error(message);
  return changedTextOf(content ?? '', action);
}

export const notDeleted = (path: string): Error =>
  new Error(`"${basename(path)}" stays where it is: Undo could bring back only a text file.`);

/** Several changes of one file become one backup, from the first text to the last. */
function remember(backups: AiFileBackup[], { path, before, after: left, newFolder }: FileChange): void {
  const at = backups.findIndex((backup) => backup.filePath === path && backup.left === before);
  const earlier = backups[at];
  if (earlier) backups[at] = { ...earlier, left, newFolder: earlier.newFolder || newFolder };
  else {
    const existed = before !== undefined;
    backups.push({ filePath: path, existed, originalContent: before ?? '', left, newFolder });
  }
}

let lastId = 0;

/** Gives back the number by which the batch can be taken back. */
async function finishBatch(backups: AiFileBackup[], show: boolean): Promise<number> {
  const id = ++lastId;
  if (!backups.length) return id;
  const entry = { id, timestamp: Date.now(), backups };
  aiActionUndoStack.value = [...aiActionUndoStack.peek(), entry].slice(-MOST_UNDO_ENTRIES);
  if (backups.some(({ existed, left }) => existed !== (left !== undefined))) void refreshTree();

  const first = backups.find(({ left }) => left !== undefined);
  if (!show || !first) return id;
  // The files are written, whatever becomes of showing one.
  await openFileByPath(first.filePath, undefined, { skipDraftRestore: true }).catch(() => {});
  return id;
}

/** What became of an undo, by absolute path. */
export interface UndoResult {
  readonly restored: readonly string[];
  /** Changed since the batch, so they stay as they are now. */
  readonly kept: readonly string[];
  /** The host refused these; the next undo tries them again. */
  readonly refused: readonly FileNote[];
}

/** Takes a batch back and says in the status line what was restored. */
export const undoApply = (batch: number): Promise<UndoResult> => inTurn(() => undoBatch(batch));

/** Takes the newest batch back. */
export const undoLastApply = (): Promise<UndoResult> =>
  inTurn(() => undoBatch(aiActionUndoStack.peek().at(-1)?.id));

async function undoBatch(id: number | undefined): Promise<UndoResult> {
  const entry = aiActionUndoStack.peek().find((batch) => batch.id === id);
  if (!entry) {
    showStatus('Nothing to undo');
    return { restored: [], kept: [], refused: [] };
  }
  const restored = new Set<string>();
  const kept = new Set<string>();
  const refused: FileNote[] = [];
  const remaining: AiFileBackup[] = [];
  // Backwards, in case the batch changed one file under two names.
  for (const backup of entry.backups.toReversed()) {
    try {
      const isRestored = await restore(backup);
      (isRestored ? restored : kept).add(backup.filePath);
    } catch (failure) {
      refused.push({ path: backup.filePath, message: formatAiApplyError(failure) });
      remaining.unshift(backup);
    }
  }
  aiActionUndoStack.value = aiActionUndoStack
    .peek()
    .flatMap((batch) => (batch.id !== id ? batch : remaining.length ? { ...entry, backups: remaining } : []));
  if (restored.size) void refreshTree();

  const result = { restored: [...restored].reverse(), kept: [...kept].reverse(), refused };
  showStatus(undoMessage(result), kept.size || refused.length ? 8_000 : undefined);
  return result;
}

class ChangedSince extends Error {}

/** False when the file is no longer as the batch left it; throws when the host refuses. */
async function restore({
  filePath,
  existed,
  originalContent,
  left,
  newFolder,
}: AiFileBackup): Promise<boolean> {
  try {
    const change = await changeIfSaved(filePath, (now) => {
      if (now.content !== left || now.path !== filePath) throw new ChangedSince();
      return existed ? originalContent : undefined;
    });
    if (!change) return false;
    if (!existed) await removeEmptyFolders(filePath, newFolder);
    return true;
  } catch (failure) {
    if (failure instanceof ChangedSince || failure instanceof NotText) return false;
    throw failure;
  }
}

function undoMessage({ restored, kept, refused }: UndoResult): string {
  const done = `Undid last AI apply (${restored.length} ${restored.length === 1 ? 'file' : 'files'})`;
  const notes = [
    kept.length && `changed since and kept: ${kept.map(basename).join(', ')}`,
    refused.length &&
      `not restored: ${refused.map(({ path }) => basename(path)).join(', ')}. ${refused[0]!.message}`,
  ].filter(Boolean);
  if (!notes.length) return done;
  return restored.length ? `${done}; ${notes.join('; ')}` : `Undo: ${notes.join('; ')}`;
}
