/**
 * Rows of which one is the current one. `ListView` draws them; the keys come to the list itself, or to a field
 * above it (`fieldOf`). A list that outlives its view is found as it was left.
 */
import { computed, type ReadonlySignal, type Signal, signal } from '@preact/signals';

export interface ListOptions<Row> {
  /** Of the list's element; by default one is made up. */
  readonly id?: string;
  /** The rows now; the list follows every signal that is read here. */
  readonly rows: () => readonly Row[];
  /** Tells a row from all others, also after the rows were made anew. */
  readonly keyOf: (row: Row) => string;
  /** Height of each row in px. */
  readonly rowHeight?: number;
  /** Whether the first row follows the last one. */
  readonly wraps?: boolean;
}

export interface List<Row> {
  /** Of the list's element. */
  readonly id: string;
  readonly rowHeight: number;
  keyOf(row: Row): string;
  readonly rows: ReadonlySignal<readonly Row[]>;
  /** Place of the current row; -1 when there is none. */
  readonly at: ReadonlySignal<number>;
  readonly current: ReadonlySignal<Row | undefined>;
  /** How far the list is scrolled, and how much of it shows, in px. */
  readonly scrollTop: Signal<number>;
  readonly viewHeight: ReadonlySignal<number>;
  /** Tells how much of it shows, in px; 0 while it is hidden. */
  measure(height: number): void;
  /** Makes the row at a place the current one, or the last when there are not so many; -1 leaves none. */
  go(to: number): void;
  /** Makes the first row the current one, also where a better one takes its place a moment later. */
  goFirst(): void;
  /**
   * The same by key; a row that is not there yet becomes the current one once it is. What it gives back tells whether nobody has
   * gone to another row since.
   */
  goTo(key: string): () => boolean;
  /** Moves with the arrow keys and the like; tells whether the key does that. */
  press(event: KeyboardEvent): boolean;
}

let made = 0;

export function createList<Row>(options: ListOptions<Row>): List<Row> {
  const { keyOf, rowHeight = 24, wraps = false } = options;
  const rows = computed(options.rows);
  const wanted = signal<{ readonly key?: string; readonly index: number }>({ index: -1 });
  const scrollTop = signal(0);
  const viewHeight = signal(0);

  /** A row that has gone leaves its place to the next one. */
  const at = computed(() => {
    const { key, index } = wanted.value;
    const all = rows.value;
    if (key === undefined) return Math.min(index, all.length - 1);
    if (all[index] && keyOf(all[index]) === key) return index;
    const found = all.findIndex((row) => keyOf(row) === key);
    return found < 0 ? Math.min(index, all.length - 1) : found;
  });

  /** The current row is to be scrolled to as soon as the list shows. */
  let isAwaited = false;
  const show = (index: number, rowsAround = 0) => {
    const view = viewHeight.peek();
    isAwaited = view === 0;
    const top = index * rowHeight;
    const bottom = top + rowHeight - view;
    const now = scrollTop.peek();
    if (isAwaited || index < 0 || (bottom <= now && now <= top)) return;
    const around = Math.min(rowsAround * rowHeight, (view - rowHeight) / 2);
    const most = rows.peek().length * rowHeight - view;
    scrollTop.value = Math.max(Math.min(now > top ? top - around : bottom + around, most), 0);
  };
  const go = (to: number) => {
    const all = rows.peek();
    const index = Math.min(to, all.length - 1);
    wanted.value = index < 0 ? { index: -1 } : { key: keyOf(all[index]!), index };
    show(index);
  };
  return {
    id: options.id ?? `list-${++made}`,
    rowHeight,
    keyOf,
    rows,
    at,
    current: computed(() => rows.value[at.value]),
    scrollTop,
    viewHeight,
    measure(height) {
      viewHeight.value = height;
      if (isAwaited) show(at.peek(), 5);
    },
    go,
    goFirst() {
      wanted.value = { index: 0 };
      show(0);
    },
    goTo(key) {
      const index = rows.peek().findIndex((row) => keyOf(row) === key);
      const place = { key, index };
      wanted.value = place;
      // One knows a row that comes from out of view by those around it.
      show(index, 5);
      return () => wanted.peek() === place;
    },
    press({ key, ctrlKey, metaKey, altKey }) {
      if (ctrlKey || metaKey || altKey) return false;
      const page = Math.max(1, Math.floor(viewHeight.peek() / rowHeight) - 1);
      const to = rowAfter(key, at.peek(), rows.peek().length, { wraps, page });
      if (to !== undefined) go(to);
      return to !== undefined;
    },
  };
}

/** Where a key leads among `count` rows; undefined for one that does not move. */
export function rowAfter(
  key: string,
  at: number,
  count: number,
  { wraps, page }: { readonly wraps: boolean; readonly page: number },
): number | undefined {
  const last = count - 1;
  switch (key) {
    case 'ArrowDown':
      return at < last ? at + 1 : wraps ? 0 : last;
    case 'ArrowUp':
      return at > 0 ? at - 1 : wraps ? last : 0;
    case 'PageDown':
      return Math.min(at + page, last);
    case 'PageUp':
      return Math.max(at - page, 0);
    case 'Home':
      return 0;
    case 'End':
      return last;
  }
  return undefined;
}
