/**
 * Changes files in the agent's name, and takes whole batches back. Looking at a file, keeping it and replacing it
 * is one uninterrupted step, so nothing that is written in between is lost.
 */
import { chmodSync, rmSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { openNews } from '../../../news.ts';
import { entryAt } from '../../../real-path.ts';
import { fileText, withEndsOf } from '../../editor/file-text.ts';
import type { UnsavedTest } from '../../editor/host/drafts.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { activeWorkspace, requireFolder } from '../../workspace/host/active.ts';
import { decodeText } from '../../workspace/host/encoding.ts';
import { refuseOwnData, requireAgentEntry, requireWorkspacePath } from '../../workspace/host/guard.ts';
import { openFiles } from '../../workspace/host/open-files.ts';
import { attempt, bytesFor, hashOf, type Shape, writeTextFile } from '../../workspace/host/text.ts';
import { basename, isWithin } from '../../workspace/paths.ts';
import {
  type AgentChange,
  type AgentChangeResult,
  type BatchOfTurn,
  type BatchTexts,
  changesChannels,
  type UndoResult,
} from '../channels.ts';
import { entryThere, filesUnder } from './entries.ts';
import { type KeepNamed, keepForCommands } from './of-commands.ts';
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

export function registerChanges({ bridge, userData, unsavedTest, startedByGit }: ChangesHost): KeepNamed {
  const storeOf = keepReplacedFiles(userData, 'replaced');
  const commands = keepForCommands(storeOf);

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

  bridge.handle(changesChannels.undoBatch, ({ batch, path, unsaved, isSure }, from): UndoResult => {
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
    const isLost = ({ path, before, left }: ReplacedFile) => {
      const now = undone.some((done) => done.path === path) ? '' : hashThere(path);
      return now && now !== before && left.includes(now);
    };
    // Who was in another program while a command ran may have made them there.
    const loses = isSure ? [] : files.filter(isLost).map((file) => file.path);
    if (loses.length) return { restored: [], kept: [], refused: [], loses };
    changing.tell(files.map((file) => ({ path: file.path, before: hashThere(file.path) ?? '' })));
    const { waiting, ...result } = takeBack(store, { id: batch, files }, unsavedTest(unsaved, from), {
      isFollowed: ({ path }) => {
        const later = store.batches().flatMap(({ id, files }) => (id > batch ? files : []));
        const next = later.find((file) => file.path === path && !isVoid(file));
        // What somebody has taken back by hand stands in nobody's way.
        return next !== undefined && next.before !== hashThere(path);
      },
      takeOut: (file) => leadBack(file.path, textsOf(store, batch, file)),
    });
    // On another branch they may read as before: back on theirs there is something to undo.
    const isThere = [result.restored, result.kept, result.refused].some(({ length }) => length);
    store.settle(
      batch,
      found.files.filter((file) => !isThere || waiting.includes(file) || !isMeant(file)),
      path === undefined || found.isUndone === true,
    );
    return { ...result, undone };
  });

  bridge.handle(changesChannels.getBatchesOfTurn, async ({ turn }) => {
    await commands.haveEnded(turn);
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

  return commands.keepNamed;
}

/** Nothing where there was no file, is none any more, or where it holds no text. */
function textsOf(store: ReplacedFiles, id: string, file: ReplacedFile): Partial<BatchTexts> {
  const there = store.read(id, file);
  const left = store.readLeft(id, file);
  const before = there && 'bytes' in there ? decodeText(there.bytes) : undefined;
  const after = left && decodeText(left);
  return { ...(before !== undefined && { before }), ...(after !== undefined && { after }) };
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
