/** The bottom panel: which tab it shows and how high it is. */
import { computed, type ReadonlySignal, signal } from '@preact/signals';
import { readText, writeText } from '../../../ui/storage.ts';
import { settings } from '../../preferences/page/settings.ts';
import { folder } from '../../workspace/page/folder.ts';
import {
  clampTerminalPanelHeight,
  getTerminalPanelMaxHeightPx,
  readRatio,
  readSize,
  TERMINAL_PANEL_HEIGHT_DEFAULT,
  TERMINAL_PANEL_RATIO_DEFAULT,
} from '../sizes.ts';
import { windowSize } from './layout.ts';
import { panelTabs } from './places.ts';

const TERMINAL_PANEL_HEIGHT_KEY = 'kuv.ide.terminalPanelHeight';
const TERMINAL_PANEL_MAX_RATIO_KEY = 'kuv.ide.terminalPanelMaxRatio';

const tab = signal('terminal');
const open = signal(false);

/** Id of the tab that the bottom panel shows; empty while the panel is hidden. */
export const bottomPanel: ReadonlySignal<string> = computed(() => {
  const tabs = panelTabs.value;
  if (!open.value || tabs.length === 0) return '';
  return tabs.some(({ id }) => id === tab.value) ? tab.value : tabs[0]!.id;
});

const onWelcome = signal(false);
/** Whether it was last asked for while no folder was open: only then does it show below the welcome screen. */
export const panelOnWelcome: ReadonlySignal<boolean> = onWelcome;

/** Shows the bottom panel on a tab, or on the one it showed last. */
export function showPanel(id: string = tab.peek()): void {
  onWelcome.value = folder.peek() === '';
  tab.value = id;
  open.value = true;
}

export function hidePanel(): void {
  open.value = false;
}

export const panelRatio = signal(TERMINAL_PANEL_RATIO_DEFAULT);
const height = signal(TERMINAL_PANEL_HEIGHT_DEFAULT);
const clamp = (px: number) => clampTerminalPanelHeight(px, windowSize.value.height, panelRatio.value);

/** Whether the panel is as high as the window allows; a restart forgets it. */
export const panelMaximized = signal(false);

/** On screen, in px. */
export const panelHeight = computed(() =>
  panelMaximized.value
    ? getTerminalPanelMaxHeightPx(windowSize.value.height, panelRatio.value)
    : clamp(height.value),
);

/** Gives the panel a height; a maximised one becomes an ordinary one of that height. */
export function resizePanel(px: number): void {
  height.value = clamp(px);
  panelMaximized.value = false;
}

export const keepPanelHeight = (): void => writeText(TERMINAL_PANEL_HEIGHT_KEY, String(height.peek()));

export function togglePanelMaximized(): void {
  panelMaximized.value = !panelMaximized.peek();
  if (!panelMaximized.peek()) keepPanelHeight();
}

/** Takes over the height and share that this or another window has stored, where that is wanted. */
export function pullSharedTerminalLayoutFromStorage(): void {
  if (!settings.peek().uiPreferences.syncLayoutsAcrossWindows) return;
  height.value = clamp(readSize(readText(TERMINAL_PANEL_HEIGHT_KEY)) ?? height.peek());
  panelRatio.value = readRatio(readText(TERMINAL_PANEL_MAX_RATIO_KEY)) ?? panelRatio.peek();
}
pullSharedTerminalLayoutFromStorage();

window.addEventListener('storage', ({ key, newValue }) => {
  const isOurs = key === TERMINAL_PANEL_HEIGHT_KEY || key === TERMINAL_PANEL_MAX_RATIO_KEY;
  if (isOurs && newValue) pullSharedTerminalLayoutFromStorage();
});
