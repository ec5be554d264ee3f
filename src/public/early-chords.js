// A chord has the Latin letter of its key, whatever that writes: Ctrl+S saves on an Arabic keyboard, too.
const nameChord = (event) => {
  const { key, keyCode, ctrlKey, metaKey, altKey, shiftKey } = event;
  if (!(ctrlKey || metaKey || altKey)) return;
  const types = event.getModifierState('AltGraph') || (altKey && !ctrlKey && /mac/i.test(navigator.platform));
  const isForeign = /^(?!\p{Script=Latin})[\p{L}\p{M}]/u.test(key);
  // With Alt others type signs, "€" for example.
  if (types || (altKey && !isForeign)) return;
  const letter = keyCode >= 65 && keyCode <= 90 && String.fromCharCode(keyCode);
  const sign = letter || (isForeign && { 188: ',', 190: '.' }[keyCode]);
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
