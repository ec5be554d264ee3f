/** Charts of what was imported: some beside each module, all of them on a page of their own. */
import './imported.css';
import { FileDown, RefreshCw } from 'lucide-preact';
import { useEffect, useMemo, useState } from 'preact/hooks';
import { counted } from '../../../text.ts';
import { showStatus } from '../../status/page/status.ts';
import { grouped, moduleLabel } from '../figures.ts';
import { nameOf } from '../imported.ts';
import {
  type ImportedDatasetPack,
  ofModule,
  packs,
  problem,
  refreshedAt,
  refreshImportedViews,
} from './dashboard.ts';
import { DatasetCharts } from './dataset-charts.tsx';
import { ExportButton, exportCard, exportReport } from './export.tsx';
import { Cards } from './module-view.tsx';

/**
 * Taken from DatasetCharts itself, so a card accepts just what the charts do. The strip leaves
 * most out; the analytics page passes it to limit what is drawn so far.
 */
type CardProps = Parameters<typeof DatasetCharts>[0];

/** The cards that come after it cost it nothing. */
const DatasetCard = ({ pack, most }: CardProps) =>
  useMemo(() => <Card pack={pack} most={most} />, [pack, most]);

/**
 * The limit in most goes to DatasetCharts alone. Both export buttons hand over the whole pack, so
 * an export asked for while the page is still filling does not depend on how many charts stand in
 * the card.
 */
function Card({ pack, most }: CardProps) {
  const title = nameOf(pack.dataset, 'Imported dataset');
  return (
    <article class="business-card mis-imported" aria-label={title}>
      <header>
        <h3 class="cut">{title}</h3>
        <span class="business-chip aside">Data Bridge</span>
        {(['png', 'pdf'] as const).map((format) => (
          <ExportButton
            key={format}
            class="mis-export aside"
            tip={`Export chart as ${format.toUpperCase()}`}
            run={() => exportCard(pack, format)}
          >
            {format.toUpperCase()}
          </ExportButton>
        ))}
      </header>
      <DatasetCharts pack={pack} most={most} />
    </article>
  );
}

/** The person's own data, above the sample figures of a module. */
export function ImportedStrip() {
  // A null packs counts as an empty list here, so the strip stays away while nothing has been
  // loaded. Datasets without rows get no card.
  const filled = packs.value?.filter(({ rows }) => rows.length) ?? [];
  if (!filled.length) return null;
  // What the module has beyond the cards shown, which includes datasets left out above for having
  // no rows. With 5 in the module and 3 cards, the text speaks of 2 more; at 0 the sentence is
  // dropped.
  const others = ofModule.value - filled.length;
  return (
    <section id="evMisImportedData" class="mis-strip" aria-labelledby="mis-your-data">
      <h2 id="mis-your-data">Your imported data</h2>
      <p>
        Charts below are built from files you imported in Data Bridge. Ask QAV Enterprise AI to explain trends
        or risks.
        {others > 0 && ` ${counted(others, 'more dataset')} of this module: see Imported Analytics.`}
      </p>
      <div class="mis-grid">
        {filled.map((pack) => (
          <DatasetCard key={pack.dataset.id} pack={pack} />
        ))}
      </div>
    </section>
  );
}

