import { push, request } from '../../bridge/channel.ts';
import type { Installer } from './manifest.ts';

/** What is known of newer versions. `message` beside it is for the person. */
export interface UpdateSummary {
  readonly channel: 'stable' | 'beta';
  readonly currentVersion: string;
  /** The current one while nothing newer is known. */
  readonly latestVersion: string;
  readonly hasUpdate: boolean;
  readonly downloading?: boolean;
  /** It waits for a restart, or for its installer to be opened. */
  readonly downloaded?: boolean;
  /** Where the answer comes from: an installed copy's feed, or else the release manifest. */
  readonly feedUrl?: string;
  readonly manifestUrl?: string;
  readonly selectedDownload?: Installer | undefined;
  /** The installer, once it has been downloaded and checked. */
  readonly filePath?: string;
  readonly artifact?: string;
}

export interface DownloadProgress {
  /** In bytes; a total of 0 is unknown. */
  readonly received: number;
  readonly total: number;
}

export const updateChannels = {
  checkForUpdates: request<void, UpdateSummary>('ide:check-for-updates'),
  /** What the host knows already, for a window that opens later: it asks nobody. */
  getUpdateState: request<void, UpdateSummary>('ide:get-update-state'),
  /** Answers when the download has ended. */
  downloadLatestUpdate: request<void, UpdateSummary>('ide:download-latest-update'),
  installDownloadedUpdate: request<{ readonly filePath?: string }>(
    'ide:install-downloaded-update',
    'or empty',
  ),
  onUpdateAvailable: push<UpdateSummary & { readonly message?: string }>('ide:update-available', 'as is'),
  onUpdateNotAvailable: push<UpdateSummary>('ide:update-not-available', 'or empty'),
  onUpdateDownloadProgress: push<DownloadProgress>('ide:update-download-progress', 'as is'),
  onUpdateDownloaded: push<UpdateSummary>('ide:update-downloaded', 'as is'),
};
