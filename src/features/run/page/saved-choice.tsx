/** A form whose content can be saved under a name: above its fields which one it shows, below them its name. */
import './run.css';
import type { ComponentChildren } from 'preact';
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
  /** Running saves, too: a list that came by that would move the button away from under the pointer. */
  readonly isKeptByRunning?: boolean;
  readonly children: ComponentChildren;
}

export function SavedChoice({ of: form, ids, ...props }: SavedChoiceProps) {
  const field = useRef<HTMLInputElement>(null);
  const [choice, fresh, save, remove] = ids;
  const { all, active } = form;
  return (
    <div class="fields">
      {/* Before something is saved there is nothing to choose, and the form is new anyway. */}
      <div class="beside" hidden={!all.value.length && !props.isKeptByRunning}>
        <select
          id={choice}
          class="wide"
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
        <button type="button" id={remove} disabled={!active.value} onClick={form.remove}>
          Delete
        </button>
      </div>
      {props.children}
      <div class="beside">
        <input
          ref={field}
          class="wide"
          aria-label={props.nameLabel ?? 'Name'}
          placeholder={props.placeholder}
          value={form.now.value.name}
          onInput={(event) => form.edit({ name: event.currentTarget.value })}
        />
        <button type="button" id={save} onClick={form.save}>
          Save
        </button>
      </div>
    </div>
  );
}
