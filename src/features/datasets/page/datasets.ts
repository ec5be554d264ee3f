/** The imported datasets, kept fresh while a page shows them. */
import { type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { newest } from '../../../bridge/page/newest.ts';
import { showStatus } from '../../status/page/status.ts';
import type { BridgeInfo, DatasetPreview, EnterpriseDatasetManifest } from '../channels.ts';

const known = signal<BridgeInfo | undefined>();
/** Undefined until the host has answered once. */
export const bridgeInfo: ReadonlySignal<BridgeInfo | undefined> = known;

const ask = newest((signal) => desktopIDE.enterpriseBridgeGetInfo(undefined, signal));

export async function refreshDatasets(): Promise<void> {
  const answer = await ask();
  if (answer?.ok) known.value = answer;
  else if (answer) showStatus(answer.message || 'Could not load datasets.');
}

/** Until what it gives back is called. */
export function followDatasets(): () => void {
  void refreshDatasets();
  return desktopIDE.onEnterpriseBridgeChanged(() => void refreshDatasets());
}

/** What all rows of a dataset say, and the first of them; nothing where they cannot be read. */
export async function lookInto(
  { id: datasetId }: EnterpriseDatasetManifest,
  limit: number,
): Promise<Pick<DatasetPreview, 'previewRows' | 'summary'>> {
  const answer = await desktopIDE.enterpriseBridgePreviewDataset({ datasetId, limit }).catch(() => undefined);
  return answer?.ok ? answer : { previewRows: [], summary: null };
}
