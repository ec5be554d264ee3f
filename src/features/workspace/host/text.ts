/** Reads and writes text files without ever damaging them: what is no text is refused, never replaced. */
import { createHash } from 'node:crypto';
import { readFileSync, statSync, utimesSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { numbersOf } from '../../../unseen.ts';
import { describeFileError } from '../../messages/system-errors.ts';
import { rewriteFile } from '../../userdata/host/atomic-write.ts';
import { type Decoded, decodeBytes, decodeText, encodeAs, isOlder } from './encoding.ts';

/** In bytes. The editor gives back no text of more than 256 MB, and some may still be typed. */
const MOST_BYTES = 200e6;

/** The whole text of a file, and the hash of its bytes; a `Refusal` says why there is none. */
export async function readTextFile(path: string): Promise<{ content: string; hash: string }> {
  try {
    const found = await stat(path);
    // Reading a pipe or a device would never end.
    if (!found.isFile()) {
      const kind = found.isDirectory() ? 'a folder' : 'no ordinary file';
      throw new Refusal(`"${basename(path)}" is ${kind}.`, { notText: true });
    }
    if (found.size > MOST_BYTES) {
      const size = `${Math.round(found.size / 1e6)} MB`;
      const message = `"${basename(path)}" is too large for the editor (${size}). Look at it in a terminal.`;
      throw new Refusal(message, { notText: true });
    }
    const bytes = await readFile(path);
    const text = decodeText(bytes);
    if (text === undefined) {
      const message = `"${basename(path)}" cannot be shown as text. Open it with another program.`;
      throw new Refusal(message, { notText: true });
    }
    return { content: text, hash: hashOf(bytes) };
  } catch (error) {
    throw refusalFor(error, path);
  }
}

/** The same at once, for small files; undefined for whatever is no ordinary file: a pipe or a device would never end. */
export const textAt = (path: string): string | undefined =>
  statSync(path, { throwIfNoEntry: false })?.isFile() ? readFileSync(path, 'utf8') : undefined;

/** The letters of older programs in which files stood: without any of these they no longer show it. */
const older = new Map<string, string>();

function encodingFor(path: string, there: Decoded | undefined): string {
  if (there && isOlder(there.encoding)) older.set(path, there.encoding);
  else if (there && older.has(path) && /[^\0-\x7f]/.test(there.text)) older.delete(path);
  return older.get(path) ?? there?.encoding ?? 'utf-8';
}

/** A text made after what its file holds. */
export type Shape = (file: string, text: string) => string;

/** A text as a file is to hold it: in the letters in which that stands already. */
export function bytesFor(path: string, given: string, shape: Shape = (_, text) => text): Buffer {
  const isThere = statSync(path, { throwIfNoEntry: false })?.isFile();
  const there = isThere ? decodeBytes(readFileSync(path)) : undefined;
  const text = there ? shape(there.text, given) : given;
  const encoding = encodingFor(path, there);
  const bytes = encodeAs(encoding, text);
  if (bytes) return bytes;
  const foreign = Array.from(text).find((letter) => !encodeAs(encoding, letter))!;
  const line = text.slice(0, text.indexOf(foreign)).split('\n').length;
  const named = /[\p{Z}\p{C}]/u.test(foreign) ? `the invisible sign ${numbersOf(foreign)}` : `"${foreign}"`;
  throw new Refusal(
    `"${basename(path)}" is an older text file (${encoding}), which cannot hold ${named} in line ${line}. Replace it there, or save the text under another name.`,
  );
}

/** Gives a file its new text. */
export const writeTextFile = (path: string, bytes: Buffer): void =>
  attempt(path, () => rewriteFile(path, bytes));

export function renewTime(path: string): void {
  try {
    utimesSync(path, new Date(), new Date());
  } catch {
    // Only its owner may.
  }
}

/** Tells two contents apart; a text and its bytes in UTF-8 have the same. */
export const hashOf = (content: string | Uint8Array): string =>
  createHash('sha256').update(content).digest('hex');

/** The hash of what stands at a path, links followed; empty where there is no file. */
export function hashAt(path: string): string {
  try {
    const found = statSync(path, { throwIfNoEntry: false });
    if (found && !found.isFile()) throw new Refusal(`"${basename(path)}" is no ordinary file.`);
    return found ? hashOf(readFileSync(path)) : '';
  } catch (error) {
    throw refusalFor(error, path);
  }
}

/** What a failed file operation tells the user; `missing` is set when nothing stands at the path. */
export function refusalFor(error: unknown, path: string): unknown {
  const code = (error as NodeJS.ErrnoException)?.code ?? '';
  const reason = describeFileError(code, basename(path));
  if (!reason) return error;
  const missing = code === 'ENOENT' || code === 'ENOTDIR';
  return new Refusal(reason, missing ? { missing } : {});
}

/** Runs a change of a file; what fails is told in words. */
export function attempt<T>(path: string, change: () => T): T {
  try {
    return change();
  } catch (error) {
    throw refusalFor(error, path);
  }
}
