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
