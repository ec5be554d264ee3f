/**
 * The columns of the workbench: which section the sidebar shows, whether the sidebar and the AI column are
 * open, and how wide they are.
 */
import { computed, type ReadonlySignal, signal } from '@preact/signals';
import { hasDesktop } from '../../../bridge/page/bridge.ts';
import { readText, writeText } from '../../../ui/storage.ts';
import { changeSettings, saveSettings, settings } from '../../preferences/page/settings.ts';
import { showStatus } from '../../status/page/status.ts';
import {
  ASSISTANT_PANEL_MIN_PX,
  FLOATING_MAX_WINDOW_PX,
  getAssistantPanelMaxPx,
  getAssistantPanelUsualPx,
  getPrimarySidebarMaxPx,
  PRIMARY_SIDEBAR_MIN_PX,
  PRIMARY_SIDEBAR_WIDTH_DEFAULT,
  readSize,
} from '../sizes.ts';
import { createExtent } from './extent.ts';
import { sidebarSections } from './places.ts';

const SIDEBAR_WIDTH_KEY = 'kuv_ide_primary_sidebar_width_px';
const ASSISTANT_WIDTH_KEY = 'kuv_ide_assistant_panel_width_px';
const ASSISTANT_OPEN_KEY = 'kuv_ide_assistant_panel_open';

/** Inner size of the window in px. */
export const windowSize = signal({ width: window.innerWidth, height: window.innerHeight });

const section = signal('explorer');
/** Id of the section that the sidebar shows. */
export const sidebarSection: ReadonlySignal<string> = section;

/** Whether the sidebar shows; the settings keep it. All its sections are about the person's machine. */
export const sidebarShown = computed(() => hasDesktop && settings.value.uiPreferences.primarySidebarVisible);
const withSidebar = (primarySidebarVisible: boolean) => ({
  uiPreferences: { ...settings.peek().uiPreferences, primarySidebarVisible },
});

const open = signal(!hasDesktop || readText(ASSISTANT_OPEN_KEY) === 'true');
/** Whether the AI column shows. With a folder to look at it is closed until the person opens it, and then stays as they left it. */
export const assistantOpen: ReadonlySignal<boolean> = open;

export const sidebarWidth = createExtent({
  start: readSize(readText(SIDEBAR_WIDTH_KEY)) ?? PRIMARY_SIDEBAR_WIDTH_DEFAULT,
  least: PRIMARY_SIDEBAR_MIN_PX,
  most: () => getPrimarySidebarMaxPx(windowSize.value.width),
  keep: (px) => writeText(SIDEBAR_WIDTH_KEY, String(px)),
});

const besideSidebar = computed(
  () => windowSize.value.width - (sidebarShown.value ? sidebarWidth.now.value : 0),
);
export const assistantWidth = createExtent({
  start: readSize(readText(ASSISTANT_WIDTH_KEY)) ?? (() => getAssistantPanelUsualPx(windowSize.value.width)),
  least: ASSISTANT_PANEL_MIN_PX,
  most: () => getAssistantPanelMaxPx(besideSidebar.value),
  keep: (px) => writeText(ASSISTANT_WIDTH_KEY, String(px)),
});

const mark = signal('');
/** What waits for the person in the AI column, in words; empty when nothing does. */
export const assistantMark: ReadonlySignal<string> = mark;
export const markAssistant = (waits: string): void => void (mark.value = waits);

/** Whether the AI column lies over the editor instead of beside it. */
export const assistantFloats = computed(() => windowSize.value.width <= FLOATING_MAX_WINDOW_PX);

/** The editor keeps clear of a floating AI column as long as this much is left to it, in px. */
const LEAST_EDITOR_WIDTH = 240;
export const assistantCovers = computed(
  () => assistantFloats.value && besideSidebar.value - assistantWidth.now.value < LEAST_EDITOR_WIDTH,
);

// What it covers comes to the front as soon as the person works there.
document.addEventListener('focusin', ({ target }) => {
  if (assistantCovers.peek() && (target as Element).closest('.editor-area')) setAssistantPanelOpen(false);
});

window.addEventListener('resize', () => {
  windowSize.value = { width: window.innerWidth, height: window.innerHeight };
});

/** Shows a section of the sidebar, and the sidebar with it. */
export function showSection(id: string): void {
  if (!sidebarSections.peek().some((place) => place.id === id)) return;
  section.value = id;
  if (!sidebarShown.peek()) changeSettings(withSidebar(true));
}

export function togglePrimarySidebar(): void {
  // Should it not be kept, the sidebar still does as it was told.
  saveSettings(withSidebar(!sidebarShown.peek())).catch(() => {});
}

export function setAssistantPanelOpen(show: boolean): void {
  open.value = show;
  writeText(ASSISTANT_OPEN_KEY, String(show));
}

export const toggleAssistantPanel = (): void => setAssistantPanelOpen(!open.peek());

/** The AI column's width before it was maximised; undefined while there is nothing to go back to. */
let widthBefore: number | undefined;

/** Widens the AI column as far as it goes, or gives it back the width that it had. */
export function toggleAssistantPanelMaxWidth(): void {
  setAssistantPanelOpen(true);
  const most = assistantWidth.most.peek();
  const now = assistantWidth.now.peek();
  const isWidest = now >= most - 8;
  const target = widthBefore ?? (isWidest ? getAssistantPanelUsualPx(windowSize.peek().width) : most);
  const maximised = widthBefore === undefined ? !isWidest : widthBefore >= most - 8;
  widthBefore = widthBefore === undefined ? now : undefined;
  assistantWidth.resize(target);
  assistantWidth.keep();
  showStatus(maximised ? 'AI panel maximized' : 'AI panel width restored');
}
