/** Whether the inspection panel shows, and how wide it is. */
import { signal } from '@preact/signals';
import { readText, writeText } from '../../../ui/storage.ts';
import { showStatus } from '../../status/page/status.ts';
import { createExtent } from '../../workbench/page/extent.ts';
import { setAssistantPanelOpen, windowSize } from '../../workbench/page/layout.ts';

export const isPanelOpen = signal(false);

/** The AI column makes room for it. */
function openPanel(): void {
  isPanelOpen.value = true;
  setAssistantPanelOpen(false);
  showStatus('Dadazere-ZI open');
}

export function closePanel(): void {
  isPanelOpen.value = false;
  showStatus('Dadazere-ZI closed');
}

/**
 * peek reads without subscribing, so an effect that toggles the panel is not run again by its own
 * change.
 */
export const togglePanel = (): void => (isPanelOpen.peek() ? closePanel() : openPanel());

const WIDTH_KEY = 'kuv.roboticsEr.panelWidth';
const DEFAULT_WIDTH = 400;
const MIN_WIDTH = 320;
const MAX_WIDTH = 720;
/**
 * Nothing stored gives 0, and text that is no number gives NaN; neither passes the range check
 * below, so the width starts at 400.
 */
const kept = Number(readText(WIDTH_KEY) ?? '');

export const panelWidth = createExtent({
  start: kept >= MIN_WIDTH && kept <= MAX_WIDTH ? kept : DEFAULT_WIDTH,
  least: MIN_WIDTH,
  // A window of 900 px allows 630; one of 1100 px would allow 770 and is held at 720.
  most: () => Math.min(MAX_WIDTH, Math.floor(windowSize.value.width * 0.7)),
  keep: (px) => writeText(WIDTH_KEY, String(px)),
});
