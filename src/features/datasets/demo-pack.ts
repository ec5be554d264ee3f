/** Sample files with the figures of the demo company: each dataset in six formats. */
import { escapeMarkup } from '../../text.ts';
import { BRAND_NAME, buildPlantView, COMPANY } from '../solutions/company.ts';
import type { MisModule } from '../solutions/mis-modules.ts';

/**
 * The tuple is both the list walked at run time and the source of the `DemoFormat` union. A format
 * added here is generated by default, and under strict null checks `serializeFormat` stops
 * compiling until its switch has a case for it.
 */
export const DEMO_FORMATS = ['csv', 'tsv', 'json', 'xml', 'sql', 'txt'] as const;
export type DemoFormat = (typeof DEMO_FORMATS)[number];

/**
 * The name becomes the file name and the SQL table name, and column names become XML tags and SQL
 * columns without escaping, so both must be legal there as they stand. `columns` sets the order of
 * cells in five formats; JSON is written straight from `rows`.
 */
export interface DemoDataset {
  readonly module: MisModule;
  readonly name: string;
  readonly columns: readonly string[];
  readonly rows: readonly Readonly<Record<string, string | number>>[];
}

/**
 * Halves go towards positive infinity: 2.25 becomes 2.3, but -2.25 becomes -2.2.
 */
const oneDecimal = (value: number) => Math.round(value * 10) / 10;
/**
 * Takes a day and month without a year: "12 Jun" gives "2026-06-12". Without "UTC" the text would
 * be read as local midnight, and east of Greenwich `toISOString` would then give the day before.
 * Text that is no date makes `toISOString` throw.
 */
const dateOf = (eta: string) => new Date(`${eta} 2026 UTC`).toISOString().slice(0, 10);

/**
 * One call of `buildPlantView` feeds all the datasets, so their figures come from the same view. A
 * module and name together make the path of a file, so no pair may occur twice.
 */
export function getDemoDatasetDefinitions(): readonly DemoDataset[] {
  const { EXECUTIVE, MANUFACTURING, INVENTORY, LOGISTICS, SUPPLY_CHAIN, FINANCE, ALERTS } = buildPlantView();
  // The keys of the first row become the columns, so the rows after it need the same keys. An
  // empty list has no first row, and `Object.keys` throws on it.
  const dataset = (module: MisModule, name: string, rows: DemoDataset['rows']): DemoDataset => ({
    module,
    name,
    columns: Object.keys(rows[0]!),
    rows,
  });
  // The variance is measured against the target: 950 units for a target of 1000 give -5. A target
  // must therefore not be zero.
  return [
    dataset('executive', 'executive_kpi_snapshot', [
      {
        company: BRAND_NAME,
        period: COMPANY.periodLabel,
        revenue_mtd_cr: EXECUTIVE.revenueMtdCr,
        revenue_plan_cr: EXECUTIVE.revenuePlanCr,
        production_oee_pct: EXECUTIVE.productionOee,
        on_time_dispatch_pct: EXECUTIVE.onTimeDispatchPct,
        gross_margin_pct: EXECUTIVE.grossMarginPct,
        open_risk_alerts: EXECUTIVE.openRiskAlerts,
      },
    ]),
    dataset(
      'manufacturing',
      'production_daily_output',
      MANUFACTURING.dailyOutput.slice(0, 4).map(({ line, units, target }) => ({
        line,
        units_actual: units,
        units_target: target,
        variance_pct: oneDecimal(((units - target) / target) * 100),
      })),
    ),
    dataset(
      'manufacturing',
      'downtime_events',
      MANUFACTURING.downtime
        .slice(0, 3)
        .map(({ line, reason, hours }) => ({ line, reason, downtime_hours: hours })),
    ),
    dataset(
      'manufacturing',
      'shift_yield',
      MANUFACTURING.shiftYield.slice(0, 3).map(({ shift, yieldPct }) => ({ shift, yield_pct: yieldPct })),
    ),
    dataset('inventory', 'inventory_summary', [
      {
        stock_value_cr: INVENTORY.stockValueCr,
        ageing_90_plus_cr: INVENTORY.ageing90PlusCr,
        reorder_alerts: INVENTORY.reorderAlerts,
        bin_fill_pct: INVENTORY.binFillPct,
      },
    ]),
    dataset(
      'inventory',
      'slow_moving_skus',
      INVENTORY.slowMoving.slice(0, 3).map(({ sku, qty, days }) => ({ sku, qty, ageing_days: days })),
    ),
    dataset(
      'logistics',
      'dispatch_tracker',
      LOGISTICS.dispatches.slice(0, 4).map(({ id, customer, status, eta, delayHrs }) => ({
        dispatch_id: id,
        customer,
        status,
        eta: dateOf(eta),
        delay_hours: delayHrs,
      })),
    ),
    dataset(
      'supply_chain',
      'vendor_otif',
      SUPPLY_CHAIN.vendors
        .slice(0, 3)
        .map(({ name, otifPct, openPos }) => ({ vendor_name: name, otif_pct: otifPct, open_pos: openPos })),
    ),
    dataset('finance', 'finance_snapshot', [
      {
        revenue_cr: FINANCE.revenueCr,
        cogs_cr: FINANCE.cogsCr,
        gross_margin_pct: FINANCE.grossMarginPct,
        budget_variance_pct: FINANCE.budgetVariancePct,
      },
    ]),
    dataset(
      'finance',
      'ar_ageing',
      FINANCE.arAgeing.map(({ bucket, amountCr }) => ({
        ageing_bucket: bucket.replace('–', '-'),
        amount_cr: amountCr,
      })),
    ),
    dataset(
      'general',
      'risk_alerts',
      ALERTS.slice(0, 3).map(({ severity, module, text }) => ({
        severity,
        mis_module: module,
        alert_text: text.replace('₹', 'Rs '),
      })),
    ),
  ];
}

