/** The bottom panel: which tab it shows and how high it is. */
import { computed, type ReadonlySignal, signal } from '@preact/signals';
import { readText, writeText } from '../../../ui/storage.ts';
import { settings } from '../../preferences/page/settings.ts';
import { beforeFolderChange } from '../../workspace/page/folder.ts';
import {
  getTerminalPanelMaxHeightPx,
  readRatio,
  readSize,
  TERMINAL_PANEL_HEIGHT_DEFAULT,
  TERMINAL_PANEL_MIN_HEIGHT,
  TERMINAL_PANEL_RATIO_DEFAULT,
} from '../sizes.ts';
import { createExtent, type Extent } from './extent.ts';
import { goBackFrom, isBusyIn, settle } from './focus.ts';
import { windowSize } from './layout.ts';
import { panelTabs } from './places.ts';

const TERMINAL_PANEL_HEIGHT_KEY = 'kuv.ide.terminalPanelHeight';
const TERMINAL_PANEL_MAX_RATIO_KEY = 'kuv.ide.terminalPanelMaxRatio';

const tab = signal('terminal');
const open = signal(false);

/** Folders that were left for another with a terminal on show. */
const leftWithTerminal = new Set<string>();
export const wasTerminalShownIn = (path: string): boolean => leftWithTerminal.has(path);

/**
 * What one types for the next folder would go to a shell of the last one: that stays only under who works there while the
 * folder changes. Nor does another start there unasked: the person's prompt may start what that folder's git names.
 */
beforeFolderChange(({ from, to }) => {
  if (to && bottomPanel.peek() === 'terminal') leftWithTerminal.add(from);
  else leftWithTerminal.delete(from);
  const isLeft = tab.peek() === 'terminal' && !isBusyIn('.bottom-panel');
  if (from && (!to || isLeft)) hidePanel();
});

/** Id of the tab that the bottom panel shows; empty while the panel is hidden. */
export const bottomPanel: ReadonlySignal<string> = computed(() => {
  const tabs = panelTabs.value;
  if (!open.value || tabs.length === 0) return '';
  return tabs.some(({ id }) => id === tab.value) ? tab.value : tabs[0]!.id;
});

/** Shows the bottom panel on a tab, or on the one it showed last. */
export function showPanel(id: string = tab.peek()): void {
  tab.value = id;
  open.value = true;
}

/** Whatever runs in it goes on. The next key already belongs to where the keyboard came from. */
export function hidePanel(): void {
  goBackFrom('.bottom-panel *');
  open.value = false;
  settle();
}

const storedHeight = () => readSize(readText(TERMINAL_PANEL_HEIGHT_KEY));
const storedRatio = () => readRatio(readText(TERMINAL_PANEL_MAX_RATIO_KEY));

/** The share of the window's height that the panel may take. */
const ratio = signal(storedRatio() ?? TERMINAL_PANEL_RATIO_DEFAULT);
const height = createExtent({
  start: storedHeight() ?? TERMINAL_PANEL_HEIGHT_DEFAULT,
  least: TERMINAL_PANEL_MIN_HEIGHT,
  most: () => getTerminalPanelMaxHeightPx(windowSize.value.height, ratio.value),
  keep: (px) => writeText(TERMINAL_PANEL_HEIGHT_KEY, String(px)),
});

/** Whether the panel is as high as the window allows; a restart forgets it. */
const isMaximized = signal(false);

export const panelHeight: Extent = {
  ...height,
  now: computed(() => (isMaximized.value ? height.most.value : height.now.value)),
  /** A maximised panel becomes an ordinary one of that height. */
  resize(to) {
    height.resize(to);
    isMaximized.value = false;
  },
};

export function togglePanelMaximized(): void {
  isMaximized.value = !isMaximized.peek();
  if (!isMaximized.peek()) height.keep();
}

/** Takes over the height and share that this or another window has stored, where that is wanted. */
export function pullSharedTerminalLayoutFromStorage(): void {
  if (!settings.peek().uiPreferences.syncLayoutsAcrossWindows) return;
  ratio.value = storedRatio() ?? ratio.peek();
  height.resize(storedHeight() ?? height.now.peek());
}

window.addEventListener('storage', ({ key, newValue }) => {
  const isOurs = key === TERMINAL_PANEL_HEIGHT_KEY || key === TERMINAL_PANEL_MAX_RATIO_KEY;
  if (isOurs && newValue) pullSharedTerminalLayoutFromStorage();
});
