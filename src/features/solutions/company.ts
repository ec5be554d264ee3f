/**
 * The figures of a company that does not exist, for whoever has none of their own at hand: three plants that make
 * batteries and chargers. `Cr` are crore rupees, `Lakh` lakh rupees, `Pct` percent.
 */
import type { MisModule } from './mis-modules.ts';

export const BRAND_NAME = 'Volt Energy ⚡';

/**
 * The ids tie everything together: rows and alerts carry one in `plant`, and PLANT_SNAPSHOTS is
 * keyed by them. `as const` keeps them as literals, from which PlantId is derived.
 */
export const PLANTS = [
  { id: 'bangalore', name: 'Bangalore Pack Plant' },
  { id: 'chennai', name: 'Chennai Charger Assembly' },
  { id: 'pune', name: 'Pune R&D Pilot Line' },
] as const;

/**
 * A union of the three ids, so a plant added to PLANTS widens it by itself. PLANT_SNAPSHOTS is
 * keyed by plain strings, so the compiler does not ask for a snapshot of the new plant.
 */
type PlantId = (typeof PLANTS)[number]['id'];

/**
 * The mark by which rows and alerts are told apart when a view is cut down to one plant.
 */
interface OfPlant {
  readonly plant: PlantId;
}

/**
 * Holds the plants' names, not their ids. A view of one plant adds activePlant to a copy and
 * leaves this object as it is.
 */
export const COMPANY = {
  name: BRAND_NAME,
  slug: 'volt',
  industry: 'EV batteries & charging infrastructure',
  plants: PLANTS.map(({ name }) => name),
  periodLabel: 'June 2026 MTD',
};

export interface Alert extends OfPlant {
  readonly severity: 'high' | 'medium' | 'low';
  readonly module: MisModule;
  readonly text: string;
}

/**
 * Revenue and plan are the sums of the plants' snapshots: 28.4 + 10.2 + 4.2 = 42.8 and 30 + 11 + 4
 * = 45. The same revenue stands again in FINANCE and in the text of AI_INSIGHTS, so a change has
 * to be made in all of them.
 */
const EXECUTIVE = {
  revenueMtdCr: 42.8,
  revenuePlanCr: 45,
  productionOee: 87.2,
  onTimeDispatchPct: 94.1,
  grossMarginPct: 18.6,
  openRiskAlerts: 3,
};

/**
 * Rows carry their plant and are filtered by it; the single figures at the end are company totals,
 * which a snapshot replaces. packsMtd is the sum 9240 + 2480 + 1120 = 12840. A shift letter is not
 * unique here: 'A' occurs once for each plant, so only shift and plant together name a row.
 */
const MANUFACTURING = {
  dailyOutput: [
    { line: 'Pack Line A', units: 428, target: 450, plant: 'bangalore' },
    { line: 'Pack Line B', units: 391, target: 420, plant: 'bangalore' },
    { line: 'Module Line 1', units: 612, target: 600, plant: 'bangalore' },
    { line: 'Charger Assy', units: 186, target: 200, plant: 'chennai' },
    { line: 'Charger Test Bay', units: 142, target: 160, plant: 'chennai' },
    { line: 'Pilot Cell Line', units: 48, target: 72, plant: 'pune' },
  ],
  downtime: [
    { reason: 'Cell welding calibration', hours: 4.2, line: 'Pack Line A', plant: 'bangalore' },
    { reason: 'BMS firmware flash timeout', hours: 2.8, line: 'Pack Line B', plant: 'bangalore' },
    { reason: 'Conveyor jam — end-of-line', hours: 1.5, line: 'Module Line 1', plant: 'bangalore' },
    { reason: 'DC bus torque out of spec', hours: 1.9, line: 'Charger Assy', plant: 'chennai' },
    { reason: 'Prototype fixture changeover', hours: 3.1, line: 'Pilot Cell Line', plant: 'pune' },
  ],
  shiftYield: [
    { shift: 'A', yieldPct: 96.4, plant: 'bangalore' },
    { shift: 'B', yieldPct: 94.1, plant: 'bangalore' },
    { shift: 'C', yieldPct: 95.8, plant: 'bangalore' },
    { shift: 'A', yieldPct: 93.6, plant: 'chennai' },
    { shift: 'B', yieldPct: 92.8, plant: 'chennai' },
    { shift: 'A', yieldPct: 88.4, plant: 'pune' },
  ],
  rejectionPct: 2.9,
  packsMtd: 12_840,
};

/**
 * The first three figures add up over the plants, for example a stock value of 11.2 + 4.6 + 2.6 =
 * 18.4. The bin fill is a percentage and cannot be summed that way.
 */
