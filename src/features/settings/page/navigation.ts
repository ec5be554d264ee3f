/** The panels of the settings dialog: those that the search field leaves, and the one on show. */
import { computed, type ReadonlySignal, signal } from '@preact/signals';
import { createList } from '../../../ui/list.ts';
import { filterSettingsNav, PANELS, type PanelId, panelNamed } from '../../preferences/panels.ts';
import { settingsPanes } from '../../workbench/page/places.ts';
import { showInSettings } from './message.ts';

/** A panel shows once a feature has put something into it. */
export const filledPanels = computed(() =>
  PANELS.map(({ id }) => id).filter((id) => settingsPanes.value.some(({ panel }) => panel === id)),
);

const text = signal('');
export const searchText: ReadonlySignal<string> = text;
export const navigation = computed(() => filterSettingsNav(text.value, filledPanels.value));

export const panels = createList<PanelId>({
  rows: () => navigation.value.panels,
  keyOf: (id) => id,
  rowHeight: 32,
  wraps: true,
});

/** It stays until the page is loaded anew: the dialog opens with it again. */
export const shownPanel = computed(() => panels.current.value ?? 'general');

export function setSettingsPanel(id: unknown): void {
  const panel = panelNamed(id);
  if (!navigation.peek().panels.includes(panel)) text.value = '';
  panels.goTo(panel);
}

export function searchPanels(wanted: string): void {
  const before = shownPanel.peek();
  text.value = wanted;
  const { panels: left, isUnmatched } = navigation.peek();
  if (isUnmatched) showInSettings('No matching settings');
  setSettingsPanel(left.includes(before) ? before : left[0]);
}
