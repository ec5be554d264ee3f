/**
 * Changes files in the agent's name, and takes whole batches back. Looking at a file, keeping it and replacing it
 * is one uninterrupted step, so nothing that is written in between is lost.
 */
import { chmodSync, rmSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { openNews } from '../../../news.ts';
import { entryAt, isFile, liesIn } from '../../../real-path.ts';
import { fileText, withEndsOf } from '../../editor/file-text.ts';
import type { UnsavedTest } from '../../editor/host/drafts.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { activePlace, activeWorkspace, requireFolder } from '../../workspace/host/active.ts';
import { decodeText } from '../../workspace/host/encoding.ts';
import {
  destinationOf,
  entryPath,
  refuseOwnData,
  requireAgentEntry,
  requireWorkspacePath,
} from '../../workspace/host/guard.ts';
import { onWritten, openFiles } from '../../workspace/host/open-files.ts';
import { attempt, bytesFor, hashOf, type Shape, writeTextFile } from '../../workspace/host/text.ts';
import { basename, isSamePath, isWithin } from '../../workspace/paths.ts';
import {
  type AgentChange,
  type AgentChangeResult,
  type BatchOfTurn,
  type BatchTexts,
  changesChannels,
  type UndoRequest,
  type UndoResult,
} from '../channels.ts';
import { type Entry, entryThere, filesUnder } from './entries.ts';
import { keepReplacedFiles, type ReplacedFile, type ReplacedFiles } from './replaced-files.ts';
import { hashThere, isVoid, leadBack, takeBack } from './take-back.ts';
import { whichAreTakenUp } from './taken-up.ts';
import { type StartedByGit, targetsOf } from './targets.ts';

/** Files with the hashes of what still stands there; empty where nothing does. */
const changing = openNews<[files: readonly { readonly path: string; readonly before: string }[]]>();
/** Runs before files change in the agent's name, and before such a change is taken back. */
export const beforeAgentChange = changing.on;

interface ChangesHost {
  readonly bridge: Bridge;
  readonly userData: UserData;
  readonly unsavedTest: UnsavedTest;
  readonly startedByGit: StartedByGit;
}

/** Which files a command may change, and then those that may have come; that they were there already is known here. */
export interface Stakes {
  readonly before: () => Promise<readonly string[]>;
  readonly made: () => Promise<readonly string[]>;
}

/**
 * Runs a command of the agent's, written for a turn. What it does to the files at stake is kept like any other change: `cp a b` says
 * nothing of what stood in "b". Of many the first are kept; `lost` counts the others that it has changed.
 */
export type KeepNamed = <T>(
  stakes: Stakes,
  turn: string | undefined,
  run: () => Promise<T>,
) => Promise<{ readonly result: T; readonly lost: number }>;

export function registerChanges({ bridge, userData, unsavedTest, startedByGit }: ChangesHost): KeepNamed {
  const storeOf = keepReplacedFiles(userData, 'replaced');

  bridge.handle(changesChannels.changeByAgent, (change) => changeFile(storeOf(requireFolder()), change));

  bridge.handle(changesChannels.getChangeTargets, async (paths) => {
    const [targets, takenUp] = await Promise.all([
      targetsOf(paths, startedByGit),
      whichAreTakenUp(paths, bridge),
    ]);
    return { targets: targets.map((target, at) => ({ ...target, isTakenUp: takenUp[at]! })) };
  });

  bridge.handle(changesChannels.getUndoableBatches, () => {
    const all = activeWorkspace() ? storeOf(activeWorkspace()).batches() : [];
    return {
      batches: all
        .filter(({ files }) => !files.every(isVoid))
        .map(({ id, isUndone = false }) => ({ id, isUndone })),
    };
  });

  bridge.handle(changesChannels.undoBatch, ({ batch, path, unsaved }: UndoRequest, from): UndoResult => {
    const store = storeOf(activeWorkspace());
    const found = store.batches().find(({ id }) => id === batch);
    if (!found) throw new Refusal('These changes are too old to be undone.');
    const isMeant = (file: ReplacedFile) => path === undefined || isWithin(path, file.path);
    const files = found.files.filter(isMeant);
    const undone = files.flatMap((file) => {
      const done = { path: file.path, ...textsOf(store, batch, file) };
      const isText =
        !file.before === (done.before === undefined) && !file.left.at(-1) === (done.after === undefined);
      return isText ? done : [];
    });
    changing.tell(files.map((file) => ({ path: file.path, before: hashThere(file.path) ?? '' })));
    const { waiting, ...result } = takeBack(store, { id: batch, files }, unsavedTest(unsaved, from), {
      isFollowed: ({ path }) =>
        store
          .batches()
          .some(({ id, files }) => id > batch && files.some((file) => file.path === path && !isVoid(file))),
      takeOut: (file) => leadBack(file.path, textsOf(store, batch, file)),
    });
    store.settle(
      batch,
      found.files.filter((file) => waiting.includes(file) || !isMeant(file)),
      path === undefined || found.isUndone === true,
    );
    return { ...result, undone };
  });

  /** By turn. */
  const commands = new Map<string | undefined, Promise<unknown>>();

  bridge.handle(changesChannels.getBatchesOfTurn, async ({ turn }) => {
    // One that was stopped takes a moment to end.
    await commands.get(turn)?.catch(() => {});
    const store = storeOf(activeWorkspace());
    // What was kept for a change that never came stands there still.
    const isWritten = ({ path, before }: ReplacedFile) => hashThere(path) !== before;
    const batches = store.batches().flatMap(({ id, isUndone, files, ...batch }): BatchOfTurn | [] => {
      const written = batch.turn === turn && !isUndone ? files.filter(isWritten) : [];
      const told = written.map((file) => {
        const texts = textsOf(store, id, file);
        // A picture is neither deleted nor empty.
        const isNoText = file.left.at(-1) && texts.after === undefined;
        return { path: file.path, ...(isNoText ? { before: '', after: '' } : texts) };
      });
      return told.length ? { id, at: store.writtenAt(id), files: told } : [];
    });
    return { batches };
  });

  const keepNamed: KeepNamed = async (stakes, turn, run) => {
    const store = storeOf(requireFolder());
    /** `there` is null where nothing was; both are missing where it could not be kept. */
    const before = new Map<string, { readonly stamp?: string; readonly there?: Entry | null }>();
    const stood = new Set<string>();
    // What the workbench itself writes meanwhile is the person's, or has its own way back.
    const others: string[] = [];
    const stopHearing = onWritten((path) => void others.push(entryPath(path)));
    let [files, bytes] = [MOST_FILES, MOST_BYTES];
    for (const path of await stakes.before()) {
      // To look at each of thousands more takes longer than most commands.
      const isFull = files === 0;
      const file = isFull ? path : fileInFolder(path);
      if (!file || before.has(file)) continue;
      stood.add(path).add(file);
      before.set(file, {});
      if (isFull) continue;
      const stamp = stampOf(file);
      // A large one leaves room for the others.
      const there = fileAt(file, bytes / 2);
      if (!there) continue;
      before.set(file, { stamp, there });
      [files, bytes] = [files - 1, bytes - there.bytes.length];
      await nextTurn();
    }
    // What changes while these are read, a running program goes on writing.
    for (const [file, { stamp }] of before) if (stamp && stampOf(file) !== stamp) before.delete(file);
    const begunAt = Date.now();
    const result = await run().finally(stopHearing);
    for (const path of await stakes.made().catch(() => [])) {
      const file = stood.has(path) ? '' : fileInFolder(path);
      if (file && !stood.has(file)) before.set(file, files-- > 0 ? { stamp: '', there: null } : {});
    }
    const isChanged = (path: string, stamp: string | undefined) =>
      stamp === undefined ? (entryAt(path)?.ctimeMs ?? begunAt) >= begunAt : stampOf(path) !== stamp;
    const changed = [...before].filter(
      ([path, { stamp }]) =>
        isChanged(path, stamp) && !others.some((place) => isWithin(place, entryPath(path))),
    );
    const lost = changed.filter(([, { there }]) => there === undefined).length;
    try {
      const kept = changed.flatMap(([path, { there }]) => {
        const now = fileAt(path);
        const left = now?.hash ?? '';
        if (there === undefined || left === (there?.hash ?? '') || !isOfAgent(path)) return [];
        const newFolder = there ? '' : topFolderOf(path);
        return { path, there: there ?? undefined, left, newFolder, ...(now && { after: now.bytes }) };
      });
      if (kept.length) store.keep('', kept, turn);
    } catch {
      // What has come of the command counts more.
    }
    return { result, lost };
  };
  return (stakes, turn, run) => {
    const command = keepNamed(stakes, turn, run).finally(() => commands.delete(turn));
    commands.set(turn, command);
    return command;
  };
}

/** Nothing where there was no file, is none any more, or where it holds no text. */
function textsOf(store: ReplacedFiles, id: string, file: ReplacedFile): Partial<BatchTexts> {
  const there = store.read(id, file);
  const left = store.readLeft(id, file);
  const before = there && 'bytes' in there ? decodeText(there.bytes) : undefined;
  const after = left && decodeText(left);
  return { ...(before !== undefined && { before }), ...(after !== undefined && { after }) };
}

/** Who waits for a command waits for these to be read, too. */
const [MOST_FILES, MOST_BYTES] = [2000, 50_000_000];

/** The folder next to the top in which a file lies: an undo takes away those in it that are left empty. */
function topFolderOf(path: string): string {
  const folder = dirname(path);
  const isTop = !isWithin(activeWorkspace(), folder) || isSamePath(folder, activeWorkspace());
  return isTop ? '' : topFolderOf(folder) || folder;
}

const stampOf = (path: string): string => {
  const { ctimeMs, size } = entryAt(path) ?? {};
  return `${ctimeMs} ${size}`;
};

function fileAt(path: string, mostBytes = MOST_BYTES) {
  const there = isFile(path) && statSync(path).size <= mostBytes ? entryThere(path) : undefined;
  return there && 'bytes' in there ? there : undefined;
}

/** The real path of a file in the open folder. */
function fileInFolder(path: string): string {
  const file = destinationOf(path);
  return liesIn(activePlace(), file) && isFile(file) ? file : '';
}

function isOfAgent(path: string): boolean {
  try {
    return requireAgentEntry(path) !== '';
  } catch {
    return false;
  }
}

/** Its mark and its line ends, too. */
const asItStood: Shape = (file, text) => fileText(file).mark + withEndsOf(file, text);

function changeFile(store: ReplacedFiles, change: AgentChange): AgentChangeResult {
  const { batch, turn, path, base, content, like } = change;
  if (content === undefined) return deleteEntry(store, change);
  // a text goes where a link leads
  const target = requireWorkspacePath(path, { allowRoot: false, byAgent: true });
  const there = entryThere(target);
  if ((there?.hash ?? '') !== base) {
    throw new Refusal(`"${basename(path)}" has been changed by another program.`, { changed: true });
  }
  // What was only proposed until now has never been there under its old name.
  const model = like && !there ? requireAgentEntry(like) : target;
  const bytes = attempt(target, () => bytesFor(model, content, model === target ? undefined : asItStood));
  const hash = hashOf(bytes);
  const newFolder = there ? '' : missingFolderAbove(target);
  const id = attempt(target, () =>
    store.keep(batch, [{ path: target, there, left: hash, after: bytes, newFolder }], turn),
  );
  attempt(target, () => changing.tell([{ path: target, before: there?.hash ?? '' }]));
  writeTextFile(target, bytes);
  const mode = model !== target && statSync(model, { throwIfNoEntry: false })?.mode;
  if (mode) chmodSync(target, mode);
  openFiles().touch(target);
  return { batch: id, hash, mtimeMs: entryAt(target)?.mtimeMs ?? 0 };
}

/** A file, a folder with all that is in it, or a link itself. */
function deleteEntry(store: ReplacedFiles, { batch, turn, path }: AgentChange): AgentChangeResult {
  const target = requireAgentEntry(path);
  if (!entryAt(target)) throw new Refusal(`"${basename(path)}" no longer exists.`);
  const paths = filesUnder(target);
  for (const file of paths) refuseOwnData(file);
  const files = paths.map((file) => ({ path: file, there: entryThere(file), left: '' }));
  const id = attempt(target, () => store.keep(batch, files, turn));
  attempt(target, () => changing.tell(files.map(({ path, there }) => ({ path, before: there?.hash ?? '' }))));
  attempt(target, () => rmSync(target, { recursive: true }));
  openFiles().touch(target);
  return { batch: id, hash: '', mtimeMs: 0 };
}

function missingFolderAbove(path: string): string {
  let missing = '';
  for (let above = dirname(path); !entryAt(above); above = dirname(above)) missing = above;
  return missing;
}
