/**
 * Keeps an installed copy up to date from its release feed. Each version has a folder of its own beside the running
 * one, and the start command takes the highest: a version is installed once its folder has its name, and nothing is left
 * to do when the application ends.
 */
import { existsSync, readdirSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, rename, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { parseJson, recordOf } from '../../../json.ts';
import { listProcesses } from '../../processes/host/list.ts';
import type { DownloadProgress, UpdateSummary } from '../channels.ts';
import { compareVersions } from '../versions.ts';
import { downloadToFile, fetchTrusted, isSecureOrLocal, sha256File } from './download.ts';

/** The feed's file for one system, as `npm run package` writes it. */
interface Release {
  readonly version: string;
  /** Name of the archive, which lies beside this file. */
  readonly file: string;
  readonly size: number;
  readonly sha256: string;
}

export type FeedEvent =
  /** `message` says what stands in the way. */
  | { readonly kind: 'available'; readonly message?: string }
  | { readonly kind: 'not available' }
  | { readonly kind: 'progress'; readonly progress: DownloadProgress }
  | { readonly kind: 'downloaded' };

export interface FeedOptions {
  /** Without a trailing slash. */
  readonly feedUrl: string;
  /** The folder that holds a folder for each version. */
  readonly versions: string;
  readonly currentVersion: string;
  readonly channel: () => 'stable' | 'beta';
  readonly tell: (event: FeedEvent) => void;
  readonly log: (level: 'info' | 'warn', text: string) => void;
}

export type Feed = ReturnType<typeof openFeed>;

const CHECK_LIMIT_MS = 90_000;
/** What a download that was cut off by the end of the application leaves behind, in ms. */
const STALE_MS = 24 * 60 * 60 * 1000;
const DOWNLOAD = '.download-';

export function openFeed({ feedUrl, versions, currentVersion, channel, tell, log }: FeedOptions) {
  /** As the start command sees it. */
  const isInstalled = (version: string) => existsSync(join(versions, version, 'package.json'));
  // The start command has tried these before it came to this one.
  const failed = new Set(
    readdirSync(versions).filter(
      (name) => isVersion(name) && compareVersions(name, currentVersion) > 0 && isInstalled(name),
    ),
  );
  /** Empty until one is known, installed. */
  let latest = '';
  let ready = '';
  let isDownloading = false;
  let download = Promise.resolve();
  let hasNamedObstacle = false;

  const summary = (): UpdateSummary => ({
    channel: channel(),
    currentVersion,
    latestVersion: latest || currentVersion,
    hasUpdate: latest !== '',
    downloading: isDownloading,
    downloaded: ready !== '' && !isDownloading,
    feedUrl,
  });

  let checking: Promise<string> | undefined;
  function check(): Promise<string> {
    checking ??= look().finally(() => {
      checking = undefined;
    });
    return checking;
  }

  async function look(): Promise<string> {
    if (!isDownloading) download = Promise.resolve();
    const release = await readRelease(feedUrl, channel());
    const { version } = release;
    log('info', `The feed has version ${version}; this is ${currentVersion}.`);
    if (failed.has(version)) {
      return nameOnce(`Version ${version} did not start here, so version ${currentVersion} still runs.`);
    }
    if (isDownloading || compareVersions(version, ready || currentVersion) <= 0) {
      if (!latest) tell({ kind: 'not available' });
      return '';
    }
    if (isInstalled(version)) {
      // By another running copy.
      latest = ready = version;
      tell({ kind: 'downloaded' });
      return '';
    }
    const folder = await makeFolder(versions);
    if (!folder) {
      latest = version;
      return nameOnce(
        `Version ${version} is out, but this copy cannot update itself: nothing can be written to ${versions}.`,
      );
    }
    latest = version;
    isDownloading = true;
    download = install(release, folder).finally(() => {
      isDownloading = false;
      latest = ready || version;
      tell({ kind: ready ? 'downloaded' : 'available' });
    });
    download.catch((error) => log('warn', `Version ${version} could not be installed: ${error.message}`));
    tell({ kind: 'available' });
    return '';
  }

  /** What stands in the way is told by itself once, and to whoever asks. */
  function nameOnce(message: string): string {
    log('warn', message);
    if (!hasNamedObstacle) tell({ kind: 'available', message });
    hasNamedObstacle = true;
    return message;
  }

  async function install(release: Release, folder: string): Promise<void> {
    const { version, file, size, sha256 } = release;
    const target = join(versions, version);
    try {
      const archive = join(folder, 'archive');
      const tellProgress = (progress: DownloadProgress) =>
        tell({ kind: 'progress', progress: { ...progress, total: size } });
      const { received } = await downloadToFile(`${feedUrl}/${file}`, archive, tellProgress, isSecureOrLocal);
      if (received !== size || (await sha256File(archive)) !== sha256.toLowerCase()) {
        throw new Error('Downloaded file checksum mismatch.');
      }
      const unpacked = join(folder, version);
      await mkdir(unpacked);
      await unpack(archive, unpacked, `quorvia/versions/${version}/`);
      const about = recordOf(parseJson(await readFile(join(unpacked, 'package.json'), 'utf8')));
      if (about.version !== version) {
        throw new Error('The archive holds another version.');
      }
      await rename(unpacked, target).catch((error) => {
        // Another running copy may have been faster.
        if (!isInstalled(version)) throw error;
      });
    } finally {
      await rm(folder, { recursive: true, force: true }).catch(() => {});
    }
    ready = version;
    // With a newer one there they are of no use, and no version must fall back to them.
    await remove([...failed]);
  }

  /** What is running is left alone: its pages load parts late. */
  async function remove(old: readonly string[]): Promise<void> {
    if (old.length === 0) return;
    const running = await listProcesses();
    // Whoever does not see himself does not see the others.
    if (!running.some(({ pid }) => pid === process.pid)) return;
    for (const version of old) {
      const folder = join(versions, version);
      if (running.some(({ command }) => command.includes(folder))) continue;
      // Where the system keeps open files, this fails before anything is missing.
      const aside = join(versions, `${DOWNLOAD}old-${version}`);
      await rename(folder, aside)
        .then(() => rm(aside, { recursive: true, force: true }))
        .catch((error) => log('warn', `Version ${version} could not be removed: ${error.message}`));
    }
  }

  return {
    summary,
    /** Looks for a newer version and begins to download it. Gives back what the person should know beside that. */
    check,
    /** Waits for the download that the last check has begun; fails with it. */
    downloaded: () => download,
    isReady: () => ready !== '',
    /** Keeps the running version and the one before it, which takes over should this one stop starting. */
    async tidy(): Promise<void> {
      const names = await readdir(versions);
      for (const name of names.filter((name) => name.startsWith(DOWNLOAD))) {
        const path = join(versions, name);
        const { mtimeMs } = await stat(path);
        if (Date.now() - mtimeMs > STALE_MS) await rm(path, { recursive: true, force: true });
      }
      const below = names.filter((name) => isVersion(name) && compareVersions(name, currentVersion) < 0);
      await remove(below.sort(compareVersions).slice(0, -1));
    },
  };
}

/** It becomes the name of a folder. */
const isVersion = (name: string) => /^\d+\.\d+\.\d+(-[\w.-]+)?$/.test(name);

async function readRelease(feedUrl: string, channel: 'stable' | 'beta'): Promise<Release> {
  const name = `${channel === 'beta' ? 'beta' : 'latest'}-${process.platform}-${process.arch}.json`;
  const signal = AbortSignal.timeout(CHECK_LIMIT_MS);
  try {
    const answer = await fetchTrusted(`${feedUrl}/${name}`, isSecureOrLocal, signal);
    const release = parseJson(await answer.text());
    if (isRelease(release)) return release;
  } catch (error) {
    if (signal.aborted) throw new Error('Update check timed out (network or release feed).');
    throw error;
  }
  throw new Error('The release feed answered with non-JSON.');
}

function isRelease(value: unknown): value is Release {
  const { version, file, size, sha256 } = recordOf(value);
  return (
    typeof version === 'string' &&
    isVersion(version) &&
    typeof file === 'string' &&
    /^[\w.-]+$/.test(file) &&
    typeof size === 'number' &&
    typeof sha256 === 'string'
  );
}

/** Nothing where this folder cannot be written. */
async function makeFolder(versions: string): Promise<string | undefined> {
  try {
    return await mkdtemp(join(versions, DOWNLOAD));
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException;
    if (['EACCES', 'EPERM', 'EROFS'].includes(code)) return undefined;
    throw error;
  }
}

async function unpack(archive: string, folder: string, part: string): Promise<void> {
  const { extract } = await import('tar');
  await extract({
    file: archive,
    cwd: folder,
    strip: part.split('/').length - 1,
    filter: (path) => path.startsWith(part),
    // Else it goes on where a file cannot be written.
    strict: true,
  });
}
