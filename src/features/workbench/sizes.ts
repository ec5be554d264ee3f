/** How wide and high the parts of the workbench may be, in px, for a window of a given size. */

/** The sidebar's width holds the activity bar too. */
export const PRIMARY_SIDEBAR_WIDTH_DEFAULT = 372;
export const PRIMARY_SIDEBAR_MIN_PX = 212;
const PRIMARY_SIDEBAR_MAX_CAP_PX = 900;
/** Kept free for the editor and the AI column. */
const PRIMARY_SIDEBAR_WINDOW_RESERVE_PX = 420;

const ASSISTANT_PANEL_WIDTH_DEFAULT = 380;
export const ASSISTANT_PANEL_MIN_PX = 280;
const ASSISTANT_PANEL_MAX_CAP_PX = 720;
/** Kept free for the editor: enough to read and write code in. */
const ASSISTANT_PANEL_EDITOR_RESERVE_PX = 420;

/** In a window this wide or narrower the AI column floats over the editor. */
export const FLOATING_MAX_WINDOW_PX = 1460;

export const TERMINAL_PANEL_MIN_HEIGHT = 170;
export const TERMINAL_PANEL_HEIGHT_DEFAULT = 260;
export const TERMINAL_PANEL_RATIO_DEFAULT = 0.55;

const within = (low: number, value: number, high: number) => Math.min(high, Math.max(low, value));

export const getPrimarySidebarMaxPx = (windowWidth: number): number =>
  within(
    PRIMARY_SIDEBAR_MIN_PX + 40,
    windowWidth - PRIMARY_SIDEBAR_WINDOW_RESERVE_PX,
    PRIMARY_SIDEBAR_MAX_CAP_PX,
  );

/** Until the person has pulled it wider it takes no larger share of a small window. */
export const getAssistantPanelUsualPx = (windowWidth: number): number =>
  ASSISTANT_PANEL_WIDTH_DEFAULT * Math.min(1, windowWidth / 1600);

/** `room`: what the sidebar leaves of the window. */
export const getAssistantPanelMaxPx = (room: number): number =>
  within(ASSISTANT_PANEL_MIN_PX + 20, room - ASSISTANT_PANEL_EDITOR_RESERVE_PX, ASSISTANT_PANEL_MAX_CAP_PX);

/** The bottom panel takes at most `ratio` of the window and leaves the editor 240 px, but may always reach 280. */
export function getTerminalPanelMaxHeightPx(windowHeight: number, ratio: number): number {
  const height = Math.max(420, windowHeight);
  const share = within(0.45, ratio || TERMINAL_PANEL_RATIO_DEFAULT, 0.62);
  return Math.max(280, Math.min(Math.floor(height * share), height - 240));
}

/** A stored size; anything that is not a number above 0 gives undefined. */
export function readSize(stored: string | null): number | undefined {
  const size = Number.parseFloat(stored ?? '');
  return size > 0 && Number.isFinite(size) ? size : undefined;
}

/** A stored share of the window's height that the bottom panel may take. */
export function readRatio(stored: string | null): number | undefined {
  const ratio = Number(stored?.trim() || Number.NaN);
  return ratio >= 0.25 && ratio <= 0.9 ? ratio : undefined;
}
