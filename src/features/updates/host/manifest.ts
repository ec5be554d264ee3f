/** Updates from the platform's release manifest: downloads the installer for this system and opens it when asked to. */
import { existsSync } from 'node:fs';
import { chmod, mkdtemp, rename, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { recordOf, textOf } from '../../../json.ts';
import type { Config } from '../../config/host/config.ts';
import type { PlatformClient } from '../../platform/host/client.ts';
import type { DownloadProgress, UpdateSummary } from '../channels.ts';
import { formatUpdateCheckFailureMessage, pickDownloadForCurrentPlatform } from '../manifest.ts';
import { compareVersions } from '../versions.ts';
import { downloadToFile, sha256File } from './download.ts';

interface ManifestOptions {
  readonly config: Config;
  readonly platform: PlatformClient;
  readonly channel: () => 'stable' | 'beta';
}

export function openManifest({ config, platform, channel }: ManifestOptions) {
  let isDownloading = false;
  // Empty until a download has passed its digest check; a later one takes its place, so
  // `isInstaller` accepts just the newest.
  let downloadedInstallerPath = '';

  /** Fails with a refusal. */
  async function check(): Promise<UpdateSummary> {
    const { manifest, manifestBeta } = config.endpoints;
    const currentVersion = config.version;
    const manifestUrl = channel() === 'beta' ? manifestBeta : manifest;
    try {
      const found = recordOf(await platform.getJson(manifestUrl, config.updates.manifestTimeoutMs));
      const latest = textOf(found.version);
      // With an empty `latest` the summary names the current version and reports no update,
      // instead of failing.
      return {
        manifestUrl,
        channel: channel(),
        currentVersion,
        latestVersion: latest || currentVersion,
        hasUpdate: latest !== '' && compareVersions(latest, currentVersion) === 1,
        selectedDownload: pickDownloadForCurrentPlatform(found, process.platform),
      };
    } catch (error) {
      throw new Refusal(formatUpdateCheckFailureMessage((error as Error).message), { manifestUrl });
    }
  }

  async function download(onProgress: (progress: DownloadProgress) => void): Promise<UpdateSummary> {
    if (isDownloading) throw new Refusal('Update download already in progress');
    // Set before the first await, so a second call made meanwhile is refused rather than started
    // beside this one.
    isDownloading = true;
    try {
      // Asks the manifest again, so that address, digest and version come from one and the same
      // answer.
      const summary = await check();
      const { hasUpdate, latestVersion, selectedDownload } = summary;
      if (!hasUpdate) return summary;
      if (!selectedDownload) throw new Refusal('No package available for this platform');
      const { url, sha256, artifact = '' } = selectedDownload;
      // `downloadToFile` tests each address too, redirects included; here the refusal comes before
      // a folder is made.
      if (!url.startsWith('https://')) throw new Refusal('Update URL must use HTTPS');
      if (!sha256) {
        throw new Refusal(
          'This release names no SHA-256 digest, so its installer cannot be checked and is not opened.',
        );
      }
      // A folder of its own: what lies directly in the temporary folder others may have put there.
      const folder = await mkdtemp(join(tmpdir(), 'quorvia-update-'));
      // The path alone counts, without the query: `/a/app.deb?x=1` gives `.deb`. Without an
      // extension there, `artifact` decides, and `.pkg` is the last resort.
      const extension = extname(new URL(url).pathname) || (EXTENSIONS[artifact] ?? '.pkg');
      // The version comes from the manifest: `1.0/2` becomes `1.0_2`, so a slash cannot lead to
      // another folder.
      const filePath = join(folder, `Quorvia-${latestVersion.replace(/[\\/]/g, '_')}${extension}`);
      try {
        // The file bears its final name only after the digest has matched; until then it ends in
        // `.part`.
        await downloadToFile(url, `${filePath}.part`, onProgress);
        // Hashes what was written to disk, not what came over the network. `sha256File` gives
        // lower case, so the manifest's digest is lowered to match.
        if ((await sha256File(`${filePath}.part`)) !== sha256.toLowerCase()) {
          throw new Error('Downloaded file checksum mismatch.');
        }
        await rename(`${filePath}.part`, filePath);
        // An AppImage is itself the program, and a newly written file has no execute permission.
        if (extension.toLowerCase() === '.appimage') await chmod(filePath, 0o755);
      } catch (error) {
        await rm(folder, { recursive: true, force: true });
        throw error;
      }
      // Comes last, so a failed download leaves an earlier installer valid.
      downloadedInstallerPath = filePath;
      return { ...summary, downloaded: true, filePath, artifact };
    } finally {
      isDownloading = false;
    }
  }

  return {
    check,
    download,
    /** Whether this file is the installer that was downloaded and checked in this run. */
    isInstaller: (path: string) => path === downloadedInstallerPath && existsSync(path),
  };
}

const EXTENSIONS: Readonly<Record<string, string>> = { deb: '.deb', appimage: '.AppImage', exe: '.exe' };
