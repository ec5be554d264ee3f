/** The card under the title bar in which quick open and the command palette stand: a field, and a list below it. */
import './picker.css';
import { signal } from '@preact/signals';
import { Search } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import type { List } from '../../../ui/list.ts';
import { fieldOf, ListView } from '../../../ui/list-view.tsx';
import { openDialog } from '../../dialogs/page/dialogs.tsx';

interface PickerProps<Row> {
  /** Of its field. */
  readonly id: string;
  readonly list: List<Row>;
  /** What the card is, for those who hear it. */
  readonly label: string;
  readonly placeholder: string;
  readonly onChoose: (row: Row) => void;
  /** Before the list has the key. */
  readonly onKeyDown?: (event: KeyboardEvent) => void;
  /** Said in place of the rows while there are none. */
  readonly empty: string;
  /** Between the field and the list. */
  readonly above?: ComponentChildren;
  readonly below?: ComponentChildren;
  readonly children: (row: Row) => ComponentChildren;
}

/** What stands in the field of the one that is open; its rows follow it. */
export const typed = signal('');

let open = new AbortController();

/** Shows a picker, in the place of the one that is open; gives back the row that was chosen. */
export function pick<Row>(
  id: string,
  label: string,
  draw: (choose: (row: Row) => void) => ComponentChildren,
): Promise<Row | undefined> {
  open.abort();
  open = new AbortController();
  return openDialog<Row>(draw, {
    kind: 'window',
    id,
    label,
    className: 'picker-dialog',
    signal: open.signal,
  });
}

export function Picker<Row>({
  id,
  list,
  label,
  placeholder,
  onChoose,
  onKeyDown,
  empty,
  above,
  below,
  children,
}: PickerProps<Row>) {
  return (
    <div class="picker" data-picker>
      <label class="picker-field row">
        <Search size={16} />
        <input
          {...fieldOf(list, { onChoose, onKeyDown })}
          id={id}
          role="combobox"
          aria-expanded={true}
          aria-label={label}
          placeholder={placeholder}
          value={typed.value}
          autofocus
          onInput={(event) => {
            typed.value = event.currentTarget.value;
            list.goFirst();
          }}
        />
      </label>
      {above}
      <div class="picker-rows">
        <ListView key={list.id} list={list} label={label} hasField onChoose={onChoose}>
          {children}
        </ListView>
        {list.rows.value.length === 0 && (
          <p class="picker-empty" role="status">
            {empty}
          </p>
        )}
      </div>
      {below}
    </div>
  );
}
