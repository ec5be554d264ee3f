/** The head of a form whose content can be saved under a name: which one it shows, and its buttons and name. */
import './run.css';
import { useRef } from 'preact/hooks';
import type { Named, SavedForm } from './saved-form.ts';

interface SavedChoiceProps {
  readonly of: SavedForm<Named>;
  readonly label: string;
  /** Stands in the list where nothing is saved. */
  readonly none: string;
  /** Of the list and the three buttons. */
  readonly ids: readonly [choice: string, fresh: string, save: string, remove: string];
  readonly nameLabel?: string;
  readonly placeholder: string;
}

export function SavedChoice({ of: form, ids, ...props }: SavedChoiceProps) {
  const field = useRef<HTMLInputElement>(null);
  const [choice, fresh, save, remove] = ids;
  const { all, active } = form;
  return (
    <>
      <select
        id={choice}
        aria-label={props.label}
        value={active.value?.id ?? ''}
        onChange={(event) => form.select(event.currentTarget.value)}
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
            form.select();
            field.current?.focus();
          }}
        >
          New
        </button>
        <button type="button" id={save} onClick={form.save}>
          Save
        </button>
        <button type="button" id={remove} disabled={!active.value} onClick={form.remove}>
          Delete
        </button>
      </div>
      <input
        ref={field}
        aria-label={props.nameLabel ?? 'Name'}
        placeholder={props.placeholder}
        value={form.now.value.name}
        onInput={(event) => form.edit({ name: event.currentTarget.value })}
      />
    </>
  );
}
