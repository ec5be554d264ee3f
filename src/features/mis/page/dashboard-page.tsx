/** The dashboard: plants and modules, their figures, what was imported, and the assistant beside them. */
import './dashboard.css';
import { Check, Database } from 'lucide-preact';
import { useLayoutEffect } from 'preact/hooks';
import { useTabStrip } from '../../../ui/tab-strip.ts';
import { PLANTS } from '../../solutions/company.ts';
import { showStatus } from '../../status/page/status.ts';
import { MODULES } from '../figures.ts';
import { Chat } from './chat.tsx';
import { activeModule, activePlant, autoRefresh, openDashboard, refreshState, view } from './dashboard.ts';
import { forgetExport, lookForExport, ShareBar } from './export.tsx';
import { ImportedAnalytics, ImportedStrip } from './imported.tsx';
import { ModuleView } from './module-view.tsx';

/**
 * Ties the life of the dashboard's shared state to the page: mounting resets module and plant and
 * starts the watching, unmounting ends both. Everything drawn below reads signals from
 * `dashboard.ts`, so a plant, a tab or the switch only has to write its signal, and the figures,
 * the imported charts and the timer follow.
 */
export function DashboardPage() {
  // Before the first press of a button.
  useLayoutEffect(() => {
    // Sets the signals back to the executive module and all plants, and returns what stops the
    // loading, the timer and the bridge listener.
    const close = openDashboard();
    void lookForExport();
    // The exported file is held in a signal outside the page, so without `forgetExport` the share
    // bar would still be there on the next visit.
    return () => {
      close();
      forgetExport();
    };
  }, []);
  const { COMPANY } = view.value;
  // The tab for imports has a page of its own; the other modules show their imports as a strip
  // above the figures.
  const isImported = activeModule.value === 'imported_analytics';
  return (
    <div id="evMisDemoPage" class="mis" data-active-plant={activePlant.value || 'all'}>
      <div class="mis-figures">
        <header>
          <p class="business-eyebrow">EV manufacturing & energy operations</p>
          <h1>
            <span id="evMisCompanyName">{COMPANY.name}</span> — MIS Dashboard
          </h1>
          <p class="mis-lead">
            Pre-loaded industry-standard MIS architecture with{' '}
            <span id="evMisPeriodLabel">{COMPANY.periodLabel}</span> sample operational data across plants,
            warehouses, and dispatch.
          </p>
          <Plants />
          <Tabs />
        </header>
        <div id="evMisAutoRefreshBar" class="mis-watch aside">
          <label class="row">
            <input
              id="evMisAutoRefreshToggle"
              type="checkbox"
              checked={autoRefresh.value}
              onChange={(event) => {
                // An effect in `openDashboard` reads this switch: turning it on checks at once and
                // then every 30 seconds, turning it off clears the timer.
                autoRefresh.value = event.currentTarget.checked;
              }}
            />
            Auto-refresh Data Bridge imports (every 30s)
          </label>
          <output id="evMisAutoRefreshStatus">{refreshState.value}</output>
        </div>
        <div id="evMisModuleContent" class="mis-content">
          {isImported ? (
            <ImportedAnalytics />
          ) : (
            <>
              <ImportedStrip />
              <ModuleView />
            </>
          )}
        </div>
        <ShareBar />
      </div>
      <Chat />
    </div>
  );
}

/**
 * The buttons are `PLANTS` with one for all of them in front. Its id is the empty string, which
 * `activePlant` uses for no filter; the page's data attributes say "all" instead.
 */
function Plants() {
  const { activePlantName, EXECUTIVE } = view.value;
  const choose = (id: string) => {
    // Must be written before the status message: `view` is computed from it, and the peek below
    // then already gives the name of the new plant.
    activePlant.value = id;
    showStatus(`Showing MIS data for ${view.peek().activePlantName}.`);
  };
  return (
    <div class="mis-plants row">
      <div id="evMisPlantList" role="toolbar" aria-label="Filter by plant">
        {[{ id: '', name: 'All plants' }, ...PLANTS].map(({ id, name }) => (
          <button
            key={id}
            type="button"
            class="mis-plant row"
            data-plant-id={id || 'all'}
            aria-pressed={id === activePlant.value}
            onClick={() => choose(id)}
          >
            {id === activePlant.value && <Check size={14} />}
            {name}
          </button>
        ))}
      </div>
      <output id="evMisPlantFilterNote">
        Viewing: {activePlantName} · Revenue MTD ₹{EXECUTIVE.revenueMtdCr} Cr
      </output>
    </div>
  );
}

/**
 * Only the chosen tab can be reached with the Tab key; the others have a `tabIndex` of -1, and
 * `useTabStrip` supplies the properties of the strip around them.
 */
function Tabs() {
  const strip = useTabStrip(activeModule.value);
  return (
    <div {...strip} id="evMisModuleTabs" class="mis-tabs" role="tablist" aria-label="MIS modules">
      {MODULES.map(({ id, label }) => (
        <button
          key={id}
          type="button"
          role="tab"
          class="mis-tab row"
          data-module={id}
          aria-selected={id === activeModule.value}
          tabIndex={id === activeModule.value ? 0 : -1}
          onClick={() => {
            // Besides switching the view, this makes the effect in `openDashboard` empty the packs
            // and read those of the new module.
            activeModule.value = id;
          }}
        >
          {id === 'imported_analytics' && <Database size={16} />}
          {label}
        </button>
      ))}
    </div>
  );
}
