/** The line between two parts of the workbench that can be dragged, or moved with the arrow keys. */
import type { TargetedKeyboardEvent, TargetedPointerEvent } from 'preact';
import { useRef } from 'preact/hooks';

interface HandleProps {
  readonly label: string;
  /** `column`: a standing line, dragged sideways; `row`: a lying one. */
  readonly kind: 'column' | 'row';
  /** 1 when moving right or down makes the part larger, else -1. */
  readonly grows: 1 | -1;
  /** In px. */
  readonly value: number;
  readonly min: number;
  readonly max: number;
  readonly onResize: (to: number) => void;
  /** After a drag or a key. */
  readonly onDone: () => void;
  readonly onDoubleClick?: () => void;
}

const KEYS = {
  column: { ArrowRight: 1, ArrowLeft: -1 },
  row: { ArrowDown: 1, ArrowUp: -1 },
} as const;

/** A double click this soon after a drag belongs to the drag, in ms. */
const AFTER_DRAG = 150;

export function ResizeHandle(props: HandleProps) {
  const { kind, grows, value, min, max, onResize, onDone } = props;
  const movedAt = useRef(Number.NEGATIVE_INFINITY);

  const drag = (event: TargetedPointerEvent<HTMLDivElement>) => {
    if (event.button !== 0) return;
    event.preventDefault();
    const handle = event.currentTarget;
    const along = (at: PointerEvent) => (kind === 'column' ? at.clientX : at.clientY);
    const start = along(event);
    handle.setPointerCapture(event.pointerId);
    // Frames and editors would swallow the drag: the style sheet keeps them out of it.
    document.body.dataset.resizing = kind;
    handle.dataset.dragging = '';
    let moved = false;
    const move = (at: PointerEvent) => {
      moved = true;
      movedAt.current = performance.now();
      onResize(value + grows * (along(at) - start));
    };
    handle.addEventListener('pointermove', move);
    handle.addEventListener(
      'lostpointercapture',
      () => {
        handle.removeEventListener('pointermove', move);
        delete document.body.dataset.resizing;
        delete handle.dataset.dragging;
        if (moved) onDone();
      },
      { once: true },
    );
  };

  const press = (event: TargetedKeyboardEvent<HTMLDivElement>) => {
    const way = (KEYS[kind] as Record<string, number>)[event.key];
    if (!way) return;
    event.preventDefault();
    onResize(value + way * grows * (event.shiftKey ? 24 : 8));
    onDone();
  };

  return (
    <div
      class="resize-handle"
      role="separator"
      tabIndex={0}
      aria-label={props.label}
      aria-orientation={kind === 'column' ? 'vertical' : 'horizontal'}
      aria-valuenow={value}
      aria-valuemin={min}
      aria-valuemax={max}
      data-kind={kind}
      onPointerDown={drag}
      onKeyDown={press}
      onDblClick={() => performance.now() - movedAt.current >= AFTER_DRAG && props.onDoubleClick?.()}
    />
  );
}
