/** The button that shows the composer's mode, and the menu to choose another. */
import { signal } from '@preact/signals';
import {
  Bug,
  ChevronDown,
  Infinity as Loop,
  type LucideIcon,
  MessageCircle,
  SlidersHorizontal,
} from 'lucide-preact';
import { useEffect, useRef } from 'preact/hooks';
import { createList } from '../../../ui/list.ts';
import { ListView } from '../../../ui/list-view.tsx';
import { COMPOSER_MODES, type ComposerMode, getComposerModeMeta } from '../../prompt/modes.ts';
import { chordText } from '../../workbench/page/commands.ts';
import { placeModeMenu } from '../place-menu.ts';
import { cycleMode, focusPrompt, mode, setMode } from './composer.ts';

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

const modes = createList({
  rows: () => COMPOSER_MODES,
  keyOf: ({ id }) => id,
  rowHeight: 28,
  wraps: true,
});

let menu: HTMLElement | null = null;
const isOpen = signal(false);

export const closeModeMenu = (): void => menu?.hidePopover();
/** Opens the menu, or closes it when it is open. */
export const toggleModeMenu = (): void => void menu?.togglePopover();

export function ModePicker() {
  const button = useRef<HTMLButtonElement>(null);
  const { label } = getComposerModeMeta(mode.value);
  return (
    <div class="mode-picker">
      <button
        ref={button}
        type="button"
        class="composer-choice mode-button"
        popovertarget="composerModeMenu"
        aria-haspopup="listbox"
        aria-expanded={isOpen.value}
        aria-label={`Composer mode: ${label}`}
        data-tip="Composer mode — click to choose Agent, Plan, Debug, or Ask"
        onClick={(event) => {
          if (!event.altKey) return;
          event.preventDefault();
          closeModeMenu();
          cycleMode(1);
        }}
        onWheel={(event) => {
          if (!event.altKey) return;
          event.preventDefault();
          cycleMode(event.deltaY < 0 ? -1 : 1);
        }}
      >
        <ModeIcon id={mode.value} />
        {label}
        <ChevronDown size={12} />
      </button>
      <ModeMenu anchor={button} />
    </div>
  );
}

function ModeMenu({ anchor }: { anchor: { readonly current: HTMLElement | null } }) {
  const box = useRef<HTMLDivElement>(null);
  useEffect(() => {
    menu = box.current;
    // As soon as it shows: the next key may come before the page hears that it does.
    document.getElementById(modes.id)!.autofocus = true;
    const column = menu?.closest('.assistant');
    const close = ({ target }: Event) => {
      if (!menu?.contains(target as Node)) closeModeMenu();
    };
    // Only the hand's scrolling: a running answer scrolls the transcript all the time.
    column?.addEventListener('wheel', close, { passive: true });
    window.addEventListener('blur', closeModeMenu);
    return () => {
      menu = null;
      isOpen.value = false;
      column?.removeEventListener('wheel', close);
      window.removeEventListener('blur', closeModeMenu);
    };
  }, []);

  const place = (box: HTMLElement) => {
    const column = box.closest('.assistant') ?? document.body;
    const { left, top } = placeModeMenu(
      anchor.current!.getBoundingClientRect(),
      box.getBoundingClientRect(),
      column.getBoundingClientRect(),
      window.innerWidth,
    );
    Object.assign(box.style, { left: `${left}px`, top: `${top}px` });
  };
  const choose = (id: ComposerMode) => {
    setMode(id);
    closeModeMenu();
    focusPrompt();
  };
  const closeByKey = (event: KeyboardEvent) => {
    if (event.key !== 'Tab' && !(event.key === 'i' && (event.ctrlKey || event.metaKey))) return;
    event.preventDefault();
    closeModeMenu();
  };

  return (
    <div
      ref={box}
      id="composerModeMenu"
      class="menu mode-menu"
      popover="auto"
      onBeforeToggle={() => modes.goTo(mode.peek())}
      onToggle={(event) => {
        isOpen.value = event.newState === 'open';
        if (isOpen.peek()) place(event.currentTarget);
      }}
    >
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
  if (!limitation) return undefined;
  const intro = `${label} mode — ${purpose}.`;
  if (id === 'debug') return `${intro} Review & Apply for targeted fixes; use Agent for full projects.`;
  return `${intro} ${limitation[0]!.toUpperCase()}${limitation.slice(1)}. Use Agent for file changes.`;
}
