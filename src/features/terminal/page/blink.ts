/**
 * The blinking cursor, by a timer: the component's own is an endless animation, for which the engine draws sixty
 * times a second. It rests once nothing has moved for a while.
 */
import type { Terminal } from '@xterm/xterm';

const HALF_MS = 500;
/** Even, so that the cursor rests while it shows. */
const CHANGES = 20;

/** To be called once the terminal has its element. */
export function blinkCursor({ element, textarea, onCursorMove }: Terminal): void {
  let timer: number | undefined;
  let left = 0;
  const show = (isOff: boolean) => element!.classList.toggle('terminal-cursor-off', isOff);
  const stop = () => {
    clearInterval(timer);
    show(false);
  };
  const start = () => {
    stop();
    if (document.activeElement !== textarea) return;
    left = CHANGES;
    timer = window.setInterval(() => {
      show(left-- % 2 === 0);
      if (left === 0) stop();
    }, HALF_MS);
  };
  textarea!.addEventListener('focus', start);
  textarea!.addEventListener('blur', stop);
  onCursorMove(start);
}
