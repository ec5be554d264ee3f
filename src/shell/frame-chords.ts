/** What a page in a frame leaves to the workbench: chords, and how it is printed. */

/**
 * A script that passes on each chord, once the page's own listeners have seen it: the browser would reload or close the
 * whole workbench. What edits text or leads back, and the developer tools, stay with the page, and the keys that enlarge the whole
 * window with the engine. Ctrl and the wheel would do that, too, where one means the page. It runs beside the page, which never learns the `sign`, and tells the workbench at once: what is typed
 * until that has the keyboard goes to the page.
 *
 * "Print…" in the engine's menu over the page means the workbench, which shows it alone then and has to know how long it is.
 */
export const passChords = (sign: string): string => `(() => {
  const tell = (message) => parent.postMessage({ sign: ${JSON.stringify(sign)}, ...message }, '*');
  let leftAt = -Infinity;
  const stay = () => (leftAt = -Infinity);
  const take = (event) => {
    const { key, code, keyCode, ctrlKey, metaKey, altKey, shiftKey, repeat } = event;
    const isCommand = ctrlKey || metaKey;
    const types = event.getModifierState('AltGraph') || (altKey && !isCommand && /mac/i.test(navigator.platform));
    const textKeys = shiftKey ? /^(z|Arrow.*|Home|End)$/i : /^([acvxyz]|Arrow.*|Home|End|Backspace|Delete|Insert)$/i;
    // The same on a keyboard that writes no Latin letters.
    const name = keyCode >= 65 && keyCode <= 90 ? String.fromCharCode(keyCode) : key;
    const edits = isCommand && !altKey && textKeys.test(name);
    const isForTools = key === 'F12' || (isCommand && shiftKey && name === 'I');
    const zooms = isCommand && (/^[0+=-]$/.test(key) || code === 'Digit0');
    const leadsBack = altKey && !isCommand && /^Arrow(Left|Right)$/.test(key);
    const isChord = isCommand || altKey || /^F\\d+$/.test(key);
    if (event.isTrusted && key.length === 1 && (!isChord || types) && event.timeStamp - leftAt < 1000) tell({ typed: key });
    if (event.defaultPrevented || !event.isTrusted || !isChord || types || edits || zooms || leadsBack || isForTools) return;
    event.preventDefault();
    leftAt = event.timeStamp;
    tell({ chord: { key, code, keyCode, ctrlKey, metaKey, altKey, shiftKey, repeat } });
  };
  // The engine leaves that out in a frame, also where the page before had the keyboard.
  const begin = () => document.hasFocus() && document.querySelector('[autofocus]')?.focus();
  if (document.readyState === 'loading') addEventListener('DOMContentLoaded', begin);
  else begin();
  addEventListener('contextmenu', () => tell({ height: document.documentElement.scrollHeight }), { capture: true });
  addEventListener('keydown', () => addEventListener('keydown', take, { once: true }), { capture: true });
  for (const name of ['focus', 'pointerdown']) addEventListener(name, stay, { capture: true });
  addEventListener('wheel', (event) => event.ctrlKey && event.preventDefault(), { passive: false });
})()`;
