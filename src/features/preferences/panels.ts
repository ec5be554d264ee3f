/** The panels of the settings dialog, in the order of its navigation. */

export const PANELS = [
  {
    id: 'general',
    label: 'General',
    keywords: 'general account preferences update channel import reset layout title bar stable beta',
  },
  {
    id: 'appearance',
    label: 'Appearance',
    keywords: 'appearance theme editor font tabs word wrap light dark',
  },
  {
    id: 'keyboard',
    label: 'Keyboard',
    keywords: 'keyboard shortcuts keys quick open terminal save search',
  },
  {
    id: 'agent',
    label: 'Agents & AI',
    keywords:
      'agents ai composer automatic apply auto-apply auto apply inferred edits memories remember ghost suggest typing',
  },
  {
    id: 'memories',
    label: 'Memories',
    keywords: 'memories remember preference sticky facts qav memories',
  },
  { id: 'mcp', label: 'MCP', keywords: 'mcp model context protocol tools servers demo' },
  { id: 'models', label: 'Models', keywords: 'models flash pro router composer selection' },
  {
    id: 'languages',
    label: 'Supported languages',
    keywords: 'supported languages syntax highlighting editor file icons explorer legend extensions',
  },
] as const;

export type PanelId = (typeof PANELS)[number]['id'];
const DOCS = 'docs documentation help guide reference';

/** Any other name stands for the first panel. */
export const panelNamed = (id: unknown): PanelId => PANELS.find((panel) => panel.id === id)?.id ?? 'general';

export interface Navigation {
  readonly panels: readonly PanelId[];
  readonly docs: boolean;
  /** No panel matched, so that all of them show. */
  readonly isUnmatched: boolean;
}

/** What the navigation shows of the panels that there are while `text` stands in the search field. */
export function filterSettingsNav(text: string, there: readonly PanelId[]): Navigation {
  const wanted = text.trim().toLowerCase();
  const matches = (words: string) => words.toLowerCase().includes(wanted);
  const panels = PANELS.filter(
    ({ id, keywords, label }) => there.includes(id) && matches(`${keywords} ${label}`),
  ).map(({ id }) => id);
  if (panels.length > 0) return { panels, docs: matches(DOCS), isUnmatched: false };
  return { panels: there, docs: true, isUnmatched: true };
}
