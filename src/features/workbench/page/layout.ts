/**
 * The columns of the workbench: which section the sidebar shows, whether the sidebar and the AI column are
 * open, and how wide they are.
 */
import { computed, effect, type ReadonlySignal, signal } from '@preact/signals';
import { readText, writeText } from '../../../ui/storage.ts';
import { changeSettings, saveSettings, settings } from '../../preferences/page/settings.ts';
import { showStatus } from '../../status/page/status.ts';
import {
  ASSISTANT_PANEL_WIDTH_DEFAULT,
  clampAssistantPanelWidthPx,
  clampPrimarySidebarWidthPx,
  FLOATING_MAX_WINDOW_PX,
  getAssistantPanelMaxPx,
  PRIMARY_SIDEBAR_WIDTH_DEFAULT,
  readSize,
} from '../sizes.ts';
import { sidebarSections } from './places.ts';

/** Inner size of the window in px. */
export const windowSize = signal({ width: window.innerWidth, height: window.innerHeight });

const section = signal('explorer');
/** Id of the section that the sidebar shows. */
export const sidebarSection: ReadonlySignal<string> = section;

/** Whether the sidebar shows; the settings keep it. */
export const sidebarShown = computed(() => settings.value.uiPreferences.primarySidebarVisible);
const withSidebar = (primarySidebarVisible: boolean) => ({
  uiPreferences: { ...settings.peek().uiPreferences, primarySidebarVisible },
});

const open = signal(false);
/** Whether the AI column shows. It starts closed. */
export const assistantOpen: ReadonlySignal<boolean> = open;

/** Whether the AI column lies over the editor instead of beside it. */
export const assistantFloats = computed(() => windowSize.value.width <= FLOATING_MAX_WINDOW_PX);

/** The editor keeps clear of a floating AI column as long as this much is left to it, in px. */
const USEFUL_EDITOR_WIDTH = 420;
export const assistantCovers = computed(() => {
  const taken = (sidebarShown.value ? sidebar.width.value : 0) + assistant.width.value;
  return assistantFloats.value && windowSize.value.width - taken < USEFUL_EDITOR_WIDTH;
});

interface Column {
  readonly key: string;
  readonly normal: number;
  readonly clamp: (width: number) => number;
}

const room = () => windowSize.peek().width;
const sidebar = column({
  key: 'kuv_ide_primary_sidebar_width_px',
  normal: PRIMARY_SIDEBAR_WIDTH_DEFAULT,
  clamp: (width) => clampPrimarySidebarWidthPx(width, room()),
});
const takenBySidebar = () => (sidebarShown.peek() ? sidebar.width.peek() : 0);
const assistant = column({
  key: 'kuv_ide_assistant_panel_width_px',
  normal: ASSISTANT_PANEL_WIDTH_DEFAULT,
  clamp: (width) => clampAssistantPanelWidthPx(width, room(), takenBySidebar()),
});

function column({ key, normal, clamp }: Column) {
  const width = signal(clamp(readSize(readText(key)) ?? normal));
  return {
    /** In force now, in px. */
    width: width as ReadonlySignal<number>,
    resize: (to: number) => void (width.value = clamp(to)),
    /** Keeps the width in force for the next start and for other windows. */
    keep: () => writeText(key, String(width.peek())),
  };
}

export { assistant as assistantWidth, sidebar as sidebarWidth };

// A smaller window narrows the columns, the sidebar first; what is stored stays as the person left it.
window.addEventListener('resize', () => {
  windowSize.value = { width: window.innerWidth, height: window.innerHeight };
  sidebar.resize(sidebar.width.peek());
  assistant.resize(assistant.width.peek());
});
effect(() => {
  void sidebarShown.value;
  assistant.resize(assistant.width.peek());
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
}

export const toggleAssistantPanel = (): void => setAssistantPanelOpen(!open.peek());

/** The AI column's width before it was maximised; undefined while there is nothing to go back to. */
let widthBefore: number | undefined;

/** Widens the AI column as far as it goes, or gives it back the width that it had. */
export function toggleAssistantPanelMaxWidth(): void {
  setAssistantPanelOpen(true);
  const most = getAssistantPanelMaxPx(room(), takenBySidebar());
  const now = assistant.width.peek();
  const isWidest = now >= most - 8;
  const target = widthBefore ?? (isWidest ? ASSISTANT_PANEL_WIDTH_DEFAULT : most);
  const maximised = widthBefore === undefined ? !isWidest : widthBefore >= most - 8;
  widthBefore = widthBefore === undefined ? now : undefined;
  assistant.resize(target);
  assistant.keep();
  showStatus(maximised ? 'AI panel maximized' : 'AI panel width restored');
}
