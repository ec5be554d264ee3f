/** The button that shows the composer's mode, and the menu to choose another. */
import {
  Bug,
  ChevronDown,
  Infinity as Loop,
  type LucideIcon,
  MessageCircle,
  SlidersHorizontal,
} from 'lucide-preact';
import { useEffect } from 'preact/hooks';
import { createList } from '../../../ui/list.ts';
import { ListView } from '../../../ui/list-view.tsx';
import { COMPOSER_MODES, type ComposerMode, getComposerModeMeta } from '../../prompt/modes.ts';
import { chordText } from '../../workbench/page/commands.ts';
import { cycleMode, focusPrompt, mode, setMode } from './composer.ts';

/**
 * A full Record, so a new mode does not compile until it has an icon here.
 */
const ICONS: Record<ComposerMode, LucideIcon> = {
  agent: Loop,
  plan: SlidersHorizontal,
  debug: Bug,
  ask: MessageCircle,
};

function ModeIcon({ id }: { id: ComposerMode }) {
  const Icon = ICONS[id];
  return <Icon size={16} />;
}

/**
 * The menu moves this list to the current mode before each toggle, so it opens on that row and not
 * on the one last highlighted.
 */
const modes = createList({
  rows: () => COMPOSER_MODES,
  keyOf: ({ id }) => id,
  rowHeight: 28,
  wraps: true,
});

/**
 * The button's popovertarget and the lookup below both rely on this id, so one picker at a time
 * may be in the document. While none is, opening and closing do nothing.
 */
const MENU = 'composerModeMenu';
const menu = () => document.getElementById(MENU);
export const closeModeMenu = (): void => menu()?.hidePopover();
/** Opens the menu, or closes it when it is open. */
export const toggleModeMenu = (): void => void menu()?.togglePopover();

export function ModePicker() {
  const { label } = getComposerModeMeta(mode.value);
  return (
    <div class="mode-picker">
      <button
        type="button"
        class="composer-choice mode-button"
        popovertarget={MENU}
        aria-haspopup="listbox"
        aria-label={`Composer mode: ${label}`}
        data-tip="Composer mode — click to choose Agent, Plan, Debug, or Ask"
        onClick={(event) => {
          // A plain click is left to popovertarget, which toggles the menu. With Alt the default
          // is prevented, so the menu stays shut, or is closed if it was open, and the mode moves
          // one on.
          if (!event.altKey) return;
          event.preventDefault();
          closeModeMenu();
          cycleMode(1);
        }}
        onWheel={(event) => {
          if (!event.altKey) return;
          event.preventDefault();
          // Turning up goes back and turning down goes on: a deltaY of -100 gives -1, one of 100
          // gives 1. Without Alt the wheel scrolls as usual.
          cycleMode(event.deltaY < 0 ? -1 : 1);
        }}
      >
        <ModeIcon id={mode.value} />
        {label}
        <ChevronDown size={12} />
      </button>
      <ModeMenu />
    </div>
  );
}

function ModeMenu() {
  // Once is enough, since the list stays in the document while the popover is hidden. Showing a
  // popover focuses the element in it that is marked autofocus.
  useEffect(() => {
    // As soon as it shows: the next key may come before the page hears that it does.
    document.getElementById(modes.id)!.autofocus = true;
  }, []);
  // The prompt is focused last, because hiding a popover can hand the focus back to whatever had
  // it before.
  const choose = (id: ComposerMode) => {
    setMode(id);
    closeModeMenu();
    focusPrompt();
  };
  // Escape is missing here because an auto popover closes on it by itself. Tab is held back so
  // that it closes the menu without also moving the focus on.
  const closeByKey = (event: KeyboardEvent) => {
    if (event.key !== 'Tab' && !(event.key === 'i' && (event.ctrlKey || event.metaKey))) return;
    event.preventDefault();
    closeModeMenu();
  };

  return (
    <div id={MENU} class="menu mode-menu" popover="auto" onBeforeToggle={() => modes.goTo(mode.peek())}>
      <ListView
        list={modes}
        label="Composer mode"
        attributesOf={({ id }) => ({ 'data-tip': describe(id), 'data-tip-place': 'beside' })}
        onChoose={({ id }) => choose(id)}
        onKeyDown={closeByKey}
      >
        {({ id, label }) => (
          <div class="menu-row">
            <ModeIcon id={id} />
            <span class="menu-label">{label}</span>
            {id === 'agent' && <span class="menu-hint">{chordText('choose-composer-mode')}</span>}
          </div>
        )}
      </ListView>
    </div>
  );
}

/** What a mode is for and what it leaves alone; Agent needs no words. */
function describe(id: ComposerMode): string | undefined {
  const { label, purpose, limitation } = getComposerModeMeta(id);
  // Without a limitation there is no tip. This also rules out an empty string, so the first letter
  // taken below exists.
  if (!limitation) return undefined;
  const intro = `${label} mode — ${purpose}.`;
  // Debug has its own ending, so its limitation is needed to get this far but is not shown.
  if (id === 'debug') return `${intro} Review & Apply for targeted fixes; use Agent for full projects.`;
  // Makes a sentence of the limitation: "no edits" would read "No edits."
  return `${intro} ${limitation[0]!.toUpperCase()}${limitation.slice(1)}. Use Agent for file changes.`;
}
