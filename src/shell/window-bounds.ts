/** Where windows stand, and how large they are. */
import type { OpenWindow } from './page-dialogs.ts';
import type { Pipe } from './pipe.ts';

/** Two also stand side by side: on many screens a half is less. */
const SMALLEST = { width: 1024, height: 700 };
/** Whoever still pulls at its edge has paused for so long, in ms. */
const PAUSE_MS = 250;

const boundsOf = (pipe: Pipe, { target }: OpenWindow) =>
  pipe.send('Browser.getWindowForTarget', { targetId: target });

const resizes = new WeakMap<OpenWindow, NodeJS.Timeout>();

/** The engine knows no smallest size: a window that was made smaller grows back once it is let go. */
export function keepSize(pipe: Pipe, window: OpenWindow): void {
  clearTimeout(resizes.get(window));
  const timer = setTimeout(() => void grow(pipe, window).catch(() => {}), PAUSE_MS);
  resizes.set(window, timer);
}

async function grow(pipe: Pipe, window: OpenWindow): Promise<void> {
  const { windowId, bounds, screen } = await standingOf(pipe, window);
  const { width = 0, height = 0, windowState } = bounds;
  const wide = Math.max(width, Math.min(SMALLEST.width, Math.floor(screen.width / 2)));
  const high = Math.max(height, Math.min(SMALLEST.height, screen.height));
  if (windowState !== 'normal' || (wide === width && high === height)) return;
  await pipe.send('Browser.setWindowBounds', { windowId, bounds: { width: wide, height: high } });
}

/** Of a window that opens. */
export async function place(pipe: Pipe, window: OpenWindow, all: readonly OpenWindow[]): Promise<void> {
  await fitScreen(pipe, window);
  await stepAside(pipe, window, all);
}

/** It may open on a smaller screen than the one before: what stands below its edge, as the status line, nobody would see. */
async function fitScreen(pipe: Pipe, window: OpenWindow): Promise<void> {
  const { windowId, bounds, screen } = await standingOf(pipe, window);
  const { width = 0, height = 0, windowState } = bounds;
  if (windowState !== 'normal' || (width <= screen.width && height <= screen.height)) return;
  await pipe.send('Browser.setWindowBounds', { windowId, bounds: screen });
}

async function standingOf(pipe: Pipe, window: OpenWindow) {
  const expression =
    '({ left: screen.availLeft, top: screen.availTop, width: screen.availWidth, height: screen.availHeight })';
  const [{ windowId, bounds }, screen] = await Promise.all([
    boundsOf(pipe, window),
    pipe.send('Runtime.evaluate', { expression, returnByValue: true }, window.session),
  ]);
  type Place = Record<'left' | 'top' | 'width' | 'height', number>;
  return { windowId, bounds, screen: screen.result.value as Place };
}

const ASIDE = 32;

/** A window that opens exactly on top of another looks as if nothing had happened. */
async function stepAside(pipe: Pipe, window: OpenWindow, all: readonly OpenWindow[]): Promise<void> {
  const { windowId, bounds, screen } = await standingOf(pipe, window);
  const others = await Promise.all(
    all.filter((other) => other !== window).map((other) => boundsOf(pipe, other)),
  );
  const { left = 0, top = 0, width = 0, height = 0, windowState } = bounds;
  const isCovering = others.some((other) => other.bounds.left === left && other.bounds.top === top);
  if (windowState !== 'normal' || !isCovering) return;
  const aside = {
    left: left + ASIDE,
    top: top + ASIDE,
    width: Math.min(width, screen.left + screen.width - left - ASIDE),
    height: Math.min(height, screen.top + screen.height - top - ASIDE),
  };
  await pipe.send('Browser.setWindowBounds', { windowId, bounds: aside });
}

export async function bringToFront(pipe: Pipe, window: OpenWindow): Promise<void> {
  const { windowId, bounds } = await boundsOf(pipe, window);
  if (bounds.windowState === 'minimized') {
    await pipe.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
  }
  await pipe.send('Page.bringToFront', undefined, window.session);
}
