/** The cards at the head of each module view, from the figures of a plant. */
import type { MisPlantView } from '../solutions/company.ts';

/**
 * The value comes ready to show, with its unit in the text, so a page has nothing left to format.
 * Only the gauge keeps bare numbers, since a bar must be measured.
 */
export interface KpiCard {
  readonly label: string;
  readonly value: string;
  readonly sub?: string;
  readonly trend?: { readonly positive: boolean; readonly text: string };
  /** Drawn as a bar: how far it has come, and where its plan or limit stands. */
  readonly gauge?: { readonly value: number; readonly limit?: number; readonly most: number };
}

/**
 * The literal ids under "as const" give TabId its members, so an entry added here widens that type
 * too. In cardsOf such an id ends in the default branch until it gets a case of its own.
 */
export const MODULES = [
  { id: 'executive', label: 'Executive' },
  { id: 'manufacturing', label: 'Manufacturing' },
  { id: 'inventory', label: 'Inventory' },
  { id: 'logistics', label: 'Logistics' },
  { id: 'supply_chain', label: 'Supply Chain' },
  { id: 'finance', label: 'Finance' },
  { id: 'imported_analytics', label: 'Imported Analytics' },
] as const;
/**
 * Derived from the list, so ids and labels cannot drift apart.
 */
export type TabId = (typeof MODULES)[number]['id'];

/** As headings of imported data, by the module that a dataset was given. */
export const moduleLabel = (id: string): string =>
  id === 'general' ? 'General' : (MODULES.find((module) => module.id === id)?.label ?? id);

/**
 * Without a locale given, the separators follow the machine: 12345 reads "12,345" in American
 * English and "12.345" in German.
 */
export const grouped = (value: number): string => value.toLocaleString();

/**
 * A limit that is left out or zero adds no key at all, so the gauge then has no mark.
 * percent(87.2, 85) gives value 87.2, most 100 and limit 85.
 */
const percent = (value: number, limit?: number) => ({ value, most: 100, ...(limit && { limit }) });

/**
 * Pure: the same tab and view give the same cards, in the order in which they are listed here.
 * Amounts keep the scale that the view has them in, Cr or L, and nothing is converted on the way.
 */
