/** What the composer's footer says about the search index of the open folder. */

/** As the host answers. */
export interface RagIndexStatus {
  readonly ok: boolean;
  /** The folder that is indexed; empty before any is. */
  readonly workspace?: string;
  readonly building?: boolean;
  readonly chunkCount?: number;
  /** Chunks that are symbols rather than files or sections of files. */
  readonly symbolCount?: number;
  /** Why the last build failed; empty when it did not. */
  readonly lastError?: string;
  /** Why there is no status. */
  readonly message?: string;
}

export interface IndexChip {
  readonly text: string;
  readonly look: 'idle' | 'building' | 'ready' | 'error';
  readonly tip: string;
}

export const NO_FOLDER_TIP = 'Open a workspace to build the semantic codebase index.';

/** The chip for a status; undefined while the host has not answered. */
export function indexChip(status: RagIndexStatus | undefined, folder: string): IndexChip {
  const chip = (text: string, look: IndexChip['look'], tip: string) => ({ text, look, tip });
  if (!folder) return chip('RAG waiting', 'idle', NO_FOLDER_TIP);
  if (status?.workspace && status.workspace !== folder) {
    return chip('RAG indexing', 'building', 'Preparing semantic index for the current workspace.');
  }
  const failure = (status?.lastError || status?.message || '').trim();
  if (failure) return chip('RAG error', 'error', `${failure}\nClick to rebuild the semantic codebase index.`);
  if (status?.building) {
    return chip('RAG indexing', 'building', 'Building semantic codebase index with Gemini embeddings.');
  }
  const { chunkCount = 0, symbolCount = 0 } = status ?? {};
  if (chunkCount > 0) {
    const counts = `${chunkCount} chunks, ${symbolCount} symbols.`;
    return chip(
      `RAG ready ${chunkCount}`,
      'ready',
      `Semantic codebase index ready: ${counts}\nClick to rebuild.`,
    );
  }
  return chip('RAG indexing', 'idle', 'Semantic index is starting. Click to rebuild if it stays here.');
}

/** What the status line says after a rebuild; undefined stands for one that another request kept from starting. */
export function rebuildOutcome(status: RagIndexStatus | undefined): string {
  if (status && !status.ok) {
    return status.lastError || status.message || 'Semantic codebase index refresh failed';
  }
  return status?.chunkCount
    ? `Semantic codebase index ready (${status.chunkCount} chunks)`
    : 'Semantic codebase index refresh started';
}
