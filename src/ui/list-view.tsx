/** Draws a list (`list.ts`), of a long one only what is in view, and lets a field lead through it. */
import { computed } from '@preact/signals';
import type { ComponentChildren, JSX, TargetedKeyboardEvent, TargetedMouseEvent } from 'preact';
import { useLayoutEffect, useMemo, useRef } from 'preact/hooks';
import type { List } from './list.ts';

/** Rows drawn above and below those in view, so that fast scrolling shows no gap. */
const SPARE = 12;

/** Nobody sees a row and presses it in less. */
const TOO_SOON_MS = 300;

const rowId = ({ id }: List<unknown>, index: number) => `${id}-${index}`;

/** For what has the focus: names the list that its keys move in, and the current row. */
export const controlsOf = (list: List<unknown>) => ({
  'aria-controls': list.id,
  'aria-activedescendant': list.at.value < 0 ? undefined : rowId(list, list.at.value),
});

type ListAttributes = Omit<JSX.IntrinsicElements['div'], 'list' | 'label' | 'onClick'>;

interface ListViewProps<Row> extends ListAttributes {
  readonly list: List<Row>;
  readonly label: string;
  readonly role?: 'listbox' | 'tree' | 'tablist';
  /** The keys come to a field, which keeps the focus while the pointer is used here. */
  readonly hasField?: boolean;
  /** A row was pressed, or Enter or the space bar on the current one. */
  readonly onChoose?: (row: Row, event: Event) => void;
  readonly attributesOf?: (
    row: Row,
  ) => JSX.IntrinsicElements['div'] & { readonly [data: `data-${string}`]: unknown };
  readonly children: (row: Row) => ComponentChildren;
}

const ROW_ROLES = { listbox: 'option', tree: 'treeitem', tablist: 'tab' } as const;

export function ListView<Row>({
  list,
  label,
  role = 'listbox',
  hasField = false,
  onChoose,
  attributesOf,
  children: draw,
  ...attributes
}: ListViewProps<Row>) {
  const element = useRef<HTMLDivElement>(null);
  const { rowHeight, scrollTop, viewHeight } = list;
  const part = useMemo(() => {
    const first = computed(() => Math.max(0, Math.floor(scrollTop.value / rowHeight) - SPARE));
    const last = computed(() => Math.ceil((scrollTop.value + viewHeight.value) / rowHeight) + SPARE);
    return { first, last };
  }, [list]);
  const rows = list.rows.value;
  const first = part.first.value;

  useLayoutEffect(() => {
    const watch = new ResizeObserver(([entry]) => {
      list.measure(entry?.contentRect.height ?? 0);
    });
    watch.observe(element.current!);
    return () => watch.disconnect();
  }, [list]);
  // Rows that come late, or a view that is drawn anew, find the list where it was.
  useLayoutEffect(
    () =>
      scrollTop.subscribe((top) => {
        if (element.current && element.current.scrollTop !== top) element.current.scrollTop = top;
      }),
    [list, rows.length],
  );

  // A click that comes together with a row is meant for the one that stood there before.
  const shown = useRef(rows);
  useLayoutEffect(() => {
    const before = shown.current;
    shown.current = rows;
    if (before === rows) return;
    for (const row of element.current!.querySelectorAll<HTMLElement>('[data-row]')) {
      const place = Number(row.dataset.row);
      const other = before[place];
      if (other === undefined || list.keyOf(other) === list.keyOf(rows[place]!)) continue;
      row.animate?.({ pointerEvents: ['none', 'none'] }, TOO_SOON_MS);
    }
  }, [rows]);

  const press = (event: TargetedKeyboardEvent<HTMLDivElement>) => {
    attributes.onKeyDown?.(event);
    if (event.defaultPrevented) return;
    const current = list.current.peek();
    const isChosen = (event.key === 'Enter' || event.key === ' ') && current !== undefined;
    if (isChosen) onChoose?.(current, event);
    if (isChosen || list.press(event)) event.preventDefault();
  };
  const click = (event: TargetedMouseEvent<HTMLDivElement>) => {
    const index = rowAt(event);
    const row = list.rows.peek()[index];
    if (row === undefined) return;
    list.go(index);
    onChoose?.(row, event);
  };

  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: each of its roles has a name
    // biome-ignore lint/a11y/noStaticElementInteractions: likewise
    <div
      {...attributes}
      {...(!hasField && controlsOf(list))}
      ref={element}
      id={list.id}
      class={`list ${attributes.class ?? ''}`}
      role={role}
      aria-label={label}
      tabIndex={hasField ? -1 : 0}
      onScroll={({ currentTarget }) => {
        // While there is nothing to scroll the place is kept for what comes.
        if (rows.length) scrollTop.value = currentTarget.scrollTop;
      }}
      onMouseDown={(event) => hasField && event.preventDefault()}
      onClick={click}
      onKeyDown={press}
    >
      <div style={{ height: `${rows.length * rowHeight}px` }}>
        <div style={{ transform: `translateY(${first * rowHeight}px)` }}>
          {rows.slice(first, part.last.value).map((row, index) => {
            const place = first + index;
            const isCurrent = place === list.at.value;
            return (
              // biome-ignore lint/a11y/useAriaPropsSupportedByRole: the list's role decides on the rows'
              <div
                key={list.keyOf(row)}
                id={rowId(list, place)}
                class="list-row"
                role={ROW_ROLES[role]}
                style={{ height: `${rowHeight}px` }}
                aria-posinset={place + 1}
                aria-setsize={rows.length}
                aria-selected={isCurrent}
                data-current={isCurrent ? '' : undefined}
                data-row={place}
                {...attributesOf?.(row)}
              >
                {draw(row)}
              </div>
            );
          })}
        </div>
      </div>
    </div>
  );
}

/** Place of the row that an event comes from; -1 beside the rows. */
export const rowAt = ({ target }: Event): number =>
  Number((target as Element).closest<HTMLElement>('[data-row]')?.dataset.row ?? -1);

interface FieldOptions<Row> {
  readonly onChoose?: (row: Row, event: KeyboardEvent) => void;
  /** Sees each key before the list; one that it prevents is used up. */
  readonly onKeyDown?: (event: KeyboardEvent) => void;
}

/** For a field above a list: the arrow keys move there, Enter chooses. */
export const fieldOf = <Row,>(list: List<Row>, { onChoose, onKeyDown }: FieldOptions<Row> = {}) => ({
  ...controlsOf(list),
  'aria-autocomplete': 'list' as const,
  autocomplete: 'off',
  spellcheck: false,
  onKeyDown(event: KeyboardEvent) {
    onKeyDown?.(event);
    if (event.defaultPrevented) return;
    const current = list.current.peek();
    const isChosen = event.key === 'Enter' && onChoose !== undefined && current !== undefined;
    if (isChosen) onChoose(current, event);
    // Home and End move in the text.
    const isText = event.key === 'Home' || event.key === 'End';
    if (isChosen || (!isText && list.press(event))) event.preventDefault();
  },
});
