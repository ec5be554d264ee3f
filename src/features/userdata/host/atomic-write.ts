/** How the host writes files, so that no failure leaves half of one. */
import { randomBytes } from 'node:crypto';
import {
  appendFileSync,
  chmodSync,
  closeSync,
  existsSync,
  ftruncateSync,
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  statfsSync,
  statSync,
  truncateSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { dirname } from 'node:path';

/**
 * Gives a file its whole new content: written beside it, then moved into its place. A file that is there keeps its
 * mode, a new one takes `newMode`; a failure leaves it as it was and is passed on.
 */
export function atomicWriteUtf8FileSync(target: string, text: string | Uint8Array, newMode?: number): void {
  mkdirSync(dirname(target), { recursive: true });
  const temporary = `${target}.${process.pid}.${Date.now()}.${randomBytes(8).toString('hex')}.tmp`;
  const mode = statSync(target, { throwIfNoEntry: false })?.mode ?? newMode;
  try {
    writeFileSync(temporary, text, { flag: 'wx', ...(mode !== undefined && { mode }) });
    // The process's mask may have taken bits from the mode at creation.
    if (mode !== undefined) chmodSync(temporary, mode);
    moveOnto(temporary, target);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/**
 * Gives a file of the person's its whole new content where it stands: a program that watches it, like `node --watch`, would
 * hear no more of one that another has taken the place of. What the disk has no room for is tried first, so that a
 * full one leaves the old content.
 */
export function rewriteFile(path: string, bytes: Uint8Array): void {
  const there = lstatSync(path, { throwIfNoEntry: false });
  // Under another name it may belong to other projects, too, as packages do.
  if (!there?.isFile() || there.nlink > 1 || mayTear(path, bytes.length))
    return atomicWriteUtf8FileSync(path, bytes);
  const file = openSync(path, 'r+');
  const write = (from: number, to: number) => {
    for (let at = from; at < to; ) at += writeSync(file, bytes, at, to - at, at);
  };
  try {
    write(there.size, bytes.length);
    write(0, Math.min(there.size, bytes.length));
    ftruncateSync(file, bytes.length);
  } catch (error) {
    ftruncateSync(file, there.size);
    throw error;
  } finally {
    closeSync(file);
  }
}

/** btrfs, ZFS and bcachefs, by their numbers on Linux, need room also for what replaces something. */
const COPYING = [0x9123683e, 0x2fc12fc1, 0xca451a4e];
/** In bytes: what such a disk says to be free is a guess. */
const SPARE = 64 * 1024 * 1024;

/** Whether the disk may be full in the middle of a text that is written over another one. */
function mayTear(path: string, length: number): boolean {
  try {
    const { type, bavail, bsize } = statfsSync(path);
    return COPYING.includes(type) && bavail * bsize < length + SPARE;
  } catch {
    // Those that tell nothing of their room are others.
    return false;
  }
}

/** On Windows a virus scanner or an indexer may hold the target for a moment. */
function moveOnto(temporary: string, target: string): void {
  for (let attempt = 1; ; attempt++) {
    try {
      return renameSync(temporary, target);
    } catch (error) {
      const locked = ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '');
      if (process.platform !== 'win32' || !locked || attempt === 10) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, attempt * 10);
    }
  }
}

/**
 * What a JSON file holds, or the fallback when it is missing. A file that is there but cannot be read, or does
 * not parse, is set aside under another name first, so that the next write does not destroy what a person could
 * still mend.
 */
export function readJsonFile<T>(path: string, fallback: T): T {
  let text: string;
  try {
    text = readFileSync(path, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') setAside(path);
    return fallback;
  }
  try {
    return JSON.parse(text) as T;
  } catch {
    if (text.trim()) setAside(path);
    return fallback;
  }
}

function setAside(path: string): void {
  try {
    renameSync(path, `${path}.unreadable-${Date.now()}`);
  } catch {
    // A folder that cannot be written to cannot be destroyed by the next write either.
  }
}

export function writeJsonFile(path: string, value: unknown): void {
  atomicWriteUtf8FileSync(path, JSON.stringify(value, null, 2));
}

/** The same for what one can do without: where it cannot be written, all stays as it was. */
export function keepJsonFile(path: string, value: unknown): void {
  try {
    writeJsonFile(path, value);
  } catch {
    // The next change tries again.
  }
}

/** Adds a line to a file. Half of one, which a full disk or a kill has left at its end, goes first. */
export function appendLine(file: string, line: string, newMode?: number): void {
  if (!endsWithLine(file)) truncateSync(file, readFileSync(file).lastIndexOf('\n') + 1);
  appendFileSync(file, `${line}\n`, { mode: newMode });
}

/** The whole lines of a file; none where it is missing. */
export const readLines = (file: string): string[] =>
  existsSync(file) ? readFileSync(file, 'utf8').split('\n').slice(0, -1) : [];

function endsWithLine(file: string): boolean {
  const size = statSync(file, { throwIfNoEntry: false })?.size;
  if (!size) return true;
  const opened = openSync(file, 'r');
  try {
    const last = Buffer.alloc(1);
    readSync(opened, last, 0, 1, size - 1);
    return last.toString() === '\n';
  } finally {
    closeSync(opened);
  }
}