export function ImportedAnalytics() {
  const all = packs.value;
  // One chart between two frames.
  const [drawn, setDrawn] = useState(1);
  // Stands above the early returns because hooks must run in the same order at each render, also
  // while packs is still null.
  useEffect(() => {
    // Counting ends at 2n + 1, the first value at which the last card has its full 3. For two
    // datasets that is 5: the second card gets 5 - 2 = 3. If more datasets arrive later, the count
    // goes on from where it stopped.
    if (!all || drawn > 2 * all.length) return;
    const next = requestAnimationFrame(() => setDrawn(drawn + 1));
    // Drops the frame that is still pending when the list changes or the page goes away, so no two
    // counts run side by side.
    return () => cancelAnimationFrame(next);
  }, [all, drawn]);

  if (!all) return <p class="mis-waiting">Loading imported analytics…</p>;
  // Comes before the test for an empty list, so that a failure is not shown as having no imports.
  if (problem.value) return <Failed />;
  if (!all.length) {
    return (
      <section class="business-card mis-panel">
        <h2>Imported Analytics</h2>
        <p>
          No imported datasets yet. Open <b>Data Bridge</b> to import CSV, Excel, or JSON files from your
          ERP/MES exports.
        </p>
      </section>
    );
  }
  // An empty module name falls under general too, not just a missing one.
  const moduleOf = ({ dataset }: ImportedDatasetPack) => dataset.module || 'general';
  // Sorted by the module's key, not by the label that its heading shows.
  const modules = [...new Set(all.map(moduleOf))].sort();
  const packsOf = (module: string) => all.filter((pack) => moduleOf(pack) === module);
  // The packs in the order in which their cards stand on the page. The gradual drawing counts
  // along this list and the report gets it as well, so it has to follow the sections below. For
  // the card at index i the first chart comes when drawn reaches 2i + 1: at 3, the first card has
  // 3 and the second 1.
  const inOrder = modules.flatMap(packsOf);
  /** Most cards have two charts, and none has more than three. */
  const drawnOf = (pack: ImportedDatasetPack) => Math.min(3, drawn - 2 * inOrder.indexOf(pack));
  // A dataset without a summary adds 0 to the sum, and the text under the figure then says that it
  // covers only the readable files.
  const totalRows = all.reduce((sum, { summary }) => sum + (summary?.rowCount ?? 0), 0);
  const cards = [
    { label: 'Datasets', value: grouped(all.length), sub: 'Imported files' },
    {
      label: 'Total rows',
      value: grouped(totalRows),
      sub: all.every(({ summary }) => summary) ? 'Across all files' : 'Of the files that can be read',
    },
    { label: 'MIS modules', value: grouped(modules.length), sub: 'With imported data' },
    { label: 'Chart types', value: '5', sub: 'Line · Grouped · Stacked · Pie · Bar' },
  ];
  return (
    <>
      <header class="mis-analytics-head">
        <div>
          <h2>Imported Analytics</h2>
          <p>
            Visual analytics across all Data Bridge imports — auto-refreshes when you import or delete
            datasets.
          </p>
          {refreshedAt.value && <p id="evMisBridgeRefreshNote">Last refreshed {refreshedAt.value}</p>}
        </div>
        <button
          id="evMisRefreshImportsBtn"
          type="button"
          data-tip="Reload charts from Data Bridge"
          onClick={reload}
        >
          <RefreshCw size={14} />
          Refresh
        </button>
        <ExportButton
          id="evMisExportReportPdfBtn"
          tip="Export all charts into one PDF report"
          run={() => exportReport(inOrder)}
        >
          <FileDown size={14} />
          Export full report (PDF)
        </ExportButton>
      </header>
      <Cards all={cards} isCompact />
      {modules.map((module) => {
        // Cannot be empty, since the modules were collected from these same packs. A section may
        // still show its heading before any of its cards, while drawnOf gives 0 or less.
        const own = packsOf(module);
        return (
          <section key={module} class="mis-module" aria-labelledby={`evMisAnalyticsMod-${module}`}>
            <header>
              <h2 id={`evMisAnalyticsMod-${module}`}>{moduleLabel(module)}</h2>
              <span class="business-chip aside">{counted(own.length, 'dataset')}</span>
            </header>
            <div class="mis-grid">
              {own.map(
                (pack) =>
                  drawnOf(pack) > 0 && <DatasetCard key={pack.dataset.id} pack={pack} most={drawnOf(pack)} />,
              )}
            </div>
          </section>
        );
      })}
    </>
  );
}

async function reload(): Promise<void> {
  await refreshImportedViews();
  // Looked at only after the refresh has settled, so success is not announced while a problem
  // stands. Here peek is enough, as nothing is rendered from it.
  if (!problem.peek()) showStatus('Reloaded imported charts from Data Bridge.');
}

/**
 * Its button bears the same id as Refresh in the page's head. The two do not meet, because
 * ImportedAnalytics returns this in place of the whole page.
 */
const Failed = () => (
  <section class="business-card mis-panel">
    <h2>Could not load imported analytics</h2>
    <p>{problem.value}</p>
    <button id="evMisRefreshImportsBtn" type="button" onClick={reload}>
      Try again
    </button>
  </section>
);
