/** The menu bar: its menus open by click, hover, Alt and a letter, or the arrow keys. */
import './menu-bar.css';
import { signal } from '@preact/signals';
import { ChevronRight } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { onceDrawn } from '../../../ui/drawn.ts';
import { focusUnderPointer, MenuRow, moveInMenu } from '../../../ui/menu.tsx';
import { keepPlaced, type PlaceRule } from '../../../ui/place.ts';
import { type CommandRow, MENUS, type MenuRow as Row, type SubmenuRow, visibleRows } from '../menus.ts';
import {
  attempt,
  chordText,
  findCommand,
  isEnabled,
  type LiveRow,
  type LiveRows,
  labelOf,
  liveRows,
  runCommand,
} from './commands.ts';

/** Id of the open menu; empty when none is. */
const activeIdeMenu = signal('');
/** What had the focus before a menu took it. */
let focusBefore: HTMLElement | null = null;

const hasRow = (id: string) => (findCommand(id) ?? liveRows(id)) !== undefined;
/**
 * The bar and the keys both take their menus from here, so neither Alt and a letter nor an arrow
 * opens one that is not drawn. On the welcome page only "demos" is left, and a menu without
 * visible rows drops out.
 */
const shownMenus = (isWelcome: boolean) =>
  MENUS.filter(({ id, rows }) => (!isWelcome || id === 'demos') && visibleRows(rows, hasRow).length > 0);

function openIdeMenuById(id: string, { focusFirstItem = false } = {}): void {
  // Noted only when no menu is open yet: on the way from one menu to the next, the focus is
  // already in the old panel, which is about to go.
  if (!activeIdeMenu.peek()) focusBefore = document.activeElement as HTMLElement | null;
  activeIdeMenu.value = id;
  // The panel exists only after the new id has been drawn, so it is looked up in the callback and
  // not before.
  if (focusFirstItem) onceDrawn(() => moveInMenu(dropdown() ?? document.body, 'Home'));
}

/**
 * May be called at any time: with no menu open it does nothing, on which the blur listener and the
 * Settings button rely.
 */
function closeIdeMenuDropdown(): void {
  if (!activeIdeMenu.peek()) return;
  // A row that had the focus may have gone with an earlier menu.
  const { activeElement, body } = document;
  // Asked while the panel is still there. If a chord or a click has put the focus elsewhere, it
  // stays there; it goes back only from the menu itself or from the body.
  const hasFocus = activeElement === body || dropdown()?.contains(activeElement);
  activeIdeMenu.value = '';
  // Comes after the id is emptied: focus() fires focusin at once, and the listener in MenuBar
  // would otherwise find a menu open and close it a second time.
  if (hasFocus) focusBefore?.focus();
}

const dropdown = () => document.querySelector('#ideMenuDropdown');

export function MenuBar({ isWelcome }: { isWelcome: boolean }) {
  const bar = useRef<HTMLDivElement>(null);
  const menus = shownMenus(isWelcome);
  useEffect(() => {
    const leave = ({ target }: Event) => {
      // The panels are drawn inside the bar's element, also when shown as popovers, so a press or
      // focus within them counts as inside.
      if (activeIdeMenu.peek() && !bar.current?.contains(target as Node)) closeIdeMenuDropdown();
    };
    const key = (event: KeyboardEvent) => {
      // The later of the two keydown listeners in keys.ts sits on the window and hears the key
      // after this one; a prevented key it leaves alone.
      if (!event.defaultPrevented && handleMenuKey(event, isWelcome)) event.preventDefault();
    };
    window.addEventListener('pointerdown', leave);
    // A chord leads away from it, too.
    window.addEventListener('focusin', leave);
    document.addEventListener('keydown', key);
    window.addEventListener('blur', closeIdeMenuDropdown);
    return () => {
      window.removeEventListener('pointerdown', leave);
      window.removeEventListener('focusin', leave);
      document.removeEventListener('keydown', key);
      window.removeEventListener('blur', closeIdeMenuDropdown);
    };
  }, [isWelcome]);
  return (
    <div class="menu-bar" ref={bar} role="menubar" aria-label="Main menu">
      {menus.map(({ id, label, rows }) => {
        const isOpen = activeIdeMenu.value === id;
        return (
          <div key={id} role="none">
            <button
              type="button"
              class="menu-trigger"
              role="menuitem"
              aria-haspopup="menu"
              aria-expanded={isOpen}
              data-ide-menu={id}
              onClick={() => (isOpen ? closeIdeMenuDropdown() : openIdeMenuById(id))}
              onPointerEnter={() => activeIdeMenu.peek() && openIdeMenuById(id)}
            >
              {label}
            </button>
            {isOpen && (
              <Panel id="ideMenuDropdown" label={label} rule="below">
                <Rows rows={rows} />
              </Panel>
            )}
          </div>
        );
      })}
      {isWelcome && findCommand('open-settings') && (
        <button
          type="button"
          id="ideMenuWelcomeSettingsBtn"
          class="menu-trigger"
          role="menuitem"
          onPointerEnter={closeIdeMenuDropdown}
          onClick={() => runCommand('open-settings')}
        >
          Settings
        </button>
      )}
    </div>
  );
}

