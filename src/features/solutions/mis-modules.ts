/** The subjects of management reports. */
export const MIS_MODULES = [
  { id: 'executive', label: 'Executive Summary' },
  { id: 'manufacturing', label: 'Manufacturing' },
  { id: 'inventory', label: 'Inventory & Warehousing' },
  { id: 'logistics', label: 'Logistics & Shipping' },
  { id: 'supply_chain', label: 'Supply Chain' },
  { id: 'finance', label: 'Finance' },
  { id: 'general', label: 'General / Unassigned' },
] as const;

/**
 * The union of the ids above, which `as const` keeps as literals; without it this would be plain
 * string and check nothing.
 */
export type MisModule = (typeof MIS_MODULES)[number]['id'];
