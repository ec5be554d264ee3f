/** Takes back what a batch of changes has done to files, as far as nobody has changed them since. */
import { mkdirSync, rmdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { entryAt } from '../../../real-path.ts';
import { mergeTexts } from '../../editor/merge.ts';
import { requireAgentEntry } from '../../workspace/host/guard.ts';
import { openFiles } from '../../workspace/host/open-files.ts';
import { textIn } from '../../workspace/host/reading.ts';
import { attempt, bytesFor, writeTextFile } from '../../workspace/host/text.ts';
import { isWithin } from '../../workspace/paths.ts';
import type { BatchTexts, UndoResult } from '../channels.ts';
import { entryThere, putEntry } from './entries.ts';
import type { Batch, ReplacedFile, ReplacedFiles } from './replaced-files.ts';

/** The batch changed it back by itself. */
export const isVoid = ({ before, left }: ReplacedFile): boolean => left.at(-1) === before;

interface TakenBack extends UndoResult {
  /** What is not back yet, for another attempt. */
  readonly waiting: readonly ReplacedFile[];
}

interface Way {
  /** Whether a file that somebody has changed since is taken back all the same, by the hash of what stands there. */
  readonly evenChanged?: (path: string, hash: string) => boolean;
  /** Whether another batch has gone on from what this one has left in a file: that goes first. */
  readonly isFollowed?: (file: ReplacedFile) => boolean;
  /** Takes only the batch's own doing out of a file that was changed since. False where it cannot be told from the rest. */
  readonly takeOut: (file: ReplacedFile) => boolean;
}

export function takeBack(
  store: ReplacedFiles,
  batch: Pick<Batch, 'id' | 'files'>,
  isUnsaved: (path: string) => boolean,
  { evenChanged = () => false, isFollowed = () => false, takeOut }: Way,
): TakenBack {
  const restored = new Set<string>();
  const kept = new Set<string>();
  const refused: { path: string; message: string }[] = [];
  const waiting: ReplacedFile[] = [];
  const leave = (file: ReplacedFile) => {
    if (isVoid(file)) return;
    kept.add(file.path);
    waiting.unshift(file);
  };
  // Backwards, in case the batch changed one file under two names.
  for (const file of batch.files.toReversed()) {
    const { path, before, left } = file;
    try {
      requireAgentEntry(path);
      const now = hashThere(path);
      if (now === undefined || isUnsaved(path) || isFollowed(file)) leave(file);
      else if (now === before) continue;
      else if (left.includes(now) || evenChanged(path, now)) {
        attempt(path, () => restore(store, batch.id, file));
        openFiles().touch(path);
        restored.add(path);
      } else if (now && takeOut(file)) restored.add(path);
      else leave(file);
    } catch (failure) {
      refused.push({ path, message: failure instanceof Error ? failure.message : String(failure) });
      waiting.unshift(file);
    }
  }
  return {
    restored: [...restored].reverse(),
    kept: [...kept].reverse(),
    refused,
    waiting,
  };
}

/**
 * Has a file read as if a change had never been, from `before` to `after`: what was written there since stays. False where that has
 * changed the same lines.
 */
export function leadBack(path: string, { before, after }: Partial<BatchTexts>): boolean {
  const there = entryThere(path);
  const current = there && 'bytes' in there ? textIn(there.bytes) : undefined;
  if (current === undefined || before === undefined || after === undefined) return false;
  const { text, takesOut } = mergeTexts(after, current, before);
  if (takesOut || text === current) return false;
  writeTextFile(path, bytesFor(path, text));
  openFiles().touch(path);
  return true;
}

/** Undefined where something stands that is no file: it was not there when the batch ended. */
export function hashThere(path: string): string | undefined {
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
