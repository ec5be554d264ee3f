/** What the page may ask about the settings, and about another editor's. */
import { request } from '../../bridge/channel.ts';
import type { EditorPreferences, Settings } from './settings.ts';

/** The file's whole record, also what other versions put there; read the page's part with `readSettings`. */
export type StoredSettings = Readonly<Record<string, unknown>>;

export const settingsChannels = {
  getSettings: request<void, { settings: StoredSettings }>('ide:get-settings'),
  /** Replaces the fields that are given, each as a whole. */
  saveSettings: request<{ settings: Partial<Settings> & StoredSettings }>('ide:save-settings', 'as is'),
  importVsCodeSettings: request<void, ImportedSettings>('ide:import-vs-code-settings'),
};

export interface ImportedSettings {
  /** Names the file and the editor that it came from. */
  readonly fileLabel: string;
  readonly editorPartial: Partial<EditorPreferences>;
}
