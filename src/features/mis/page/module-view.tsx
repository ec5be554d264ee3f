/** The figures of one module. */
import { CircleAlert, Info, TrendingDown, TrendingUp, TriangleAlert } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { type Alert, type MisPlantView, PLANTS } from '../../solutions/company.ts';
import { barWidth, PlannedBar } from '../../solutions/page/planned-bar.tsx';
import { cardsOf, grouped, type KpiCard, moduleLabel } from '../figures.ts';
import { activeModule, view } from './dashboard.ts';

/**
 * Reads both signals while rendering, so a change of module or of the plant's view draws the cards
 * and the panels anew from the same pair.
 */
export function ModuleView() {
  const tab = activeModule.value;
  const cards = cardsOf(tab, view.value);
  // A module without an entry in PANELS gets the executive panels.
  const Panels = PANELS[tab] ?? Executive;
  return (
    <>
      <Cards all={cards} />
      <Panels view={view.value} />
    </>
  );
}

/**
 * Three cards set data-few, four do not: undefined leaves the attribute out altogether, so a style
 * can ask for its mere presence. Labels serve as keys and must differ within one set.
 */
export const Cards = ({ all, isCompact }: { all: readonly KpiCard[]; isCompact?: boolean }) => (
  <div class="mis-cards" data-few={all.length < 4 || undefined} data-compact={isCompact}>
    {all.map((card) => (
      <Kpi key={card.label} card={card} />
    ))}
  </div>
);

function Kpi({ card: { label, value, sub, trend, gauge } }: { card: KpiCard }) {
  // Without a trend this picks the falling arrow, which is then not rendered, as the whole trend
  // line hangs on trend below.
  const Way = trend?.positive ? TrendingUp : TrendingDown;
  return (
    <article class="business-card mis-card">
      <h3>{label}</h3>
      <strong>{value}</strong>
      {sub && <small>{sub}</small>}
      {gauge && <Gauge {...gauge} />}
      {trend && (
        <span class="mis-trend row" data-positive={trend.positive || undefined}>
          <Way size={14} />
          {trend.text}
        </span>
      )}
    </article>
  );
}

/**
 * To one decimal. It also removes the tail that binary fractions leave after a subtraction: 92.3 -
 * 95 is shown as 2.7 short, not as a long fraction.
 */
const rounded = (value: number) => Math.round(value * 10) / 10;

/**
 * Bar and limit mark are both measured against most, so their positions can be compared. The limit
 * is tested against undefined and not for truth, because 0 is a limit as well and needs its mark.
 */
function Gauge({ value, limit, most }: NonNullable<KpiCard['gauge']>) {
  const difference = limit === undefined ? undefined : rounded(value - limit);
  // With a limit the tip tells the distance, without its sign: 88 against 90 gives "2 short", 93
  // gives "3 above". Without one it is the plain value.
  const tip =
    difference === undefined ? `${value}` : `${Math.abs(difference)} ${difference < 0 ? 'short' : 'above'}`;
  return (
    <span class="mis-gauge" data-tip={tip}>
      <i style={{ width: `${barWidth(value, most)}%` }} />
      {limit !== undefined && <b style={{ left: `${barWidth(limit, most)}%` }} />}
    </span>
  );
}

interface PanelProps {
  readonly title: string;
  /** At its right end. */
  readonly note?: ComponentChildren;
  readonly children: ComponentChildren;
}

const Panel = ({ title, note, children }: PanelProps) => (
  <section class="business-card mis-panel" aria-label={title}>
    <header>
      <h2>{title}</h2>
      {note}
    </header>
    {children}
  </section>
);

/**
 * Each panel gets the whole view and takes its own part of it, so that all of them fit the one
 * signature in PANELS.
 */
interface ViewProps {
  readonly view: MisPlantView;
}

/**
 * AlertRow looks up its icon here with no fallback, so a new severity needs an entry.
 */
const ALERT_ICONS = { high: TriangleAlert, medium: CircleAlert, low: Info };

/**
 * The number in the heading is read from EXECUTIVE, not counted from ALERTS. Alert texts are the
 * keys of the rows and must differ.
 */
function Executive({ view: { AI_INSIGHTS, EXECUTIVE, ALERTS } }: ViewProps) {
  return (
    <div class="mis-panels mis-executive">
      <Panel title="AI executive summary">
        <p class="mis-summary">{AI_INSIGHTS.executiveSummary}</p>
      </Panel>
      <Panel title={`Risk alerts (${EXECUTIVE.openRiskAlerts})`}>
        <ul class="mis-alerts">
          {ALERTS.map((alert) => (
            <AlertRow key={alert.text} alert={alert} />
          ))}
        </ul>
      </Panel>
    </div>
  );
}

/**
 * The alert carries the id of a plant, and its name is looked up in PLANTS. An id that is not
 * found there leaves the place after the dot empty.
 */
function AlertRow({ alert: { severity, module, plant, text } }: { alert: Alert }) {
  const Icon = ALERT_ICONS[severity];
  return (
    <li data-severity={severity}>
      <strong>
        <Icon size={16} />
        {severity[0]!.toUpperCase() + severity.slice(1)}
      </strong>
      <p>
        {text}
        <small>
          {moduleLabel(module)} · {PLANTS.find(({ id }) => id === plant)?.name}
        </small>
      </p>
    </li>
  );
}

interface TableProps {
  readonly heads: readonly string[];
  /**
   * Cells are matched to heads by position alone, so both must be kept in the same order and of
   * the same length.
   */
  readonly rows: readonly (readonly ComponentChildren[])[];
  /**
   * Gets the index of the row, not its cells. The caller has to find its own record by it.
   */
  readonly isWarning?: (row: number) => boolean;
}

