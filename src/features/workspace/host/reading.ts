/** Reads many files one after another, as quickly as the system gives them. */
import { closeSync, constants, openSync, readSync } from 'node:fs';
import { decodeText, startsBinary, wideLetters } from './encoding.ts';

/** Where something else stands by now than an ordinary file, a link or a pipe, it is not waited for. */
const FLAGS = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
/** A read that ends within a page has reached the file's end. */
const PAGE = 4096;

let buffer = Buffer.allocUnsafe(2 ** 21);

/**
 * The first `most` bytes of a file, until the next one is read; undefined when it cannot be read. Whoever wants whole
 * files alone asks for one byte more than they may have.
 */
export function readBytes(path: string, most: number): Buffer | undefined {
  let file: number | undefined;
  try {
    file = openSync(path, FLAGS);
    let end = 0;
    for (;;) {
      const read = readSync(file, buffer, end, Math.min(buffer.length, most) - end, null);
      end += read;
      if (read === 0 || read % PAGE || end === most) return buffer.subarray(0, end);
      if (end === buffer.length) buffer = Buffer.concat([buffer], buffer.length * 2);
    }
  } catch {
    return undefined;
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

const MOST_JUDGED = 200_000;

/** Enough of a text to tell what its file holds; undefined for what is no text, and for a file that is gone. */
export function beginningOf(path: string, most = MOST_JUDGED): string | undefined {
  const bytes = readBytes(path, most);
  return bytes && decodeText(bytes, { isCut: bytes.length === most });
}

/** As far as a glance tells. */
export const mayBeText = (bytes: Uint8Array): boolean =>
  wideLetters(bytes) !== undefined || !startsBinary(bytes);

/** The text of a file; undefined for bytes that are none. */
export const textIn = (bytes: Uint8Array): string | undefined =>
  mayBeText(bytes) ? decodeText(bytes) : undefined;
