/**
 * The settings dialog: its navigation, and the panel that each feature fills with its own panes. Changes wait
 * for Save unless a control says that it acts at once.
 */
import './dialog.css';
import { useSignal } from '@preact/signals';
import {
  BookOpen,
  Bot,
  Boxes,
  Brain,
  FileCode2,
  Keyboard,
  type LucideIcon,
  Palette,
  Plug,
  Search,
  SlidersHorizontal,
  SquareArrowOutUpRight,
  X,
} from 'lucide-preact';
import { useEffect, useRef } from 'preact/hooks';
import { IconButton } from '../../../ui/controls.tsx';
import { openDialog } from '../../dialogs/page/dialogs.tsx';
import { filterSettingsNav, PANELS, type PanelId, panelNamed } from '../../preferences/panels.ts';
import { showStatus, statusText } from '../../status/page/status.ts';
import { Part } from '../../workbench/page/part.tsx';
import { settingsPanes } from '../../workbench/page/places.ts';
import { lastSettingsPanel, openDocs, refillDraft, saveDraft, setSettingsPanel } from './edit.ts';

const ICONS: Readonly<Record<PanelId, LucideIcon>> = {
  general: SlidersHorizontal,
  appearance: Palette,
  keyboard: Keyboard,
  agent: Bot,
  memories: Brain,
  mcp: Plug,
  models: Boxes,
  languages: FileCode2,
};

let isOpen = false;

/** Opens the dialog with the panel it showed last, or with `panel`. */
export async function openSettings(panel: unknown = lastSettingsPanel.peek()): Promise<void> {
  setSettingsPanel(panelNamed(panel));
  if (isOpen) return;
  isOpen = true;
  refillDraft();
  const options = { kind: 'window', label: 'Settings', className: 'settings-dialog' } as const;
  await openDialog((close) => <SettingsDialog close={close} />, options);
  isOpen = false;
}

function SettingsDialog({ close }: { close: () => void }) {
  const isSaving = useSignal(false);
  const save = async () => {
    isSaving.value = true;
    if (await saveDraft()) close();
    isSaving.value = false;
  };
  const root = useRef<HTMLDivElement>(null);
  useEffect(() => root.current!.closest('dialog')!.addEventListener('keydown', keepOpen), []);
  const shown = PANELS.find(({ id }) => id === lastSettingsPanel.value)!;
  return (
    <div id="settingsModal" class="settings" ref={root}>
      <Navigation />
      <section
        class="settings-panel"
        id="settingsPanel"
        role="tabpanel"
        aria-labelledby={`settings-tab-${shown.id}`}
      >
        <header>
          <h2>{shown.label}</h2>
          <IconButton icon={X} label="Close settings" id="settingsCloseHeaderBtn" onClick={close} />
        </header>
        <div class="settings-panes" key={shown.id}>
          {settingsPanes.value
            .filter(({ panel }) => panel === shown.id)
            .map(({ id, label, view }) => (
              <Part key={id} view={view} label={label} />
            ))}
        </div>
        <footer>
          {/* The status bar lies in the dark behind the dialog. */}
          <output class="settings-message">{statusText.value === 'Ready' ? '' : statusText.value}</output>
          <button type="button" id="settingsCancelBtn" onClick={close}>
            Close
          </button>
          <button
            type="button"
            id="settingsSaveBtn"
            class="primary"
            disabled={isSaving.value}
            onClick={() => void save()}
          >
            Save
          </button>
        </footer>
      </section>
    </div>
  );
}

/** Escape would throw away what has been typed. */
function keepOpen(event: KeyboardEvent): void {
  if (event.key === 'Escape') event.preventDefault();
}

/** A panel shows once a feature has put something into it. */
const filledPanels = () =>
  PANELS.map(({ id }) => id).filter((id) => settingsPanes.value.some(({ panel }) => panel === id));

function Navigation() {
  const text = useSignal('');
  const tabs = useRef<HTMLDivElement>(null);
  const { panels, docs, isUnmatched } = filterSettingsNav(text.value, filledPanels());

  const search = (wanted: string) => {
    text.value = wanted;
    const found = filterSettingsNav(wanted, filledPanels());
    if (found.isUnmatched) showStatus('No matching settings');
    else if (!found.panels.includes(lastSettingsPanel.peek())) setSettingsPanel(found.panels[0]);
  };
  /** The arrow keys go through the panels, also from within the search field. */
  const move = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!step || event.isComposing) return;
    event.preventDefault();
    const next = panels.at((panels.indexOf(lastSettingsPanel.peek()) + step) % panels.length)!;
    setSettingsPanel(next);
    if (tabs.current!.contains(document.activeElement)) {
      tabs.current!.querySelector<HTMLElement>(`[data-settings-panel="${next}"]`)?.focus();
    }
  };
  return (
    <nav class="settings-nav" onKeyDown={move}>
      <label class="settings-search">
        <Search size={14} aria-hidden="true" />
        <input
          id="settingsSearchInput"
          type="search"
          placeholder="Search settings"
          aria-label="Search settings"
          autocomplete="off"
          spellcheck={false}
          autofocus
          value={text.value}
          onInput={(event) => search(event.currentTarget.value)}
        />
      </label>
      <div ref={tabs} role="tablist" aria-orientation="vertical" aria-label="Settings">
        {PANELS.filter(({ id }) => panels.includes(id)).map(({ id, label }) => {
          const Icon = ICONS[id];
          const isShown = id === lastSettingsPanel.value;
          return (
            <button
              key={id}
              type="button"
              role="tab"
              class="settings-tab"
              id={`settings-tab-${id}`}
              data-settings-panel={id}
              aria-selected={isShown}
              aria-controls="settingsPanel"
              tabIndex={isShown ? 0 : -1}
              onClick={() => setSettingsPanel(id)}
            >
              <Icon size={15} strokeWidth={1.75} aria-hidden="true" />
              {label}
            </button>
          );
        })}
      </div>
      {isUnmatched && text.value.trim() && <p class="settings-none">No matching settings</p>}
      {docs && (
        <button
          type="button"
          class="settings-tab settings-docs"
          id="settingsDocsBtn"
          data-tip="Open documentation in browser"
          onClick={() => void openDocs()}
        >
          <BookOpen size={15} strokeWidth={1.75} aria-hidden="true" />
          Docs
          <SquareArrowOutUpRight size={12} aria-hidden="true" />
        </button>
      )}
    </nav>
  );
}