const INVENTORY = {
  stockValueCr: 18.4,
  ageing90PlusCr: 1.2,
  reorderAlerts: 7,
  binFillPct: 78,
  slowMoving: [
    { sku: 'CELL-2170-NMC', qty: 4200, days: 112, plant: 'bangalore' },
    { sku: 'BMS-BOARD-V3', qty: 890, days: 96, plant: 'bangalore' },
    { sku: 'CHARGER-DC-60KW', qty: 34, days: 88, plant: 'chennai' },
    { sku: 'PROTOTYPE-HARNESS', qty: 120, days: 74, plant: 'pune' },
  ],
};

/**
 * Shipments, SLA breaches and freight cost are sums over the plants: 14 + 6 + 3 = 23 shipments
 * pending. The transit time is an average, so it has to be set by itself. An `eta` is text for
 * display, without a year, and not a date to reckon with.
 */
const LOGISTICS = {
  pendingShipments: 23,
  slaBreach: 4,
  avgTransitDays: 2.6,
  freightCostLakh: 18.7,
  dispatches: [
    {
      id: 'DSP-8841',
      customer: 'FleetCo South',
      status: 'In transit',
      eta: 'Jul 2',
      delayHrs: 0,
      plant: 'bangalore',
    },
    {
      id: 'DSP-8836',
      customer: 'Metro EV Hub',
      status: 'Delayed',
      eta: 'Jul 1',
      delayHrs: 18,
      plant: 'chennai',
    },
    {
      id: 'DSP-8832',
      customer: 'GreenRoute Logistics',
      status: 'Delivered',
      eta: 'Jun 28',
      delayHrs: 0,
      plant: 'bangalore',
    },
    {
      id: 'DSP-8829',
      customer: 'UrbanCharge Ops',
      status: 'Packing',
      eta: 'Jul 3',
      delayHrs: 0,
      plant: 'chennai',
    },
    {
      id: 'DSP-8824',
      customer: 'Pilot Fleet Alpha',
      status: 'In transit',
      eta: 'Jul 4',
      delayHrs: 0,
      plant: 'pune',
    },
  ],
};

/**
 * The backlog is the sum of the plants' figures, 8 + 4 + 2 = 14. The percentage, the lead time and
 * the risk word are stated separately for the company and for each plant.
 */
const SUPPLY_CHAIN = {
  vendorOtifPct: 91.5,
  poBacklog: 14,
  avgLeadTimeDays: 11.2,
  shortageRisk: 'Medium',
  vendors: [
    { name: 'CellTech Materials', otifPct: 94, openPos: 3, plant: 'bangalore' },
    { name: 'PowerSemi India', otifPct: 88, openPos: 5, plant: 'chennai' },
    { name: 'AluFrame Components', otifPct: 92, openPos: 2, plant: 'bangalore' },
    { name: 'ProtoParts Lab', otifPct: 81, openPos: 4, plant: 'pune' },
  ],
};

/**
 * The rows of arAgeing carry no plant, so rowsOf would drop them all; buildPlantView therefore
 * spreads this record unfiltered, and each plant shows the company's ageing. The variance is
 * measured against the plan in EXECUTIVE: (42.8 − 45) / 45 is about −4.9%.
 */
const FINANCE = {
  revenueCr: 42.8,
  cogsCr: 34.9,
  grossMarginPct: 18.6,
  budgetVariancePct: -4.9,
  arAgeing: [
    { bucket: '0–30 days', amountCr: 8.2 },
    { bucket: '31–60 days', amountCr: 2.1 },
    { bucket: '61–90 days', amountCr: 0.6 },
  ],
};

/**
 * The declared type makes the compiler check each severity, module and plant. A view of one plant
 * keeps only its own alerts: two for bangalore, one each for chennai and pune.
 */
const ALERTS: readonly Alert[] = [
  {
    severity: 'high',
    module: 'manufacturing',
    plant: 'bangalore',
    text: 'Pack Line B output has stayed below target for three consecutive shifts.',
  },
  {
    severity: 'medium',
    module: 'inventory',
    plant: 'bangalore',
    text: 'CELL-2170-NMC stock is > 90 days old: ₹1.2 Cr exposure.',
  },
  {
    severity: 'medium',
    module: 'logistics',
    plant: 'chennai',
    text: 'DSP-8836 is 18 hours late; the SLA of Metro EV Hub is at risk.',
  },
  {
    severity: 'low',
    module: 'manufacturing',
    plant: 'pune',
    text: 'Pilot Cell Line yield fell below 90% after a new cell-chemistry trial.',
  },
];

