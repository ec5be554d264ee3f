/**
 * While one page takes the other's place in a frame the engine drops each press there, and what one types then would go on where
 * one was. So the press goes past the frame meanwhile, and takes the keyboard to it.
 */
import type { WebViewEvent } from '../channels.ts';

/** So long, in ms, a page takes to be drawn once it is there. */
const DRAWN_MS = 60;

/** Gives back what is to hear of all that happens in the frame. */
export function catchDroppedPresses(frame: HTMLIFrameElement): (event: WebViewEvent) => void {
  frame.parentElement!.addEventListener('mousedown', (event) => {
    // Else the keyboard would stand nowhere.
    event.preventDefault();
    frame.focus();
  });
  let isAwaited = false;
  let drawing: ReturnType<typeof setTimeout> | undefined;
  return ({ kind }) => {
    if (isAwaited && kind === 'moved') {
      frame.style.pointerEvents = 'none';
      clearTimeout(drawing);
      drawing = setTimeout(() => (frame.style.pointerEvents = ''), DRAWN_MS);
    }
    // Until then the page before it is still of use.
    isAwaited = kind === 'started';
  };
}
