/**
 * What takes long: reading and cutting files, the index file, the search, the project as one text. It runs in a thread
 * of its own (`thread.ts`), which holds the search index of one folder at a time.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { realPath, targetAt } from '../../../real-path.ts';
import { isBlockedPath } from '../../secrets/files.ts';
import { scrubText } from '../../secrets/texts.ts';
import { readBytes, textIn } from '../../workspace/host/reading.ts';
import { basename, isWithin, relativePath } from '../../workspace/paths.ts';
import type { CodebaseBundle, RagHit, RagSearchResult } from '../channels.ts';
import { likelyChunks } from './beyond.ts';
import {
  buildChunkEmbedText,
  buildSymbolMapText,
  type Chunk,
  MAX_FILE_BYTES,
  mayHaveSymbols,
  parseFileIntoChunks,
} from './chunks.ts';
import { type FileState, type Index, readIndex, type Vectors, writeIndex } from './index-file.ts';
import { buildComposerCodebaseBundleString, buildProjectIndexMapText } from './project-text.ts';
import { nearest } from './vectors.ts';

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

/** A chunk that needs a vector. */
export interface Wanted {
  readonly id: string;
  readonly text: string;
}

/** The folder whose index is at hand. */
let at = '';
let index: Index | undefined;
/** Also those that a build has got which failed on the way: they are not asked for again. */
let vectors: Vectors = new Map();
let draft: Omit<Index, 'builtAt'> | undefined;
/** Texts for which vectors are asked together, a query among them. */
const BATCH = 16;
/** Vectors that would have to be asked for again if the thread ended now. */
let unsaved = 0;
/** The index file is long: for a few new vectors it is not written again. */
const MOST_UNSAVED = 50;

function open({ workspace, file }: Home): Index | undefined {
  if (at !== workspace) {
    at = workspace;
    ({ index, vectors } = readIndex(file, workspace) ?? { index: undefined, vectors: new Map() });
    draft = undefined;
    unsaved = 0;
  }
  return index;
}

export const jobs = {
  /** What there is of the folder's index, with zeros where there is none. */
  count: (home: Home) => countsOf(open(home)),

  /** Reads what has changed since the last time; gives back the first chunks that need vectors. */
  prepare(home: Home, paths: readonly string[]): readonly Wanted[] {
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
    let taken = 0;
    while (taken < Math.min(files.length, MAX_INDEX_FILES) && chunks.length < MAX_INDEX_CHUNKS) {
      const { path, ...state } = files[taken++]!;
      const text = () => readText(home.workspace, path) ?? '';
      const own =
        (isSame(before?.fileMeta[path], state) && known.get(path)) || parseFileIntoChunks(path, text());
      for (const chunk of own) chunks.push(chunk);
      // One that did not fit as a whole is read again.
      if (chunks.length <= MAX_INDEX_CHUNKS) fileMeta[path] = state;
    }
    chunks.splice(MAX_INDEX_CHUNKS);
    draft = { workspace: home.workspace, pathsCount: taken, fileMeta, chunks };
    return wantedOf(chunks);
  },

  /** Takes vectors; gives back the next chunks that need some. Those of another kind take the place of all others. */
  learn({ file }: Home, found: Vectors): readonly Wanted[] {
    for (const [id, vector] of found) {
      const [other = vector] = vectors.values();
      if (other.length !== vector.length) {
        index = undefined;
        vectors.clear();
        rmSync(file, { force: true });
      }
      vectors.set(id, vector);
    }
    unsaved += found.size;
    return wantedOf(draft?.chunks ?? []);
  },

  /** Puts the new index in force. */
  finish(home: Home) {
    const before = open(home);
    // Another folder has opened meanwhile.
    if (!draft) return countsOf(before);
    index = { ...draft, builtAt: Date.now() };
    draft = undefined;
    const ids = new Set(index.chunks.map(({ id }) => id));
    for (const id of vectors.keys()) if (!ids.has(id)) vectors.delete(id);
    if (!before || unsaved > MOST_UNSAVED) {
      writeIndex(home.file, index, vectors);
      unsaved = 0;
    }
    return countsOf(index);
  },

  /**
   * Chunks that may answer a query of files which the index does not have as they are now. Of a new one that is all, and it begins
   * with those that are `begun`.
   */
  lookBeyond(
    home: Home,
    query: string,
    paths: readonly string[],
  ): { chunks: readonly Chunk[]; wanted: readonly Wanted[]; begun: readonly string[] } {
    const { fileMeta, chunks: known = [] }: Partial<Index> = open(home) ?? {};
    const isNew = !known.length;
    const others = mostUseful(home.workspace, paths)
      .filter((file) => !isSame(fileMeta?.[file.path], file))
      .map(({ path }) => path);
    const chunks = likelyChunks(query, others, {
      most: BATCH - 1,
      isWhole: isNew,
      read: (path) => anyText(home.workspace, path) ?? '',
      isHere: (path) => liesIn(home.workspace, path),
    });
    return { chunks, wanted: wantedOf(chunks), begun: isNew ? others.slice(0, MAX_INDEX_FILES) : [] };
  },

  /**
   * The chunks nearest to a query, also among `others`. The index may still hold what must no longer leave: of it only the files at
   * `paths` count, and none that has changed since it was read, or that lay there in another project.
   */
  search(
    home: Home,
    query: Float32Array,
    { others, paths, most }: { others: readonly Chunk[]; paths: readonly string[]; most: number },
  ): RagSearchResult {
    const { chunks = [], fileMeta }: Partial<Index> = open(home) ?? {};
    const places = placesIn(home.workspace, paths);
    const asRead = new Set(
      places.filter((path) => isSame(fileMeta?.[path], targetAt(join(home.workspace, path)))),
    );
    const own = chunks.filter(({ path }) => asRead.has(path));
    const found = nearest([...own, ...others], ({ id }) => vectors.get(id), query, most);
    return { hits: found.map(hitOf), symbolMap: buildSymbolMapText(own) };
  },

  listProject(workspace: string, paths: readonly string[], omitted: readonly string[]): string {
    return buildProjectIndexMapText(basename(workspace), placesIn(workspace, paths), omitted);
  },

  bundleProject: (workspace: string, paths: readonly string[], most: number): CodebaseBundle =>
    buildComposerCodebaseBundleString(placesIn(workspace, paths), most, (path) => readText(workspace, path)),
};

