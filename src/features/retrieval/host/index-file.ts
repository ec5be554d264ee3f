/** The search index of a folder as it is kept between starts. */
import { readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { atomicWriteUtf8FileSync } from '../../userdata/host/atomic-write.ts';
import type { Chunk } from './chunks.ts';

/** Goes up when what stands in index files may no longer be used. */
const INDEX_VERSION = 4;

export interface FileState {
  readonly mtimeMs: number;
  readonly size: number;
}

export interface Index {
  readonly workspace: string;
  /** Milliseconds since the epoch. */
  readonly builtAt: number;
  readonly pathsCount: number;
  /** By path: the files as they were when they were read. */
  readonly fileMeta: Readonly<Record<string, FileState>>;
  readonly chunks: readonly Chunk[];
}

/** By the id of their chunk. */
export type Vectors = Map<string, Float32Array>;

type Stored = Omit<Index, 'chunks'> & {
  readonly version: number;
  readonly chunks: readonly (Chunk & { readonly embedding: readonly number[] })[];
};

/** Undefined when there is none for this folder that can be used. */
export function readIndex(
  file: string,
  workspace: string,
): { readonly index: Index; readonly vectors: Vectors } | undefined {
  try {
    const { version, chunks, ...index } = JSON.parse(readFileSync(file, 'utf8')) as Stored;
    if (version !== INDEX_VERSION || index.workspace !== workspace) return undefined;
    return {
      index: { ...index, chunks: chunks.map(({ embedding: _, ...chunk }) => chunk) },
      vectors: new Map(chunks.map(({ id, embedding }) => [id, Float32Array.from(embedding)])),
    };
  } catch {
    return undefined;
  }
}

/** Seven digits are all that a number of a vector has. */
const rounded = (value: number): number => Math.round(value * 1e7) / 1e7;

/** It holds texts of the project: nobody else may read it. */
export function writeIndex(file: string, index: Index, vectors: Vectors): void {
  const stored: Stored = {
    version: INDEX_VERSION,
    ...index,
    chunks: index.chunks.map((chunk) => ({
      ...chunk,
      embedding: Array.from(vectors.get(chunk.id)!, rounded),
    })),
  };
  atomicWriteUtf8FileSync(file, JSON.stringify(stored), 0o600);
  dropOldest(dirname(file));
}

/** Each takes some ten megabytes, and can be made again. */
const MOST_INDEXES = 20;

function dropOldest(folder: string): void {
  const files = readdirSync(folder).map((name) => join(folder, name));
  const timeOf = new Map(files.map((file) => [file, statSync(file).mtimeMs]));
  files.sort((a, b) => timeOf.get(b)! - timeOf.get(a)!);
  for (const file of files.slice(MOST_INDEXES)) rmSync(file, { force: true });
}
