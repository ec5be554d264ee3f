/** Where the mode menu stands: over its button when there is room in the AI column, and never outside it. */

interface Edges {
  readonly left: number;
  readonly top: number;
  readonly bottom: number;
}

const GAP = 6;
const WINDOW_MARGIN = 8;
const COLUMN_MARGIN = 4;

export function placeModeMenu(
  button: Edges,
  measured: { readonly width: number; readonly height: number },
  column: Pick<Edges, 'top' | 'bottom'>,
  windowWidth: number,
): { left: number; top: number } {
  const width = Math.max(220, measured.width);
  const height = Math.max(120, measured.height);
  const below = column.bottom - button.bottom - GAP;
  const above = button.top - column.top - GAP;
  const opensUpward = below < height && above >= 0.65 * height;
  const top = opensUpward ? button.top - height - GAP : button.bottom + GAP;
  const highest = column.top + COLUMN_MARGIN;
  const lowest = Math.max(highest, column.bottom - height - COLUMN_MARGIN);
  return {
    left: Math.max(WINDOW_MARGIN, Math.min(button.left, windowWidth - width - WINDOW_MARGIN)),
    top: Math.min(Math.max(highest, top), lowest),
  };
}
