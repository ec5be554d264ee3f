/** How a strip of tabs answers the wheel, its press and the arrow keys, and keeps the chosen one in view. */
import type { TargetedKeyboardEvent, TargetedMouseEvent, TargetedWheelEvent } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';

/**
 * For the element that holds the tabs. The chosen one comes into view whenever `state` changes, and the strip's width: but not while
 * somebody closes others there, as the next press would hit another one.
 */
export function useTabStrip(state: string) {
  const ref = useRef<HTMLDivElement>(null);
  const shown = useRef<Element | null>(null);
  useLayoutEffect(() => {
    const strip = ref.current!;
    // By then its neighbours have their new widths.
    const watch = new ResizeObserver(() => {
      const chosen = strip.querySelector('[aria-selected="true"]');
      if (chosen !== shown.current || !strip.matches(':hover'))
        chosen?.scrollIntoView({ inline: 'nearest', block: 'nearest' });
      shown.current = chosen;
    });
    watch.observe(strip);
    return () => watch.disconnect();
  }, [state]);
  return { ref, ...answers };
}

const answers = {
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
