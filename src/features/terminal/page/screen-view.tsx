/** Where a terminal's screen shows: it follows the size of its place. */
import './terminal.css';
import { useLayoutEffect, useRef } from 'preact/hooks';

interface ScreenViewProps {
  readonly of: { fitInto(element: HTMLElement): void };
  readonly hidden?: boolean;
}

export function ScreenView({ of, hidden = false }: ScreenViewProps) {
  const element = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    // Tells of every change of size, and of the first moment that there is one.
    const observer = new ResizeObserver(([entry]) => {
      if (entry!.contentRect.height > 0) of.fitInto(element.current!);
    });
    observer.observe(element.current!);
    return () => observer.disconnect();
  }, [of]);
  return <div ref={element} class="terminal-screen" hidden={hidden} />;
}
