/**
 * The work on the search index that takes long: reading and cutting files, its own file, the search. It runs in a
 * thread of its own (`thread.ts`), which holds the index of one folder at a time.
 */
import { rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { isBlockedPath, scrubText } from '../../context/redact.ts';
import { readBytes, textIn } from '../../search/host/reading.ts';
import { relativePath } from '../../workspace/paths.ts';
import type { RagHit } from '../channels.ts';
import {
  buildChunkEmbedText,
  buildSymbolMapText,
  type Chunk,
  MAX_FILE_BYTES,
  mayHaveSymbols,
  parseFileIntoChunks,
} from './chunks.ts';
import { type FileState, type Index, readIndex, writeIndex } from './index-file.ts';
import { nearest, type Vectors } from './vectors.ts';

const MAX_INDEX_FILES = 600;
const MAX_INDEX_CHUNKS = 2_500;
const EMBED_TEXT_MAX = 6_000;
/** Whole sections of minified files are longer than all that counts of them. */
const SCRUBBED_MAX = 2 * EMBED_TEXT_MAX;

/** The folder, and where its index is kept. */
export interface Home {
  readonly workspace: string;
  readonly file: string;
}

export interface Counts {
  readonly builtAt: number;
  readonly pathsCount: number;
  readonly chunkCount: number;
  readonly symbolCount: number;
}

interface Draft extends Omit<Index, 'vectors' | 'builtAt'> {
  /** For each chunk its place among the earlier vectors; -1 for one that needs a new vector. */
  readonly earlier: readonly number[];
}

let index: Index | undefined;
let draft: Draft | undefined;
/** Vectors that would have to be asked for again if the thread ended now. */
let unsaved = 0;
/** The index file is long: for a few new vectors it is not written again. */
const MOST_UNSAVED = 50;

function open({ workspace, file }: Home): Index | undefined {
  if (index?.workspace !== workspace) {
    index = readIndex(file, workspace);
    unsaved = 0;
  }
  return index;
}

export const jobs = {
  /** What there is of the folder's index, with zeros where there is none. */
  count: (home: Home): Counts => countsOf(open(home)),

  /** Reads what has changed since the last time; gives back the texts for which vectors are needed. */
  prepare(home: Home, paths: readonly string[]): readonly string[] {
    const before = open(home);
    const files = mostUseful(home.workspace, paths);
    const known = new Map<string, Chunk[]>();
    for (const chunk of before?.chunks ?? []) {
      const others = known.get(chunk.path);
      if (others) others.push(chunk);
      else known.set(chunk.path, [chunk]);
    }
    const fileMeta: Record<string, FileState> = {};
    const chunks: Chunk[] = [];
    for (const { path, ...state } of files) {
      if (chunks.length >= MAX_INDEX_CHUNKS) break;
      const was = before?.fileMeta[path];
      const isSame = was?.mtimeMs === state.mtimeMs && was.size === state.size;
      chunks.push(...((isSame && known.get(path)) || readChunks(home.workspace, path)));
      // One that did not fit as a whole is read again.
      if (chunks.length <= MAX_INDEX_CHUNKS) fileMeta[path] = state;
    }
    chunks.splice(MAX_INDEX_CHUNKS);

    const places = new Map(before?.chunks.map(({ id }, at) => [id, at]));
    const earlier = chunks.map(({ id }) => places.get(id) ?? -1);
    draft = { workspace: home.workspace, pathsCount: files.length, fileMeta, chunks, earlier };
    return chunks.filter((_, at) => earlier[at]! < 0).map(textToEmbed);
  },

  /** Puts the new index in force. Undefined when the earlier vectors do not fit the new ones: all are needed anew. */
  finish({ file }: Home, fresh: Vectors): Counts | undefined {
    const { earlier, ...rest } = draft!;
    const old = index?.vectors;
    const size = fresh.size || old?.size || 0;
    if (old?.size !== size && earlier.some((at) => at >= 0)) {
      forget(file);
      return undefined;
    }
    const numbers = new Float32Array(earlier.length * size);
    let next = 0;
    for (const [at, place] of earlier.entries()) {
      const [from, start] = place < 0 ? [fresh, next++] : [old!, place];
      numbers.set(from.numbers.subarray(start * size, (start + 1) * size), at * size);
    }
    const isFirst = !index;
    index = { ...rest, builtAt: Date.now(), vectors: { size, numbers } };
    unsaved += next;
    if (isFirst || unsaved > MOST_UNSAVED) {
      writeIndex(file, index);
      unsaved = 0;
    }
    return countsOf(index);
  },

  /** The chunks nearest to a query; none when its vector is of another kind than theirs. */
  search(home: Home, query: Float32Array, most: number): { hits: RagHit[]; symbolMap: string } {
    const { chunks, vectors } = open(home) ?? { chunks: [], vectors: undefined };
    if (vectors?.size !== query.length) {
      forget(home.file);
      return { hits: [], symbolMap: '' };
    }
    const hits = nearest(vectors, query, most).map(({ at, score }) => hitOf(chunks[at]!, score));
    return { hits, symbolMap: buildSymbolMapText(chunks) };
  },
};

function forget(file: string): void {
  index = undefined;
  rmSync(file, { force: true });
}

const countsOf = (of: Index | undefined): Counts => ({
  builtAt: of?.builtAt ?? 0,
  pathsCount: of?.pathsCount ?? 0,
  chunkCount: of?.chunks.length ?? 0,
  symbolCount: of?.chunks.filter(({ kind }) => !kind.startsWith('file')).length ?? 0,
});

/** Files with symbols come first, then those changed last. */
function mostUseful(workspace: string, paths: readonly string[]) {
  const files = paths.flatMap((fullPath) => {
    const path = relativePath(workspace, fullPath);
    const state = isBlockedPath(path) ? undefined : stateOf(fullPath);
    if (!state || state.size > MAX_FILE_BYTES) return [];
    return { path, ...state, hasSymbols: mayHaveSymbols(path) };
  });
  return files
    .sort((a, b) => Number(b.hasSymbols) - Number(a.hasSymbols) || b.mtimeMs - a.mtimeMs)
    .slice(0, MAX_INDEX_FILES)
    .map(({ hasSymbols: _, ...file }) => file);
}

/** Undefined for a file that has gone or may not be looked at. */
function stateOf(path: string): FileState | undefined {
  try {
    const { mtimeMs, size } = statSync(path);
    return { mtimeMs, size };
  } catch {
    return undefined;
  }
}

function readChunks(workspace: string, path: string): Chunk[] {
  const bytes = readBytes(join(workspace, path), MAX_FILE_BYTES);
  return parseFileIntoChunks(path, (bytes && textIn(bytes)) ?? '');
}

const textToEmbed = (chunk: Chunk): string =>
  scrubText(buildChunkEmbedText(chunk).slice(0, SCRUBBED_MAX)).slice(0, EMBED_TEXT_MAX);

const hitOf = ({ id, path, kind, name, language, content, ...chunk }: Chunk, score: number): RagHit => ({
  id,
  path,
  kind,
  name,
  language,
  start_line: chunk.startLine,
  end_line: chunk.endLine,
  score: Math.round(score * 1e4) / 1e4,
  content: content.slice(0, 8_000),
  preview: content.split('\n', 6).join('\n').slice(0, 400),
});
