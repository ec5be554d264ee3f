/** Menus that float: of a button, or where the pointer asked for one. */
import { Check } from 'lucide-preact';
import { render } from 'preact';
import { isSecondClick } from './double-click.ts';
import { rowAfter } from './list.ts';
import { asPressed } from './mac.ts';
import { type PlaceRule, placeElement } from './place.ts';

export interface MenuItem {
  /** Of the element. */
  readonly id?: string;
  readonly label: string;
  /** At the right end: a chord, or the state of what the item changes. */
  readonly hint?: string;
  readonly checked?: boolean;
  readonly disabled?: boolean;
  readonly danger?: boolean;
  readonly run: () => unknown;
}

export type MenuEntry = MenuItem | 'separator';

interface MenuOptions {
  readonly id?: string;
  readonly label?: string;
  readonly place?: PlaceRule;
}

/** The button whose press has just closed its menu: the click that follows must not open it again. */
let dismissed: unknown;

/**
 * Opens a menu beside an element or at a point, and gives the focus back when it closes. Until then what it
 * belongs to carries `data-has-menu`.
 */
export function openMenu(
  at: Element | { readonly x: number; readonly y: number },
  entries: readonly MenuEntry[],
  { id = '', label = 'Menu', place = 'below' }: MenuOptions = {},
): void {
  if (at === dismissed && !isSecondClick()) return;
  const before = document.activeElement as HTMLElement | null;
  const host = at instanceof Element ? at : document.elementFromPoint(at.x, at.y);
  const menu = document.createElement('div');
  menu.id = id;
  menu.className = 'menu';
  menu.popover = 'auto';
  menu.setAttribute('role', 'menu');
  menu.setAttribute('aria-label', label);

  let isChosen = false;
  const choose = (item: MenuItem) => {
    isChosen = true;
    menu.hidePopover();
    item.run();
  };
  render(
    entries.map((entry, index) =>
      entry === 'separator' ? (
        <hr key={`line ${index}`} />
      ) : (
        <MenuRow key={entry.label} item={entry} onChoose={() => choose(entry)} />
      ),
    ),
    menu,
  );

  menu.addEventListener('keydown', (event) => {
    if (event.key === 'Tab') menu.hidePopover();
    const isChord = event.ctrlKey || event.metaKey || event.altKey;
    if (!isChord && moveInMenu(menu, event.key)) event.preventDefault();
    // Keys in a menu belong to the menu alone.
    event.stopPropagation();
  });
  menu.addEventListener('pointermove', focusUnderPointer);
  menu.addEventListener('toggle', (event) => {
    if ((event as ToggleEvent).newState === 'open') return;
    host?.removeAttribute('data-has-menu');
    render(null, menu);
    menu.remove();
  });
  menu.addEventListener('beforetoggle', (event) => {
    if ((event as ToggleEvent).newState === 'open') return;
    if (menu.contains(document.activeElement)) before?.focus();
    if (isChosen) return;
    dismissed = at;
    setTimeout(() => (dismissed = undefined));
  });

  host?.setAttribute('data-has-menu', '');
  (host?.closest('dialog') ?? document.body).append(menu);
  menu.showPopover();
  const anchor =
    at instanceof Element ? at.getBoundingClientRect() : { left: at.x, top: at.y, width: 0, height: 0 };
  placeElement(menu, anchor, place, at instanceof Element ? 4 : 0);
  moveInMenu(menu, 'Home');
}

export function MenuRow({ item, onChoose }: { item: Omit<MenuItem, 'run'>; onChoose?: () => void }) {
  const { checked } = item;
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: it is set for check items only
    <button
      type="button"
      id={item.id}
      class="menu-row"
      role={checked === undefined ? 'menuitem' : 'menuitemcheckbox'}
      aria-checked={checked}
      disabled={item.disabled}
      data-danger={item.danger ? '' : undefined}
      tabIndex={-1}
      onClick={onChoose}
    >
      {checked !== undefined && <Check size={14} class="menu-check" />}
      <span class="menu-label">{item.label}</span>
      {item.hint && <span class="menu-hint">{asPressed(item.hint)}</span>}
    </button>
  );
}

/** One row is marked, whether the pointer or a key came to it last. */
export function focusUnderPointer({ target }: Pick<Event, 'target'>): void {
  (target as Element).closest<HTMLElement>('button:not(:disabled)')?.focus({ preventScroll: true });
}

/** Moves the focus among a menu's rows; tells whether the key does that. */
export function moveInMenu(menu: Element, key: string): boolean {
  const rows = [
    ...menu.querySelectorAll<HTMLElement>(':scope > button:not(:disabled), :scope > .menu-sub > button'),
  ];
  const at = rows.indexOf(document.activeElement as HTMLElement);
  const to = rowAfter(key, at, rows.length, { wraps: true, page: rows.length }) ?? rowNamed(key, at, rows);
  if (to === undefined) return false;
  const row = rows[to];
  row?.focus({ preventScroll: true });
  row?.scrollIntoView({ block: 'nearest' });
  return true;
}

/** From a row a letter leads to the next that begins with it. Words meant for the text behind choose nothing. */
function rowNamed(key: string, at: number, rows: readonly HTMLElement[]): number | undefined {
  if (at < 0 || key.length !== 1) return undefined;
  const isNamed = (row: HTMLElement) => row.textContent!.toLowerCase().startsWith(key.toLowerCase());
  const step = [...rows.slice(at + 1), ...rows.slice(0, at + 1)].findIndex(isNamed);
  return step < 0 ? undefined : (at + 1 + step) % rows.length;
}
