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
import { type FileState, type Index, readIndex, writeIndex } from './index-file.ts';
import { buildComposerCodebaseBundleString, buildProjectIndexMapText } from './project-text.ts';
import { joined, nearest, type Vectors } from './vectors.ts';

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
  readonly old: Vectors | undefined;
  /** For each chunk its place among the old vectors, or the text for which it needs a new one. */
  readonly sources: readonly (number | string)[];
  readonly beyond: readonly string[];
}

let index: Index | undefined;
/** Files of its folder that have no place in it, the most useful first. */
let beyond: readonly string[] = [];
let draft: Draft | undefined;
/** By text: what a build that failed on the way has got is not asked for again. */
const begun = new Map<string, Float32Array>();
/** Texts for which vectors are asked together, a query among them. */
const BATCH = 16;
/** Vectors that would have to be asked for again if the thread ended now. */
let unsaved = 0;
/** The index file is long: for a few new vectors it is not written again. */
const MOST_UNSAVED = 50;

function open({ workspace, file }: Home): Index | undefined {
  if (index?.workspace !== workspace) {
    index = readIndex(file, workspace);
    beyond = [];
    unsaved = 0;
  }
  return index;
}

export const jobs = {
  /** What there is of the folder's index, with zeros where there is none. */
  count: (home: Home): Counts => countsOf(open(home)),

  /** Reads what has changed since the last time; gives back the first texts for which vectors are needed. */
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

    const places = new Map(before?.chunks.map(({ id }, at) => [id, at]));
    draft = {
      workspace: home.workspace,
      pathsCount: taken,
      fileMeta,
      chunks,
      old: before?.vectors,
      sources: chunks.map((chunk) => places.get(chunk.id) ?? textToEmbed(chunk)),
      beyond: files.slice(taken).map(({ path }) => path),
    };
    return nextTexts();
  },

  /** Takes the vectors of some texts; gives back the next ones. */
  learn(texts: readonly string[], vectors: readonly Float32Array[]): readonly string[] {
    for (const [at, text] of texts.entries()) begun.set(text, vectors[at]!);
    return nextTexts();
  },

  /** Puts the new index in force. Undefined when the earlier vectors do not fit the new ones: all are needed anew. */
  finish({ file }: Home): Counts | undefined {
    const { old, sources, beyond: others, ...rest } = draft!;
    const fresh = new Map(begun);
    begun.clear();
    const texts = sources.filter((source) => typeof source === 'string');
    const size = fresh.get(texts[0] ?? '')?.length || old?.size || 0;
    if (old?.size !== size && texts.length < sources.length) {
      forget(file);
      return undefined;
    }
    const numbers = new Float32Array(sources.length * size);
    for (const [at, source] of sources.entries()) {
      const vector =
        typeof source === 'string'
          ? fresh.get(source)!
          : old!.numbers.subarray(source * size, (source + 1) * size);
      numbers.set(vector, at * size);
    }
    draft = undefined;
    index = { ...rest, builtAt: Date.now(), vectors: { size, numbers } };
    beyond = others;
    unsaved += texts.length;
    if (!old || unsaved > MOST_UNSAVED) {
      writeIndex(file, index);
      unsaved = 0;
    }
    return countsOf(index);
  },

  /**
   * Chunks beyond the index that may answer a query, with the texts for which vectors are needed. Where it `isNew`, all
   * of the folder's `paths` are beyond it, and it begins with those that are `begun`.
   */
  lookBeyond(
    home: Home,
    query: string,
    paths: readonly string[],
    isNew: boolean,
  ): { chunks: readonly Chunk[]; texts: readonly string[]; begun: readonly string[] } {
    open(home);
    const read = (path: string) => anyText(home.workspace, path) ?? '';
    const isHere = (path: string) => liesIn(home.workspace, path);
    const free = new Set(beyond.length ? placesIn(home.workspace, paths) : []);
    const others = isNew
      ? mostUseful(home.workspace, paths).map(({ path }) => path)
      : beyond.filter((path) => free.has(path));
    const chunks = others.length
      ? likelyChunks(query, others, { most: BATCH - 1, isWhole: isNew, read, isHere })
      : [];
    const begun = isNew ? others.slice(0, MAX_INDEX_FILES) : [];
    return { chunks, texts: chunks.map(textToEmbed), begun };
  },

  /**
   * The chunks nearest to a query, also among `others`. The first vector is the query's, then come theirs. There are
   * none when these are of another kind than those of the index. That may still hold what must no longer leave: of it
   * only the files at `paths` count, and none that has changed since it was read, or that lay there in another project.
   */
  search(
    home: Home,
    [query, ...near]: readonly Float32Array[],
    { others, paths, most }: { others: readonly Chunk[]; paths: readonly string[]; most: number },
  ): RagSearchResult {
    const size = query!.length;
    const {
      chunks,
      vectors,
      fileMeta = {},
    } = open(home) ?? { chunks: [], vectors: { size, numbers: new Float32Array() } };
    if (vectors.size !== size) {
      forget(home.file);
      return { hits: [], symbolMap: '' };
    }
    const places = placesIn(home.workspace, paths);
    const asRead = new Set(
      places.filter((path) => isSame(fileMeta[path], targetAt(join(home.workspace, path)))),
    );
    const hitsIn = (of: readonly Chunk[], vectors: Vectors, free: ReadonlySet<string>) =>
      nearest(vectors, query!, most, (at) => free.has(of[at]!.path)).map(({ at, score }) =>
        hitOf(of[at]!, score),
      );
    const hits = [...hitsIn(chunks, vectors, asRead), ...hitsIn(others, joined(near), new Set(places))];
    return {
      hits: hits.sort((a, b) => b.score - a.score).slice(0, most),
      symbolMap: buildSymbolMapText(chunks.filter(({ path }) => asRead.has(path))),
    };
  },

  listProject(workspace: string, paths: readonly string[], omitted: readonly string[]): string {
    return buildProjectIndexMapText(basename(workspace), placesIn(workspace, paths), omitted);
  },

  bundleProject: (workspace: string, paths: readonly string[], most: number): CodebaseBundle =>
    buildComposerCodebaseBundleString(placesIn(workspace, paths), most, (path) => readText(workspace, path)),
};

const isSame = (was: FileState | undefined, now: FileState | undefined): boolean =>
  was !== undefined && was.mtimeMs === now?.mtimeMs && was.size === now.size;

function nextTexts(): readonly string[] {
  const isMissing = (source: number | string) => typeof source === 'string' && !begun.has(source);
  const next: string[] = [];
  for (const source of draft?.sources ?? []) {
    if (isMissing(source)) next.push(source as string);
    if (next.length === BATCH) break;
  }
  return next;
}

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
