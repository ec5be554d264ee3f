/**
 * Replaces words in many files, and puts the earlier texts back. Reading a file, keeping it and writing it is one
 * uninterrupted step; between two files the host answers everybody else.
 */
import { statSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { type JsonObject, recordOf } from '../../../json.ts';
import { type Entry, entryThere } from '../../changes/host/entries.ts';
import type { Batch, ReplacedFile, ReplacedFiles } from '../../changes/host/replaced-files.ts';
import { hashThere, leadBack, takeBack } from '../../changes/host/take-back.ts';
import { requireWorkspacePath } from '../../workspace/host/guard.ts';
import { openFiles } from '../../workspace/host/open-files.ts';
import { textIn } from '../../workspace/host/reading.ts';
import { bytesFor, hashOf, refusalFor, writeTextFile } from '../../workspace/host/text.ts';
import { basename } from '../../workspace/paths.ts';
import type { FileLeft, Hashes, ReplaceProgress, ReplaceResult, RestoreResult } from '../channels.ts';
import { countOf } from '../matching.ts';

/** How often, in ms, it is told how far the work is. */
const PACE = 100;

interface Replacing {
  readonly query: string;
  readonly replaceWith: string;
  readonly isUnsaved: (path: string) => boolean;
  /** The work goes on once this has ended. */
  readonly tell: (progress: ReplaceProgress) => Promise<void>;
  /** Why the work cannot go on; empty while it can. */
  readonly stops: () => string;
}

/**
 * Goes through the files one by one and keeps each earlier text under one batch. A file that fails
 * is noted in `left` and the next one follows; only `stops` ends the loop early.
 */
export async function replaceIn(
  store: ReplacedFiles,
  paths: readonly string[],
  { query, replaceWith, isUnsaved, tell, stops }: Replacing,
): Promise<ReplaceResult> {
  // The batch starts empty so that its name can be told before any file changes.
  const batch = store.keep('', []);
  const left: FileLeft[] = [];
  let changedFiles = 0;
  let changedMatches = 0;
  let problem = '';
  // From now on there is a way back, whatever happens.
  await tell({ batch, changedFiles, changedMatches });

  function change(path: string): void {
    // Time has passed since the list was made, so each path is checked again right before its file
    // is touched.
    requireWorkspacePath(path, { allowRoot: false, byAgent: true });
    const there = entryThere(path);
    const text = there && 'bytes' in there ? textIn(there.bytes) : undefined;
    const matches = text === undefined ? 0 : countOf(text, query);
    // Words that have vanished since the look, or a file that is gone, are no failure: the file is
    // passed over without a message.
    if (!matches) return;
    if (isUnsaved(path)) throw new Refusal(`"${basename(path)}" has unsaved changes.`);
    // The replacement is given as a function because replaceAll reads signs like "$&" in a plain
    // string: "a" replaced by "$&b" would become "ab" and not "$&b".
    const after = bytesFor(
      path,
      text!.replaceAll(query, () => replaceWith),
    );
    // Keeping comes before writing, so a text is never overwritten without a copy. The hash of the
    // new bytes later shows whether the file is still as the replacement left it.
    store.keep(batch, [{ path, there, left: hashOf(after) }]);
    writeTextFile(path, after);
    openFiles().touch(path);
    // Counted only after the write, so a file that failed is not among the changed ones.
    changedFiles++;
    changedMatches += matches;
  }

  let toldAt = performance.now();
  for (const path of paths) {
    problem = stops();
    if (problem) break;
    try {
      change(path);
    } catch (failure) {
      const told = refusalFor(failure, path);
      const message = told instanceof Refusal ? told.message : `"${basename(path)}" could not be changed.`;
      left.push({ path, message });
    }
    // Both branches wait, which is what lets the host answer others. With files done after 40, 80
    // and 120 ms, the first report comes after the third, and the pace is measured anew once it
    // has been delivered.
    if (performance.now() - toldAt > PACE) {
      await tell({ batch, changedFiles, changedMatches });
      toldAt = performance.now();
    } else await nextTurn();
  }
  // Nothing was changed, so nothing waits to be put back.
  if (!changedFiles) store.settle(batch, []);
  return { batch, changedFiles, changedMatches, left, problem };
}

/** Takes the earlier texts out of a restore point, which holds them where an earlier version has made it. */
export function keepTexts(store: ReplacedFiles, point: JsonObject, folder: string): JsonObject {
  const { backups, ...rest } = point;
  // A point without texts of its own is returned untouched.
  if (!Array.isArray(backups)) return point;
  const files = backups.map(recordOf).map(({ filePath, originalContent }) => {
    const [path, text] = [String(filePath), String(originalContent ?? '')];
    const bytes = Buffer.from(text);
    // The point holds no file mode, so the present one is taken, or 0o644 where the file no longer
    // exists.
    const mode = statSync(path, { throwIfNoEntry: false })?.mode ?? 0o644;
    // Repeats the replacement to learn what it left behind: "cat cat" with "cat" to "dog" gives
    // the hash of "dog dog".
    const after = text.replaceAll(String(rest.query), () => String(rest.replaceWith ?? ''));
    return { path, there: { bytes, mode, hash: hashOf(bytes) }, left: hashOf(after) };
  });
  return { ...rest, batch: store.keep('', files), folder };
}

interface Restoring extends Pick<Replacing, 'query' | 'replaceWith'> {
  readonly isUnsaved: (path: string) => boolean;
  readonly evenChanged: Hashes;
}

export async function restore(
  store: ReplacedFiles,
  { id, files }: Batch,
  { query, replaceWith, isUnsaved, evenChanged }: Restoring,
): Promise<RestoreResult> {
  const waiting: ReplacedFile[] = [];
  const kept: string[] = [];
  const refused: FileLeft[] = [];
  const changed: Record<string, string> = {};
  let restoredFiles = 0;
  for (const file of files) {
    // Each file goes as a batch of its own under the same id, so the host gets a turn between two
    // files.
    const result = takeBack(store, { id, files: [file] }, isUnsaved, {
      // Holds only for the very content whose hash the person was told of. A path that is not
      // listed has no hash and never matches.
      evenChanged: (path, hash) => evenChanged[path] === hash,
      takeOut: () => takeOutWords(store.read(id, file), file, query, replaceWith),
    });
    restoredFiles += result.restored.length;
    kept.push(...result.kept);
    // These hashes have the form that `evenChanged` takes, so the page can send them back to
    // restore the files after all. Files with unsaved text are left out of them.
    for (const path of result.kept) if (!isUnsaved(path)) changed[path] = hashThere(path) ?? '';
    refused.push(...result.refused);
    waiting.push(...result.waiting);
    await nextTurn();
  }
  // What still waits remains in the batch for another attempt.
  store.settle(id, waiting);
  return { restoredFiles, kept, changed, refused };
}

/**
 * Undoes only the replaced words in a file that has changed since. It first repeats the
 * replacement on the kept text and goes on only if the hash fits the one noted then; otherwise
 * these words do not explain the change, and the answer is false.
 */
function takeOutWords(
  there: Entry | undefined,
  { path, left }: ReplacedFile,
  query: string,
  replaceWith: string,
): boolean {
  const before = there && 'bytes' in there ? textIn(there.bytes) : undefined;
  // There is nothing to compare where no file was kept or its bytes are no text.
  if (before === undefined) return false;
  const after = before.replaceAll(query, () => replaceWith);
  return left.includes(hashOf(bytesFor(path, after))) && leadBack(path, { before, after });
}