export function cardsOf(tab: TabId, view: MisPlantView): readonly KpiCard[] {
  const { COMPANY, EXECUTIVE, MANUFACTURING, INVENTORY, LOGISTICS, SUPPLY_CHAIN, FINANCE } = view;
  // With no plant chosen this is a name for all of them, "All plants", so it can stand in a card
  // as it is.
  const scope = view.activePlantName;
  switch (tab) {
    case 'manufacturing':
      return [
        { label: 'Battery packs MTD', value: grouped(MANUFACTURING.packsMtd), sub: scope },
        { label: 'Rejection rate', value: `${MANUFACTURING.rejectionPct}%`, sub: 'Weighted avg' },
      ];
    // Bin utilization alone has a gauge here, and no limit goes with it: the bar shows how full
    // the bins are but judges nothing.
    case 'inventory':
      return [
        { label: 'Stock value', value: `₹${INVENTORY.stockValueCr} Cr`, sub: scope },
        { label: 'Ageing 90d+', value: `₹${INVENTORY.ageing90PlusCr} Cr`, sub: 'Slow-moving exposure' },
        { label: 'Reorder alerts', value: `${INVENTORY.reorderAlerts}`, sub: 'SKUs below min' },
        {
          label: 'Bin utilization',
          value: `${INVENTORY.binFillPct}%`,
          sub: 'Site average',
          gauge: percent(INVENTORY.binFillPct),
        },
      ];
    case 'logistics':
      return [
        { label: 'Pending shipments', value: `${LOGISTICS.pendingShipments}`, sub: 'Awaiting dispatch' },
        { label: 'SLA breaches', value: `${LOGISTICS.slaBreach}`, sub: 'This week' },
        { label: 'Avg transit', value: `${LOGISTICS.avgTransitDays} days`, sub: 'South zone' },
        { label: 'Freight cost', value: `₹${LOGISTICS.freightCostLakh} L`, sub: 'MTD' },
      ];
    // The shortage risk goes in unformatted, so the view must hold it as text already, unlike the
    // numbers beside it.
    case 'supply_chain':
      return [
        {
          label: 'Vendor OTIF',
          value: `${SUPPLY_CHAIN.vendorOtifPct}%`,
          sub: 'On-time in-full',
          gauge: percent(SUPPLY_CHAIN.vendorOtifPct),
        },
        { label: 'PO backlog', value: `${SUPPLY_CHAIN.poBacklog}`, sub: 'Open purchase orders' },
        { label: 'Avg lead time', value: `${SUPPLY_CHAIN.avgLeadTimeDays} days`, sub: 'Critical materials' },
        { label: 'Shortage risk', value: SUPPLY_CHAIN.shortageRisk, sub: 'Next 14 days' },
      ];
    // A variance of exactly zero counts as ahead, for the comparison includes it.
    case 'finance':
      return [
        { label: 'Revenue', value: `₹${FINANCE.revenueCr} Cr`, sub: COMPANY.periodLabel },
        { label: 'COGS', value: `₹${FINANCE.cogsCr} Cr`, sub: 'Direct materials + mfg' },
        { label: 'Gross margin', value: `${FINANCE.grossMarginPct}%`, sub: 'Blended' },
        {
          label: 'Budget variance',
          value: `${FINANCE.budgetVariancePct}%`,
          sub: 'Revenue vs plan',
          trend:
            FINANCE.budgetVariancePct >= 0
              ? { positive: true, text: 'Ahead' }
              : { positive: false, text: 'Behind plan' },
        },
      ];
    // Takes 'executive' and also 'imported_analytics', which has no case of its own and so gets
    // the same cards.
    default: {
      const { revenueMtdCr, revenuePlanCr, productionOee, onTimeDispatchPct, grossMarginPct } = EXECUTIVE;
      // Percent above or below plan. A plan of zero gives 0 instead of a division by zero, and the
      // card then reads "+0.0% vs plan".
      const delta = revenuePlanCr ? ((revenueMtdCr - revenuePlanCr) / revenuePlanCr) * 100 : 0;
      // The plus sign is added by hand because toFixed writes only the minus. The revenue gauge
      // ends at the larger of the two amounts, so with 4.2 reached of 4 the bar is full and the
      // plan's mark still lies inside it. The limits 85 and 92 each stand twice, in the trend and
      // in the gauge, and must change together; a figure equal to its limit counts as good.
      return [
        {
          label: 'Revenue MTD',
          value: `₹${revenueMtdCr} Cr`,
          sub: `Plan ₹${revenuePlanCr} Cr · ${scope}`,
          trend: { positive: delta >= 0, text: `${delta >= 0 ? '+' : ''}${delta.toFixed(1)}% vs plan` },
          gauge: {
            value: revenueMtdCr,
            limit: revenuePlanCr,
            most: Math.max(revenueMtdCr, revenuePlanCr),
          },
        },
        {
          label: 'Production OEE',
          value: `${productionOee}%`,
          sub: scope,
          trend:
            productionOee >= 85
              ? { positive: true, text: 'On target' }
              : { positive: false, text: 'Below target' },
          gauge: percent(productionOee, 85),
        },
        {
          label: 'On-time dispatch',
          value: `${onTimeDispatchPct}%`,
          sub: 'Outbound SLA',
          trend: { positive: onTimeDispatchPct >= 92, text: 'Last 30 days' },
          gauge: percent(onTimeDispatchPct, 92),
        },
        {
          label: 'Gross margin',
          value: `${grossMarginPct}%`,
          sub: COMPANY.periodLabel,
          trend: { positive: true, text: scope },
          gauge: percent(grossMarginPct),
        },
      ];
    }
  }
}
