/**
 * The file dialog. The path field always says what will be taken: typing narrows the list, and choosing in
 * the list writes into the field.
 */
import { type ReadonlySignal, useSignal } from '@preact/signals';
import { CornerLeftUp, Eye, EyeOff, File, Folder, FolderPlus } from 'lucide-preact';
import { useLayoutEffect, useMemo, useRef } from 'preact/hooks';
import { IconButton } from '../../ui/controls.tsx';
import { everySoon, typedAhead } from '../../ui/early-keys.ts';
import { createList } from '../../ui/list.ts';
import { fieldOf, ListView } from '../../ui/list-view.tsx';
import type { Entry, PickerView, PickerWish } from '../questions.ts';

interface PickerProps {
  readonly view: ReadonlySignal<PickerView>;
  /** `isSettled`: there is nothing that the host would ask about it. */
  readonly wish: (what: PickerWish, isSettled?: boolean) => void;
  readonly cancel: () => void;
}

export function Picker({ view, wish, cancel }: PickerProps) {
  const { pick, title, confirmLabel, filters, places, folder, separator, isMissing, problem, exists } =
    view.value;
  const text = useSignal(folder + view.value.name);
  /** What was typed behind the folder; the list shows what begins with it. */
  const typed = useSignal('');
  const showHidden = useSignal(false);
  const filter = useSignal(0);
  const newFolder = useSignal(false);
  /** The folder on show, as the field has it: perhaps `~/` or with a link in it. */
  const shown = useRef(folder);
  const lastWish = useRef<'typed' | 'chosen' | 'taken'>('typed');
  /** What the host was last asked to take. */
  const taken = useRef('');
  /** Also once a folder was typed, whose listing suggests no name. */
  const suggested = useRef('');
  suggested.current = view.value.name || suggested.current;
  const field = useRef<HTMLInputElement>(null);
  const list = useMemo(
    () =>
      createList({
        rows: () => {
          const extensions = view.value.filters[filter.value]?.extensions ?? ['*'];
          return rowsOf(view.value, typed.value, showHidden.value, extensions);
        },
        keyOf: ({ name }) => name,
      }),
    [],
  );

  /** The suggested name is there to be replaced, its ending to be kept. */
  const selectName = () => {
    const end = text.value.lastIndexOf('.');
    const start = folder.length;
    field.current?.setSelectionRange(start, end > start ? end : text.value.length);
  };
  // A folder that was not typed goes into the field; what could not be taken stays there.
  useLayoutEffect(() => {
    if (lastWish.current === 'typed' || (lastWish.current === 'taken' && problem)) return;
    shown.current = folder;
    text.value = folder + view.value.name;
    typed.value = '';
    list.go(-1);
    list.scrollTop.value = 0;
    if (!newFolder.value) field.current?.focus();
    selectName();
  }, [view.value]);
  useLayoutEffect(() => {
    selectName();
    void typeIn(typedAhead());
  }, []);
  /** As from the keyboard, once the dialog has that. */
  const typeIn = async (line: string) => {
    for (const sign of line.trimEnd()) {
      await everySoon();
      document.execCommand('insertText', false, sign);
    }
    await everySoon();
    if (line.endsWith('\n')) field.current?.form?.requestSubmit();
  };

  const isEmpty = list.rows.value.length === 0;
  const chosen = list.current.value;

  const go = (path: string) => {
    lastWish.current = 'chosen';
    newFolder.value = false;
    // What was typed to find the folder is no name for the file.
    const isSearched = nameIn(path, separator).toLowerCase().startsWith(typed.value.toLowerCase());
    const name = (!isSearched && typed.value) || view.value.name || nameIn(text.value, separator);
    const keep = pick === 'save' ? name : '';
    // At once: Enter may come before the host has looked the folder up.
    text.value = (path.endsWith(separator) ? path : path + separator) + keep;
    wish({ show: path, keep });
  };
  const take = (replace = false) => {
    const entry = chosen ?? onlyMatch();
    if (entry?.isFolder && pick !== 'folder') return go(folder + entry.name);
    write(entry);
    lastWish.current = 'taken';
    taken.current = text.value;
    wish({ take: text.value, replace }, isNew());
  };
  /** As far as the list tells. */
  const isNew = (): boolean => {
    const name = text.value.startsWith(folder) ? text.value.slice(folder.length) : text.value;
    const isThere = view.value.entries.some((entry) => entry.name.toLowerCase() === name.toLowerCase());
    return pick === 'save' && nameIn(name, separator) !== '' && !isThere;
  };
  const mayReplace = exists && text.value === taken.current;
  const write = (entry: Entry | undefined) => {
    if (entry) text.value = folder + entry.name;
  };
  /** What the list has narrowed to, where something is to be opened: its name need not be typed to the end. */
  const onlyMatch = (): Entry | undefined => {
    const home = places.find(({ label }) => label === 'Home')?.path ?? '~';
    const path = text.value.replace(/^~(?=[\\/])/, () => home);
    const isListed = typed.value !== '' && path === folder + typed.value;
    const isWhole = view.value.entries.some(({ name }) => name === typed.value);
    const rows = list.rows.peek();
    return pick !== 'save' && isListed && !isWhole && rows.length === 1 ? rows[0] : undefined;
  };
  const type = (input: string) => {
    // Whoever types a point before the suggested ending begins another one.
    const ending = /\.[^.]+$/.exec(suggested.current)?.[0];
    const written = ending && input.endsWith(`.${ending}`) ? input.slice(0, -ending.length) : input;
    // Whoever types a whole path behind the folder that stands there means that path.
    const behind = written.startsWith(folder) ? written.slice(folder.length) : '';
    const value = /^(?:[/~]|[a-z]:\\)/i.test(behind) ? behind : written;
    text.value = value;
    list.go(-1);
    const cut = value.length - nameIn(value, separator).length;
    typed.value = value.slice(cut);
    const above = value.slice(0, cut);
    if (above === shown.current || above === '') return;
    shown.current = above;
    lastWish.current = 'typed';
    wish({ show: above });
  };
  const complete = (): boolean => {
    const entry = chosen ?? (typed.value ? list.rows.peek()[0] : undefined);
    if (entry?.isFolder) go(folder + entry.name);
    else write(entry);
    return entry !== undefined;
  };

  const onKeyDown = (event: KeyboardEvent) => {
    const { key, altKey, shiftKey } = event;
    if (key === 'ArrowUp' && altKey) go(`${folder}..`);
    else if (key === 'ArrowRight' && chosen?.isFolder) go(folder + chosen.name);
    else if (/^(Arrow|Page)/.test(key) && list.press(event)) write(list.current.peek());
    else if (key !== 'Tab' || shiftKey || !complete()) return;
    event.preventDefault();
  };

  return (
    <form
      method="dialog"
      class="picker"
      onSubmit={(event) => {
        event.preventDefault();
        take();
      }}
    >
      <h2>{title}</h2>
      <div class="picker-path">
        <input
          {...fieldOf(list, { onKeyDown })}
          ref={field}
          role="combobox"
          aria-label="Path"
          aria-expanded
          aria-invalid={problem !== undefined}
          value={text}
          autofocus
          onInput={(event) => type(event.currentTarget.value)}
        />
        <IconButton data-repeats label="Folder above" icon={CornerLeftUp} onClick={() => go(`${folder}..`)} />
        <IconButton
          label={showHidden.value ? 'Leave out hidden files' : 'Show hidden files'}
          icon={showHidden.value ? Eye : EyeOff}
          onClick={() => {
            showHidden.value = !showHidden.value;
          }}
        />
        {pick !== 'file' && (
          <IconButton
            label="New folder"
            icon={FolderPlus}
            onClick={() => {
              newFolder.value = !newFolder.value;
            }}
          />
        )}
      </div>
      <div class="picker-problem" role="alert">
        {problem}
      </div>
      <div class="picker-folders">
        <nav aria-label="Places">
          {places.map((place) => (
            <button
              key={place.path}
              type="button"
              class="menu-row"
              aria-current={place.path + separator === folder || place.path === folder}
              onClick={() => go(place.path)}
            >
              {place.label}
            </button>
          ))}
        </nav>
        <div class="picker-list">
          {newFolder.value && <NewFolder create={(name) => wishFolder(name)} />}
          <ListView
            list={list}
            label="Files"
            hasField
            attributesOf={({ name }) => ({ 'data-tip': name })}
            onChoose={(entry, event) => {
              if ((event as MouseEvent).detail < 2) write(entry);
              else if (entry.isFolder) go(folder + entry.name);
              else take();
            }}
          >
            {({ name, isFolder }) => (
              <>
                {isFolder ? <Folder size={15} aria-hidden /> : <File size={15} aria-hidden />}
                <span>{name}</span>
              </>
            )}
          </ListView>
          {isEmpty && <p>{isMissing ? 'There is no such folder.' : emptyText(pick, typed.value)}</p>}
        </div>
      </div>
      <footer>
        {filters.length > 0 && (
          <select
            aria-label="Kind of file"
            value={filter}
            onChange={(event) => {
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
        )}
        <button type="button" onClick={cancel}>
          Cancel
        </button>
        {mayReplace ? (
          // Not by Enter: that was pressed a moment ago.
          <button type="button" class="danger" onClick={() => take(true)}>
            Replace
          </button>
        ) : (
          <button type="submit" class="primary" disabled={text.value.trim() === ''}>
            {confirmLabel}
          </button>
        )}
      </footer>
    </form>
  );

  function wishFolder(name: string) {
    newFolder.value = false;
    lastWish.current = 'chosen';
    wish({ create: name });
  }
}

/** The dialog as it stands narrows by what is typed, by hidden files and by the kind of file. */
function rowsOf(
  view: PickerView,
  typed: string,
  showHidden: boolean,
  extensions: readonly string[],
): Entry[] {
  const start = typed.toLowerCase();
  const isOfKind = ({ name }: Entry) =>
    extensions.includes('*') || extensions.some((extension) => name.toLowerCase().endsWith(`.${extension}`));
  const rows = view.entries.filter(
    (entry) =>
      (showHidden || start.startsWith('.') || !entry.name.startsWith('.')) &&
      (entry.isFolder || (view.pick !== 'folder' && isOfKind(entry))),
  );
  const matching = rows.filter((entry) => entry.name.toLowerCase().startsWith(start));
  // A new name need not begin like anything that is there.
  return matching.length > 0 || view.pick !== 'save' ? matching : rows;
}

/** Windows takes either separator. */
function nameIn(path: string, separator: string): string {
  const cut = Math.max(path.lastIndexOf('/'), path.lastIndexOf(separator));
  return path.slice(cut + 1);
}

function emptyText(pick: PickerView['pick'], typed: string): string {
  if (pick === 'save') return '';
  if (typed) return 'Nothing here begins like this.';
  return pick === 'folder' ? 'No folders in here.' : 'No files of this kind in here.';
}

function NewFolder({ create }: { create: (name: string) => void }) {
  return (
    <div class="picker-new">
      <FolderPlus size={15} aria-hidden />
      <input
        aria-label="Name of the new folder"
        placeholder="Name of the new folder"
        spellcheck={false}
        autocomplete="off"
        ref={(input) => input?.focus()}
        onKeyDown={(event) => {
          if (event.key !== 'Enter') return;
          event.preventDefault();
          if (event.currentTarget.value.trim()) create(event.currentTarget.value.trim());
        }}
      />
    </div>
  );
}
