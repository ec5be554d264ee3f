/**
 * Keeps what changes in the agent's name have replaced, so that it can be brought back as it was: after further
 * changes, and after a kill at any moment. One folder for each batch, with the bytes of its files; only the person
 * can read them.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import {
  appendLine,
  atomicWriteUtf8FileSync,
  readJsonFile,
  readLines,
} from '../../userdata/host/atomic-write.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { onEntryDeleted, onEntryMoved } from '../../workspace/host/file-handlers.ts';
import { isSamePath, isWithin, movedPath } from '../../workspace/paths.ts';
import type { Entry } from './entries.ts';

const MB = 1024 * 1024;
/** What a batch counts beside its files: many small ones would make the folder slow to open. */
const BATCH_SIZE = 0.05 * MB;

export interface Replacement {
  readonly path: string;
  readonly there: Entry | undefined;
  /** The hash of what will stand there; empty where it is deleted. */
  readonly left: string;
  /** Those very bytes, where they are to be kept as well. */
  readonly after?: Uint8Array;
  readonly newFolder?: string;
}

export interface ReplacedFile {
  readonly path: string;
  /** The hash of what stood there; empty when nothing did. */
  readonly before: string;
  readonly mode?: number;
  /** Where it led, for a link. */
  readonly link?: string;
  /** The hashes of what the batch left there, one after another; empty where it deleted. */
  readonly left: readonly string[];
  /** The topmost folder that was made for the file; empty when there was none to make. */
  readonly newFolder: string;
}

export interface Batch {
  readonly id: string;
  /** Id of the turn that it was written for. */
  readonly turn?: string | undefined;
  /** In the order of the changes. */
  readonly files: readonly ReplacedFile[];
  /** It was taken back, as far as its files had not been changed since: these wait for another attempt. */
  readonly isUndone?: boolean;
}

/** A file with its place among those of its batch. */
type Placed = readonly [at: number, file: ReplacedFile];

export type ReplacedFiles = ReturnType<typeof openReplacedFiles>;

