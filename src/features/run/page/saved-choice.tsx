/** The head of a form whose content can be saved under a name: which one it shows, and its buttons and name. */
import './run.css';
import { useRef } from 'preact/hooks';
import type { Saved, SavedList } from './saved.ts';

interface SavedChoiceProps {
  readonly of: SavedList<Saved>;
  readonly label: string;
  /** Stands in the list where nothing is saved. */
  readonly none: string;
  /** Of the list and the three buttons. */
  readonly ids: readonly [choice: string, fresh: string, save: string, remove: string];
  readonly nameLabel?: string;
  readonly placeholder: string;
  readonly name: string;
  readonly onName: (name: string) => void;
  /** Without an id the form is to hold a new one. */
  readonly onSelect: (id?: string) => void;
  readonly onSave: () => void;
  readonly onDelete: () => void;
}

export function SavedChoice({ of: { all, active }, ids, name, onSelect, ...props }: SavedChoiceProps) {
  const field = useRef<HTMLInputElement>(null);
  const [choice, fresh, save, remove] = ids;
  return (
    <>
      <select
        id={choice}
        aria-label={props.label}
        value={active.value?.id ?? ''}
        onChange={(event) => onSelect(event.currentTarget.value)}
      >
        {!active.value && <option value="">{all.value.length ? 'New' : props.none}</option>}
        {all.value.map((one) => (
          <option key={one.id} value={one.id}>
            {one.name}
          </option>
        ))}
      </select>
      <div class="run-buttons">
        <button
          type="button"
          id={fresh}
          onClick={() => {
            onSelect();
            field.current?.focus();
          }}
        >
          New
        </button>
        <button type="button" id={save} onClick={props.onSave}>
          Save
        </button>
        <button type="button" id={remove} disabled={!active.value} onClick={props.onDelete}>
          Delete
        </button>
      </div>
      <input
        ref={field}
        aria-label={props.nameLabel ?? 'Name'}
        placeholder={props.placeholder}
        value={name}
        onInput={(event) => props.onName(event.currentTarget.value)}
      />
    </>
  );
}