/** Tells whether the key was the menu bar's. */
function handleMenuKey(event: KeyboardEvent, isWelcome: boolean): boolean {
  const { key, altKey, ctrlKey, metaKey, shiftKey } = event;
  const open = activeIdeMenu.peek();
  if (key === 'Escape' && open) {
    closeIdeMenuDropdown();
    return true;
  }
  if (key === 'Tab' && open) closeIdeMenuDropdown();
  if (altKey && !ctrlKey && !metaKey && !shiftKey && !document.querySelector(':modal')) {
    const menu = shownMenus(isWelcome).find((menu) => menu.key === key.toLowerCase());
    if (menu) openIdeMenuById(menu.id, { focusFirstItem: true });
    // Ends here even when no menu has the letter. Alt+ArrowLeft thus never steps between menus,
    // and "go-back" in the keymap can still have it.
    return menu !== undefined;
  }
  if (!open || ctrlKey || metaKey) return false;

  const row = document.activeElement as HTMLElement | null;
  // Must stand before the step to the next menu, which ArrowRight means on other rows. A click()
  // from code has detail 0, so FlyoutRow takes it for the keyboard and moves the focus in.
  if (key === 'ArrowRight' && row?.matches('.menu-sub > button')) {
    row.click();
    return true;
  }
  const flyout = row?.closest('.menu-flyout');
  if (flyout && key === 'ArrowLeft') {
    // The flyout's parent is the row's element, and the first button in there is the one that
    // opened it.
    flyout.parentElement?.querySelector('button')?.focus();
    return true;
  }
  const step = { ArrowRight: 1, ArrowLeft: -1 }[key];
  if (step) {
    const menus = shownMenus(isWelcome);
    const at = menus.findIndex(({ id }) => id === open);
    // Goes round at both ends. Of three menus, from the last: (2 + 1) % 3 is 0, the first; from
    // the first: (0 - 1) % 3 is -1, which at() reads as the last.
    openIdeMenuById(menus.at((at + step) % menus.length)!.id, { focusFirstItem: true });
    return true;
  }
  const list = flyout ?? dropdown();
  return list !== null && moveInMenu(list, key);
}

interface PanelProps {
  readonly id?: string;
  readonly label: string;
  /**
   * "below" is for a menu under its button, "beside" for a flyout; it also decides the class and
   * whether the panel takes the focus.
   */
  readonly rule: PlaceRule;
  readonly children: ComponentChildren;
}

/** A floating list beside the element before it. */
function Panel({ id, label, rule, children }: PanelProps) {
  const panel = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = panel.current!;
    // Has to come before focus(), since a popover that is not shown cannot take it. Being
    // "manual", it is not closed by the browser on a press outside; the listeners in MenuBar see
    // to that.
    element.showPopover();
    // What is typed while a menu is open must not reach the text behind it.
    if (rule === 'below') element.focus({ preventScroll: true });
    // Placed by the element directly before it, so each panel must be drawn right after its
    // button. What keepPlaced returns serves as the effect's cleanup.
    return keepPlaced(element, element.previousElementSibling!, rule, rule === 'beside' ? 2 : 4);
  }, [rule]);
  return (
    <div
      ref={panel}
      id={id}
      class={rule === 'beside' ? 'menu menu-flyout' : 'menu'}
      popover="manual"
      role="menu"
      tabIndex={-1}
      aria-label={label}
      onPointerMove={focusUnderPointer}
    >
      {children}
    </div>
  );
}

/** How long a flyout stays after the pointer has left, in ms. */
const LINGER = { first: 400, further: 200 };

/**
 * Holds one flyout at a time for its list. One opened by hovering goes some time after the
 * pointer; a pinned one, opened by click or key, stays until another row's takes its place or the
 * menu closes.
 */