export function openReplacedFiles(folder: string, { limit = 200 * MB } = {}) {
  /** The oldest first. */
  let batches = readBatches(folder);
  const sizes = new Map(batches.map(({ id }) => [id, sizeOf(join(folder, id))]));

  /** Where each record goes on, so that a long one is not written anew for every change. */
  const logs = new Map<string, string>();

  function write(batch: Batch): void {
    const place = join(folder, batch.id);
    const log = `${randomBytes(6).toString('hex')}.log`;
    atomicWriteUtf8FileSync(join(place, 'batch.json'), JSON.stringify({ ...batch, log }, null, 2), 0o600);
    rmSync(join(place, logs.get(batch.id) ?? log), { force: true });
    logs.set(batch.id, log);
    remember(batch);
  }

  /** For what has happened already: on a full disk the record is written with the next change. */
  function follow(batch: Batch): void {
    try {
      write(batch);
    } catch {
      logs.delete(batch.id);
      remember(batch);
    }
  }

  /** `added`: the files that differ from what was written last, by their places. */
  function goOn(batch: Batch, added: readonly Placed[]): void {
    const log = logs.get(batch.id);
    if (!log) return write(batch);
    appendLine(join(folder, batch.id, log), JSON.stringify(added), 0o600);
    remember(batch);
  }

  function remember(batch: Batch): void {
    batches = batches.some(({ id }) => id === batch.id)
      ? batches.map((other) => (other.id === batch.id ? batch : other))
      : [...batches, batch];
  }

  function drop(id: string): void {
    rmSync(join(folder, id), { recursive: true, force: true });
    batches = batches.filter((batch) => batch.id !== id);
    sizes.delete(id);
    logs.delete(id);
  }

  function makeRoom(size: number, id: string): void {
    if ((sizes.get(id) ?? BATCH_SIZE) + size > limit) {
      throw new Refusal('The file is too large to be brought back, so it stays as it is.');
    }
    const total = () => [...sizes.values()].reduce((sum, each) => sum + each, size);
    for (const batch of batches) if (total() > limit && batch.id !== id) drop(batch.id);
  }

  function followPerson(place: string, change: (file: ReplacedFile) => ReplacedFile): void {
    for (const batch of batches) {
      const isThere = ({ path, newFolder }: ReplacedFile) =>
        isWithin(place, path) || isWithin(place, newFolder);
      if (batch.files.some(isThere)) follow({ ...batch, files: batch.files.map(change) });
    }
  }

  return {
    batches: (): readonly Batch[] => batches,

    /** Keeps what changes are about to replace. Gives back the batch, a new one when `id` names none. */
    keep(id: string, changes: readonly Replacement[], turn?: string): string {
      const batch = batches.find((each) => each.id === id) ?? { id: nextId(batches), turn, files: [] };
      const place = join(folder, batch.id);
      const files = [...batch.files];
      const added: Placed[] = [];
      const texts = new Map<string, Uint8Array>();
      const put = (at: number, file: ReplacedFile) => {
        files[at] = file;
        added.push([at, file]);
      };
      for (const { path, there, left, after, newFolder = '' } of changes) {
        if (after) texts.set(left, after);
        const hash = there?.hash ?? '';
        const at = files.findIndex((file) => file.path === path && file.left.includes(hash));
        const earlier = files[at];
        if (earlier) {
          put(at, {
            ...earlier,
            left: [...earlier.left, left],
            newFolder: earlier.newFolder || newFolder,
          });
          continue;
        }
        if (there && 'bytes' in there) texts.set(hash, there.bytes);
        const kind = there && ('link' in there ? { link: there.link } : { mode: there.mode & 0o7777 });
        put(files.length, { path, before: hash, ...kind, left: [left], newFolder });
      }
      const size = [...texts.values()].reduce((sum, bytes) => sum + bytes.length, 0);
      makeRoom(size, batch.id);
      mkdirSync(place, { recursive: true, mode: 0o700 });
      for (const [hash, bytes] of texts) atomicWriteUtf8FileSync(join(place, hash), bytes, 0o600);
      sizes.set(batch.id, (sizes.get(batch.id) ?? BATCH_SIZE) + size);
      goOn({ ...batch, files }, added);
      return batch.id;
    },

    /** What stood at a file's path before its batch. */
    read(id: string, { before, link, mode = 0o644 }: ReplacedFile): Entry | undefined {
      if (!before) return undefined;
      if (link !== undefined) return { link, hash: before };
      return { bytes: readFileSync(join(folder, id, before)), mode, hash: before };
    },

    /** In ms since the epoch. */
    writtenAt: (id: string): number => statSync(join(folder, id)).mtimeMs,

    /** What a batch has left at a file's path, where that was kept. */
    readLeft(id: string, { left }: ReplacedFile): Uint8Array | undefined {
      const bytes = join(folder, id, left.at(-1)!);
      return left.at(-1) && existsSync(bytes) ? readFileSync(bytes) : undefined;
    },

    /** After an undo, of all files or only some: those that can still be taken back; a batch without any is gone. */
    settle(id: string, files: readonly ReplacedFile[], isUndone = true): void {
      const batch = batches.find((each) => each.id === id);
      if (files.length) follow({ ...batch, id, files, ...(isUndone && { isUndone }) });
      else drop(id);
    },

    /** What the person renames stays undoable under its new name. */
    move(from: string, to: string): void {
      followPerson(from, (file) => {
        // where the batch deleted a file, it was another one that the person renamed
        const isOther = file.left.at(-1) === '' && isSamePath(file.path, from);
        if (isOther) return file;
        return {
          ...file,
          path: movedPath(file.path, from, to),
          newFolder: movedPath(file.newFolder, from, to),
        };
      });
    },

    /** What the person deletes comes back with its batch: what they wrote before that may stand nowhere else. */
    leaveOut(place: string): void {
      followPerson(place, (file) =>
        isWithin(place, file.path) ? { ...file, left: [...file.left, ''] } : file,
      );
    },
  };
}

/** One store for each folder that is opened, in a place of that name beside the folder's other records. */
export function keepReplacedFiles(userData: UserData, name: string): (workspace: string) => ReplacedFiles {
  const stores = new Map<string, ReplacedFiles>();
  const storeOf = (workspace: string) => {
    const folder = join(userData.workspaceFolder(workspace), name);
    const store = stores.get(folder) ?? openReplacedFiles(folder);
    stores.set(folder, store);
    return store;
  };
  onEntryMoved((from, to) => storeOf(activeWorkspace()).move(from, to));
  onEntryDeleted((place) => storeOf(activeWorkspace()).leaveOut(place));
  return storeOf;
}

/** They sort by age, and none comes again after its batch has gone. */
function nextId(batches: readonly Batch[]): string {
  const last = Number.parseInt(batches.at(-1)?.id ?? '0', 10);
  return `${String(last + 1).padStart(8, '0')}-${randomBytes(6).toString('hex')}`;
}

function readBatches(folder: string): Batch[] {
  const ids = existsSync(folder) ? readdirSync(folder).sort() : [];
  return ids.flatMap((id) => {
    const file = join(folder, id, 'batch.json');
    if (existsSync(file)) return readBatch(file);
    // what a kill has left without a record changed no file
    rmSync(join(folder, id), { recursive: true, force: true });
    return [];
  });
}

function readBatch(file: string): Batch | [] {
  const record = readJsonFile<(Batch & { readonly log?: string }) | undefined>(file, undefined);
  if (!record) return [];
  const { log = '', ...batch } = record;
  const files = [...batch.files];
  // A line that was cut off changed no file.
  const lines = log ? readLines(join(dirname(file), log)) : [];
  for (const [at, each] of lines.flatMap((line) => JSON.parse(line) as Placed[])) files[at] = each;
  return { ...batch, files };
}

const sizeOf = (folder: string): number =>
  readdirSync(folder).reduce((sum, name) => sum + statSync(join(folder, name)).size, BATCH_SIZE);
