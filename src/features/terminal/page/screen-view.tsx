/** Where a terminal's screen shows: it follows the size of its place. */
import './terminal.css';
import { useLayoutEffect, useRef } from 'preact/hooks';

interface ScreenViewProps {
  readonly of: { fitInto(element: HTMLElement): void };
  readonly hidden?: boolean;
  readonly onFocusIn?: () => void;
}

/** A shell writes its prompt again for each size that it hears of: it hears of one that has stood so long, in ms. */
const STILL_MS = 150;

export function ScreenView({ of, hidden = false, onFocusIn }: ScreenViewProps) {
  const element = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    // Tells of every change of size, and of the first moment that there is one.
    let isShown = false;
    let still: ReturnType<typeof setTimeout> | undefined;
    const follow = () => of.fitInto(element.current!);
    const isDragged = () => document.body.dataset.resizing !== undefined;
    const followWhenStill = () => {
      still = setTimeout(() => (isDragged() ? followWhenStill() : follow()), STILL_MS);
    };
    const observer = new ResizeObserver(([entry]) => {
      const wasShown = isShown;
      isShown = entry!.contentRect.height > 0;
      clearTimeout(still);
      if (isShown && wasShown) followWhenStill();
      else if (isShown) follow();
    });
    observer.observe(element.current!);
    return () => {
      observer.disconnect();
      clearTimeout(still);
    };
  }, [of]);
  return <div ref={element} class="terminal-screen" hidden={hidden} onFocusIn={onFocusIn} />;
}
