/*
 * Loads the stored settings before the effect starts, which then applies the theme again whenever
 * the settings change.
 */
import { effect } from '@preact/signals';
import { applyTheme } from '../../../ui/theme.ts';
import { loadSettings, settings } from './settings.ts';

/** Puts the stored preferences in force. */
export async function installPreferences(): Promise<void> {
  await loadSettings();
  effect(() => applyTheme(settings.value.editorPreferences.theme));
}
