/** The chords that a page in a frame leaves alone: the workbench takes them. */
import type { FrameChord } from './channels.ts';

/**
 * Gives the next chord that the page leaves alone, once its own listeners have seen it: the browser would reload or
 * close the whole workbench. What edits text, and the developer tools, stay with the page. Ctrl and the wheel would
 * shrink or enlarge the workbench, too.
 */
const NEXT_CHORD = `(globalThis.nextChord ??= (() => {
  const chords = [];
  let wake = () => {};
  const take = (event) => {
    const { key, code, ctrlKey, metaKey, altKey, shiftKey, repeat } = event;
    const isCommand = ctrlKey || metaKey;
    const types = event.getModifierState('AltGraph') || (altKey && !isCommand && /mac/i.test(navigator.platform));
    const textKeys = shiftKey ? /^(z|Arrow.*|Home|End)$/i : /^([acvxyz]|Arrow.*|Home|End|Backspace|Delete|Insert)$/i;
    const edits = isCommand && !altKey && textKeys.test(key);
    const isForTools = key === 'F12' || (isCommand && shiftKey && /^i$/i.test(key));
    const isChord = isCommand || altKey || /^F\\d+$/.test(key);
    if (event.defaultPrevented || !event.isTrusted || !isChord || types || edits || isForTools) return;
    event.preventDefault();
    chords.push({ key, code, ctrlKey, metaKey, altKey, shiftKey, repeat });
    wake();
  };
  addEventListener('keydown', () => addEventListener('keydown', take, { once: true }), { capture: true });
  addEventListener('wheel', (event) => event.ctrlKey && event.preventDefault(), { passive: false });
  return async () => {
    while (!chords.length) await new Promise((resolve) => (wake = resolve));
    return chords.shift();
  };
})())()`;

/** Goes on as long as the page is there; `evaluate` runs a script beside it. */
export async function hearChords(
  evaluate: (script: string) => Promise<unknown>,
  tell: (chord: FrameChord) => void,
): Promise<void> {
  for (;;) {
    const chord = await evaluate(NEXT_CHORD);
    if (!chord) return;
    tell(chord as FrameChord);
  }
}
