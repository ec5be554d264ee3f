/**
 * Replaces words in many files, and puts the earlier texts back: a few files at a time, so that the host answers
 * everybody else in between. Reading a file, keeping it and writing it is one uninterrupted step.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { Refusal } from '../../../bridge/host/bridge.ts';
import type { Batch, ReplacedFile, ReplacedFiles, Replacement } from '../../changes/host/replaced-files.ts';
import { entryThere } from '../../changes/host/replaced-files.ts';
import { takeBack } from '../../changes/host/take-back.ts';
import { requireWorkspacePath } from '../../workspace/host/guard.ts';
import { openFiles } from '../../workspace/host/open-files.ts';
import { hashOf, refusalFor, writeTextFile } from '../../workspace/host/text.ts';
import { basename } from '../../workspace/paths.ts';
import type { FileLeft, ReplaceProgress, ReplaceResult, RestoreResult } from '../channels.ts';
import { countOf } from '../matching.ts';
import { textIn } from './reading.ts';

/** What is done without a pause: so many files, and no more after so many characters. */
const AT_ONCE = 16;
const LONG = 500_000;
/** How often, in ms, it is told how far the work is. */
const PACE = 100;

interface Change extends Replacement {
  readonly after: string;
  readonly matches: number;
}

interface Replacing {
  readonly query: string;
  readonly replaceWith: string;
  readonly isUnsaved: (path: string) => boolean;
  /** The work goes on once this has ended. */
  readonly tell: (progress: ReplaceProgress) => Promise<void>;
  /** Why the work cannot go on; empty while it can. */
  readonly stops: () => string;
}

export async function replaceIn(
  store: ReplacedFiles,
  paths: readonly string[],
  { query, replaceWith, isUnsaved, tell, stops }: Replacing,
): Promise<ReplaceResult> {
  const batch = store.keep('', []);
  const left: FileLeft[] = [];
  let changedFiles = 0;
  let changedMatches = 0;
  let problem = '';
  // From now on there is a way back, whatever happens.
  await tell({ batch, changedFiles, changedMatches });

  /** What is to become of a file; nothing where it no longer holds the words. */
  function changeOf(path: string): Change[] {
    try {
      requireWorkspacePath(path, { allowRoot: false, byAgent: true });
      const there = entryThere(path);
      const text = there && 'bytes' in there ? textIn(there.bytes) : undefined;
      const matches = text === undefined ? 0 : countOf(text, query);
      if (!matches) return [];
      if (isUnsaved(path)) throw new Refusal(`"${basename(path)}" has unsaved changes.`);
      const after = text!.replaceAll(query, () => replaceWith);
      return [{ path, there, left: hashOf(after), after, matches }];
    } catch (failure) {
      left.push({ path, message: reasonOf(failure, path) });
      return [];
    }
  }

  function carryOut(changes: readonly Change[]): void {
    try {
      if (changes.length) store.keep(batch, changes);
    } catch (failure) {
      if (!(failure instanceof Refusal)) throw failure;
      // There is no room for all of them; for some of them there may be.
      if (changes.length > 1) for (const change of changes) carryOut([change]);
      else left.push({ path: changes[0]!.path, message: failure.message });
      return;
    }
    for (const { path, after, matches } of changes) {
      try {
        writeTextFile(path, after);
        openFiles().touch(path);
        changedFiles++;
        changedMatches += matches;
      } catch (failure) {
        left.push({ path, message: reasonOf(failure, path) });
      }
    }
  }

  let toldAt = performance.now();
  for (let next = 0; next < paths.length; ) {
    problem = stops();
    if (problem) break;
    const first = next;
    const changes: Change[] = [];
    for (let size = 0; next < paths.length && next < first + AT_ONCE && size < LONG; next++) {
      changes.push(...changeOf(paths[next]!));
      size += changes.at(-1)?.after.length ?? 0;
    }
    try {
      carryOut(changes);
    } catch (failure) {
      problem = reasonOf(failure, paths[first]!);
      break;
    }
    if (performance.now() - toldAt > PACE) {
      await tell({ batch, changedFiles, changedMatches });
      toldAt = performance.now();
    } else await nextTurn();
  }
  if (!changedFiles) store.settle(batch, []);
  return { batch, changedFiles, changedMatches, left, problem };
}

interface Restoring {
  readonly isUnsaved: (path: string) => boolean;
  readonly evenChanged: boolean;
}

export async function restore(
  store: ReplacedFiles,
  { id, files }: Batch,
  { isUnsaved, evenChanged }: Restoring,
): Promise<RestoreResult> {
  const waiting: ReplacedFile[] = [];
  const kept: string[] = [];
  const refused: FileLeft[] = [];
  let restoredFiles = 0;
  for (const file of files) {
    const result = takeBack(store, { id, files: [file] }, isUnsaved, { evenChanged });
    for (const path of result.restored) openFiles().touch(path);
    restoredFiles += result.restored.length;
    kept.push(...result.kept);
    refused.push(...result.refused);
    waiting.push(...result.waiting);
    await nextTurn();
  }
  store.settle(id, waiting);
  return { restoredFiles, kept, refused };
}

function reasonOf(failure: unknown, path: string): string {
  const told = refusalFor(failure, path);
  return told instanceof Error ? told.message : String(told);
}
