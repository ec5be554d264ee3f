/** Hears from the system in which folders something happens, and passes on in one piece what happens together. */
import { type FSWatcher, watch } from 'node:fs';
import { basename, dirname, join } from 'node:path';

export interface Burst {
  /** Folders in which something was written, came or went. */
  readonly folders: ReadonlySet<string>;
  /** Those of them in which something came or went. */
  readonly listings: ReadonlySet<string>;
  /** Those that were moved or deleted themselves: another one may stand at their path by now. */
  readonly replaced: ReadonlySet<string>;
  /** So much happened at once that the system has dropped some of it: any folder may have changed. */
  readonly isFlood: boolean;
}

export interface Hearing {
  /** Listens for what happens in a folder; with `below`, also for what happens further down. */
  listen(folder: string, below?: boolean): void;
  /** Listens anew if it did: the folder at this path is another one. */
  listenAnew(folder: string, below?: boolean): void;
  leave(folder: string): void;
  /** Something came or went that the system need not tell: in this folder, if one is given. */
  touch(folder?: string): void;
  /** Passes on at once what was heard so far. */
  flush(): void;
  /** Whether some folder could not be listened at: systems have limits. */
  readonly isDeaf: boolean;
  close(): void;
}

/** A burst ends when nothing happens for this long, in ms; one that goes on is passed on every `LONGEST`. */
const QUIET = 50;
const LONGEST = 500;
/** Events that Linux keeps for a program that is busy; it drops the others. */
const MOST_KEPT = 16_384;
/** Nothing is missed in a folder that has gone again or may not be read. */
const NOTHING_TO_HEAR = ['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM'];

export function openHearing(take: (burst: Burst) => void, isIgnored: (name: string) => boolean): Hearing {
  const watches = new Map<string, FSWatcher>();
  const silence = () => ({
    folders: new Set<string>(),
    listings: new Set<string>(),
    replaced: new Set<string>(),
    events: 0,
    since: Date.now(),
  });
  let heard = silence();
  let timer: NodeJS.Timeout | undefined;
  let isDeaf = false;
  let isClosed = false;

  function note(folder: string | undefined, isListing: boolean): void {
    if (isClosed) return;
    if (heard.events++ === 0) heard.since = Date.now();
    if (folder) heard.folders.add(folder);
    if (folder && isListing) heard.listings.add(folder);
    clearTimeout(timer);
    timer = setTimeout(flush, Math.min(QUIET, heard.since + LONGEST - Date.now()));
  }

  function flush(): void {
    clearTimeout(timer);
    const { events, ...burst } = heard;
    if (!events) return;
    heard = silence();
    take({ ...burst, isFlood: events >= MOST_KEPT });
  }

  function listen(folder: string, below = false): void {
    if (isClosed || watches.has(folder)) return;
    const replaced = () => {
      heard.replaced.add(folder);
      note(folder, true);
    };
    try {
      const watcher = watch(folder, { recursive: below, persistent: false }, (kind, name) => {
        if (name && isIgnored(basename(name))) return;
        // A folder that is moved or deleted tells its own name.
        if (kind === 'rename' && name === basename(folder)) replaced();
        else note(name ? dirname(join(folder, name)) : folder, kind === 'rename');
      });
      watches.set(folder, watcher.on('error', replaced));
    } catch (error) {
      isDeaf ||= !NOTHING_TO_HEAR.includes((error as NodeJS.ErrnoException).code ?? '');
    }
  }

  function leave(folder: string): void {
    watches.get(folder)?.close();
    watches.delete(folder);
  }

  return {
    listen,
    listenAnew(folder, below) {
      if (!watches.has(folder)) return;
      leave(folder);
      listen(folder, below);
    },
    leave,
    touch: (folder) => note(folder, true),
    flush,
    get isDeaf() {
      return isDeaf;
    },
    close() {
      isClosed = true;
      clearTimeout(timer);
      for (const folder of [...watches.keys()]) leave(folder);
    },
  };
}
