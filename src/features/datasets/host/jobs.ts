/** Reads files of business data. It runs in a thread of its own: a long file takes seconds. */
import { createReadStream } from 'node:fs';
import { isWestern, localEncoding } from '../../workspace/host/encoding.ts';
import { type Analysis, type DatasetFormat, NO_TEXT, type Pass, readerOf } from '../analysis.ts';
import type { Answers } from '../columns.ts';
import type { Summary } from '../summary.ts';

export const jobs = { analyzeFile };

export interface Wanted {
  /** The first rows alone, or what all of them say as well. */
  readonly want: 'rows' | 'sums';
  readonly answers?: Answers | undefined;
}
/** As it travels between threads. */
export type FileAnalysis = Omit<Analysis, 'sums'> & { readonly summary: Summary | null };

/** Piece by piece, so that a long file does not fill the memory. */
async function analyzeFile(
  path: string,
  format: DatasetFormat,
  mostRows: number,
  { want, answers }: Wanted,
): Promise<FileAnalysis> {
  const start = await firstBytes(path);
  const [first, second] = start;
  const isWide = (first === 0xff && second === 0xfe) || (first === 0xfe && second === 0xff);
  const isText = isWide || !start.includes(0);
  // Many programs call a table with tabs a workbook.
  const readAsFormat = isText && /^xlsx?$/.test(format) ? 'txt' : format;
  // A workbook under another name.
  if (!isText && /^(csv|tsv|json|xml|txt)$/.test(format)) {
    return { rowCount: 0, columns: [], previewRows: [], parseWarning: NO_TEXT, summary: null };
  }
  async function readAs(encoding: string, fatal: boolean): Promise<FileAnalysis> {
    /** Gives back whether all of it was read. */
    async function feed(reader: Pass<unknown>, rowsOnly = false): Promise<boolean> {
      const decoder = new TextDecoder(encoding, { fatal });
      for await (const bytes of createReadStream(path)) {
        reader.take(decoder.decode(bytes, { stream: true }));
        if (rowsOnly && reader.hasRows) return false;
      }
      reader.take(decoder.decode());
      return true;
    }
    const reader = readerOf(readAsFormat, mostRows, answers);
    const isWhole = await feed(reader, want === 'rows');
    const { sums, ...found } = reader.end();
    // What is cut off here is no fault of the file.
    if (!isWhole) return { ...found, parseWarning: null, summary: null };
    const adding = want === 'sums' ? sums?.() : undefined;
    if (adding) await feed(adding);
    return { ...found, summary: adding?.end() ?? null };
  }
  if (isWide) return readAs(first === 0xff ? 'utf-16le' : 'utf-16be', false);
  try {
    return await readAs('utf-8', true);
  } catch (error) {
    if (!(error instanceof TypeError)) throw error;
  }
  const found = await readAs(localEncoding, false);
  const isForeign = isWestern && FOREIGN_LETTERS.test(JSON.stringify(found));
  return isForeign ? { ...found, parseWarning: WRONG_LETTERS } : found;
}

/** No western word has so many letters with accents in a row; those of other alphabets look like that. */
const FOREIGN_LETTERS = /[^\0-\x7f–—…]{4}/;
const WRONG_LETTERS =
  'Some letters of this file may be wrong: save it as "CSV UTF-8" in your spreadsheet program first.';

async function firstBytes(path: string): Promise<Buffer> {
  for await (const bytes of createReadStream(path, { end: 511 })) return bytes;
  return Buffer.alloc(0);
}
