/** What the dashboard shows: a module of a plant, and beside it the charts of what was imported. */
import { computed, effect, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { newest } from '../../../bridge/page/newest.ts';
import { storedSwitch } from '../../../ui/storage.ts';
import type { EnterpriseDatasetManifest } from '../../datasets/channels.ts';
import { lookInto } from '../../datasets/page/datasets.ts';
import type { Summary } from '../../datasets/summary.ts';
import { buildPlantView } from '../../solutions/company.ts';
import { showStatus } from '../../status/page/status.ts';
import type { TabId } from '../figures.ts';
import { buildBridgeFingerprint, datasetsOf, dedupeDatasets } from '../imported.ts';

export const activeModule = signal<TabId>('executive');
/** Empty for all of them. */
export const activePlant = signal('');
export const view = computed(() => buildPlantView(activePlant.value));

export type Row = Readonly<Record<string, unknown>>;

/** A dataset with its first rows, and what all of them say. */
export interface ImportedDatasetPack {
  readonly dataset: EnterpriseDatasetManifest;
  readonly rows: readonly Row[];
  readonly summary: Summary | null;
}

export const packs = signal<readonly ImportedDatasetPack[] | undefined>(undefined);
/** Why the imported data could not be read. */
export const problem = signal('');
export const refreshedAt = signal('');

const MOST_ON_TAB = 6;
/** Where there is nothing to draw, some rows show. */
const MOST_ROWS = 8;
/** How many datasets the module on show has; some of them may show on the page of all alone. */
export const ofModule = signal(0);
/** Which datasets there were as the charts were read; undefined before that. */
let fingerprint: string | undefined;

async function readPacks(tab: TabId): Promise<ImportedDatasetPack[]> {
  const info = await desktopIDE.enterpriseBridgeGetInfo();
  if (!info.ok) throw new Error(info.message);
  fingerprint = buildBridgeFingerprint(info.datasets);
  const isAll = tab === 'imported_analytics';
  const datasets = dedupeDatasets(isAll ? info.datasets : datasetsOf(tab, info.datasets));
  ofModule.value = datasets.length;
  return Promise.all(
    datasets.slice(0, isAll ? datasets.length : MOST_ON_TAB).map(async (known) => {
      const { manifest: dataset, previewRows, summary } = await lookInto(known, MOST_ROWS);
      // A list may hold anything, and only what has columns is a row.
      const rows = previewRows.filter((row): row is Row => typeof row === 'object' && row !== null);
      const pack: ImportedDatasetPack = { dataset, rows, summary };
      // What has not changed need not be drawn again.
      const old = packs.peek()?.find((one) => one.dataset.id === dataset.id);
      return old && JSON.stringify(old) === JSON.stringify(pack) ? old : pack;
    }),
  );
}

const read = newest((_, tab: TabId) => readPacks(tab));

async function load(tab = activeModule.peek()): Promise<void> {
  try {
    const found = await read(tab);
    if (!found) return;
    problem.value = '';
    packs.value = found;
  } catch (error) {
    problem.value = (error as Error).message || 'Load failed.';
    packs.value = [];
  }
}

export async function refreshImportedViews(notice = ''): Promise<void> {
  refreshedAt.value = new Date().toLocaleString();
  await load();
  if (notice) showStatus(notice);
}

// ---- following the imports

const AUTO_REFRESH_MS = 30_000;
export const autoRefresh = storedSwitch('qav_ev_mis_auto_refresh_v1', true);
export const refreshState = signal('');

const CHANGED = 'Charts refreshed — Data Bridge datasets updated.';

async function check(): Promise<void> {
  const time = () => new Date().toLocaleTimeString();
  try {
    const info = await desktopIDE.enterpriseBridgeGetInfo();
    if (!info.ok || !autoRefresh.peek()) return;
    const isNew = fingerprint !== undefined && buildBridgeFingerprint(info.datasets) !== fingerprint;
    if (isNew) await refreshImportedViews(CHANGED);
    refreshState.value = isNew
      ? `Updated ${time()} — new Data Bridge data detected.`
      : `Last checked ${time()} — no changes.`;
  } catch {
    if (autoRefresh.peek()) refreshState.value = 'Auto-refresh check failed — will retry.';
  }
}

/** While the page is open; what it gives back closes it. */
export function openDashboard(): () => void {
  activeModule.value = 'executive';
  activePlant.value = '';
  fingerprint = undefined;
  const ends = [
    effect(() => {
      const tab = activeModule.value;
      packs.value = undefined;
      void load(tab);
    }),
    effect(() => {
      refreshState.value = autoRefresh.value ? 'Watching for new imports…' : 'Auto-refresh paused.';
      if (!autoRefresh.value) return;
      void check();
      const timer = setInterval(check, AUTO_REFRESH_MS);
      return () => clearInterval(timer);
    }),
    desktopIDE.onEnterpriseBridgeChanged(() => void refreshImportedViews(CHANGED)),
  ];
  return () => {
    for (const end of ends) end();
  };
}