/** What is a number stands at the right end of its column. */
function Table({ heads, rows, isWarning }: TableProps) {
  return (
    <div class="business-table mis-table">
      <table>
        <thead>
          <tr>
            {heads.map((head) => (
              <th key={head}>{head}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((cells, at) => (
            <tr key={at} data-warning={isWarning?.(at) || undefined}>
              {cells.map((cell, place) => (
                <td key={place}>{cell}</td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

function Manufacturing({ view: { MANUFACTURING } }: ViewProps) {
  const { dailyOutput, downtime, shiftYield } = MANUFACTURING;
  // One scale for all lines, taken from outputs and targets together so that neither can exceed
  // it. With 420 of 480 and 510 of 500 it is 510. An empty list would give -Infinity, but then no
  // bar is drawn that could use it.
  const most = Math.max(...dailyOutput.flatMap(({ units, target }) => [units, target]));
  const legend = (
    <span class="mis-legend row aside">
      <i data-mark="actual" /> Actual <i data-mark="target" /> Target
    </span>
  );
  return (
    <>
      <Panel title="Daily output by line" note={legend}>
        <ul class="mis-bars">
          {dailyOutput.map(({ line, units, target }) => (
            // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard finds the same figures as the pointer
            <li key={line} tabIndex={0} data-tip={outputTip(line, units, target)}>
              <span>{line}</span>
              <PlannedBar value={units} plan={target} most={most} />
              <span>
                <b>{units}</b> / {target}
              </span>
            </li>
          ))}
        </ul>
      </Panel>
      <div class="mis-panels">
        <Panel title="Downtime (last 7 days)">
          <Table
            heads={['Reason', 'Line', 'Hrs']}
            rows={downtime.map(({ reason, line, hours }) => [reason, line, hours])}
          />
        </Panel>
        <Panel title="Shift yield">
          <dl class="mis-shifts">
            {PLANTS.map(({ id, name }) => {
              // Shifts are grouped in the order of PLANTS, and a plant without any gets no group.
              // The comparison with 0 below matters: a bare length of 0 would be rendered as the
              // digit.
              const shifts = shiftYield.filter(({ plant }) => plant === id);
              return (
                shifts.length > 0 && (
                  <div key={id}>
                    <dt>{name.split(' ')[0]}</dt>
                    {shifts.map(({ shift, yieldPct }) => (
                      <dd key={shift}>
                        <small>Shift {shift}</small>
                        <b>{yieldPct}%</b>
                      </dd>
                    ))}
                  </div>
                )
              );
            })}
          </dl>
        </Panel>
      </div>
    </>
  );
}

/**
 * The text of a bar's tip, in four lines. For 450 units against 500 the last reads "Below target:
 * 50 (10%)". The share is of the target, which therefore must not be 0.
 */
function outputTip(line: string, units: number, target: number): string {
  const difference = Math.abs(units - target);
  const percent = Math.round((difference / target) * 100);
  const said = `${units < target ? 'Below' : 'Above'} target: ${difference} (${percent}%)`;
  return `${line}\nActual: ${units}\nTarget: ${target}\n${said}`;
}

const Inventory = ({ view: { INVENTORY } }: ViewProps) => (
  <Panel title="Slow-moving inventory">
    <Table
      heads={['SKU', 'Qty', 'Days in stock']}
      rows={INVENTORY.slowMoving.map(({ sku, qty, days }) => [sku, grouped(qty), days])}
    />
  </Panel>
);

/**
 * The warning finds its dispatch by the row's index, so the rows must stay a plain map of the same
 * list; sorting or filtering them alone would mark the wrong ones. A delay of 0 shows a dash and
 * no warning.
 */
const Logistics = ({ view: { LOGISTICS } }: ViewProps) => (
  <Panel title="Dispatch tracker">
    <Table
      heads={['ID', 'Customer', 'Status', 'ETA', 'Delay']}
      rows={LOGISTICS.dispatches.map(({ id, customer, status, eta, delayHrs }) => [
        id,
        customer,
        status,
        eta,
        delayHrs > 0 ? `${delayHrs} hrs` : '—',
      ])}
      isWarning={(row) => LOGISTICS.dispatches[row]!.delayHrs > 0}
    />
  </Panel>
);

const SupplyChain = ({ view: { SUPPLY_CHAIN } }: ViewProps) => (
  <Panel title="Top vendors">
    <Table
      heads={['Vendor', 'OTIF', 'Open POs']}
      rows={SUPPLY_CHAIN.vendors.map(({ name, otifPct, openPos }) => [name, `${otifPct}%`, openPos])}
    />
  </Panel>
);

function Finance({ view: { FINANCE } }: ViewProps) {
  // The largest amount sets the scale, so the bars compare the buckets with each other and not
  // with a plan.
  const most = Math.max(...FINANCE.arAgeing.map(({ amountCr }) => amountCr));
  return (
    <Panel title="AR ageing" note="All plants">
      <ul class="mis-bars">
        {FINANCE.arAgeing.map(({ bucket, amountCr }) => (
          <li key={bucket}>
            <span>{bucket}</span>
            <PlannedBar value={amountCr} most={most} />
            <b>₹{amountCr} Cr</b>
          </li>
        ))}
      </ul>
    </Panel>
  );
}

/**
 * Stands below the panels because some of them are constants, which must exist before this object
 * is built. ModuleView can use it from above, since it reads it only when it renders.
 */
const PANELS: Readonly<Record<string, (props: ViewProps) => ComponentChildren>> = {
  manufacturing: Manufacturing,
  inventory: Inventory,
  logistics: Logistics,
  supply_chain: SupplyChain,
  finance: Finance,
};
