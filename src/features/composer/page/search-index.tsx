/** The state of the search index, as the host tells it; a click brings the index up to date. */
import { signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { unsavedUnder } from '../../editor/page/documents.ts';
import { showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { keptHere } from '../../workspace/page/kept-here.ts';
import { refreshTree } from '../../workspace/page/tree.ts';
import { indexChip, NO_FOLDER_TIP, type RagIndexStatus, rebuildOutcome } from '../index-chip.ts';

/**
 * Undefined until the host has first told the state; the chip is drawn from that, too.
 */
const status = signal<Partial<RagIndexStatus> | undefined>(undefined);

export function followSearchIndex(): void {
  // Subscribes before asking, so that no change in between is missed.
  desktopIDE.onRagStatus((now) => {
    status.value = now;
  });
  void desktopIDE.ragGetStatus().then((now) => {
    // Fills in only when nothing has been pushed yet, as this answer may be older than a pushed
    // state.
    status.value ??= now;
  });
}

async function rebuildByHand(): Promise<void> {
  if (!folder.peek()) return showStatus(NO_FOLDER_TIP);
  showStatus('Refreshing semantic codebase index…');
  await refreshTree();
  // Reads the folder anew, since another may have been opened during the refresh. The rebuild is
  // told what is unsaved there, together with what keptHere gives.
  const unsaved = [...(await unsavedUnder(folder.peek())), ...keptHere()];
  showStatus(rebuildOutcome(await desktopIDE.ragRebuild({ unsaved })));
}

/**
 * Reads both signals, so it draws again when the index state or the folder changes.
 */
export function IndexChip() {
  const { text, look, tip } = indexChip(status.value, folder.value);
  return (
    <button
      type="button"
      class="composer-choice index-chip"
      data-look={look}
      data-tip={tip}
      onClick={rebuildByHand}
    >
      <span class="cut">{text}</span>
    </button>
  );
}
