/** Puts the settings dialog with its own panes into the workbench. */
import { hasDesktop } from '../../../bridge/page/bridge.ts';
import { addCommands } from '../../workbench/page/commands.ts';
import { addSettingsPane } from '../../workbench/page/places.ts';
import { AgentPane, ModelsPane } from './agent.tsx';
import { AppearancePane } from './appearance.tsx';
import { openSettings } from './dialog.tsx';
import { applyColorThemeQuick, runImportVsCodeSettingsFlow } from './edit.ts';
import { PreferencesCard, RememberedCard, TelemetryCard, UpdatesCard } from './general.tsx';
import { KeyboardPane } from './keyboard.tsx';
import { LanguagesPane } from './languages.tsx';

/**
 * Registers commands first, then panes. Desktop-only commands are still added everywhere, marked
 * with needsDesktop, while desktop-only panes are not added at all when hasDesktop is false.
 */
export function installSettings(): void {
  // Commands receive their argument untyped, so this reads one field by name: { panel: 'models' }
  // with 'panel' gives 'models'. A missing argument or a missing field gives undefined, which each
  // caller below must cope with.
  const argument = (given: unknown, name: string) => (given as Record<string, unknown> | undefined)?.[name];
  addCommands(
    { id: 'open-settings', label: 'Open Settings', run: () => void openSettings() },
    {
      id: 'open-settings-panel',
      label: 'Open Settings Panel',
      // Only a missing panel falls back to 'general'; other values, even an empty string, go to
      // openSettings unchecked.
      run: (given) => openSettings(argument(given, 'panel') ?? 'general'),
    },
    {
      id: 'change-shortcuts',
      needsDesktop: true,
      label: 'Keyboard Shortcuts',
      run: () => openSettings('keyboard'),
    },
    {
      id: 'prefs-snippets',
      needsDesktop: true,
      label: 'Keyboard & Snippets',
      // Opens the same panel as change-shortcuts, since the snippets card is drawn by KeyboardPane
      // too.
      run: () => openSettings('keyboard'),
    },
    {
      id: 'import-vs-code-settings',
      needsDesktop: true,
      label: 'Import from VS Code…',
      run: () => void runImportVsCodeSettingsFlow(),
    },
    {
      id: 'prefs-set-theme',
      label: 'Set Theme',
      // The theme switch of the business pages comes through here with { theme: 'vs' } or { theme:
      // 'vs-dark' }, so the id and the argument's name must stay as they are.
      run: (given) => void applyColorThemeQuick(argument(given, 'theme')),
    },
  );

  const general = { panel: 'general' } as const;
  addSettingsPane({ ...general, id: 'updates', label: 'Updates', order: 30, view: UpdatesCard });
  // Without the desktop nothing here fills the agent and keyboard panels, and filledPanels leaves
  // out a panel that has no pane.
  if (hasDesktop) {
    addSettingsPane({ ...general, id: 'telemetry', label: 'Telemetry', order: 40, view: TelemetryCard });
    addSettingsPane({ panel: 'agent', id: 'auto-apply', label: 'This card', order: 10, view: AgentPane });
    addSettingsPane({ panel: 'keyboard', id: 'keyboard', label: 'Keyboard', order: 10, view: KeyboardPane });
  }
  addSettingsPane({ ...general, id: 'preferences', label: 'Preferences', order: 50, view: PreferencesCard });
  addSettingsPane({ ...general, id: 'remembered', label: 'This card', order: 60, view: RememberedCard });
  addSettingsPane({
    panel: 'appearance',
    id: 'appearance',
    label: 'Appearance',
    order: 10,
    view: AppearancePane,
  });
  addSettingsPane({ panel: 'models', id: 'models', label: 'Models', order: 10, view: ModelsPane });
  addSettingsPane({
    panel: 'languages',
    id: 'languages',
    label: 'Languages',
    order: 10,
    view: LanguagesPane,
  });
}
