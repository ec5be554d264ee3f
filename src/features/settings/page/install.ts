/** Puts the stored preferences in force. */
import { effect } from '@preact/signals';
import { applyTheme } from '../../../ui/theme.ts';
import { loadSettings, settings } from './settings.ts';

export async function installSettings(): Promise<void> {
  await loadSettings();
  effect(() => applyTheme(settings.value.editorPreferences.theme));
}
