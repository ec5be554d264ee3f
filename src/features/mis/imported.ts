/** Which imported datasets belong where. */
import type { EnterpriseDatasetManifest } from '../datasets/channels.ts';
import { nameKey } from '../datasets/names.ts';
import type { TabId } from './figures.ts';

type Datasets = readonly EnterpriseDatasetManifest[];

export const nameOf = ({ name, originalName }: EnterpriseDatasetManifest, otherwise = ''): string =>
  name || originalName || otherwise;

/** Of several imports with one name in a module the newest, which stands first. */
export function dedupeDatasets(datasets: Datasets): EnterpriseDatasetManifest[] {
  const byKey = new Map<string, EnterpriseDatasetManifest>();
  for (const dataset of datasets) {
    const key = nameKey(dataset);
    if (!byKey.has(key)) byKey.set(key, dataset);
  }
  return [...byKey.values()];
}

/** What belongs to no module is the leadership's business. */
export const datasetsOf = (tab: TabId, datasets: Datasets): EnterpriseDatasetManifest[] =>
  datasets.filter(({ module }) => module === tab || (tab === 'executive' && module === 'general'));

/** Another text as soon as another dataset would show. */
export const buildBridgeFingerprint = (datasets: Datasets): string =>
  dedupeDatasets(datasets)
    .map((dataset) => [dataset.id, dataset.importedAt, dataset.rowCount, nameOf(dataset)].join('|'))
    .sort()
    .join(';;');