function Rows({ rows, isFlyout = false }: { rows: readonly Row[]; isFlyout?: boolean }) {
  const [flyout, setFlyout] = useState<{ id: string; pinned: boolean }>();
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);

  const show = (id: string, pinned: boolean) => {
    clearTimeout(timer.current);
    // The pointer passing over a row whose flyout is pinned must not turn it into one that closes
    // by itself.
    setFlyout((now) => (now?.id === id && now.pinned ? now : { id, pinned }));
  };
  const leave = () => {
    clearTimeout(timer.current);
    const close = () => setFlyout((now) => (now?.pinned ? now : undefined));
    // A pointer that reaches another submenu row in time, within 400 ms in the menu itself or 200
    // ms in a flyout, clears this timer through show, and that row's flyout replaces the old one
    // directly.
    timer.current = setTimeout(close, isFlyout ? LINGER.further : LINGER.first);
  };
  return visibleRows(rows, hasRow).map((row, index) => {
    if (row === 'separator') return <hr key={`line ${index}`} />;
    if (!('rows' in row)) return <RunRow key={`${row.id} ${row.label}`} row={row} />;
    return (
      <FlyoutRow
        key={row.id}
        row={row}
        isOpen={flyout?.id === row.id}
        isFirst={!isFlyout}
        onShow={(pinned) => show(row.id, pinned)}
        onLeave={leave}
      />
    );
  });
}

function RunRow({ row }: { row: CommandRow }) {
  const command = findCommand(row.id)!;
  const choose = () => {
    // Closed first, so that the focus is back where it was before the command starts.
    closeIdeMenuDropdown();
    void runCommand(row.id, row.argument);
  };
  // A row with an argument shows no chord, because a chord runs the command without one.
  return (
    <MenuRow
      item={{
        label: row.label ?? labelOf(command),
        hint: row.hint ?? (row.argument ? '' : chordText(row.id)),
        disabled: !isEnabled(command),
      }}
      onChoose={choose}
    />
  );
}

interface FlyoutRowProps {
  readonly row: SubmenuRow;
  readonly isOpen: boolean;
  /**
   * True for flyouts straight from a menu: only these carry the id, so a nested one does not
   * repeat it.
   */
  readonly isFirst: boolean;
  readonly onShow: (pinned: boolean) => void;
  readonly onLeave: () => void;
}

/** The flyout lies inside the row's element: a pointer that moves into it has not left the row. */
function FlyoutRow({ row, isOpen, isFirst, onShow, onLeave }: FlyoutRowProps) {
  const item = useRef<HTMLDivElement>(null);
  const pin = (event: MouseEvent) => {
    onShow(true);
    // Chosen by keyboard: the focus goes in.
    if (event.detail === 0) {
      // The flyout is drawn only after onShow has changed the state in Rows.
      onceDrawn(() => moveInMenu(item.current!.querySelector('.menu-flyout')!, 'Home'));
    }
  };
  const live = row.rows === 'live' ? liveRows(row.id) : undefined;
  return (
    <div
      ref={item}
      class="menu-sub"
      role="none"
      onPointerEnter={() => onShow(false)}
      onPointerLeave={onLeave}
    >
      <button
        type="button"
        class="menu-row"
        role="menuitem"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        tabIndex={-1}
        onClick={pin}
      >
        <span class="menu-label">{row.label}</span>
        <ChevronRight size={14} />
      </button>
      {isOpen && (
        <Panel id={isFirst ? 'ideMenuFlyoutPanel' : undefined} label={row.label} rule="beside">
          {live ? <LiveList rows={live} /> : row.rows !== 'live' && <Rows rows={row.rows} isFlyout />}
        </Panel>
      )}
    </div>
  );
}

function LiveList({ rows }: { rows: LiveRows }) {
  const [loaded, setLoaded] = useState<readonly LiveRow[]>();
  // Loads again whenever it is given another object, so liveRows should hand out the same one from
  // one drawing to the next.
  useEffect(() => {
    // A load that fails ends as an empty list and shows the same note as one that found nothing.
    rows.load().then(setLoaded, () => setLoaded([]));
  }, [rows]);
  useLayoutEffect(() => {
    // Opened by keyboard: the focus waits on the row that opened it.
    const flyout = document.activeElement?.parentElement?.querySelector(':scope > .menu-flyout');
    // While the list loads there is only a note to go to, so the step that pin makes is made up
    // for here. If the focus has left the row meanwhile, no flyout is found and it stays where it
    // is.
    if (loaded && flyout) moveInMenu(flyout, 'Home');
  }, [loaded]);
  if (!loaded?.length) return <p class="menu-note">{loaded ? rows.empty : rows.loading}</p>;
  return loaded.map((row) => (
    <button
      key={row.detail ?? row.label}
      type="button"
      class="menu-row menu-row-tall"
      role="menuitem"
      tabIndex={-1}
      data-tip={row.detail}
      data-tip-place="beside"
      onClick={() => {
        closeIdeMenuDropdown();
        void attempt(row.run);
      }}
    >
      <span class="menu-label">
        {row.label}
        <small>{row.detail}</small>
      </span>
    </button>
  ));
}
