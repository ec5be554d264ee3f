/** How a strip of tabs answers the wheel, its press and the arrow keys. */
import type { TargetedKeyboardEvent, TargetedMouseEvent, TargetedWheelEvent } from 'preact';

/** For the element that holds the tabs. */
export const tabStrip = {
  onWheel(event: TargetedWheelEvent<HTMLDivElement>): void {
    if (event.deltaX === 0) event.currentTarget.scrollLeft += event.deltaY;
  },
  /** With it the engine would begin to scroll, where a tab is to close. */
  onMouseDown(event: TargetedMouseEvent<HTMLDivElement>): void {
    if (event.button === 1) event.preventDefault();
  },
  onKeyDown(event: TargetedKeyboardEvent<HTMLDivElement>): void {
    const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')];
    const at = tabs.indexOf(event.target as HTMLElement);
    const next = { ArrowLeft: at - 1, ArrowRight: at + 1, Home: 0, End: tabs.length - 1 }[event.key];
    if (at < 0 || next === undefined) return;
    event.preventDefault();
    tabs[(next + tabs.length) % tabs.length]?.focus();
  },
};
