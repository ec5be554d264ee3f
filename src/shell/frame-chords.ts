/** The chords that a page in a frame leaves alone: the workbench takes them. */

/**
 * A script that passes on each chord, once the page's own listeners have seen it: the browser would reload or close the
 * whole workbench. What edits text, and the developer tools, stay with the page. Ctrl and the wheel would shrink or enlarge
 * the workbench, too. It runs beside the page, which never learns the `sign`, and tells the workbench at once: what is typed
 * until that has the keyboard goes to the page.
 */
export const passChords = (sign: string): string => `(() => {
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
    const chord = { key, code, ctrlKey, metaKey, altKey, shiftKey, repeat };
    parent.postMessage({ sign: ${JSON.stringify(sign)}, chord }, '*');
  };
  addEventListener('keydown', () => addEventListener('keydown', take, { once: true }), { capture: true });
  addEventListener('wheel', (event) => event.ctrlKey && event.preventDefault(), { passive: false });
})()`;
