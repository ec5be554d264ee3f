/** The file dialog, as one sees it. */
import type { ReadonlySignal } from '@preact/signals';
import { CornerLeftUp, Eye, EyeOff, File, Folder, FolderPlus } from 'lucide-preact';
import { useLayoutEffect, useMemo, useRef } from 'preact/hooks';
import { IconButton } from '../../ui/controls.tsx';
import { everySoon, typedAhead } from '../../ui/early-keys.ts';
import { fieldOf, ListView } from '../../ui/list-view.tsx';
import type { PickerView } from '../questions.ts';
import { createPicking, type Picking, type TellWish } from './picking.ts';

interface PickerProps {
  /**
   * A signal rather than a plain value: a later listing reaches the open dialog through it, with
   * what one has typed still in place.
   */
  readonly view: ReadonlySignal<PickerView>;
  readonly wish: TellWish;
  readonly cancel: () => void;
}

export function Picker({ view, wish, cancel }: PickerProps) {
  const { title, problem } = view.value;
  // Made once for the life of the dialog. Made anew at a later drawing, it would lose the typed
  // text, the chosen row and the keys that wait for a listing.
  const picking = useMemo(() => createPicking(view, wish), []);
  return (
    <form
      method="dialog"
      class="picker"
      onSubmit={(event) => {
        // Else the form's own method would close the dialog around it before the host has answered
        // the wish.
        event.preventDefault();
        picking.take();
      }}
    >
      <h2>{title}</h2>
      <div class="picker-path row">
        <PathField picking={picking} />
        <PathButtons picking={picking} />
      </div>
      <div class="picker-problem" role="alert">
        {problem}
      </div>
      <div class="picker-folders">
        <Places picking={picking} />
        <Entries picking={picking} />
      </div>
      <footer>
        <Kinds picking={picking} />
        <button type="button" onClick={cancel}>
          Cancel
        </button>
        <TakeButton picking={picking} />
      </footer>
    </form>
  );
}

/**
 * The parts share the one Picking and read its signals themselves, so none has to hand its state
 * to another.
 */
interface PartProps {
  readonly picking: Picking;
}

function PathField({ picking }: PartProps) {
  const { view, text, list, namesFolder } = picking;
  const { folder, problem } = view.value;
  const field = useRef<HTMLInputElement>(null);

  /** The suggested name is there to be replaced, its ending to be kept. */
  const selectName = () => {
    // For /home/report.txt in /home/ this selects from 6 to 12, which is "report". A point within
    // the folder's path, or one that begins the name as in .env, does not count as an ending: then
    // all behind the folder is selected.
    const end = text.value.lastIndexOf('.');
    const start = folder.length;
    if (!field.current) return;
    // The signal would bring it a moment later, and put the cursor behind it.
    field.current.value = text.value;
    field.current.setSelectionRange(start, end > start ? end : text.value.length);
  };
  useLayoutEffect(() => {
    // Has to run for each new listing, since it also plays back the keys that waited for it. It
    // gives false where the typed text is to stay, and at the first drawing too, which is why the
    // effect below selects the name then.
    if (!picking.follow()) return;
    // While the name of a new folder is being entered, the keyboard stays there.
    if (!namesFolder.value) field.current?.focus();
    selectName();
  }, [view.value]);
  useLayoutEffect(() => {
    selectName();
    // After the selection, so that the first of these signs replaces the suggested name.
    void typeIn(typedAhead());
  }, []);
  /** As from the keyboard, once the dialog has that. */
  const typeIn = async (line: string) => {
    // Inserted this way each sign fires an input event and so passes through picking.type like a
    // pressed key. From "ab" with a line break behind it, a and b are inserted, and the break
    // submits below.
    for (const sign of line.trimEnd()) {
      await everySoon();
      document.execCommand('insertText', false, sign);
    }
    await everySoon();
    // Unlike submit(), this fires the submit event, on which the form takes the path.
    if (line.endsWith('\n')) field.current?.form?.requestSubmit();
  };

  const onKeyDown = (event: KeyboardEvent) => {
    const { key, altKey, shiftKey } = event;
    const chosen = list.current.peek();
    // Stands before the test for arrows in general, which would match this key as well and walk
    // the list.
    if (key === 'ArrowUp' && altKey) picking.enter('..');
    else if (key === 'ArrowRight' && chosen?.isFolder) picking.enter(chosen.name);
    else if (/^(Arrow|Page)/.test(key)) {
      // A key that the list has no use for keeps its ordinary effect in the field.
      if (!picking.walk(event)) return;
    } else if (key !== 'Tab' || shiftKey || !picking.complete()) return;
    // Reached only when the key was used or put off until the listing comes. Tab with nothing to
    // complete has returned before, and moves the focus as usual.
    event.preventDefault();
  };
  return (
    <input
      {...fieldOf(list, { onKeyDown })}
      ref={field}
      role="combobox"
      aria-label="Path"
      aria-expanded
      aria-invalid={problem !== undefined}
      value={text}
      autofocus
      onInput={(event) => picking.type(event.currentTarget.value)}
    />
  );
}

