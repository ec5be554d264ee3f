/** What the composer's footer says about the search index of the open folder. */

export interface RagIndexStatus {
  /** The folder that is indexed; empty before any is. */
  readonly workspace: string;
  readonly building: boolean;
  /** Milliseconds since the epoch; 0 for none. */
  readonly builtAt: number;
  /** Files that the index was made from. */
  readonly pathsCount: number;
  readonly chunkCount: number;
  /** Chunks that are symbols rather than files or sections of files. */
  readonly symbolCount: number;
  /** Why the last build failed; empty when it did not. */
  readonly lastError: string;
  /** Nothing goes to the platform before somebody has signed in. */
  readonly needsSignIn: boolean;
  /** All sorts of the person's files lie here: they go nowhere before a click on the chip. */
  readonly needsClick?: boolean;
}

export interface IndexChip {
  readonly text: string;
  readonly look: 'idle' | 'off' | 'building' | 'ready' | 'error';
  readonly tip: string;
}

export const NO_FOLDER_TIP = 'Open a workspace to build the semantic codebase index.';
const SIGN_IN_TIP = 'Sign in to build the semantic codebase index.';

/** The chip for a status; undefined while the host has not told any. */
export function indexChip(status: Partial<RagIndexStatus> | undefined, folder: string): IndexChip {
  const chip = (text: string, look: IndexChip['look'], tip: string) => ({ text, look, tip });
  if (!folder) return chip('RAG waiting', 'idle', NO_FOLDER_TIP);
  if (status?.workspace && status.workspace !== folder) {
    return chip('RAG indexing', 'building', 'Preparing semantic index for the current workspace.');
  }
  if (status?.needsSignIn) return chip('RAG waiting', 'idle', SIGN_IN_TIP);
  if (status?.needsClick) {
    const tip =
      'Your own files lie here, so none is sent to an index by itself.\nClick to build it all the same.';
    return chip('RAG off', 'off', tip);
  }
  if (status?.lastError) {
    const tip = `${status.lastError}\nClick to rebuild the semantic codebase index.`;
    return chip('RAG error', 'error', tip);
  }
  if (status?.building) {
    return chip('RAG indexing', 'building', 'Building semantic codebase index with Gemini embeddings.');
  }
  if (status?.builtAt) {
    const { chunkCount = 0, symbolCount = 0 } = status;
    const counts = `${chunkCount} chunks, ${symbolCount} symbols.`;
    return chip(
      `RAG ready ${chunkCount}`,
      'ready',
      `Semantic codebase index ready: ${counts}\nClick to rebuild.`,
    );
  }
  const tip = 'The semantic codebase index begins with your first prompt here.\nClick to build it now.';
  return chip('RAG waiting', 'idle', tip);
}

/** What the status line says after a rebuild by hand. */
export function rebuildOutcome(answer: Partial<RagIndexStatus> & { ok: boolean; message?: string }): string {
  if (!answer.ok) return answer.message || 'Semantic codebase index refresh failed';
  if (answer.needsSignIn) return SIGN_IN_TIP;
  return answer.chunkCount
    ? `Semantic codebase index ready (${answer.chunkCount} chunks)`
    : 'Semantic codebase index refresh started';
}
