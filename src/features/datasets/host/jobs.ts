/** Reads files of business data. It runs in a thread of its own: a long file takes seconds. */
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { decodeBytes, startsBinary, WESTERN } from '../../workspace/host/encoding.ts';
import { type Analysis, analyze, type DatasetFormat } from '../analysis.ts';
import type { Answers } from '../columns.ts';

export const jobs = { analyzeFile };

/** Half a million rows and more. They take some twenty times as much memory: of longer files the first rows are read. */
const MOST_BYTES = 50_000_000;
const BEGINNING = 1_000_000;
const TOO_LONG = 'Files of more than 50 MB are kept as they are: import a shorter time for charts and sums.';

async function analyzeFile(
  path: string,
  format: DatasetFormat,
  answers?: Answers,
  mostRows?: number,
): Promise<Analysis> {
  const isCut = (await stat(path)).size > MOST_BYTES;
  const pieces = createReadStream(path, isCut ? { end: BEGINNING } : {});
  const bytes = Buffer.concat(await pieces.toArray());
  // What is in none of this country's letters comes from abroad, or has a broken one.
  const western = () => ({ text: new TextDecoder(WESTERN).decode(bytes), encoding: WESTERN });
  const read = decodeBytes(bytes, { isCut }) ?? (startsBinary(bytes) ? undefined : western());
  const found = analyze(read?.text, format, answers, mostRows);
  if (isCut && read) return { ...found, rowCount: null, parseWarning: TOO_LONG, summary: null };
  const isForeign = read?.encoding === WESTERN && FOREIGN_LETTERS.test(JSON.stringify(found));
  return isForeign ? { ...found, parseWarning: WRONG_LETTERS } : found;
}

/** No western word has so many letters with accents in a row; those of other alphabets look like that. */
const FOREIGN_LETTERS = /[^\0-\x7f–—…]{4}/;
const WRONG_LETTERS =
  'Some letters of this file may be wrong: save it as "CSV UTF-8" in your spreadsheet program first.';