function PathButtons({ picking: { view, enter, showsHidden, namesFolder } }: PartProps) {
  return (
    <>
      <IconButton data-repeats label="Folder above" icon={CornerLeftUp} onClick={() => enter('..')} />
      <IconButton
        label={showsHidden.value ? 'Leave out hidden files' : 'Show hidden files'}
        icon={showsHidden.value ? Eye : EyeOff}
        onClick={() => {
          // Asks the host nothing: the rows are filtered anew from the listing that is already
          // there.
          showsHidden.value = !showsHidden.value;
        }}
      />
      {view.value.pick !== 'file' && (
        <IconButton
          label="New folder"
          icon={FolderPlus}
          onClick={() => {
            namesFolder.value = !namesFolder.value;
          }}
        />
      )}
    </>
  );
}

function Places({ picking }: PartProps) {
  // The folder on show ends with a separator, a place may not: /home matches /home/ with one
  // added, while the root / matches as it is.
  const { places, folder, separator } = picking.view.value;
  return (
    <nav aria-label="Places">
      {places.map((place) => (
        <button
          key={place.path}
          type="button"
          class="menu-row"
          aria-current={place.path + separator === folder || place.path === folder}
          onClick={() => picking.go(place.path)}
        >
          {place.label}
        </button>
      ))}
    </nav>
  );
}

function Entries({ picking }: PartProps) {
  const { pick, isMissing } = picking.view.value;
  const { list, typed, namesFolder } = picking;
  return (
    <div class="picker-list">
      {namesFolder.value && <NewFolder create={picking.createFolder} />}
      <ListView
        list={list}
        label="Files"
        hasField
        attributesOf={({ name }) => ({ 'data-tip': name })}
        onChoose={(entry, event) => {
          // A double click arrives as two clicks, counted 1 and 2: the first writes the entry into
          // the field, the second enters the folder or takes the file.
          if ((event as MouseEvent).detail < 2) picking.write(entry);
          else if (entry.isFolder) picking.enter(entry.name);
          else picking.take();
        }}
      >
        {({ name, isFolder }) => (
          <>
            {isFolder ? <Folder size={16} /> : <File size={15} />}
            <span>{name}</span>
          </>
        )}
      </ListView>
      {list.rows.value.length === 0 && <p>{isMissing ? missingText(pick) : emptyText(pick, typed.value)}</p>}
    </div>
  );
}

function Kinds({ picking: { view, filter } }: PartProps) {
  const { filters } = view.value;
  if (!filters.length) return null;
  return (
    <select
      aria-label="Kind of file"
      value={filter}
      onChange={(event) => {
        // "All files" stands one behind the last filter. With two filters it gives 2, where no
        // filter is found, and createPicking then lets every extension through.
        filter.value = event.currentTarget.selectedIndex;
      }}
    >
      {filters.map(({ name }, index) => (
        <option key={name} value={index}>
          {name}
        </option>
      ))}
      <option value={filters.length}>All files</option>
    </select>
  );
}

function TakeButton({ picking }: PartProps) {
  // Holds only while the field shows the very path that was refused: one changed letter brings the
  // ordinary button back.
  if (picking.mayReplace()) {
    return (
      // Not by Enter: that was pressed a moment ago.
      <button type="button" class="danger" onClick={() => picking.take(true)}>
        Replace
      </button>
    );
  }
  return (
    <button type="submit" class="primary" disabled={picking.text.value.trim() === ''}>
      {picking.view.value.confirmLabel}
    </button>
  );
}

const missingText = (pick: PickerView['pick']) =>
  pick === 'save' ? 'There is no such folder yet: it is made when you save.' : 'There is no such folder.';

function emptyText(pick: PickerView['pick'], typed: string): string {
  // When saving, a name that matches nothing leaves the whole list standing, so an empty list says
  // nothing about what was typed.
  if (pick === 'save') return '';
  if (typed) return 'Nothing here begins like this.';
  return pick === 'folder' ? 'No folders in here.' : 'No files of this kind in here.';
}

function NewFolder({ create }: { create: (name: string) => void }) {
  return (
    <div class="picker-new row">
      <FolderPlus size={16} />
      <input
        aria-label="Name of the new folder"
        placeholder="Name of the new folder"
        spellcheck={false}
        autocomplete="off"
        ref={(input) => input?.focus()}
        onKeyDown={(event) => {
          if (event.key !== 'Enter') return;
          // The field stands within the picker's form, where Enter would otherwise take the path.
          event.preventDefault();
          // A blank name makes nothing and leaves the row open; any other closes it through
          // createFolder.
          if (event.currentTarget.value.trim()) create(event.currentTarget.value.trim());
        }}
      />
    </div>
  );
}
