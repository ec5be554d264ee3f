/**
 * Keeps the application up to date: an installed copy from its release feed, by itself; any other from the release
 * manifest, with an installer that the person asks for.
 */
import { dirname } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import type { Shell } from '../../../shell/shell.ts';
import type { Config } from '../../config/host/config.ts';
import { isTransientNetworkMessage } from '../../messages/messages.ts';
import type { PlatformClient } from '../../platform/host/client.ts';
import type { SettingsFile } from '../../preferences/host/settings-file.ts';
import { type UpdateSummary, updateChannels } from '../channels.ts';
import { formatUpdateCheckFailureMessage } from '../manifest.ts';
import { isSecureOrLocal } from './download.ts';
import { type Feed, type FeedEvent, openFeed } from './feed.ts';
import { openManifest } from './manifest.ts';

interface UpdatesHost {
  readonly bridge: Bridge;
  readonly shell: Shell;
  readonly config: Config;
  readonly platform: PlatformClient;
  readonly settings: SettingsFile;
  /** Ends the application and starts its newest version. */
  readonly restart: () => void;
}

/** After the first window has opened, in ms: until then the check would only hold up the start. */
const FIRST_CHECK_MS = 5_000;

/**
 * Chooses one source for the whole run: with `feed` the handlers and timers use it, without it
 * they use `manifest`. Only the check for updates may turn from a failing feed to the manifest.
 */
export function registerUpdates({ bridge, shell, config, platform, settings, restart }: UpdatesHost): void {
  const { handle, push, pushToAll } = bridge;
  const { feedUrl, useManifest, checkIntervalMs } = config.updates;
  // Read at each call, so a changed setting counts from the next check on; anything but `beta`
  // means `stable`.
  const channel = () => (settings.read().updateChannel === 'beta' ? 'beta' : 'stable');
  const manifest = openManifest({ config, platform, channel });
  const isInstalled = config.packaged && !useManifest;
  const feed =
    isInstalled && feedUrl && isSecureOrLocal(new URL(feedUrl))
      ? openFeed({
          feedUrl,
          versions: dirname(config.appFolder),
          currentVersion: config.version,
          channel,
          tell,
          // Warnings are written in any case, the rest only when `config.updates.log` is set.
          log: (level, text) => {
            if (config.updates.log || level === 'warn') console[level](`[KUV auto-update] ${text}`);
          },
        })
      : undefined;
  // The answer to `getUpdateState` where there is no feed. Only the check in `look` replaces it.
  let known: UpdateSummary = {
    channel: channel(),
    currentVersion: config.version,
    latestVersion: config.version,
    hasUpdate: false,
  };

  // `feed!` holds because `openFeed` calls this only from its later checks and downloads, never
  // while it is still opening.
  function tell(event: FeedEvent): void {
    const summary = feed!.summary();
    if (event.kind === 'progress') pushToAll(updateChannels.onUpdateDownloadProgress, event.progress);
    else if (event.kind === 'downloaded') pushToAll(updateChannels.onUpdateDownloaded, summary);
    else if (event.kind === 'not available') pushToAll(updateChannels.onUpdateNotAvailable, summary);
    else pushToAll(updateChannels.onUpdateAvailable, { ...summary, message: event.message });
  }

  handle(updateChannels.getUpdateState, () => feed?.summary() ?? known);

  handle(updateChannels.checkForUpdates, async () => {
    if (!feed) return manifest.check();
    try {
      const message = await feed.check();
      // The check begins a download but does not wait for it, so this summary may already say
      // `downloading`. `message` is empty unless something stands in the way.
      return { ok: true, ...feed.summary(), message };
    } catch (error) {
      // What the feed has told before, no manifest denies.
      const found = feed.summary().hasUpdate ? undefined : await manifest.check().catch(() => undefined);
      if (found) return found;
      // Words the feed's own error; that of the manifest was dropped above.
      const message = formatUpdateCheckFailureMessage((error as Error).message);
      throw new Refusal(message, { ...feed.summary(), hasUpdate: false });
    }
  });

  handle(
    updateChannels.downloadLatestUpdate,
    async (_, window) => {
      if (feed) return await downloadFromFeed(feed).catch(tellInWords);
      const summary = await manifest
        .download((progress) => push(window, updateChannels.onUpdateDownloadProgress, progress))
        .catch(tellInWords);
      // No update is a success with a message, not a failure.
      return summary.hasUpdate ? summary : { ok: true, ...summary, message: 'Already up to date' };
    },
    'Update download failed',
  );

  handle(
    updateChannels.installDownloadedUpdate,
    async ({ filePath = '' }) => {
      if (!feed) {
        // The path comes from a window, so it must equal the one that was downloaded and checked
        // in this run.
        if (!manifest.isInstaller(filePath)) throw new Refusal('Installer file not found');
        await shell.openPath(filePath);
        return {};
      }
      if (!feed.isReady()) throw new Refusal('No downloaded update is ready yet.');
      // A no loses nothing: the new version already has its folder, from which the next start
      // takes it.
      if (!(await shell.mayQuit())) {
        throw new Refusal('Quorvia stays open. The update comes with the next start.');
      }
      // The answer goes first.
      setImmediate(restart);
      return {};
    },
    'Unable to install update',
  );

  /** Nobody has asked: failures are not shown. */
  async function look(): Promise<void> {
    // Without a window nobody would hear the result, so this turn is skipped.
    if (bridge.windows().length === 0) return;
    try {
      // The feed reports to the windows through `tell`; the manifest has no events, so its result
      // is pushed here.
      if (feed) await feed.check();
      else {
        known = await manifest.check();
        if (known.hasUpdate) pushToAll(updateChannels.onUpdateAvailable, known);
      }
    } catch {
      // The next check may do better.
    }
  }

  // A promise settles once, so the timers are set up a single time even if the callback is called
  // again.
  void new Promise(bridge.onOpened).then(() => {
    // `unref` keeps a waiting timer from holding the process open.
    setTimeout(() => {
      void look();
      void feed?.tidy().catch(() => {});
    }, FIRST_CHECK_MS).unref();
    // Only a feed is asked again and again; the manifest is looked at once by itself. Should a
    // check still be running, `feed.check` joins it.
    if (feed) setInterval(look, checkIntervalMs).unref();
  });
}

/** Elsewhere a lost connection concerns a prompt. */
function tellInWords(error: Error): never {
  // A refusal already has words for the person, and other errors pass unchanged; only a lost
  // connection is reworded.
  if (error instanceof Refusal || !isTransientNetworkMessage(error.message)) throw error;
  throw new Refusal('Update download failed — check your internet connection and try again.');
}

async function downloadFromFeed(feed: Feed) {
  if (!feed.isReady()) {
    // If a download is already under way, the check leaves it alone and `downloaded` waits for
    // that one. If nothing is newer, there is nothing to wait for and the summary below reports no
    // update.
    const message = await feed.check();
    if (message) throw new Refusal(message);
    await feed.downloaded();
  }
  // Read after the wait, so it shows the version as downloaded.
  const summary = feed.summary();
  return summary.hasUpdate ? summary : { ok: true as const, ...summary, message: 'Already up to date' };
}
