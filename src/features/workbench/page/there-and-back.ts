/** By the control that the keyboard was taken to: what had the focus before. */
const origins = new Map<string, HTMLElement>();

/**
 * Takes the keyboard to a control, given by its selector, or from there back to where it was. Tells whether it went
 * there.
 */
export function goThereOrBack(control: string, go: () => void): boolean {
  const focused = document.activeElement as HTMLElement;
  if (!focused.matches(control)) {
    origins.set(control, focused);
    go();
    return true;
  }
  const origin = origins.get(control);
  if (origin?.checkVisibility()) origin.focus();
  else focused.blur();
  return false;
}
