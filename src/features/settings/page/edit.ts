/** Opening the settings dialog, and what can be changed without it. */
import { type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { DEFAULT_KEYBINDINGS } from '../../preferences/chords.ts';
import { changeSettings, isKept, saveSettings, settings } from '../../preferences/page/settings.ts';
import { pullSharedTerminalLayoutFromStorage } from '../../workbench/page/panel.ts';
import { type Draft, draftOf, readDraft } from '../draft.ts';
import { showInSettings } from './message.ts';

/** How long a reason stays that somebody must read, in ms. */
const READING_TIME = 6_000;

const edited = signal(draftOf(settings.peek()));
/** What the dialog's fields show; it takes effect once it is saved. */
export const draft: ReadonlySignal<Draft> = edited;

export function editDraft(changes: Partial<Draft>): void {
  edited.value = { ...edited.peek(), ...changes };
}

let asOpened = edited.peek();

export function refillDraft(): void {
  asOpened = edited.value = draftOf(settings.peek());
}

/** Whether something would be gone, now or when the page is loaded again, without being saved. */
export const hasUnsavedSettings = (): boolean =>
  JSON.stringify(edited.peek()) !== JSON.stringify(asOpened) || !isKept();

/** Puts the draft in force and stores it; false when something is wrong with it or it could not be stored. */
export async function saveDraft(): Promise<boolean> {
  const saved = edited.peek();
  const { problem, ...changes } = readDraft(saved);
  if (problem) {
    showInSettings(problem, READING_TIME);
    return false;
  }
  const { aiAutoApplyActions, aiAutoApplyInferredEdits } = settings.peek();
  try {
    await saveSettings({ ...changes, aiAutoApplyActions, aiAutoApplyInferredEdits });
  } catch (error) {
    showInSettings((error as Error).message, READING_TIME);
    return false;
  }
  asOpened = saved;
  pullSharedTerminalLayoutFromStorage();
  showInSettings('Settings saved');
  return true;
}

/** The usual chords hold at once, but only saving keeps them. */
export function resetShortcuts(): void {
  changeSettings({ keybindings: DEFAULT_KEYBINDINGS });
  editDraft({ keybindings: DEFAULT_KEYBINDINGS });
  showInSettings('Shortcuts reset');
}

/** Anything but "vs" is dark. */
export async function applyColorThemeQuick(name: unknown): Promise<void> {
  const theme = name === 'vs' ? 'vs' : 'vs-dark';
  editDraft({ editorPreferences: { ...edited.peek().editorPreferences, theme } });
  try {
    await saveSettings({ editorPreferences: { ...settings.peek().editorPreferences, theme } });
    showInSettings(theme === 'vs' ? 'Theme: Light' : 'Theme: Dark');
  } catch (error) {
    showInSettings((error as Error).message, READING_TIME);
  }
}

/** Takes over what another editor's settings have in common with ours, until they are saved. */
export async function runImportVsCodeSettingsFlow(): Promise<void> {
  showInSettings('Reading VS Code settings.json…', 0);
  try {
    const answer = await desktopIDE.importVsCodeSettings();
    if (!answer.ok) return showInSettings(answer.message || 'Import canceled.', READING_TIME);
    changeSettings({ editorPreferences: { ...settings.peek().editorPreferences, ...answer.editorPartial } });
    editDraft({ editorPreferences: draftOf(settings.peek()).editorPreferences });
    const from = answer.fileLabel || 'VS Code';
    showInSettings(`Imported from ${from} — open Settings and click Save to keep.`, READING_TIME);
  } catch {
    showInSettings('VS Code import failed.');
  }
}

export async function openDocs(): Promise<void> {
  const answer = await desktopIDE.openDocs().catch(() => undefined);
  if (answer?.ok) showInSettings('Opening documentation in your browser…');
  else showInSettings(answer?.message || 'Could not open documentation.', READING_TIME);
}
