/** Which addresses are never a preview: those of the platform, which are no project of the person's. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { isJsonObject } from '../../../json.ts';
import type { StoredSettings } from '../../preferences/channels.ts';
import type { SettingsFile } from '../../preferences/host/settings-file.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { isNamed, originOf } from './own-servers.ts';

export type PreviewPolicy = ReturnType<typeof createPolicy>;

/** `backendOrigin` is the platform's; empty when it is not known. */
export function createPolicy(backendOrigin: string, settings: Pick<SettingsFile, 'savePageSettings'>) {
  const isIdeBackendPreviewUrl = (url: URL) =>
    backendOrigin !== '' && originOf(url.href) === originOf(backendOrigin);

  /** Port 8000 of this machine is the platform's too, except where a program of the project says that it serves there. */
  function shouldBlockLivePreviewUrl(address: string, workspace = ''): boolean {
    if (!URL.canParse(address.trim())) return false;
    const url = new URL(address.trim());
    if (!/^https?:$/.test(url.protocol)) return false;
    if (isIdeBackendPreviewUrl(url)) return true;
    const isLocal = url.hostname === 'localhost' || url.hostname === '127.0.0.1';
    const folder = workspace || activeWorkspace();
    return isLocal && url.port === '8000' && !isNamed(url.href, folder) && !isWorkspaceVelmoraRepo(folder);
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

/** Its development server listens on port 8000 by itself. */
const isWorkspaceVelmoraRepo = (workspace: string): boolean =>
  workspace !== '' &&
  ['artisan', 'composer.json', 'public'].every((name) => existsSync(join(workspace, name)));
