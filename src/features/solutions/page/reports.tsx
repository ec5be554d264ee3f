/** The entry of the MIS reports: what they cover, and the two ways in. */
import './reports.css';
import { ChartColumn, Database, FileText } from 'lucide-preact';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { showStatus } from '../../status/page/status.ts';
import type { MisModule } from '../mis-modules.ts';
import { hasBusinessPage, openBusinessPage } from './pages.ts';

/**
 * The first three places are fixed and what follows them is open, so a card may list as few or as
 * many figures as it needs. The first place takes a MisModule, so the type checker refuses an id
 * that is not one of the modules.
 */
type Covered = readonly [module: MisModule, heading: string, description: string, ...figures: string[]];

/**
 * The cards appear in this order. A module id serves as the key of its card and as
 * data-mis-module, so it must not occur twice here. A figure is the key of its chip, so it may not
 * repeat within one card, though another card may use the same words. The finance entry, for
 * instance, gives the heading "Finance Snapshot" and leaves four figures, from "Revenue" to
 * "Budget var.", which become four chips. The type does not ask for completeness: a module added
 * to MisModule and left out here raises no error.
 */
const COVERED: readonly Covered[] = [
  [
    'executive',
    'Executive Summary',
    'Company-wide KPIs, revenue vs plan, production output, and risk alerts for leadership.',
    'Revenue MTD',
    'Production OEE',
    'On-time dispatch',
    'Margin %',
  ],
  [
    'manufacturing',
    'Manufacturing',
    'Line output, downtime, scrap/rework, shift performance, and battery pack yield.',
    'Daily output',
    'Downtime hrs',
    'Rejection %',
    'Shift yield',
  ],
  [
    'inventory',
    'Inventory & Warehousing',
    'Stock levels, ageing buckets, reorder alerts, bin utilization, and cycle count variance.',
    'Stock value',
    'Ageing 90d+',
    'Reorder alerts',
    'Bin fill %',
  ],
  [
    'logistics',
    'Logistics & Shipping',
    'Dispatch tracker, carrier SLA, delivery delays, freight cost, and damage rate.',
    'Pending shipments',
    'SLA breach',
    'Avg transit',
    'Freight cost',
  ],
  [
    'supply_chain',
    'Supply Chain',
    'Vendor OTIF, PO ageing, lead time trends, material shortage, and demand vs supply.',
    'Vendor OTIF',
    'PO backlog',
    'Lead time',
    'Shortage risk',
  ],
  [
    'finance',
    'Finance Snapshot',
    'Revenue, COGS, margin by product line, AR/AP ageing, and budget variance.',
    'Revenue',
    'COGS',
    'Gross margin',
    'Budget var.',
  ],
];

/**
 * Because of "as const" each entry is a pair of known length, so taking it apart below gives two
 * strings. The title is also the key of its list item and has to stay unique.
 */
const AI_CAPABILITIES = [
  ['Natural language MIS query', 'Ask business questions in plain English across every MIS module.'],
  ['Executive AI summary', 'Auto-generate board-ready summaries from charts and operational data.'],
  ['Anomaly detection', 'Spot unusual production drops, shipment delays, or inventory spikes.'],
  ['Predictive alerts', 'Forecast stockouts, vendor delays, and maintenance risk windows.'],
  ['Data quality assistant', 'Detect duplicates, missing values, and inconsistent SKU or plant codes.'],
  ['Scenario analysis', 'Model what-if changes to lead time, demand, or production capacity.'],
] as const;

/**
 * Most of this is fixed text; what varies is the two cards under "Get started". hasBusinessPage
 * reads a signal while this renders, so a page that is added later brings its card with it. The
 * demo has the main button when it is there. With both pages, "Open Data Bridge" is a plain
 * button; with the data bridge alone, it becomes the primary one. With neither, the heading and
 * its sentence stand without cards. Both buttons go through openBusinessPage, which replaces this
 * page with the chosen one.
 */
