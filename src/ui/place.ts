/** Where something that floats (a menu, a tip, a panel) stands beside what it belongs to. */

export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface Box extends Size {
  readonly left: number;
  readonly top: number;
}

/**
 * `below` and `above`: left edges in line. `below-end` and `above-end`: right edges in line. `beside`: to the
 * right, top edges in line.
 */
export type PlaceRule = 'below' | 'below-end' | 'above' | 'above-end' | 'beside';

/** The window's edge stays free by this much, in px. */
const MARGIN = 8;

/**
 * The corner for something of `size` that belongs to `anchor`. It goes to the other side when it does not fit,
 * and never leaves the window. `gap` may be negative: then the two overlap.
 */
export function place(
  anchor: Box,
  size: Size,
  rule: PlaceRule,
  gap: number,
  window = viewport(),
): { left: number; top: number } {
  const right = anchor.left + anchor.width;
  const bottom = anchor.top + anchor.height;
  const inside = (value: number, length: number, room: number) =>
    Math.max(MARGIN, Math.min(value, room - MARGIN - length));

  if (rule === 'beside') {
    const fits = right + gap + size.width <= window.width - MARGIN;
    return {
      left: Math.max(MARGIN, fits ? right + gap : anchor.left - gap - size.width),
      top: inside(anchor.top, size.height, window.height),
    };
  }
  const under = bottom + gap;
  const over = anchor.top - gap - size.height;
  const fitsUnder = under + size.height <= window.height - MARGIN;
  const fitsOver = over >= MARGIN;
  const isUnder = rule.startsWith('below') ? fitsUnder || !fitsOver : !fitsOver && fitsUnder;
  return {
    left: inside(rule.endsWith('-end') ? right - size.width : anchor.left, size.width, window.width),
    top: inside(isUnder ? under : over, size.height, window.height),
  };
}

const viewport = (): Size => ({ width: globalThis.innerWidth, height: globalThis.innerHeight });

/** Moves a fixed element to its place beside `anchor`. */
export function placeElement(element: HTMLElement, anchor: Box, rule: PlaceRule, gap: number): void {
  const { left, top } = place(anchor, element.getBoundingClientRect(), rule, gap);
  element.style.left = `${left}px`;
  element.style.top = `${top}px`;
}

/** Keeps a fixed element at its place while its size changes, until the function given back is called. */
export function keepPlaced(element: HTMLElement, anchor: Element, rule: PlaceRule, gap: number): () => void {
  const put = () => placeElement(element, anchor.getBoundingClientRect(), rule, gap);
  put();
  const watch = new ResizeObserver(put);
  watch.observe(element);
  return () => watch.disconnect();
}
