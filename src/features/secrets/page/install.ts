/*
 * Adds the credentials card to the general settings panel when `installSecrets` is called;
 * importing it registers no pane.
 */
import { addSettingsPane } from '../../workbench/page/places.ts';
import { CredentialsCard } from './credentials.tsx';

export function installSecrets(): void {
  const place = { panel: 'general', id: 'credentials', label: 'Secure AI credentials', order: 20 } as const;
  addSettingsPane({ ...place, view: CredentialsCard });
}
