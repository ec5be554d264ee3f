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
import { IconButton } from '../../../ui/controls.tsx';
import { fieldOf, ListView } from '../../../ui/list-view.tsx';
import { askUnsaved, openDialog } from '../../dialogs/page/dialogs.tsx';
import { isShortcutPressed } from '../../preferences/chords.ts';
import { dropChanges } from '../../preferences/page/settings.ts';
import { PANELS, type PanelId } from '../../preferences/panels.ts';
import { chordOf } from '../../workbench/page/keymap.ts';
import { Places } from '../../workbench/page/part.tsx';
import { settingsPanes } from '../../workbench/page/places.ts';
import { hasUnsavedSettings, openDocs, refillDraft, saveDraft } from './edit.ts';
import { settingsMessage } from './message.ts';
import { navigation, panels, searchPanels, searchText, setSettingsPanel, shownPanel } from './navigation.ts';

/**
 * Keyed by PanelId, so that a new panel does not compile until it has an icon here.
 */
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

/**
 * True while openSettings waits for its dialog. A further call then changes the panel but opens no
 * second dialog, and does not refill the draft, which would lose what has been typed.
 */
let isOpen = false;

/** Opens the dialog with the panel it showed last, or with `panel`. */
export async function openSettings(panel: unknown = shownPanel.peek()): Promise<void> {
  // Stands before the check of `isOpen`, so that a call also switches the panel of a dialog that
  // is already open.
  setSettingsPanel(panel);
  if (isOpen) return;
  isOpen = true;
  // The settings may have changed since the last time, and a discarded draft still holds its
  // edits. Refilling also sets what hasUnsavedSettings compares with, so an untouched draft does
  // not count as changed.
  refillDraft();
  searchPanels('');
  // The wait ends with the dialog, and only then may it be opened anew. `mayDismiss` puts the same
  // question as the dialog's own two closing buttons.
  await openDialog((close) => <SettingsDialog close={close} />, {
    kind: 'window',
    label: 'Settings',
    className: 'settings-dialog',
    mayDismiss: mayLeave,
  });
  isOpen = false;
}

/** However the dialog is closed, what has not been saved is asked for. */
async function mayLeave(): Promise<boolean> {
  // Unsaved are edits to the draft, but also settings that already act and are not kept yet, such
  // as the agent's switches. So the question can come although no field of the draft differs.
  if (!hasUnsavedSettings()) return true;
  const answer = await askUnsaved('Settings');
  // The draft itself needs no undoing here, as openSettings refills it the next time.
  if (answer === 'discard') dropChanges();
  // After "save" the dialog may go only if saveDraft succeeds: with a shortcut conflict it gives
  // false, and the dialog stays. Any answer but "save" and "discard" keeps it open, too.
  return answer === 'save' ? saveDraft() : answer === 'discard';
}

function SettingsDialog({ close }: { close: () => void }) {
  const isSaving = useSignal(false);
  const save = async () => {
    isSaving.value = true;
    // A refused draft or a failed store comes back as false, with its reason already shown. The
    // dialog then stays open, and the button is enabled again for another try.
    if (await saveDraft()) close();
    isSaving.value = false;
  };
  const leave = async () => {
    if (await mayLeave()) close();
  };
  // Reading the signal's value draws the dialog again when another panel is chosen. The `!` holds
  // as long as `shownPanel` has an id that PANELS lists.
  const shown = PANELS.find(({ id }) => id === shownPanel.value)!;
  // The key on the panes gives each panel elements of its own, so that no state inside one panel's
  // panes is carried over to the next.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the chord is for all that stands in it
    <div id="settingsModal" class="settings" onKeyDown={saveByChord}>
      <Navigation />
      <section class="settings-panel" id="settingsPanel" role="tabpanel" aria-label={shown.label}>
        <header>
          <h2>{shown.label}</h2>
          <IconButton icon={X} label="Close settings" id="settingsCloseHeaderBtn" onClick={leave} />
        </header>
        <div class="settings-panes" key={shown.id}>
          <Places of={settingsPanes.value.filter(({ panel }) => panel === shown.id)} />
        </div>
        <footer>
          <output class="settings-message aside">{settingsMessage}</output>
          <button type="button" id="settingsCancelBtn" onClick={leave}>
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

/** What one goes on to change is still there. */
function saveByChord(event: KeyboardEvent): void {
  // A key that something inside the dialog has already handled is left to it. The chord is looked
  // up at each press, so a changed shortcut counts without opening the dialog again.
  if (event.defaultPrevented || !isShortcutPressed(event, chordOf('save'))) return;
  // Holds back what the browser itself would do with the chord, such as saving the page.
  event.preventDefault();
  void saveDraft();
}

function Navigation() {
  // The values are read while drawing, so typing in the search field updates the list, the Docs
  // button and the note. The note needs more than spaces in the field.
  const { docs, isUnmatched } = navigation.value;
  return (
    <nav class="settings-nav">
      <label class="icon-field">
        <Search size={14} />
        <input
          {...fieldOf(panels)}
          id="settingsSearchInput"
          type="search"
          placeholder="Search settings"
          aria-label="Search settings"
          autofocus
          value={searchText.value}
          onInput={(event) => searchPanels(event.currentTarget.value)}
        />
      </label>
      <ListView
        list={panels}
        label="Settings"
        role="tablist"
        aria-orientation="vertical"
        attributesOf={(id) => ({ 'data-settings-panel': id })}
      >
        {(id) => {
          // The capital letter matters: JSX would take a lower-case name for an HTML element.
          const Icon = ICONS[id];
          return (
            <>
              <Icon size={16} />
              {PANELS.find((panel) => panel.id === id)!.label}
            </>
          );
        }}
      </ListView>
      {isUnmatched && searchText.value.trim() && <p class="settings-none aside">No matching settings</p>}
      {docs && (
        <button
          type="button"
          class="settings-tab settings-docs"
          id="settingsDocsBtn"
          data-tip="Open documentation in browser"
          onClick={() => void openDocs()}
        >
          <BookOpen size={16} />
          Docs
          <SquareArrowOutUpRight size={12} />
        </button>
      )}
    </nav>
  );
}
