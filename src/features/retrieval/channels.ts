/** What the page may ask of the open folder as a whole: its search index, and its files as one text. */
import { push, request, send } from '../../bridge/channel.ts';
import type { RagIndexStatus } from '../composer/index-chip.ts';

export interface RagHit {
  readonly id: string;
  /** As seen from the open folder, with forward slashes. */
  readonly path: string;
  readonly kind: string;
  readonly name: string;
  readonly language: string;
  /** From 1, the last one included. */
  readonly start_line: number;
  readonly end_line: number;
  /** How near it is to the query: 1 at most. */
  readonly score: number;
  readonly content: string;
  readonly preview: string;
}

export interface RagSearchResult {
  /** The nearest first. */
  readonly hits: readonly RagHit[];
  /** Names and places of what the index holds; empty without one. */
  readonly symbolMap: string;
  /** The files of an index that begins with this query: their texts are sent from now on. */
  readonly begun?: readonly string[];
}

/** How the index stands that was searched. */
type Searched = Pick<RagIndexStatus, 'building' | 'builtAt' | 'chunkCount'>;

export interface CodebaseBundle {
  readonly text: string;
  /** Those that fit. */
  readonly files: readonly string[];
  /** Not all files fit. */
  readonly truncated: boolean;
}

export const retrievalChannels = {
  ragGetStatus: request<void, RagIndexStatus>('ide:rag-get-status'),
  /** Answers when the index is up to date. */
  /** `unsaved` are files whose text is newer than on disk. */
  ragRebuild: request<{ unsaved?: readonly string[] }, RagIndexStatus>('ide:rag-rebuild', 'or empty'),
  /** Nothing more is sent for the index before the next prompt. */
  ragStop: send('ide:rag-stop'),
  onRagStatus: push<RagIndexStatus>('ide:rag-status', 'as is'),
  ragSearch: request<
    { query: string; topK?: number; top_k?: number; unsaved?: readonly string[] },
    RagSearchResult & Searched
  >('ide:rag-search', 'or empty'),
  /** Of the open folder; an empty text without one. */
  getProjectIndex: request<
    void,
    // It is written when it is asked for, so it never waits to be.
    { text: string; pathsCount: number; builtAt: number; building: false }
  >('ide:get-project-index'),
  /** Their texts, as far as they fit. Secrets in them are still to be taken out. `shown` are those that go along though they are no code. */
  buildComposerBundle: request<{ shown?: readonly string[]; ruledOut?: readonly string[] }, CodebaseBundle>(
    'ide:build-composer-bundle',
    'or empty',
  ),
};
