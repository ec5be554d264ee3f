/** Files and links as they stand in a folder, whatever is in them. */
import {
  chmodSync,
  lstatSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  type Stats,
  symlinkSync,
} from 'node:fs';
import { join } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { rewriteFile } from '../../userdata/host/atomic-write.ts';
import { hashOf } from '../../workspace/host/text.ts';
import { basename } from '../../workspace/paths.ts';

/** A file or a link as it stands at a path. */
export type Entry =
  | { readonly bytes: Uint8Array; readonly mode: number; readonly hash: string }
  | { readonly link: string; readonly hash: string };

/** A folder with more in it is left to the person. */
const MOST_FILES = 2000;

/** The paths of all files and links in a folder, or of a file itself. */
export function filesUnder(path: string): string[] {
  if (!lstatSync(path, { throwIfNoEntry: false })?.isDirectory()) return [path];
  const entries = readdirSync(path, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => !entry.isDirectory());
  if (files.length > MOST_FILES) {
    throw new Refusal(`"${basename(path)}" holds too much to be brought back, so it stays as it is.`);
  }
  return files.map((file) => join(file.parentPath, file.name));
}

/** Below a file there is nothing either. */
function lookAt(path: string): Stats | undefined {
  try {
    return lstatSync(path);
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')) return undefined;
    throw error;
  }
}

/** What stands at a path; undefined when nothing does. */
export function entryThere(path: string): Entry | undefined {
  const found = lookAt(path);
  if (!found) return undefined;
  if (found.isSymbolicLink()) {
    const link = readlinkSync(path);
    return { link, hash: hashOf(`link to ${link}`) };
  }
  if (!found.isFile()) {
    const kind = found.isDirectory() ? 'a folder' : 'no ordinary file';
    throw new Refusal(`"${basename(path)}" is ${kind}.`);
  }
  const bytes = readFileSync(path);
  return { bytes, mode: found.mode, hash: hashOf(bytes) };
}

/** Puts a file or a link where another one or nothing stands; undefined takes away what is there. */
export function putEntry(path: string, entry: Entry | undefined): void {
  if (entry && 'bytes' in entry) {
    rewriteFile(path, entry.bytes);
    chmodSync(path, entry.mode);
  } else {
    rmSync(path, { force: true });
    if (entry) symlinkSync(entry.link, path);
  }
}
