/** Which addresses are never a preview: those of the platform, which are no project of the person's. */
import { isJsonObject } from '../../../json.ts';
import type { StoredSettings } from '../../preferences/channels.ts';
import type { SettingsFile } from '../../preferences/host/settings-file.ts';
import { originOf } from './own-servers.ts';

export type PreviewPolicy = ReturnType<typeof createPolicy>;

/** `backendOrigin` is the platform's; empty when it is not known. */
export function createPolicy(backendOrigin: string, settings: Pick<SettingsFile, 'savePageSettings'>) {
  function shouldBlockLivePreviewUrl(address: string): boolean {
    if (!backendOrigin || !URL.canParse(address.trim())) return false;
    return originOf(address.trim()) === originOf(backendOrigin);
  }

  /** Takes an address that is blocked by now out of the settings, and out of their file. */
  function sanitizeLivePreviewSettings(stored: StoredSettings): StoredSettings {
    const { livePreview: kept } = stored;
    if (!isJsonObject(kept) || !shouldBlockLivePreviewUrl(String(kept.url ?? ''))) return stored;
    const livePreview = { ...kept, url: '' };
    try {
      settings.savePageSettings({ livePreview });
    } catch {
      // The next reading tries again.
    }
    return { ...stored, livePreview };
  }

  return { shouldBlockLivePreviewUrl, sanitizeLivePreviewSettings };
}
