/** A width or height that a handle changes: what the person wants of it, and what there is room for. */
import { computed, type ReadonlySignal, signal } from '@preact/signals';

export interface Extent {
  /** In force, in px. */
  readonly now: ReadonlySignal<number>;
  readonly least: number;
  readonly most: ReadonlySignal<number>;
  readonly resize: (to: number) => void;
  /** Called once the person has done with it: what is in force holds for the next start. */
  readonly keep: () => void;
}

interface ExtentOptions {
  /** A function counts until the person changes it, and follows the signals that it reads. */
  readonly start: number | (() => number);
  readonly least: number;
  /** Follows the signals that it reads. */
  readonly most: () => number;
  readonly keep: (px: number) => void;
}

/** What a smaller window takes from it comes back when the window grows. */
export function createExtent({ start, least, most, keep }: ExtentOptions): Extent {
  const wanted = signal(start);
  const limit = computed(most);
  const now = computed(() => {
    const px = typeof wanted.value === 'number' ? wanted.value : wanted.value();
    return Math.round(Math.max(least, Math.min(px, limit.value)));
  });
  return {
    now,
    least,
    most: limit,
    resize(to) {
      wanted.value = to;
      // The next step goes on from what is on screen.
      wanted.value = now.peek();
    },
    keep: () => keep(now.peek()),
  };
}
