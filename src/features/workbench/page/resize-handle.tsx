/**
 * The line between two parts of the workbench that can be dragged, or moved with the arrow keys. It stands in the
 * part whose extent it changes.
 */
import type { TargetedKeyboardEvent, TargetedPointerEvent } from 'preact';
import { useRef } from 'preact/hooks';
import type { Extent } from './extent.ts';

interface HandleProps {
  readonly label: string;
  /** `column`: a standing line, dragged sideways; `row`: a lying one. */
  readonly kind: 'column' | 'row';
  /** 1 when moving right or down makes the part larger, else -1. */
  readonly grows: 1 | -1;
  readonly extent: Extent;
  readonly onDoubleClick?: () => void;
}

const KEYS = {
  column: { ArrowRight: 1, ArrowLeft: -1 },
  row: { ArrowDown: 1, ArrowUp: -1 },
} as const;

/** A double click this soon after a drag belongs to the drag, in ms. */
const AFTER_DRAG = 150;

export function ResizeHandle(props: HandleProps) {
  const { kind, grows, extent } = props;
  /** Where there is little room the part is smaller than its extent. */
  const sizeOf = (handle: HTMLElement) =>
    handle.parentElement![kind === 'column' ? 'offsetWidth' : 'offsetHeight'];
  const movedAt = useRef(Number.NEGATIVE_INFINITY);

  const drag = (event: TargetedPointerEvent<HTMLDivElement>) => {
    if (event.button !== 0) return;
    event.preventDefault();
    const handle = event.currentTarget;
    const along = (at: PointerEvent) => (kind === 'column' ? at.clientX : at.clientY);
    const start = along(event);
    const size = sizeOf(handle);
    handle.setPointerCapture(event.pointerId);
    // Frames and editors would swallow the drag: the style sheet keeps them out of it.
    document.body.dataset.resizing = kind;
    handle.dataset.dragging = '';
    let moved = false;
    const move = (at: PointerEvent) => {
      moved = true;
      movedAt.current = performance.now();
      extent.resize(size + grows * (along(at) - start));
    };
    handle.addEventListener('pointermove', move);
    handle.addEventListener(
      'lostpointercapture',
      () => {
        handle.removeEventListener('pointermove', move);
        delete document.body.dataset.resizing;
        delete handle.dataset.dragging;
        if (moved) extent.keep();
      },
      { once: true },
    );
  };

  const press = (event: TargetedKeyboardEvent<HTMLDivElement>) => {
    const way = (KEYS[kind] as Record<string, number>)[event.key];
    if (!way) return;
    event.preventDefault();
    extent.resize(sizeOf(event.currentTarget) + way * grows * (event.shiftKey ? 24 : 8));
    extent.keep();
  };

  return (
    <div
      class="resize-handle"
      role="separator"
      tabIndex={0}
      aria-label={props.label}
      aria-orientation={kind === 'column' ? 'vertical' : 'horizontal'}
      aria-valuenow={extent.now.value}
      aria-valuemin={extent.least}
      aria-valuemax={extent.most.value}
      data-kind={kind}
      onPointerDown={drag}
      onKeyDown={press}
      onDblClick={() => performance.now() - movedAt.current >= AFTER_DRAG && props.onDoubleClick?.()}
    />
  );
}
