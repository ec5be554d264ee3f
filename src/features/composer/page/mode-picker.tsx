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
import { COMPOSER_MODES, type ComposerMode, getComposerModeMeta } from '../../prompt/modes.ts';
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
  return <Icon size={16} strokeWidth={1.75} aria-hidden="true" />;
}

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
        // the prompt keeps the caret
        onMouseDown={(event) => event.preventDefault()}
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
        <ChevronDown size={12} aria-hidden="true" />
      </button>
      <ModeMenu anchor={button} />
    </div>
  );
}

function ModeMenu({ anchor }: { anchor: { readonly current: HTMLElement | null } }) {
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    menu = list.current;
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
  const onKeyDown = (event: KeyboardEvent) => {
    const options = [...list.current!.children] as HTMLElement[];
    const at = options.indexOf(document.activeElement as HTMLElement);
    const next: Record<string, number> = {
      ArrowDown: (at + 1) % options.length,
      ArrowUp: (at + options.length - 1) % options.length,
      Home: 0,
      End: options.length - 1,
    };
    if (event.key === 'Tab' || (event.key === 'i' && (event.ctrlKey || event.metaKey))) closeModeMenu();
    else if (Object.hasOwn(next, event.key)) options[next[event.key]!]!.focus();
    else return;
    event.preventDefault();
    event.stopPropagation();
  };

  return (
    <div
      ref={list}
      id="composerModeMenu"
      class="menu mode-menu"
      popover="auto"
      role="listbox"
      tabIndex={-1}
      aria-label="Composer mode"
      onKeyDown={onKeyDown}
      onToggle={(event) => {
        const box = event.currentTarget;
        isOpen.value = event.newState === 'open';
        if (!isOpen.peek()) return;
        place(box);
        box.querySelector<HTMLElement>('[aria-selected="true"]')?.focus();
      }}
    >
      {COMPOSER_MODES.map(({ id, label }) => (
        <button
          key={id}
          type="button"
          class="menu-row"
          role="option"
          tabIndex={-1}
          aria-selected={id === mode.value}
          data-tip={describe(id)}
          data-tip-place="beside"
          onClick={() => choose(id)}
          onPointerMove={(event) => event.currentTarget.focus({ preventScroll: true })}
        >
          <ModeIcon id={id} />
          <span class="menu-label">{label}</span>
          {id === 'agent' && <span class="menu-hint">Ctrl+I</span>}
        </button>
      ))}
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