export function MisReports() {
  return (
    <div id="misReportsPage" class="reports">
      <header>
        <p class="business-eyebrow">MIS Reports AI Pack</p>
        <h1>AI-Powered Management Information System</h1>
        <p class="business-lead">
          Industry-standard MIS architectures with enterprise AI for executive, manufacturing, inventory,
          logistics, supply chain, and finance — starting with EV / battery manufacturing sample data.
        </p>
      </header>

      <section class="reports-start" aria-labelledby="reports-start">
        <h2 id="reports-start">Get started</h2>
        <p>
          Try the live demo with sample data, or import your own datasets from ERP, MES, Excel, or SQL
          exports.
        </p>
        <div>
          {hasBusinessPage('ev-mis') && (
            <article class="business-card">
              <ChartColumn size={18} />
              <small>Demo template</small>
              <h3>EV Manufacturing & Energy Ops</h3>
              <p>Pre-loaded MIS dashboard with Volt Energy plants, warehouses, and dispatch data.</p>
              <button
                id="misReportsLaunchDemoBtn"
                type="button"
                class="primary business-main"
                onClick={() => openBusinessPage('ev-mis')}
              >
                Launch EV MIS Demo
              </button>
            </article>
          )}
          {hasBusinessPage('data-bridge') && (
            <article class="business-card">
              <Database size={18} />
              <small>Your data</small>
              <h3>QAV Data Bridge</h3>
              <p>Import client datasets locally so MIS AI can answer from your real operational data.</p>
              <button
                id="misReportsOpenDataBridgeBtn"
                type="button"
                class={hasBusinessPage('ev-mis') ? 'business-main button' : 'primary business-main'}
                onClick={() => openBusinessPage('data-bridge')}
              >
                Open Data Bridge
              </button>
            </article>
          )}
        </div>
      </section>

      <section aria-labelledby="reports-modules">
        <h2 id="reports-modules">MIS modules</h2>
        <ul id="misReportsModuleGrid" class="reports-modules">
          {COVERED.map(([module, heading, description, ...figures]) => (
            <li key={module} class="business-card" data-mis-module={module}>
              <h3>{heading}</h3>
              <p>{description}</p>
              <ul>
                {figures.map((figure) => (
                  <li key={figure} class="business-chip aside">
                    {figure}
                  </li>
                ))}
              </ul>
            </li>
          ))}
        </ul>
      </section>

      <section aria-labelledby="reports-ai">
        <h2 id="reports-ai">Enterprise AI capabilities</h2>
        <p>Ask questions in plain English and get answers grounded in your MIS data.</p>
        <ul id="misReportsAiList" class="reports-ai">
          {AI_CAPABILITIES.map(([title, description]) => (
            <li key={title}>
              <strong>{title}</strong> {description}
            </li>
          ))}
        </ul>
      </section>

      <footer class="row">
        <button id="misReportsOpenSalesScriptBtn" type="button" onClick={openSalesScript}>
          <FileText size={16} />
          Sales demo script
        </button>
        <p>
          Role-based access, encrypted connectors, and company-specific report packs ship per enterprise
          customer.
        </p>
      </footer>
    </div>
  );
}

/** In a window of its own, which comes to the front when it is there already. */
async function openSalesScript(): Promise<void> {
  // The address comes with the answer, so the window cannot be opened any earlier.
  const answer = await desktopIDE.enterpriseOpenSalesDemoScript();
  // An empty message counts as a missing one here, so the line has something to say either way.
  if (!answer.ok) return showStatus(answer.message || 'Could not open sales demo script.');
  // The fixed name is what keeps this to one window: a second click loads the address into the
  // window that already has the name. The size in the last argument counts for a new window and
  // does not change one that is open.
  const script = window.open(answer.address, 'sales-demo-script', 'width=920,height=900');
  // Loading into an open window need not bring it forward, so it is asked for. window.open gives
  // null when no window may be opened, hence the question mark here and below.
  script?.focus();
  // A window that already shows a document of another origin throws as soon as resizeTo is
  // touched. The click handler does not wait for this function, so without the catch that would
  // end as an unhandled rejection, although the script is on show.
  try {
    // The engine gives each new window the size of the workbench's.
    script?.resizeTo(920, 900);
  } catch {
    // It was open already, as the person has placed it.
  }
}