/**
 * The numbers in these sentences are written out, not computed. Whoever changes a figure above has
 * to change the text as well, here and in the plants' own insights.
 */
const AI_INSIGHTS = {
  executiveSummary:
    'Revenue stands at ₹42.8 Cr against a plan of ₹45 Cr, with gross margin at 18.6%. OEE is 87.2%, held back mainly by Pack Line B, and 94.1% of dispatches leave on time. Three things first: bring Pack Line B back to target, release the ageing CELL-2170-NMC stock, and recover DSP-8836 before its SLA breaks.',
  anomalies: [
    'Rejections on Pack Line B rose sharply after the latest BMS firmware batch.',
    'Freight cost per pack on the southern routes is up 11% week over week.',
  ],
};

/**
 * The keys become the field names of every view, and the type Figures is read off this object.
 */
const COMPANY_WIDE = {
  EXECUTIVE,
  MANUFACTURING,
  INVENTORY,
  LOGISTICS,
  SUPPLY_CHAIN,
  FINANCE,
  AI_INSIGHTS,
};
/**
 * Derived from the data, so a field added to a record above appears in the views' type without
 * further work.
 */
export type Figures = typeof COMPANY_WIDE;

/** What a plant has of its own; of the lists it has its rows. */
type Snapshot = { readonly [Name in keyof Figures]: Partial<Figures[Name]> } & Pick<
  Figures,
  'EXECUTIVE' | 'AI_INSIGHTS'
>;

/**
 * Holds only what cannot be got by filtering: single figures and insights. A list placed here
 * would replace the filtered rows, since snapshots are spread last. The figures that add up, such
 * as revenue or pending shipments, should keep matching the company's totals.
 */
const PLANT_SNAPSHOTS: Readonly<Record<string, Snapshot>> = {
  bangalore: {
    EXECUTIVE: {
      revenueMtdCr: 28.4,
      revenuePlanCr: 30,
      productionOee: 88.1,
      onTimeDispatchPct: 95.2,
      grossMarginPct: 19.1,
      openRiskAlerts: 2,
    },
    MANUFACTURING: { rejectionPct: 2.6, packsMtd: 9240 },
    INVENTORY: { stockValueCr: 11.2, ageing90PlusCr: 0.8, reorderAlerts: 4, binFillPct: 82 },
    LOGISTICS: { pendingShipments: 14, slaBreach: 1, avgTransitDays: 2.4, freightCostLakh: 11.2 },
    SUPPLY_CHAIN: { vendorOtifPct: 92.8, poBacklog: 8, avgLeadTimeDays: 10.4, shortageRisk: 'Low' },
    FINANCE: { revenueCr: 28.4, cogsCr: 22.8, grossMarginPct: 19.1, budgetVariancePct: -5.3 },
    AI_INSIGHTS: {
      executiveSummary:
        'Bangalore brings two thirds of the revenue (₹28.4 Cr) at the best margin. Pack Line B is its bottleneck; the focus is on that line and on the ageing CELL-2170-NMC cells.',
      anomalies: ['Pack Line B rejects more packs since the latest BMS firmware batch.'],
    },
  },
  chennai: {
    EXECUTIVE: {
      revenueMtdCr: 10.2,
      revenuePlanCr: 11,
      productionOee: 85.4,
      onTimeDispatchPct: 91.8,
      grossMarginPct: 17.2,
      openRiskAlerts: 1,
    },
    MANUFACTURING: { rejectionPct: 3.4, packsMtd: 2480 },
    INVENTORY: { stockValueCr: 4.6, ageing90PlusCr: 0.2, reorderAlerts: 2, binFillPct: 71 },
    LOGISTICS: { pendingShipments: 6, slaBreach: 2, avgTransitDays: 2.9, freightCostLakh: 5.1 },
    SUPPLY_CHAIN: { vendorOtifPct: 89.4, poBacklog: 4, avgLeadTimeDays: 12.1, shortageRisk: 'Medium' },
    FINANCE: { revenueCr: 10.2, cogsCr: 8.4, grossMarginPct: 17.2, budgetVariancePct: -7.3 },
    AI_INSIGHTS: {
      executiveSummary:
        'Chennai brings about a quarter of the revenue (₹10.2 Cr). The test bay is its bottleneck; the focus is on DSP-8836 and on the torque faults of Charger Assy.',
      anomalies: ['Freight cost per charger on the southern routes is up 11% week over week.'],
    },
  },
  pune: {
    EXECUTIVE: {
      revenueMtdCr: 4.2,
      revenuePlanCr: 4,
      productionOee: 79.8,
      onTimeDispatchPct: 96.5,
      grossMarginPct: 14.4,
      openRiskAlerts: 1,
    },
    MANUFACTURING: { rejectionPct: 5.1, packsMtd: 1120 },
    INVENTORY: { stockValueCr: 2.6, ageing90PlusCr: 0.2, reorderAlerts: 1, binFillPct: 64 },
    LOGISTICS: { pendingShipments: 3, slaBreach: 1, avgTransitDays: 3.2, freightCostLakh: 2.4 },
    SUPPLY_CHAIN: { vendorOtifPct: 81, poBacklog: 2, avgLeadTimeDays: 14.8, shortageRisk: 'High' },
    FINANCE: { revenueCr: 4.2, cogsCr: 3.7, grossMarginPct: 14.4, budgetVariancePct: 5 },
    AI_INSIGHTS: {
      executiveSummary:
        'Pune brings a tenth of the revenue (₹4.2 Cr) and is ahead of its plan. Changeovers on the Pilot Cell Line are its bottleneck; the focus is on a second source for ProtoParts Lab.',
      anomalies: ['Pilot Cell Line yield fell below 90% with the new cell chemistry.'],
    },
  },
};

