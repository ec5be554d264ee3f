/** The subjects of management reports, by the words that each place has for them. */
export const MIS_MODULES = [
  { id: 'executive', label: 'Executive Summary', card: 'Executive Summary' },
  { id: 'manufacturing', label: 'Manufacturing', card: 'Manufacturing' },
  { id: 'inventory', label: 'Inventory & Warehousing', card: 'Inventory & Warehousing' },
  { id: 'logistics', label: 'Logistics & Shipping', card: 'Logistics & Shipping' },
  { id: 'supply_chain', label: 'Supply Chain', card: 'Supply Chain' },
  { id: 'finance', label: 'Finance', card: 'Finance Snapshot' },
  { id: 'general', label: 'General / Unassigned', card: '' },
] as const;

export type MisModule = (typeof MIS_MODULES)[number]['id'];
