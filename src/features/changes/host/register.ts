/**
 * Changes files in the agent's name, and takes whole batches back. Looking at a file, keeping it and replacing it
 * is one uninterrupted step, so nothing that is written in between is lost.
 */
import { mkdirSync, rmdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type Bridge, type PageWindow, Refusal } from '../../../bridge/host/bridge.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { onEntryMoved } from '../../workspace/host/file-handlers.ts';
import { destinationOf, entryAt, entryPath, requireWorkspacePath } from '../../workspace/host/guard.ts';
import { hashOf, refusalFor, writeTextFile } from '../../workspace/host/text.ts';
import { basename, isSamePath, isWithin } from '../../workspace/paths.ts';
import {
  type AgentChange,
  type AgentChangeResult,
  changesChannels,
  type UndoRequest,
  type UndoResult,
} from '../channels.ts';
import {
  type Batch,
  entryThere,
  filesUnder,
  openReplacedFiles,
  putEntry,
  type ReplacedFile,
  type ReplacedFiles,
} from './replaced-files.ts';

interface ChangesHost {
  readonly bridge: Bridge;
  readonly userData: UserData;
  /** Whether text of a file that was never saved lies anywhere but in this window. */
  readonly hasUnsavedElsewhere: (path: string, window: PageWindow) => boolean;
}

export function registerChanges({ bridge, userData, hasUnsavedElsewhere }: ChangesHost): void {
  const stores = new Map<string, ReplacedFiles>();
  const storeOf = (workspace: string): ReplacedFiles => {
    const folder = join(userData.workspaceFolder(workspace), 'replaced');
    const store = stores.get(folder) ?? openReplacedFiles(folder);
    stores.set(folder, store);
    return store;
  };

  onEntryMoved((from, to) => storeOf(activeWorkspace()).move(from, to));

  bridge.handle(changesChannels.changeByAgent, (change) => changeFile(storeOf(activeWorkspace()), change));

  bridge.handle(changesChannels.getUndoableBatches, () => {
    const all = activeWorkspace() ? storeOf(activeWorkspace()).batches() : [];
    return {
      batches: all
        .filter(({ files }) => !files.every(isVoid))
        .map(({ id, isUndone = false }) => ({ id, isUndone })),
    };
  });

  bridge.handle(changesChannels.undoBatch, ({ batch, unsaved }: UndoRequest, from): UndoResult => {
    const store = storeOf(activeWorkspace());
    const found = store.batches().find(({ id }) => id === batch);
    if (!found) throw new Refusal('These changes are too old to be undone.');
    const isUnsaved = (path: string) =>
      unsaved.some((open) => isSamePath(open, path)) || hasUnsavedElsewhere(path, from);
    return undo(store, found, isUnsaved);
  });
}

function changeFile(store: ReplacedFiles, { batch, path, base, content }: AgentChange): AgentChangeResult {
  if (!activeWorkspace()) throw new Refusal('Open a folder first');
  requireWorkspacePath(path, { allowRoot: false });
  if (content === undefined) return deleteEntry(store, batch, path);
  requireWorkspacePath(path, { byAgent: true });
  // a text goes where a link leads
  const target = destinationOf(path);
  const there = entryThere(target);
  if ((there?.hash ?? '') !== base) {
    throw new Refusal(`"${basename(path)}" has been changed by another program.`, { changed: true });
  }
  const hash = hashOf(content);
  const newFolder = there ? '' : missingFolderAbove(target);
  const id = store.keep(batch, [{ path: target, there, left: hash, newFolder }]);
  writeTextFile(target, content);
  return { batch: id, hash, mtimeMs: entryAt(target)?.mtimeMs ?? 0 };
}

/** A file, a folder with all that is in it, or a link itself. */
function deleteEntry(store: ReplacedFiles, batch: string, path: string): AgentChangeResult {
  requireWorkspacePath(dirname(path), { byAgent: true });
  const target = entryPath(path);
  if (!entryAt(target)) throw new Refusal(`"${basename(path)}" no longer exists.`);
  const files = filesUnder(target).map((file) => ({ path: file, there: entryThere(file), left: '' }));
  const id = store.keep(batch, files);
  attempt(target, () => rmSync(target, { recursive: true }));
  return { batch: id, hash: '', mtimeMs: 0 };
}

function missingFolderAbove(path: string): string {
  let missing = '';
  for (let above = dirname(path); !entryAt(above); above = dirname(above)) missing = above;
  return missing;
}

/** The batch changed it back by itself. */
const isVoid = ({ before, left }: ReplacedFile): boolean => left.at(-1) === before;

function undo(store: ReplacedFiles, batch: Batch, isUnsaved: (path: string) => boolean): UndoResult {
  const restored = new Set<string>();
  const kept = new Set<string>();
  const refused: { path: string; message: string }[] = [];
  const waiting: ReplacedFile[] = [];
  // Backwards, in case the batch changed one file under two names.
  for (const file of batch.files.toReversed()) {
    const { path, before, left } = file;
    try {
      requireWorkspacePath(path, { allowRoot: false });
      const now = hashThere(path);
      if (now === before && !isUnsaved(path)) continue;
      if (now !== undefined && left.includes(now) && !isUnsaved(path)) {
        attempt(path, () => restore(store, batch.id, file));
        restored.add(path);
      } else if (!isVoid(file)) {
        kept.add(path);
        waiting.unshift(file);
      }
    } catch (failure) {
      refused.push({ path, message: failure instanceof Error ? failure.message : String(failure) });
      waiting.unshift(file);
    }
  }
  store.settle(batch.id, waiting);
  return { restored: [...restored].reverse(), kept: [...kept].reverse(), refused };
}

/** Undefined where something stands that is no file: it was not there when the batch ended. */
function hashThere(path: string): string | undefined {
  try {
    return entryThere(path)?.hash ?? '';
  } catch (failure) {
    if (failure instanceof Refusal) return undefined;
    throw failure;
  }
}

function restore(store: ReplacedFiles, id: string, file: ReplacedFile): void {
  const { path, newFolder } = file;
  mkdirSync(dirname(path), { recursive: true });
  const before = store.read(id, file);
  // the mode is the batch's doing only where it took the file away
  const mode = file.left.includes('') ? undefined : entryAt(path)?.mode;
  putEntry(path, before && 'bytes' in before && mode ? { ...before, mode } : before);
  if (file.before || !newFolder) return;
  // the folders that were made for it, as far as nothing else is in them
  for (let above = dirname(path); isWithin(newFolder, above); above = dirname(above)) {
    try {
      rmdirSync(above);
    } catch {
      return;
    }
  }
}

function attempt(path: string, change: () => void): void {
  try {
    change();
  } catch (error) {
    throw refusalFor(error, path);
  }
}
