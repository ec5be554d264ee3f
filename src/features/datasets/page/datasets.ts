/** The imported datasets, kept fresh while a page shows them. */
import { type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { newest } from '../../../bridge/page/newest.ts';
import { showStatus } from '../../status/page/status.ts';
import type { BridgeInfo, EnterpriseDatasetManifest } from '../channels.ts';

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

/** None where they cannot be read. */
export async function firstRows(
  { id: datasetId }: EnterpriseDatasetManifest,
  limit: number,
): Promise<readonly unknown[]> {
  const answer = await desktopIDE.enterpriseBridgePreviewDataset({ datasetId, limit }).catch(() => undefined);
  return answer?.ok ? answer.previewRows : [];
}
