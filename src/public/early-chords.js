// A chord has the Latin letter of its key, whatever that writes: Ctrl+S saves on an Arabic keyboard, too.
const nameChord = (event) => {
  const { ctrlKey, metaKey, altKey, shiftKey, keyCode } = event;
  const types = event.getModifierState('AltGraph') || (altKey && !ctrlKey && /mac/i.test(navigator.platform));
  if (!(ctrlKey || metaKey || altKey) || types) return;
  const isOfLetter = keyCode >= 65 && keyCode <= 90;
  const isForeign = /^[^\p{ASCII}\p{Script=Latin}]+$/u.test(event.key);
  const sign = isOfLetter ? String.fromCharCode(keyCode) : isForeign && { 188: ',', 190: '.' }[keyCode];
  if (sign) Object.defineProperty(event, 'key', { value: shiftKey ? sign : sign.toLowerCase() });
};
addEventListener('keydown', nameChord, { capture: true });

// A chord that is pressed before the page can hear it waits, with what is typed after it. `ui/whole-page.ts` takes them.
window.earlyChords = [];
window.keepEarlyChord = (event) => {
  const isChord = (event.ctrlKey || event.metaKey) && event.key.length === 1;
  if (!event.isTrusted || !(isChord || window.earlyChords.length)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  window.earlyChords.push(event);
};
addEventListener('keydown', window.keepEarlyChord, { capture: true });
