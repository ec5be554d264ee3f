/** "Check for Updates", and the strip that follows what the host finds by itself. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { afterFirstPaint } from '../../../ui/first-paint.ts';
import { confirmWithRemember } from '../../dialogs/page/remembered.tsx';
import { logDev, showStatus } from '../../status/page/status.ts';
import { addCommands } from '../../workbench/page/commands.ts';
import { addStatusItem } from '../../workbench/page/places.ts';
import { followUpdates, hideStrip, UpdateFooter } from './strip.tsx';

/**
 * The strip's button runs its command by the id `check-updates`, so the id has to stay the same
 * here and there. Following waits for the first paint, while the command and the status item are
 * there at once.
 */
export function installUpdates(): void {
  addCommands({ id: 'check-updates', label: 'Check for Updates', run: runUpdateDownloadFlow });
  addStatusItem({ id: 'updates', label: 'Application update', order: 80, side: 'right', view: UpdateFooter });
  afterFirstPaint(followUpdates);
}

async function runUpdateDownloadFlow(): Promise<void> {
  showStatus('Checking for updates…', 60_000);
  // A rejected call is reported here and leaves `found` undefined, which ends the flow below. An
  // answer with `ok: false` is a different case and also goes to the log, with its addresses.
  const found = await desktopIDE.checkForUpdates().catch((error: Error) => {
    showStatus(error.message ? `Update check failed: ${error.message}` : 'Update check failed', 8_000);
  });
  if (!found) return;
  if (!found.ok) {
    const { manifestUrl, feedUrl, message = 'Update check failed' } = found;
    logDev({
      category: 'update_check',
      message: [message, manifestUrl, feedUrl].filter(Boolean).join(' | '),
    });
    return showStatus(message, 12_000);
  }
  // Comes before the look at `hasUpdate`: an answer with a message ends the flow even if it names
  // a newer version.
  if (found.message) return showStatus(found.message, 12_000);
  if (!found.hasUpdate) return showStatus(`Up to date (${found.currentVersion || 'current build'})`, 5_000);
  showStatus('Ready');
  await download(found);
  // An installed copy's strip goes on following what is ready.
  if (!found.feedUrl) hideStrip();
}

async function download({ latestVersion, downloading, downloaded }: Found): Promise<void> {
  // An installed copy has begun by itself.
  const hasBegun = downloading || downloaded;
  const question = `Update ${latestVersion} is available. Download in background now?`;
  if (!hasBegun && !(await confirmWithRemember('Update available', question, 'update_prompt_download')))
    return;
  if (!downloaded) showStatus('Downloading update…', 60_000);
  // Asked even when the download has begun or is done, since this answer brings the file path that
  // the install below needs.
  const update = await desktopIDE.downloadLatestUpdate();
  if (!update.ok) return showStatus(update.message || 'Update download failed', 6_000);
  if (!update.downloaded) {
    return showStatus(update.message || 'Update is downloading in the background…', 4_000);
  }

  const ready = `Update downloaded (${update.latestVersion}). Restart now to install?`;
  // The person may have gone on typing by now.
  const options = { unasked: !downloaded };
  // Counts as unasked where the file was not there when the flow began. A no here installs
  // nothing.
  if (!(await confirmWithRemember('Update ready', ready, 'update_prompt_install', options)))
    return showStatus('Ready');
  showStatus('Restarting to install update…', 8_000);
  // The path goes back as the host gave it. On success the restart message stays; a failure
  // replaces it.
  const { ok, message } = await desktopIDE.installDownloadedUpdate({ filePath: update.filePath });
  if (!ok) showStatus(message || 'Unable to install update', 6_000);
}

/**
 * The part of a check's answer that `download` reads.
 */
interface Found {
  readonly latestVersion: string;
  readonly downloading?: boolean;
  readonly downloaded?: boolean;
}
