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
export async function lookInto(manifest: EnterpriseDatasetManifest, limit: number): Promise<DatasetPreview> {
  const asked = { datasetId: manifest.id, limit };
  const answer = await desktopIDE.enterpriseBridgePreviewDataset(asked).catch(() => undefined);
  return answer?.ok ? answer : { manifest, previewRows: [], summary: null };
}