const isSame = (was: FileState | undefined, now: FileState | undefined): boolean =>
  was !== undefined && was.mtimeMs === now?.mtimeMs && was.size === now.size;

const wantedOf = (chunks: readonly Chunk[]): Wanted[] =>
  chunks
    .filter(({ id }) => !vectors.has(id))
    .slice(0, BATCH)
    .map((chunk) => ({ id: chunk.id, text: textToEmbed(chunk) }));

const countsOf = (of: Index | undefined) => ({
  builtAt: of?.builtAt ?? 0,
  pathsCount: of?.pathsCount ?? 0,
  chunkCount: of?.chunks.length ?? 0,
  symbolCount: of?.chunks.filter(({ kind }) => !kind.startsWith('file')).length ?? 0,
});

/** As seen from the folder, without what never leaves the machine. */
const placesIn = (workspace: string, paths: readonly string[]): string[] =>
  paths.map((path) => relativePath(workspace, path)).filter((path) => !isBlockedPath(path));

/** Files with symbols come first, then those changed last. */
function mostUseful(workspace: string, paths: readonly string[]) {
  const files = placesIn(workspace, paths).flatMap((path) => {
    const found = targetAt(join(workspace, path));
    if (!found || found.size > MAX_FILE_BYTES) return [];
    return { path, mtimeMs: found.mtimeMs, size: found.size, hasSymbols: mayHaveSymbols(path) };
  });
  return files
    .sort((a, b) => Number(b.hasSymbols) - Number(a.hasSymbols) || b.mtimeMs - a.mtimeMs)
    .map(({ hasSymbols: _, ...file }) => file);
}

/** Undefined for what cannot be read, is no text or too long, or lies elsewhere. */
function readText(workspace: string, path: string): string | undefined {
  const text = anyText(workspace, path);
  return text !== undefined && liesIn(workspace, path) ? text : undefined;
}

/** Also of what lies elsewhere: `liesIn` has to let it through before it is used. */
function anyText(workspace: string, path: string): string | undefined {
  const bytes = readBytes(join(workspace, path), MAX_FILE_BYTES + 1);
  return bytes && bytes.length <= MAX_FILE_BYTES ? textIn(bytes) : undefined;
}

/** Asked after it was read: a folder above it may have become a link by then. */
const liesIn = (workspace: string, path: string): boolean =>
  isWithin(realPath(workspace), realPath(join(workspace, path)));

const textToEmbed = (chunk: Chunk): string =>
  scrubText(buildChunkEmbedText(chunk).slice(0, SCRUBBED_MAX)).slice(0, EMBED_TEXT_MAX);

const hitOf = ([chunk, score]: readonly [Chunk, number]): RagHit => {
  const { startLine, endLine, contentHash: _, content, ...named } = chunk;
  return {
    ...named,
    start_line: startLine,
    end_line: endLine,
    score: Math.round(score * 1e4) / 1e4,
    content: content.slice(0, 8_000),
    preview: content.split('\n', 6).join('\n').slice(0, 400),
  };
};
