/** What the page may ask of the open folder as a whole: its search index, and its files as one text. */
import { push, request } from '../../bridge/channel.ts';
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
}

export interface CodebaseBundle {
  readonly text: string;
  readonly filesIncluded: number;
  /** Not all files fit. */
  readonly truncated: boolean;
}

export const retrievalChannels = {
  ragGetStatus: request<void, RagIndexStatus>('ide:rag-get-status'),
  /** Answers when the index is up to date. */
  ragRebuild: request<void, RagIndexStatus>('ide:rag-rebuild'),
  onRagStatus: push<RagIndexStatus>('ide:rag-status', 'as is'),
  ragSearch: request<{ query: string; topK?: number }, RagSearchResult>('ide:rag-search', 'or empty'),
  /** The names of the open folder's files; an empty text without a folder. */
  getProjectIndex: request<void, { text: string }>('ide:get-project-index'),
  /** Their texts, as far as they fit. Secrets in them are still to be taken out. */
  buildComposerBundle: request<void, CodebaseBundle>('ide:build-composer-bundle'),
};