/**
 * One shape for the whole company and for a single plant, so a reader of the figures need not tell
 * the two apart. ALERTS and the lists may be empty.
 */
export interface MisPlantView extends Figures {
  /**
   * activePlant is set only in the view of one plant; for the whole company the field is absent.
   */
  readonly COMPANY: typeof COMPANY & { readonly activePlant?: string };
  readonly PLANTS: typeof PLANTS;
  readonly ALERTS: readonly Alert[];
  /** Empty for the whole company. */
  readonly activePlantId: string;
  /**
   * 'All plants' for the whole company; for an id that PLANTS does not know, the id itself.
   */
  readonly activePlantName: string;
}

const plantName = (id: string): string => PLANTS.find((plant) => plant.id === id)?.name ?? id;

/** The figures of one plant; without an id, of the whole company. */
export function buildPlantView(id?: string | null): MisPlantView {
  // The view refers to the module's own objects and does not copy them, so changing a record of
  // the company-wide view would change it for every later caller.
  const whole = { ...COMPANY_WIDE, COMPANY, PLANTS, ALERTS };
  // Undefined, null and an empty string all mean the whole company.
  if (!id) return { ...whole, activePlantId: '', activePlantName: 'All plants' };
  // An unknown id does not fail. It gets the company's single figures and insights, but empty
  // plant lists and no alerts, because no row bears that id.
  const own: Partial<Snapshot> = PLANT_SNAPSHOTS[id] ?? {};
  const name = plantName(id);
  // Later spreads win, so the order matters: first the company's record with its lists filtered,
  // then the plant's own figures over it. For chennai, dailyOutput shrinks to Charger Assy and
  // Charger Test Bay, and rejectionPct goes from 2.9 to 3.4.
  return {
    ...whole,
    COMPANY: { ...COMPANY, activePlant: name },
    EXECUTIVE: own.EXECUTIVE ?? EXECUTIVE,
    MANUFACTURING: { ...rowsOf(MANUFACTURING, id), ...own.MANUFACTURING },
    INVENTORY: { ...rowsOf(INVENTORY, id), ...own.INVENTORY },
    LOGISTICS: { ...rowsOf(LOGISTICS, id), ...own.LOGISTICS },
    SUPPLY_CHAIN: { ...rowsOf(SUPPLY_CHAIN, id), ...own.SUPPLY_CHAIN },
    FINANCE: { ...FINANCE, ...own.FINANCE },
    AI_INSIGHTS: own.AI_INSIGHTS ?? AI_INSIGHTS,
    ALERTS: ALERTS.filter(({ plant }) => plant === id),
    activePlantId: id,
    activePlantName: name,
  };
}

/** Of each list the rows of one plant. */
function rowsOf<R extends object>(record: R, id: string): R {
  // Only arrays are filtered; other values pass through as the company's, to be replaced by the
  // snapshot where it has them. With 'pune', vendors keeps ProtoParts Lab alone, while poBacklog
  // is still 14 at this point.
  const entries = Object.entries(record).map(([field, value]) => [
    field,
    Array.isArray(value) ? value.filter(({ plant }: OfPlant) => plant === id) : value,
  ]);
  // The cast holds because every key is kept and a filtered list still has rows of the same type.
  return Object.fromEntries(entries) as R;
}