/**
 * In the SQL file this stands behind `--`, so neither part may hold a line break: the rest would
 * be read as a statement.
 */
const HEADING = `${BRAND_NAME} — ${COMPANY.periodLabel}`;
/**
 * Quotes a cell only if it holds a quote, comma or line break, and doubles the quotes inside: `5"
 * belt` becomes `"5"" belt"`.
 */
const escapeCsv = (value: unknown) =>
  /[",\r\n]/.test(String(value)) ? `"${String(value).replaceAll('"', '""')}"` : String(value);
/**
 * Numbers stay bare so that they are numeric literals. Text is quoted with its apostrophes
 * doubled: O'Neil becomes 'O''Neil'.
 */
const escapeSql = (value: string | number) =>
  typeof value === 'number' ? String(value) : `'${value.replaceAll("'", "''")}'`;

export function serializeFormat(format: DemoFormat, { name, columns, rows }: DemoDataset): string {
  // Puts the values in column order, whatever the order of keys in a row. The other cases rely on
  // this to pair a cell with its column by position.
  const cells = rows.map((row) => columns.map((column) => row[column]!));
  switch (format) {
    case 'csv':
      return [columns, ...cells].map((line) => `${line.map(escapeCsv).join(',')}\n`).join('');
    case 'tsv':
      // Cells are joined without quoting, so none may hold a tab or a line break. Unlike CSV, the
      // last line has no line break after it.
      return [columns, ...cells].map((line) => line.join('\t')).join('\n');
    case 'json':
      return JSON.stringify(rows, null, 2);
    case 'xml': {
      const attributes = `name="${escapeMarkup(name)}" company="${escapeMarkup(BRAND_NAME)}" period="${escapeMarkup(COMPANY.periodLabel)}"`;
      const lines = cells.map((line) => {
        const values = line.map(
          (value, at) => `<${columns[at]}>${escapeMarkup(String(value))}</${columns[at]}>`,
        );
        return `  <row>${values.join('')}</row>\n`;
      });
      return `<?xml version="1.0" encoding="UTF-8"?>\n<dataset ${attributes}>\n${lines.join('')}</dataset>\n`;
    }
    case 'sql': {
      const inserts = cells.map(
        (line) => `INSERT INTO ${name} (${columns.join(', ')}) VALUES (${line.map(escapeSql).join(', ')});\n`,
      );
      return `-- QAV Enterprise demo pack — ${HEADING}\n-- Table: ${name}\n\n${inserts.join('')}`;
    }
    case 'txt': {
      const head = columns.join(' | ');
      // The line of dashes is as long as the column heads, up to 80: "sku | qty | ageing_days"
      // gets 23.
      const rule = '-'.repeat(Math.min(head.length, 80));
      return [HEADING, rule, head, rule, ...cells.map((line) => line.join(' | '))].join('\n');
    }
  }
}

/**
 * The time is passed in, not read here, so that the caller can put the same moment into its
 * manifest.
 */
export const buildReadme = (formats: readonly string[], folder: string, now: Date): string =>
  [
    'QAV Enterprise — MIS Demo Data Pack',
    `Company: ${BRAND_NAME}`,
    `Period: ${COMPANY.periodLabel}`,
    '',
    'These sample files match the EV MIS dashboard demo. Use them to:',
    `  • demonstrate imports into the Data Bridge, in ${DEMO_FORMATS.length} formats`,
    '  • show the column layouts to customer IT teams before a pilot',
    "  • replace the rows with the customer's own data and keep the structure",
    '',
    'Folder layout:',
    '  <module>/<dataset_name>.<format>',
    '',
    `Formats generated: ${formats.join(', ')}`,
    '',
    `Generated at: ${folder}`,
    `Generated on: ${now.toISOString()}`,
  ].join('\n');
