/** The search index as the composer shows it: asked after every now and then, and rebuilt by a click. */
import { effect, signal, untracked } from '@preact/signals';
import { showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { indexChip, NO_FOLDER_TIP, type RagIndexStatus, rebuildOutcome } from '../index-chip.ts';

export interface SearchIndex {
  readonly ragGetStatus: () => Promise<RagIndexStatus>;
  /** Answers when the rebuild has ended. */
  readonly ragRebuild: () => Promise<RagIndexStatus>;
}

/** Set by the feature that keeps the index; nothing shows until then. */
export const searchIndex = signal<SearchIndex | undefined>(undefined);

const POLL_MS = 15_000;
const status = signal<RagIndexStatus | undefined>(undefined);
let isAsking = false;

/** One request at a time: undefined when another one is under way. */
async function refreshAiRagStatus({ rebuild = false } = {}): Promise<RagIndexStatus | undefined> {
  const index = searchIndex.peek();
  if (!index || isAsking) return undefined;
  isAsking = true;
  if (rebuild) status.value = { ok: true, building: true };
  try {
    return (status.value = await (rebuild ? index.ragRebuild() : index.ragGetStatus()));
  } catch (error) {
    const lastError = (error instanceof Error && error.message) || 'RAG status failed';
    return (status.value = { ok: false, lastError });
  } finally {
    isAsking = false;
  }
}

/** Rebuilds the index of the open folder; `reason` goes to the status line. */
export async function startAiRagIndexForCurrentWorkspace(reason = ''): Promise<void> {
  if (!folder.peek() || !searchIndex.peek()) return;
  if (reason) showStatus(reason);
  const answer = await refreshAiRagStatus({ rebuild: true });
  if (answer?.building) setTimeout(refreshAiRagStatus, 1200);
}

export function followSearchIndex(): void {
  effect(() => {
    void folder.value;
    if (searchIndex.value) void untracked(refreshAiRagStatus);
  });
  setInterval(() => {
    if (!document.hidden) void refreshAiRagStatus();
  }, POLL_MS);
}

async function rebuildByHand(): Promise<void> {
  if (!folder.peek()) return showStatus(NO_FOLDER_TIP);
  showStatus('Refreshing semantic codebase index…');
  showStatus(rebuildOutcome(await refreshAiRagStatus({ rebuild: true })));
}

export function IndexChip() {
  if (!searchIndex.value) return null;
  const { text, look, tip } = indexChip(status.value, folder.value);
  return (
    <button
      type="button"
      class="composer-choice index-chip"
      data-look={look}
      data-tip={tip}
      onClick={rebuildByHand}
    >
      <span>{text}</span>
    </button>
  );
}
